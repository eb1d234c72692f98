// Creates contexts, and makes them current for one operation at a time. None is left current on a thread.
#include <unistd.h>

#include <cstdio>
#include <memory>
#include <mutex>

#include "WrapGL/Module.h"
#include "WrapGL/Module/Displays.h"

// A child of fork() lacks the threads of a driver that its parent has started, and would wait for them for ever.
static bool driverIsHere() {
  // Set by the first call, so a child that is forked before any call counts as a starter itself.
  static const pid_t starter = getpid();
  return getpid() == starter;
}

// A context with the display and surfaces to make it current with. The mutex is held for a whole
// operation, from wrapGetMacroContext() to wrapSetCurrentContext(), and is recursive so that a
// thread can nest operations on the same context.
struct wrapgl::Context {
  const Binding binding;
  const bool owned;  // false for an application's context
  const int32_t profile;
  std::recursive_mutex operation;

  ~Context() {
    if (owned && driverIsHere()) eglDestroyContext(binding.display, binding.context);
  }
};

using wrapgl::Binding;
using wrapgl::Context;

namespace {

constexpr GLCommands kCommands = {
#define WRAPGL_ADDRESS(name) &gl##name,
    WRAPGL_COMMANDS(WRAPGL_ADDRESS)
#undef WRAPGL_ADDRESS
};

Binding current() {
  return {eglGetCurrentDisplay(), eglGetCurrentContext(), eglGetCurrentSurface(EGL_DRAW),
          eglGetCurrentSurface(EGL_READ)};
}

std::string_view textOf(GLenum name) {
  const auto* text = reinterpret_cast<const char*>(glGetString(name));
  return text ? text : "";
}

// The version of the current context: 33 for 3.3, and 0 for OpenGL ES, whose text begins with words.
int currentVersion() {
  // Each %1d takes a single digit, so "4.6.0" gives 46.
  int major = 0, minor = 0;
  return std::sscanf(textOf(GL_VERSION).data(), "%1d.%1d", &major, &minor) == 2 ? 10 * major + minor : 0;
}

int32_t currentProfile() {
  const int version = currentVersion();
  GLint mask = 0;
  // The mask exists since OpenGL 3.2. Asking an older context would leave an error in it for the
  // application to find; its mask stays 0, which counts as legacy.
  if (version >= 32) glGetIntegerv(GL_CONTEXT_PROFILE_MASK, &mask);
  return !version                             ? wrapgl::kNoProfile
         : mask & GL_CONTEXT_CORE_PROFILE_BIT ? wrapgl::kCoreProfile
                                              : wrapgl::kLegacyProfile;
}

// Skips `f` without notice if the context is null or can't become current, so callers give their
// results a default first.
template <class F>
void whileCurrent(Context* context, const F& f) {
  Binding before;
  if (!context || !wrapGetMacroContext(context, &before)) return;
  f();
  wrapSetCurrentContext(context, &before);
}

Context* create(EGLDisplay display, const Context* share, int32_t configID) {
  if (!display) return nullptr;
  EGLConfig config = EGL_NO_CONFIG_KHR;
  EGLint count = 0;
  const EGLint wanted[] = {EGL_CONFIG_ID, configID, EGL_NONE};
  // The call also succeeds when nothing matches, hence the look at `count`. An ID of 0 skips the
  // search and makes a context without a configuration.
  if (configID && (!eglChooseConfig(display, wanted, &config, 1, &count) || !count)) return nullptr;

  const EGLint attributes[] = {EGL_CONTEXT_MAJOR_VERSION,
                               3,
                               EGL_CONTEXT_MINOR_VERSION,
                               3,
                               EGL_CONTEXT_OPENGL_PROFILE_MASK,
                               EGL_CONTEXT_OPENGL_COMPATIBILITY_PROFILE_BIT,
                               EGL_NONE};
  // The bound API decides what kind of context eglCreateContext() makes, and it is state of the
  // thread. It is put back whether or not that succeeds, or the application's next context could
  // be of the wrong kind.
  const EGLenum hostsAPI = eglQueryAPI();
  if (!eglBindAPI(EGL_OPENGL_API)) return nullptr;
  EGLContext made = eglCreateContext(display, config, share ? share->binding.context : EGL_NO_CONTEXT, attributes);
  eglBindAPI(hostsAPI);
  return made ? new Context{{display, made}, true, wrapgl::kLegacyProfile} : nullptr;
}

struct Driver {
  bool usable = false, accelerated = false;
};
// Tries the driver once, with a context that is destroyed right after, and keeps the answer. Both
// values stay false if no context can be made or become current. Mesa's software renderers count
// as usable, but not as accelerated.
const Driver& driver() {
  static const Driver found = [] {
    Driver d;
    const std::unique_ptr<Context> probe(wrapLXLContextCreate(nullptr, 0));
    whileCurrent(probe.get(), [&] {
      const std::string_view name = textOf(GL_RENDERER);
      d = {true, name.find("llvmpipe") == name.npos && name.find("softpipe") == name.npos};
    });
    return d;
  }();
  return found;
}

}  // namespace

bool wrapGLIsUsable() { return driverIsHere() && driver().usable; }
bool wrapGLIsAccelerated() { return driverIsHere() && driver().accelerated; }

Context* wrapGetCurrentContext() {
  // The profile is read now, while the context is sure to be current. The caller owns the result,
  // but releasing it leaves the application's context alone.
  return eglGetCurrentContext() ? new Context{current(), false, currentProfile()} : nullptr;
}

// On success the mutex stays locked, so each such call needs one wrapSetCurrentContext() on the
// same thread. On failure `operation` unlocks it, and there is nothing to end.
const GLCommands* wrapGetMacroContext(Context* context, Binding* before) {
  if (!driverIsHere()) return nullptr;
  std::unique_lock operation(context->operation);
  const Binding& b = context->binding;
  *before = current();
  if (before->context != b.context && !eglMakeCurrent(b.display, b.draw, b.read, b.context)) return nullptr;
  operation.release();
  return &kCommands;
}

// EGL flushes a context that stops being current.
void wrapSetCurrentContext(Context* ending, const Binding* before) {
  const std::lock_guard operation(ending->operation, std::adopt_lock);
  if (before->context == ending->binding.context) return;
  // If nothing was current before, or it can't be restored, the thread is left without a context.
  // Otherwise this one would stay bound here, and no other thread could make it current.
  if (!before->context || !eglMakeCurrent(before->display, before->draw, before->read, before->context))
    eglMakeCurrent(ending->binding.display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
}

Context* wrapLXLContextCreate(const Context* share, int32_t configID) {
  if (!driverIsHere()) return nullptr;
  // Contexts can share objects only within one display, so that of `share` takes precedence.
  return create(share ? share->binding.display : wrapgl::defaultDisplay(), share, configID);
}

Context* wrapLXLContextForRendererIDAndDisplayMask(uint32_t rendererID, const Context* share) {
  return driverIsHere() ? create(wrapgl::displayOfRenderer(rendererID), share, 0) : nullptr;
}

uint32_t wrapLXLContextGetTextureMemoryMegabytes(Context* context) {
  GLint kilobytes = 0;
  whileCurrent(context, [&] {
    if (wrapgl::search_extension_list(textOf(GL_EXTENSIONS).data(), "GL_NVX_gpu_memory_info"))
      glGetIntegerv(GL_GPU_MEMORY_INFO_DEDICATED_VIDMEM_NVX, &kilobytes);
  });
  // The extension tells kilobytes: 8388608 >> 10 = 8192. Without it the result is 0.
  return static_cast<uint32_t>(kilobytes) >> 10;
}

int32_t wrapLXLContextProfileVersion(const Context* context) { return context->profile; }

int32_t wrapLXLGetPixelFormat(const Context* context) {
  EGLint id = 0;
  // `id` stays 0 if the query fails, which reads like a context without a configuration.
  eglQueryContext(context->binding.display, context->binding.context, EGL_CONFIG_ID, &id);
  return id;
}

// No operation may be under way, as the mutex goes too.
void wrapMBGLContextRelease(Context* context) { delete context; }
