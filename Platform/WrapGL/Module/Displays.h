// EGL displays for contexts without a window.
#pragma once
#define EGL_NO_X11
#include <EGL/egl.h>
#include <EGL/eglext.h>

#include <cstdint>
#include <string_view>

namespace wrapgl {

// Whether the name is a whole word of the list, which may be null.
bool search_extension_list(const char* list, std::string_view name);

// Both functions return an initialised display, or null.
EGLDisplay defaultDisplay();
EGLDisplay displayOfRenderer(uint32_t rendererID);

}  // namespace wrapgl
