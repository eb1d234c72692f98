/*
 * Reaches OpenGL through the module libWrapGL.so, whose functions are looked up by name once and
 * kept in a table. The functions for contexts and renderers each build a Wrapper, which pairs that
 * table with an exit guard, and answer with null, false, zero or an empty list when either is
 * lacking. Handles that come back from the module are put into LXLContext objects, whose
 * destructor releases them. MacroContext holds a guard of its own from its construction to its
 * end, so that the context made current can be put back.
 */
#include "WrapGL/Wrapper.h"

#include "Basework/Log.h"
#include "Basework/Process/LeakedSingleton.h"
#include "Basework/Process/Module.h"
#include "Work/ProcessAffinity.h"

BW_CLASS_IMPLEMENT(LXLContext, BWObject)
BW_CLASS_IMPLEMENT(LXLPixelFormat, BWObject)

namespace {

constexpr BWLog kLog("org.velorin", "render");

// clang-format off
#define WRAPGL_ENTRY_POINTS(X) \
  X(GLIsUsable) X(GLIsAccelerated) X(GetCurrentContext) X(SetCurrentContext) X(GetMacroContext) X(GetFormatInfo) \
  X(LXLContextCreate) X(LXLContextForRendererIDAndDisplayMask) X(LXLContextGetTextureMemoryMegabytes) \
  X(LXLOfflineGPUs) X(LXLContextProfileVersion) X(LXLGetPixelFormat) X(MBGLContextRelease)
// clang-format on

struct EntryPoints {
// Each slot takes its type from the declaration in the module's header, so a changed signature
// reaches the callers here at compile time. The lookup by name checks no types, so library and
// header must match.
#define WRAPGL_SLOT(name) decltype(&::wrap##name) name;
  WRAPGL_ENTRY_POINTS(WRAPGL_SLOT)
#undef WRAPGL_SLOT
};

const EntryPoints* load(std::string& problem) {
  const std::string path = bwProductFile("libWrapGL.so");
  void* library = bwLoadModule("libWrapGL.so", problem);
  if (!library) return nullptr;
  // The search goes on after a missing function, so that the log names all that are missing and
  // not just the first. One is enough to reject the table, since callers use its slots without
  // testing them.
  bool complete = true;
  const auto find = [&]<class Function>(Function& slot, const char* name) {
    slot = reinterpret_cast<Function>(dlsym(library, name));
    if (slot) return;
    // dlerror() may return null even here, as a symbol can exist with a null value; hence the
    // empty string below.
    const char* reason = dlerror();
    kLog.log(BWLog::Error, "Missing %{public}s from %{public}s. %{public}s", name, path, reason ? reason : "");
    complete = false;
  };
  EntryPoints table;
#define WRAPGL_FIND(name) find(table.name, "wrap" #name);
  WRAPGL_ENTRY_POINTS(WRAPGL_FIND)
#undef WRAPGL_FIND
  if (!complete) return nullptr;
  const work::ProcessAffinity affinity;  // the driver starts threads, which inherit the affinity
  table.GLIsUsable();                    // loads the driver, and the driver its compiler
  return new EntryPoints(table);
}

// Null when the module can't be loaded or lacks a function. The reason travels from load to the
// second lambda through `problem`, which both capture by reference.
const EntryPoints* wrapper() {
  static BWLeakedSingleton<const EntryPoints> singleton;
  std::string problem;
  return singleton.get([&] { return load(problem); },
                       [&] {
                         kLog.log(BWLog::Error, "Unable to load library: %{public}s.\n", bwProductFile("libWrapGL.so"));
                         kLog.log(BWLog::Error, "%{public}s", problem);
                       });
}

// Gives access to the module during a single call, in which exit() doesn't end the driver. Construct one for each call.
class Wrapper {
 public:
  // Test this before using the arrow, which returns the table without a check and may return null.
  explicit operator bool() const { return entries_ && guard_; }
  const EntryPoints* operator->() const { return entries_; }

 private:
  // Members are initialised in the order of their declaration, so the module is loaded before the
  // guard is taken.
  const EntryPoints* const entries_ = wrapper();
  const OpenGLGuard guard_;
};

// The new object takes the handle over and releases it in its destructor, so pass only a handle
// that is the caller's to release. Null stays null.
Ref<LXLContext> adopted(wrapgl::Context* handle) { return handle ? make<LXLContext>(handle) : nullptr; }

}  // namespace

LXLContext::~LXLContext() {
  // When no access is granted below, as at exit, the handle is left unreleased.
  if (!handle_) return;
  if (const Wrapper gl; gl) gl->MBGLContextRelease(handle_);
}

Ref<LXLContext> LXLGetCurrentContext() {
  const Wrapper gl;
  return gl ? adopted(gl->GetCurrentContext()) : nullptr;
}

Ref<LXLPixelFormat> LXLGetPixelFormat(const Ref<LXLContext>& context) {
  const Wrapper gl;
  // An id of 0 stands for every failure: no module, no handle, or no answer from the module.
  const int32_t id = gl && context->handle() ? gl->LXLGetPixelFormat(context->handle()) : 0;
  return id ? make<LXLPixelFormat>(id) : nullptr;
}

bool VLGLIsUsable() {
  const Wrapper gl;
  return gl && gl->GLIsUsable();
}
bool VLGLIsAccelerated() {
  const Wrapper gl;
  return gl && gl->GLIsAccelerated();
}

// Takes no guard, because wrapGetFormatInfo only picks from fixed values and calls no driver.
GLFormatInfo VLGLGetFormatInfo(GLFormatIndex index) {
  GLFormatInfo info;
  if (wrapper()) wrapper()->GetFormatInfo(index, &info);
  return info;
}

Ref<LXLContext> VLLXLContextCreate(const Ref<LXLContext>& share, const Ref<LXLPixelFormat>& format) {
  const Wrapper gl;
  return gl ? adopted(gl->LXLContextCreate(share->handle(), format->configID())) : nullptr;
}

int32_t VLLXLContextProfileVersion(const LXLContext& context) {
  const Wrapper gl;
  return gl && context.handle() ? gl->LXLContextProfileVersion(context.handle()) : wrapgl::kNoProfile;
}

uint32_t VLLXLContextGetTextureMemoryMegabytes(const LXLContext& context) {
  const Wrapper gl;
  return gl && context.handle() ? gl->LXLContextGetTextureMemoryMegabytes(context.handle()) : 0;
}

std::vector<uint32_t> VLLXLOfflineGPUs() {
  const Wrapper gl;
  std::vector<uint32_t> renderers;
  uint64_t bits = gl ? gl->LXLOfflineGPUs() : 0;
  // Bit n stands for renderer n, so 0b101 gives the list 0, 2. The loop ends when no set bits
  // remain, which is at most 64 rounds.
  for (uint32_t id = 0; bits; ++id, bits >>= 1)
    if (bits & 1) renderers.push_back(id);
  return renderers;
}

Ref<LXLContext> VLLXLContextForRendererIDAndDisplayMask(uint32_t rendererID, const Ref<LXLContext>& share) {
  const Wrapper gl;
  return gl ? adopted(gl->LXLContextForRendererIDAndDisplayMask(rendererID, share->handle())) : nullptr;
}

// The initialisers depend on the order of the members in the class: guard_, context_ and before_
// must exist before commands_, whose call makes the context current and writes the former binding
// into before_.
MacroContext::MacroContext(const LXLContext& context)
    : context_(context.handle()),
      commands_(context_ && guard_ ? wrapper()->GetMacroContext(context_, &before_) : nullptr) {
  if (!commands_ && guard_)  // no message at exit, when objects are only released
    kLog.log(BWLog::Error, "Unable to get macro state for the GLContext: %{public}p.\n",
             static_cast<const void*>(&context));
}

MacroContext::~MacroContext() {
  // Calls the table directly, since guard_ is a member and is destroyed only after this body.
  // Without commands, there is no binding to restore.
  if (commands_) wrapper()->SetCurrentContext(context_, &before_);
}

GLint MacroContext::integer(GLenum name) const {
  // glGetIntegerv writes as many values as the state has, for example four for GL_VIEWPORT, so ask
  // for no state with more than four. The result is the first, or 0 if the call fails and writes
  // nothing.
  GLint values[4] = {};
  commands_->GetIntegerv(name, values);
  return values[0];
}

bool MacroContext::hadError() const {
  constexpr int kKindsOfError = 8;  // a limit, because a lost context reports errors for ever
  int count = 0;
  while (count < kKindsOfError && commands_->GetError() != GL_NO_ERROR) ++count;
  // Each GetError call takes away one recorded error, so the loop drains them and the next call
  // starts afresh. Any count above zero converts to true.
  return count;
}
