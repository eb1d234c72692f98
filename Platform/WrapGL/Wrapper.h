// The library's access to OpenGL, by the module libWrapGL.so. Without that or a driver, no context can be made.
#pragma once
#include <vector>

#include "Basework/Process/ExitGuard.h"
#include "WrapGL/Context.h"
#include "WrapGL/Module.h"

using OpenGLGuard = BWExitGuard<class OpenGL>;

bool VLGLIsUsable();       // whether there is a driver for OpenGL 3.3 that needs no window
bool VLGLIsAccelerated();  // whether that driver renders on a GPU
GLFormatInfo VLGLGetFormatInfo(GLFormatIndex);

// Creates a context without a framebuffer. A context that shares objects with another one uses its display.
Ref<LXLContext> VLLXLContextCreate(const Ref<LXLContext>& share, const Ref<LXLPixelFormat>&);
int32_t VLLXLContextProfileVersion(const LXLContext&);              // kNoProfile when it isn't for desktop OpenGL
uint32_t VLLXLContextGetTextureMemoryMegabytes(const LXLContext&);  // 0 when the driver doesn't tell

// Renderers are numbered as EGL lists its devices. Offline ones have nothing to which a display could be connected.
std::vector<uint32_t> VLLXLOfflineGPUs();
Ref<LXLContext> VLLXLContextForRendererIDAndDisplayMask(uint32_t rendererID, const Ref<LXLContext>& share);

// Makes a context current on this thread for one operation: `if (const MacroContext gl(c); gl) gl->Finish();`. The
// destructor restores the context that was current before. Operations can be nested. Other threads wait for the
// context, so do nothing but call OpenGL meanwhile. False in a child of fork(), or if the context is lost or current on
// another thread, with a message in the log; and when the process exits.
class MacroContext {
 public:
  explicit MacroContext(const LXLContext&);
  ~MacroContext();
  MacroContext(const MacroContext&) = delete;
  MacroContext& operator=(const MacroContext&) = delete;

  explicit operator bool() const { return commands_; }
  const GLCommands* operator->() const { return commands_; }
  GLint integer(GLenum name) const;
  // Whether an OpenGL error occurred since the last call. Not for applications' contexts, as it clears their errors.
  bool hadError() const;

 private:
  const OpenGLGuard guard_;
  wrapgl::Context* const context_;
  wrapgl::Binding before_;
  const GLCommands* const commands_;
};
