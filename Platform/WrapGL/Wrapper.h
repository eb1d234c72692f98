// The library's way to OpenGL. Without the wrapper, or without a driver, nothing is usable and no context is made.
#pragma once
#include <vector>

#include "Basework/ExitGuard.h"
#include "WrapGL/Context.h"
#include "WrapGL/Module.h"

using OpenGLGuard = BWExitGuard<class OpenGL>;

bool VLGLIsUsable();       // there is a driver for OpenGL 3.3 that needs no window
bool VLGLIsAccelerated();  // and it doesn't draw with the processor
GLFormatInfo VLGLGetFormatInfo(GLFormatIndex);

// A context without a framebuffer. One that shares objects with another is made on that one's display.
Ref<LXLContext> VLLXLContextCreate(const Ref<LXLContext>& share, const Ref<LXLPixelFormat>&);
int32_t VLLXLContextProfileVersion(const LXLContext&);              // kNoProfile when it isn't for desktop OpenGL
uint32_t VLLXLContextGetTextureMemoryMegabytes(const LXLContext&);  // 0 when the driver doesn't tell

// Renderers are numbered as EGL lists its devices. Offline ones have nothing to which a display could be connected.
std::vector<uint32_t> VLLXLOfflineGPUs();
Ref<LXLContext> VLLXLContextForRendererIDAndDisplayMask(uint32_t rendererID, const Ref<LXLContext>& share);

// One operation on a context, which is current on this thread for so long: `if (const MacroContext gl(c); gl)
// gl->Finish();`. Then what was current before is so again. Operations nest, and those of other threads wait, so one
// holds nothing but OpenGL commands. False, with a message in the log, when the context is current on another thread or
// is gone, in a child of fork(), and when the process ends.
class MacroContext {
 public:
  explicit MacroContext(const LXLContext&);
  ~MacroContext();
  MacroContext(const MacroContext&) = delete;
  MacroContext& operator=(const MacroContext&) = delete;

  explicit operator bool() const { return commands_; }
  const GLCommands* operator->() const { return commands_; }
  GLint integer(GLenum name) const;
  bool hadError() const;  // since this was last asked; never of a client's context, whose errors are the client's

 private:
  const OpenGLGuard guard_;
  wrapgl::Context* const context_;
  wrapgl::Binding before_;
  const GLCommands* const commands_;
};
