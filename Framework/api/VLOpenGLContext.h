#pragma once
#include "Velorin/VLContext.h"
#include "WrapGL/Context.h"

// A context that draws into the framebuffer of your own OpenGL context. drawImage() puts its rectangle where the
// modelview and projection matrices of that context say, with its viewport, tests and blending, and leaves its state as
// it was. It fails, with a message in the log, while that context is current on another thread.
class VLOpenGLContext : public VLContext {
  BW_CLASS(VLOpenGLContext)
  VLOpenGLContext() = default;
  static Ref<VLOpenGLContext> contextWithLXLContext(const Ref<LXLContext>&, const Ref<LXLPixelFormat>&,
                                                    const Ref<BWDictionary>& options = nullptr);
  // Not supported: always nil, with a message in the log.
  static Ref<VLOpenGLContext> contextWithLXLSContext(const void*, const void* pixelFormat,
                                                     const Ref<BWDictionary>& options = nullptr);

 private:
  using VLContext::VLContext;
  template <class T, class... A>
  friend Ref<T> make(A&&...);
};
