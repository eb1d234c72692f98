// OpenGL contexts that applications pass to the library: those of EGL, for desktop OpenGL. The library links with
// neither, but loads a module when the first of these functions is called.
#pragma once
#include "Basework/Object.h"

namespace wrapgl {
struct Context;
}

class LXLContext : public BWObject {
  BW_CLASS(LXLContext)
  LXLContext() = default;
  explicit LXLContext(wrapgl::Context* handle) : handle_(handle) {}  // takes ownership of the handle
  wrapgl::Context* handle() const { return handle_; }

 protected:
  ~LXLContext() override;

 private:
  wrapgl::Context* const handle_ = nullptr;
};

// The EGL configuration that a context was made with.
class LXLPixelFormat : public BWObject {
  BW_CLASS(LXLPixelFormat)
  LXLPixelFormat() = default;
  explicit LXLPixelFormat(int32_t configID) : configID_(configID) {}
  int32_t configID() const { return configID_; }

 private:
  const int32_t configID_ = 0;
};

// Returns the context that is current on this thread, with its display and surfaces, or nil. They stay the
// application's, and must outlive everything that is made with them.
Ref<LXLContext> LXLGetCurrentContext();
Ref<LXLPixelFormat> LXLGetPixelFormat(const Ref<LXLContext>&);  // nil for a context that was made without one
