// The entry points of libWrapGL.so, which alone links with EGL and OpenGL. Wrapper.h tells what they are for.
#pragma once
#include "Basework/Export.h"
#include "WrapGL/Commands.h"

namespace wrapgl {

struct Context;

// The context that is current on a thread, with its display and surfaces, as EGL's handles.
struct Binding {
  void *display = nullptr, *context = nullptr, *draw = nullptr, *read = nullptr;
};

inline constexpr int32_t kLegacyProfile = 0x1000, kCoreProfile = 0x3200, kNoProfile = -1;

}  // namespace wrapgl

extern "C" {
BW_EXPORT bool wrapGLIsUsable();
BW_EXPORT bool wrapGLIsAccelerated();
BW_EXPORT wrapgl::Context* wrapGetCurrentContext();
// Begins an operation and notes what was current before it; null when the context can't become current.
BW_EXPORT const GLCommands* wrapGetMacroContext(wrapgl::Context*, wrapgl::Binding* before);
// Ends the operation, and makes current what was so before.
BW_EXPORT void wrapSetCurrentContext(wrapgl::Context* ending, const wrapgl::Binding* before);
BW_EXPORT void wrapGetFormatInfo(GLFormatIndex, GLFormatInfo*);
BW_EXPORT wrapgl::Context* wrapLXLContextCreate(const wrapgl::Context* share, int32_t configID);
BW_EXPORT wrapgl::Context* wrapLXLContextForRendererIDAndDisplayMask(uint32_t rendererID, const wrapgl::Context* share);
BW_EXPORT uint32_t wrapLXLContextGetTextureMemoryMegabytes(wrapgl::Context*);
BW_EXPORT uint64_t wrapLXLOfflineGPUs();  // one bit for each renderer, which is set if it is offline
BW_EXPORT int32_t wrapLXLContextProfileVersion(const wrapgl::Context*);
BW_EXPORT int32_t wrapLXLGetPixelFormat(const wrapgl::Context*);
BW_EXPORT void wrapMBGLContextRelease(wrapgl::Context*);
}
