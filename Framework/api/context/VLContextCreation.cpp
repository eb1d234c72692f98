// Makes contexts: chooses the renderer from the options, the settings and the machine.
#include "Velorin/VLContext.h"
#include "Velorin/context/context-settings.h"
#include "Velorin/context/opengl-context.h"
#include "Velorin/context/turn.h"
#include "core/log.h"
#include "core/settings.h"
#include "core/usage-event.h"
#include "device/object-cache.h"
#include "gpu/quarn-context.h"
#include "opencl/cl-context.h"
#include "opengl/gl-context.h"
#include "software/sw-context.h"

namespace {

constexpr const char* kInternalLabel = "org.velorin-Internal";
// Labels both the command queue and the context that is made on it.
const char* labelFor(const BWDictionary& options) { return options[kSkinframe] ? kInternalLabel : VL::kIdentifier; }

// These functions make the context of a backend. They return nil for unsupported options.
Ref<VL::Context> softwareContext(const BWDictionary& options, bool cpuOnly, const char* method) {
  // Options that can't be read end here, before a context exists. `cpuOnly` is set afterwards, as
  // chosenContext() decides it; the settings need a finished context and so are applied last.
  auto read = readContextOptions(options);
  if (!read) return nullptr;
  read->cpuOnly = cpuOnly;
  const auto context = make<VL::SWContext>(*read);
  applyContextSettings(*context, options, method);
  return context;
}

Ref<VL::Context> openCLContext(const BWDictionary& options, const char* method) {
  const auto read = readContextOptions(options);
  if (!read) return nullptr;
  const auto context = make<VL::CLModernContext>(*read);
  applyContextSettings(*context, options, method);
  return context;
}

Ref<VL::Context> contextOnQueue(const Ref<QRNCommandQueue>& queue, const BWDictionary& options, const char* method) {
  // A null queue is treated like unreadable options and gives nil, so contextOnDevice() can pass
  // on its new queue unchecked.
  const auto read = queue ? readContextOptions(options) : std::nullopt;
  if (!read) return nullptr;
  const auto context = make<VL::QuarnContext>(queue, labelFor(options), *read);
  applyContextSettings(*context, options, method);
  return context;
}

Ref<VL::Context> contextOnDevice(const Ref<QRNDevice>& device, const BWDictionary& options, const char* method) {
  return contextOnQueue(VLQuarnCommandQueueCreate(labelFor(options), device), options, method);
}

// Chooses the backend by the options and the machine. If nothing else runs, it is the software renderer, which then
// leaves no render to a GPU.
Ref<VL::Context> chosenContext(const BWDictionary& options, const char* method) {
  const Ref<BWObject> software = options[kVLContextUseSoftwareRenderer], quarn = options[kVLContextUseQuarnRenderer];
  // The value 2 is more than a switch: where Quarn runs, it gives a software renderer that isn't
  // limited to the CPU. Elsewhere the choice goes on below.
  if (software->intValue() == 2 && can_use_quarn()) return softwareContext(options, false, method);
  const bool askedForSoftware = asSwitch(software.get()) == true;
  // The setting, if present, overrides the option both ways: 'Y' wants the CPU, and another value
  // doesn't, even if the software renderer was asked for. A machine with neither Quarn nor
  // accelerated OpenGL wants the CPU regardless.
  const bool cpuWanted = (VL_USE_SW() ? VL_USE_SW() == 'Y' : askedForSoftware) ||
                         (!can_use_quarn() && !(canUseOpenGL() && VLGLIsAccelerated()));
  // Wanting the CPU leads to OpenCL, if that is usable there. If not, the choice goes on, so a
  // request for the software renderer can still end on a Quarn device.
  if (cpuWanted && VL::can_use_clsw()) return openCLContext(options, method);

  // A copy, because the priority may be added and the caller's options must stay unchanged.
  const auto all = make<BWDictionary>();
  all->addEntriesFrom(options);
  // Without OpenCL on the CPU, the device at low priority comes closest.
  if (askedForSoftware) all->set(kVLContextPriorityRequestLow, true);
  // An explicit option counts more than what the machine can do: false leads to OpenGL or software
  // even where Quarn runs, and true where it doesn't gives nil at the next check instead of
  // another renderer. Without the option, the machine decides.
  if (quarn ? !quarn->boolValue() : !can_use_quarn())
    return canUseOpenGL() ? openGLContext(nullptr, nullptr, *all, method) : softwareContext(options, true, method);
  if (!can_use_quarn()) return nullptr;
  const bool lowPower = asSwitch(options[kVLContextAllowLowPower].get()) == true;
  return contextOnDevice(VLQuarnCopyDefaultDevice({lowPower, !options[kSkinframe]->boolValue()}), *all, method);
}

}  // namespace

Ref<VLContext> VLContext::contextWithOptions(const Ref<BWDictionary>& options) {
  constexpr const char* kMethod = "initWithOptions";
  return _withInternalRepresentation(chosenContext(*options, kMethod), kMethod);
}

Ref<VLContext> VLContext::contextWithQRNDevice(const Ref<QRNDevice>& device, const Ref<BWDictionary>& options) {
  constexpr const char* kMethod = "contextWithQRNDevice";
  return _withInternalRepresentation(contextOnDevice(device, *options, kMethod), kMethod);
}

Ref<VLContext> VLContext::contextWithQRNCommandQueue(const Ref<QRNCommandQueue>& queue,
                                                     const Ref<BWDictionary>& options) {
  constexpr const char* kMethod = "contextWithQRNCommandQueue";
  const auto context = _withInternalRepresentation(contextOnQueue(queue, *options, kMethod), kMethod);
  // Makes clientCommandQueue() and description() show the queue, which they don't for one that the
  // library made.
  if (context) context->onClientQueue_ = true;
  return context;
}

// The last step for contexts made from options, a device or a queue: passes a nil on, logs and
// reports the creation, and wraps the internal context. `method` is kept as a bare pointer in the
// report, so it must be text that stays alive, such as a literal.
Ref<VLContext> VLContext::_withInternalRepresentation(Ref<VL::Context> context, const char* method) {
  if (!context) return nullptr;
  const auto index = static_cast<int32_t>(context->index());
  const std::string name = context->clientName();
  if ((VL_PRINT_TREE() && VL_PRINT_TREE_context(index, name.c_str())) ||
      (VL_PRINT_TIME() && VL_PRINT_TIME_context(index, name.c_str())))
    vl_logger_api().log(BWLog::Info, "Created VLContext (%{public}s context %{public}d%{public}s%{public}s)",
                        context->name(), index, name.empty() ? "" : ":", name);
  // The lambda holds its own reference to the context, so the std::move() at the end doesn't empty
  // it. The details are put together only when it is called.
  VL::reportUsage("CreateVLContext", [context, method, skinframe = name == kSkinframe]() -> Ref<BWDictionary> {
    return {{"contextMethod", method},
            {"cacheIntermediates", context->cacheVolatility() == -1 ? 0 : 1},
            {"workingFormat", VL::name_for_format(context->workingFormat)},
            {"backing", context->name()},
            {"skinframe", skinframe ? 1 : 0},
            {"device", context->is_cpu() ? std::string() : context->deviceName()}};
  });
  return make<VLContext>(std::move(context));
}

// Copies the internal context according to its class, so that the clone keeps the backend. The
// software renderer comes last and takes whatever no cast has matched. Nil without an internal
// context, or if the OpenGL one can't be cloned. The marks for a library context and for a
// client's queue aren't carried over.
Ref<VLContext> VLContext::_createClone() const {
  if (const auto* gpu = object_cast<VL::QuarnContext>(context_.get()))
    return make<VLContext>(make<VL::QuarnContext>(*gpu));
  if (const auto* cl = object_cast<VL::CLModernContext>(context_.get()))
    return make<VLContext>(make<VL::CLModernContext>(*cl));
  if (const auto* gl = object_cast<VL::GLContext>(context_.get())) {
    const Ref<VL::GLContext> clone = gl->clone();
    return clone ? make<VLContext>(clone) : nullptr;
  }
  return context_ ? make<VLContext>(make<VL::SWContext>(*context_)) : nullptr;
}

// A context of another backend is its own shadow. For Quarn, SWShadow() is called during a turn,
// so as not to run alongside a render, and each call wraps its result in a new VLContext.
Ref<VLContext> VLContext::_CPUShadow() {
  auto* gpu = object_cast<VL::QuarnContext>(context_.get());
  if (!gpu) return context_ ? Ref<VLContext>(this) : nullptr;
  Ref<VLContext> shadow;
  inTurn(*gpu, "_CPUShadow", [&] { shadow = make<VLContext>(gpu->SWShadow()); });
  return shadow;
}

Ref<VLContext> VLContext::_singletonContext() {
  // The reference is allocated and never freed, so no destructor runs for it at exit, when other
  // threads may still use the context. The language lets just one thread initialize a static.
  static const auto& context = *new Ref<VLContext>(_cachedContext("VLSingletonContext", nullptr));
  return context;
}

Ref<VLContext> VLContext::_cachedContext(const std::string& name, const Ref<BWDictionary>& options) {
  static auto& cache = *new VL::ObjectCache<VLContext, std::string>(256);
  // While a context of this name is cached, the options of later calls have no effect.
  if (auto found = cache.find(name)) return found;
  const auto all = make<BWDictionary>();
  all->addEntriesFrom(*options);
  // Set after the caller's entries, so that the name and the two settings below override them.
  all->set(kVLContextName, name);
  all->set(kVLContextCacheIntermediates, false);
  all->set(kVLContextAllowLowPower, true);
  if (auto made = contextWithOptions(all)) {
    // Marked before it enters the cache, so that no other thread finds it unmarked:
    // _renderInTurn() relies on the mark to give a clone to whoever finds the context busy.
    made->isLibrarys_ = true;
    cache.insert(name, made);
  }
  return cache.find(name);  // if two threads made a context each, both use the first one
}
