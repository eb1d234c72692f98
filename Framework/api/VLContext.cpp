/*
 * Creates rendering contexts, on the GPU through Quarn or in software, and passes settings, limits
 * and cache requests on to the internal context that does the work. Creation runs in one
 * direction: the options are read, a backend is chosen, the remaining settings are applied, and
 * the result is logged, reported and wrapped. Two kinds of shared context are kept for the life of
 * the process, a single one and a set found by name. Renders, changes of settings and the clearing
 * of caches all hold the same lock, so none of them overlaps another on one context.
 */
#include "Velorin/VLContext.h"

#include "Velorin/private/context-settings.h"
#include "color/color-space.h"
#include "core/print.h"
#include "core/timer.h"
#include "core/usage-event.h"
#include "gpu/quarn-context.h"
#include "render/object-cache.h"
#include "render/surface-cache.h"
#include "software/sw-context.h"

BW_CLASS_IMPLEMENT(VLContext, BWObject)

VLContext::VLContext() = default;
VLContext::VLContext(Ref<VL::Context> context) : context_(std::move(context)) {}
VLContext::~VLContext() = default;

Ref<VLContext> VLContext::contextWithOptions(const Ref<BWDictionary>& options) {
  constexpr const char *kMethod = "initWithOptions", *kLabel = "Velorin";
  const auto read = readContextOptions(*options);
  // Unusable options end here, before a device or a command queue has been made.
  if (!read) return nullptr;
  Ref<VL::Context> context;
  // Software is used on request, and also as the fallback when Quarn can't be used. An absent or
  // zero option is therefore no promise of a GPU.
  if ((*options)[kVLContextUseSoftwareRenderer]->intValue() || !can_use_quarn())
    context = make<VL::SWContext>(*read);
  else
    context = make<VL::QuarnContext>(VLQuarnCommandQueueCreate(kLabel, VLQuarnCopyDefaultDevice()), kLabel, *read);
  // Has to come before the wrapping, because the log line and the usage report there read the
  // context's name, working format and cache setting.
  applyContextSettings(*context, *options, kMethod);
  return _withInternalRepresentation(context, kMethod);
}

Ref<VLContext> VLContext::_withInternalRepresentation(Ref<VL::Context> context, const char* method) {
  if (!context) return nullptr;
  const auto index = static_cast<int32_t>(context->index());
  const std::string& name = context->clientName;
  // Either kind of printing is enough for the message. The index and the name go along so that the
  // choice can depend on the single context.
  if ((VL_PRINT_TREE() && VL_PRINT_TREE_context(index, name.c_str())) ||
      (VL_PRINT_TIME() && VL_PRINT_TIME_context(index, name.c_str())))
    vl_logger_api().log(BWLog::Info, "Created VLContext (%{public}s context %{public}d%{public}s%{public}s)",
                        context->name(), index, name.empty() ? "" : ":", name);
  // The block holds its own reference to the context but only the pointer to the method's name, so
  // callers should pass a string literal. That own reference also keeps the block valid after the
  // move below.
  VL::reportUsage("CreateVLContext", [context, method]() -> Ref<BWDictionary> {
    return {{"contextMethod", method},
            {"cacheIntermediates", context->cacheVolatility() == -1 ? 0 : 1},
            {"workingFormat", VL::name_for_format(context->workingFormat)},
            {"backing", context->name()},
            {"device", context->is_cpu() ? std::string() : context->deviceName()}};
  });
  return make<VLContext>(std::move(context));
}

// Nil for a context of any backend other than these two.
Ref<VLContext> VLContext::_createClone() const {
  if (auto* gpu = object_cast<VL::QuarnContext>(context_.get()))
    return make<VLContext>(make<VL::QuarnContext>(static_cast<const VL::Context&>(*gpu), gpu->label()));
  // The cast to the base class selects construction from general settings. Without it, the single
  // argument would have the derived type and could select a copy constructor instead.
  auto* software = object_cast<VL::SWContext>(context_.get());
  return software ? make<VLContext>(make<VL::SWContext>(static_cast<const VL::Context&>(*software))) : nullptr;
}

Ref<VLContext> VLContext::_singletonContext() {
  // Made once, on first use, even if several threads arrive together. The Ref is allocated and
  // never freed, so code that runs while the process exits can still use it. If creation fails,
  // nil is kept too.
  static const auto& context = *new Ref<VLContext>(contextWithOptions({{kVLContextName, "VLSingletonContext"},
                                                                       {kVLContextCacheIntermediates, false},
                                                                       {kVLContextAllowLowPower, true}}));
  return context;
}

Ref<VLContext> VLContext::_cachedContext(const std::string& name, const Ref<BWDictionary>& options) {
  static auto& cache = *new VL::ObjectCache<VLContext, std::string>(256);
  // Only the name is compared. When a context of that name is found, the options of this call have
  // no effect.
  if (auto found = cache.find(name)) return found;
  // Works on a new dictionary, so the caller's stays unchanged. The three entries set afterwards
  // win over the caller's values for the same keys.
  const auto all = make<BWDictionary>();
  all->addEntriesFrom(*options);
  all->set(kVLContextName, name);
  all->set(kVLContextCacheIntermediates, false);
  all->set(kVLContextAllowLowPower, true);
  // A failure isn't stored, so the next call with this name tries again.
  if (auto made = contextWithOptions(all)) cache.insert(name, made);
  return cache.find(name);  // the first one, when two threads made one each
}

// Settings.

VLFormat VLContext::workingFormat() const { return context_ ? context_->workingFormat : 0; }
Ref<LXColorSpace> VLContext::workingColorSpace() const { return context_ ? context_->workingColorSpace() : nullptr; }
Ref<LXColorSpace> VLContext::defaultWorkingColorSpace() { return VL::Context::defaultWorkingSpace(); }
Ref<LXColorSpace> VLContext::defaultRGBColorSpace() { return VL::Context::defaultOutputRGBSpace(); }
Ref<LXColorSpace> VLContext::defaultGrayColorSpace() { return VL::Context::defaultOutputGraySpace(); }
uint32_t VLContext::identifier() const { return context_ ? context_->index() : 0; }

Ref<BWObject> VLContext::objectForKey(std::string_view key) const {
  return context_ ? contextSetting(*context_, key, "objectForKey") : nullptr;
}
void VLContext::setObject(Any value, std::string_view key) {
  if (!context_) return;
  const std::lock_guard turn(turn_);  // a render keeps the settings that it started with
  changeContextSetting(*context_, key, value, "setObject");
}

uint64_t VLContext::maximumInputImageSize() const { return context_ ? context_->max_input_image_size() : 0; }
uint64_t VLContext::maximumOutputImageSize() const { return context_ ? context_->max_output_image_size() : 0; }
static LXSize square(uint64_t side) { return {static_cast<double>(side), static_cast<double>(side)}; }
LXSize VLContext::inputImageMaximumSize() const { return square(maximumInputImageSize()); }
LXSize VLContext::outputImageMaximumSize() const { return square(maximumOutputImageSize()); }

// Waits for a render in progress to end, since that render holds the lock.
void VLContext::clearCaches() {
  if (!context_) return;
  const std::lock_guard turn(turn_);
  context_->clear_caches();
}
// Takes no lock on purpose: the render to be cancelled holds it until it ends, so a caller that
// waited for it would set the flag too late.
void VLContext::abort() {
  if (context_) context_->setAbortflag(true);
}

// Needs an internal context, which isn't checked here.
void VLContext::_renderInTurn(const std::function<void()>& render) {
  constexpr uint32_t kFrameBegins = 0x2b420004, kFrameEnds = 0x2b420008;
  const std::lock_guard turn(turn_);
  const uint32_t index = context_->index();
  // The new frame isn't counted yet, hence the + 1. The closing trace uses the number as it is, so
  // the two agree only if the render advances it by one: from 7, both say 8.
  if (VL_KDEBUG()) VL::tracePoint(kFrameBegins, index, context_->frameNumber + 1);
  {
    // The inner braces end this interval right after the render, before the closing trace and
    // endFrame().
    const VL::Signpost interval(vl_signpost_log_render(), VL::signpostID(index, 0), "render_lock", "frame %lu",
                                context_->frameNumber + 1);
    render();
  }
  if (VL_KDEBUG()) VL::tracePoint(kFrameEnds, index, context_->frameNumber);
  // Still under the lock, so the next render can't begin before this frame is closed.
  context_->endFrame();
}

std::string VLContext::description() const {
  if (!context_) return BWObject::description();
  const VL::Context& c = *context_;
  std::string text = bwFormat("<VLContext: %p (%s %d)>\n", this, c.name(), c.index());
  // Indents and ends each line of the report; the format must take exactly one value.
  const auto line = [&](const char* format, const auto& value) { text += "    " + bwFormat(format, value) + "\n"; };
  if (!c.clientName.empty()) line("name: %s", c.clientName);
  line("cacheIntermediates: %s", c.cacheVolatility() == -1 ? "no" : "yes");
  // A priority outside -1 to 1 has no word here, so its line is left out.
  if (const int32_t p = c.priority(); p >= -1 && p <= 1)
    line("priority: %s", p < 0 ? "low" : p > 0 ? "high" : "default");
  line("workingSpace: %s", VL::description_cs(c.workingColorSpace(), true));
  line("workingFormat: %s", VL::name_for_format(c.workingFormat));
  if (c.lossyIntermediates()) line("lossyIntermediates: %s", "true");
  line("downsampleQuality: %s", c.downsampleQuality() ? "High" : "Low");
  // The shift turns bytes into whole megabytes and drops the rest: 1,572,864 bytes, or 1.5 MB, are
  // shown as 1. The memory limit below is already in megabytes, and 0 omits its line.
  line("maxRenderLoad: %ld MB", c.max_render_load_bytes() >> 20);
  if (c.memoryLimitMB) line("memoryLimit: %ld MB", c.memoryLimitMB);
  return text;
}

// Takes no context, because the numbers belong to the whole process: a reset for one measurement
// also discards what other code was counting.
void VLContextCache::resetStatistics() { VL::ResetCacheStatistics(); }
uint64_t VLContextCache::peakNonVolatileSize() { return VL::GetSurfaceCachePeakNonVolatileSize(); }
uint64_t VLContextCache::currentNonVolatileSize() { return VL::GetSurfaceCacheNonVolatileSize(); }
uint64_t VLContextCache::countAllocated() { return VL::GetSurfaceCacheCountAllocated(); }
float VLContextCache::fillTime() { return VL::GetSurfaceCacheFillTime(); }
Ref<BWArray> VLContextCache::peakNonVolatileList() { return VL::CopyPeakNonVolatileList(); }
