/*
 * Finds the EGL displays on which contexts are made, and tells which devices are offline. A
 * renderer ID is an index into the list from devices(), and also the number of its bit in
 * wrapLXLOfflineGPUs(). Without device enumeration that list is empty, so no ID leads to a display
 * and no bit is set.
 */
#include "WrapGL/Module/Displays.h"

#include <string>
#include <vector>

#include "WrapGL/Module.h"

namespace wrapgl {
namespace {

// Null when no driver has the extension.
template <class Function>
Function extension(const char* extension, const char* name) {
  // The list must be checked first, as eglGetProcAddress() may return an address even for
  // functions that no driver supports.
  const bool listed = search_extension_list(eglQueryString(EGL_NO_DISPLAY, EGL_EXTENSIONS), extension);
  return listed ? reinterpret_cast<Function>(eglGetProcAddress(name)) : nullptr;
}

std::vector<EGLDeviceEXT> devices() {
  // With at most 64 devices, each has a bit in the uint64_t of wrapLXLOfflineGPUs().
  constexpr EGLint kMost = 64;
  const auto query = extension<PFNEGLQUERYDEVICESEXTPROC>("EGL_EXT_device_enumeration", "eglQueryDevicesEXT");
  std::vector<EGLDeviceEXT> all(kMost);
  EGLint count = 0;
  all.resize(query && query(kMost, all.data(), &count) ? static_cast<size_t>(count) : 0);
  return all;
}

const char* textOf(EGLDeviceEXT device, EGLint name) {
  const auto query = extension<PFNEGLQUERYDEVICESTRINGEXTPROC>("EGL_EXT_device_query", "eglQueryDeviceStringEXT");
  return query ? query(device, name) : nullptr;
}

// Initialises a display before each use: the application gets the same display from EGL, and may have terminated it.
EGLDisplay initialized(EGLDisplay display) {
  return display && eglInitialize(display, nullptr, nullptr) ? display : EGL_NO_DISPLAY;
}

}  // namespace

bool search_extension_list(const char* list, std::string_view name) {
  // The added spaces make only whole names match: "EGL_EXT_device_drm" isn't found in a list that
  // has just "EGL_EXT_device_drm_render_node".
  return list && (" " + std::string(list) + " ").find(" " + std::string(name) + " ") != std::string::npos;
}

EGLDisplay displayOfRenderer(uint32_t rendererID) {
  const std::vector<EGLDeviceEXT> all = devices();
  if (rendererID >= all.size()) return EGL_NO_DISPLAY;
  return initialized(eglGetPlatformDisplay(EGL_PLATFORM_DEVICE_EXT, all[rendererID], nullptr));
}

EGLDisplay defaultDisplay() {
  if (search_extension_list(eglQueryString(EGL_NO_DISPLAY, EGL_EXTENSIONS), "EGL_MESA_platform_surfaceless"))
    if (EGLDisplay display = initialized(eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, nullptr, nullptr)))
      return display;
  return displayOfRenderer(0);
}

}  // namespace wrapgl

uint64_t wrapLXLOfflineGPUs() {
  uint64_t offline = 0, bit = 1;
  for (EGLDeviceEXT device : wrapgl::devices()) {
    const char* extensions = wrapgl::textOf(device, EGL_EXTENSIONS);
    // An offline device can render, but lacks the file through which displays are set up.
    if (wrapgl::search_extension_list(extensions, "EGL_EXT_device_drm_render_node") &&
        wrapgl::textOf(device, EGL_DRM_RENDER_NODE_FILE_EXT) && !wrapgl::textOf(device, EGL_DRM_DEVICE_FILE_EXT))
      offline |= bit;
    // Moves on for online devices too, so bits keep matching IDs: if only the second of three is
    // offline, the result is 2.
    bit <<= 1;
  }
  return offline;
}
