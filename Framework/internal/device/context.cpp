/*
 * Implements what render contexts of any backend share: settings, frames and aborts, turns,
 * default colour spaces, format choice, memory limits and access to the caches. Settings that
 * aren't atomic pass through setting() and change(), which use one lock. beginFrame() advances the
 * frame counter that the abort tests compare against, and endFrame() lets surfaces of the frame be
 * evicted. A context can own a shadow, which is brought up to date under the shadow's own turn
 * each time it is asked for with a maker.
 */
#include "device/context.h"

#include <algorithm>
#include <cstring>

#include "Lattix/ColorSpace.h"
#include "core/held-turns.h"
#include "core/host.h"
#include "core/log.h"
#include "core/settings.h"
#include "device/context-caches.h"
#include "device/surface-cache.h"
#include "format/swizzle.h"
#include "kernel/kernel.h"

namespace VL {

ContextOptions::ContextOptions() = default;
ContextOptions::ContextOptions(const ContextOptions&) = default;
ContextOptions::~ContextOptions() = default;

template <class T>
T Context::setting(const T& setting) const {
  // The return value is copied before the guard goes, so callers get a copy that later changes
  // don't touch.
  const std::lock_guard guard(settingsLock_);
  return setting;
}
template <class T>
void Context::change(T& setting, T to) {
  const std::lock_guard guard(settingsLock_);
  // After the swap the old value sits in the parameter, which outlives the guard, so it is
  // released without the lock held.
  std::swap(setting, to);
}

static std::atomic<uint32_t> lastContext{0};

static PixelFormat working_format(PixelFormat asked) {
  // A nonzero setting overrides the format that was asked for, in copied contexts too.
  const auto forced = static_cast<PixelFormat>(VL_WORKING_FORMAT());
  return forced ? forced : asked;
}

// Takes either ContextOptions or another Context, since both name these members alike.
Context::Context(const auto& fixed, uint32_t index)
    : workingFormat(working_format(fixed.workingFormat)),
      outputPremultiplied(fixed.outputPremultiplied),
      allowLowPower(fixed.allowLowPower),
      cpuOnly(fixed.cpuOnly),
      memoryLimitMB(fixed.memoryLimitMB),
      intermediateMemoryTargetMB(fixed.intermediateMemoryTargetMB),
      surfacePoolId(fixed.surfacePoolId),
      index_(index),
      caches_(std::make_unique<ContextCaches>()) {}

Context::Context(const ContextOptions& o) : Context(o, ++lastContext) {
  output_ = o.outputColorSpace ? o.outputColorSpace : LXColorSpaceCreateDeviceRGB();
  if (o.colorManaged) working_ = o.workingColorSpace ? o.workingColorSpace : defaultWorkingSpace();
}

Context::Context(const Context& o) : Context(o, ++lastContext) { copySettings(o); }

// Each getter of `o` releases its lock before change() takes the one here, so the two locks are
// never held together. The transform, bounds and blending flag are not copied.
void Context::copySettings(const Context& o) {
  setClientName(o.clientName());
  change(output_, o.outputColorSpace());
  change(working_, o.workingColorSpace());
  lxContext_ = o.lxContext_;
  allowClampToAlpha_ = o.allowClampToAlpha();
  hlgOpticalScale_ = o.HLGOpticalScale();
  quality_ = o.quality();
  downsampleQuality_ = o.downsampleQuality();
  cacheVolatility_ = o.cacheVolatility();
  others_ = o.others_;
  // The count is copied, not read anew, so an abort that `o` has yet to take into account also
  // counts here.
  othersSeen_ = o.othersSeen_.load();
  abortsForGood_ = o.abortsForGood_;
}

Context::~Context() { PurgeCacheEntriesForContext(index_); }

void Context::beginFrame(const LXRect& rect) {
  ++frameNumber;
  renderRect = rect;
  tileCounter = 0;
  choices.clear();
  // aborted_ holds the number of the aborted frame, so advancing makes an old abort stale: after
  // an abort in frame 2, frame 3 no longer matches. Counting starts at 1, which leaves 0 to mean
  // no abort.
  ++frame_;
  // Aborts from before this frame are forgotten here. With abortsForGood_ the count from
  // abortWith() stays, so a single abort of the other context holds for all later frames.
  if (!abortsForGood_) othersSeen_ = othersAborts();
}
void Context::abortWith(const Context& other, bool forGood) {
  // Sharing the counter keeps it valid even if `other` is destroyed. It must be set before the
  // next line, which reads through it.
  others_ = other.aborts_;
  othersSeen_ = othersAborts();
  abortsForGood_ = forGood;
}
void Context::refuse(std::string reason) {
  vl_logger_render().log(BWLog::Error, "%{public}s", reason);
  if (refusal.empty()) refusal = std::move(reason);
}
std::function<bool()> Context::abortTest() const {
  // The frame and count are captured by value: an abort in frame 5 still shows in that frame's
  // test once frame 6 has begun. The Ref keeps the context alive as long as the test.
  return [self = Ref<const Context>(this), frame = frame_.load(), seen = othersSeen_.load()] {
    return self->aborted_ == frame || self->othersAborts() != seen;
  };
}
Context::Turn Context::takeTurn() {
  Turn turn(turn_, std::try_to_lock);
  if (turn) return turn;
  // The wait object lives until lock() returns. If it tests false, the turn comes back unlocked,
  // so callers must check it.
  if (const TurnWait wait(index_); wait) turn.lock();
  return turn;
}
void Context::endFrame() { RegularizePriorityForContextEntries(index_); }

void Context::AbortIfUnhandledError(const std::string& description) {
  // The match is on the message text, ignoring case, so rewording that message would silence this
  // log.
  if (strcasestr(description.c_str(), "Render failed because of failure to allocate intermediate."))
    vl_logger_render().log(BWLog::Fault, "%{public}s", description);
}

Ref<Context> Context::shadow() const {
  const std::lock_guard guard(shadowLock_);
  return shadow_;
}

Ref<Context> Context::shadow(const std::function<Ref<Context>()>& make) {
  // The lambda drops shadowLock_ before the wait for the turn below, so shadow() isn't blocked
  // meanwhile. `make` runs under the lock and must not call shadow() on this context.
  const Ref<Context> other = [&] {
    const std::lock_guard guard(shadowLock_);
    return shadow_ ? shadow_ : shadow_ = make();
  }();
  const auto turn = other ? other->takeTurn() : Turn();
  // Null means that `make` gave nothing or that waiting for the turn was refused. On success the
  // turn ends with this function, so a caller that renders must take it again.
  if (!turn) return nullptr;
  other->copySettings(*this);
  other->choices = choices;
  other->setPriority(priority());
  other->invalidate_switch_dictionary();
  return other;
}

Ref<LXColorSpace> Context::outputColorSpace() const { return setting(output_); }
Ref<LXColorSpace> Context::workingColorSpace() const { return setting(working_); }
void Context::updateColorSpace(Ref<LXColorSpace> space) {
  if (space && output_) change(output_, std::move(space));
}
void Context::updateWorkingSpace(Ref<LXColorSpace> space) {
  if (space && working_) change(working_, std::move(space));
}

// Applications that were built against an old release keep the default colour spaces of that time.
static Ref<LXColorSpace> by_age(const char* current, const char* oldDesktop, const char* otherwise) {
  const Host& h = host();
  return LXColorSpaceCreateWithName(h.current ? current : h.desktop ? oldDesktop : otherwise);
}
Ref<LXColorSpace> Context::defaultWorkingSpace() {
  return by_age(kLXColorSpaceExtendedLinearSRGB, kLXColorSpaceGenericRGBLinear, kLXColorSpaceLinearSRGB);
}
// Gives sRGB, except to old desktop applications, which get generic RGB.
Ref<LXColorSpace> Context::defaultOutputRGBSpace() {
  return by_age(kLXColorSpaceSRGB, kLXColorSpaceGenericRGB, kLXColorSpaceSRGB);
}
Ref<LXColorSpace> Context::defaultOutputGraySpace() {
  return by_age(kLXColorSpaceGenericGrayGamma2_2, kLXColorSpaceGenericGray, kLXColorSpaceGenericGrayGamma2_2);
}

std::string Context::clientName() const { return setting(clientName_); }
void Context::setClientName(std::string name) { change(clientName_, std::move(name)); }
LXAffineTransform Context::CTM() const { return setting(ctm_); }
void Context::setCTM(const LXAffineTransform& m) { change(ctm_, m); }
LXRect Context::bounds() const { return setting(bounds_); }
void Context::setBounds(const LXRect& r) { change(bounds_, r); }
void Context::setQuality(float q) { quality_ = std::clamp(q, -1.f, 1.f); }
void Context::setCacheVolatility(int32_t v) { cacheVolatility_ = std::clamp(v, -1, 8); }
// The base class stores nothing, and its priority() stays 0.
void Context::setPriority(int32_t priority) {
  if (priority) vl_logger_render().log(BWLog::Info, "Context does not support non-default priority");
}

uint64_t Context::render_load_or(uint64_t usualBytes) const {
  // The hard limit wins over the target, and either is used even above the device's memory. With
  // neither, a usual 4 GB on an 8 GB device becomes 2 GB.
  const uint64_t megabytes = memoryLimitMB ? memoryLimitMB : intermediateMemoryTargetMB;
  return megabytes ? megabytes << 20 : std::min(usualBytes, max_device_memory() / 4);
}

uint64_t Context::bytesLimit() const {
  // Unlike render_load_or(), this passes over the intermediate target. A limit of 256 gives
  // 268435456 bytes.
  const uint64_t megabytes = memoryLimitMB ? memoryLimitMB : VL_RENDER_MB_LIMIT();
  return megabytes ? megabytes << 20 : max_render_load_bytes();
}

input_swizzle_info Context::swizzler_for_input(PixelFormat f) const {
  return format_swizzle_for_input(f, [this](PixelFormat c) { return format_is_directly_supported_for_input(c); });
}
output_swizzle_info Context::swizzler_for_output(PixelFormat f, DestinationType type) const {
  return format_swizzle_for_output(f, supported_compute_features(), [this, type](PixelFormat c) {
    return format_is_directly_supported_for_output(c, type);
  });
}

PixelFormat side_by_side(const Context& context, PixelFormat planes) {
  if (format_is_half_float(planes)) return kVLFormatRGBAh;
  // The first packed format that the backend can write to a surface wins. If it writes neither,
  // the depth test below decides.
  if (format_bits_per_component(planes) == 10)
    for (const PixelFormat f : {kVLFormatA2BGR10, kVLFormatA2RGB10})
      if (context.format_is_directly_supported_for_output(f, DestinationType::Surface)) return f;
  return format_is_deep(planes) ? kVLFormatRGBA16 : kVLFormatRGBA8;
}

Ref<MainProgram> Context::findCachedMainProgram(ProgramDigest d) const { return caches_->programs.find(d); }
void Context::cacheMainProgram(ProgramDigest d, Ref<MainProgram> p) { caches_->programs.insert(d, std::move(p)); }
void Context::clearMainProgramCache() { caches_->programs.clear(); }
void Context::clear_caches() {
  caches_->renderGraphs.clear();
  PurgeCacheEntriesForContext(index_);
  if (const Ref<Context> other = shadow()) {
    // The shadow may be rendering, so its caches are cleared only under its turn; if that is
    // refused, they stay.
    if (const auto turn = other->takeTurn()) other->clear_caches();
  }
}

size_t Context::kernel_argument_size(KernelArgumentType t) const {
  switch (t) {
    case kArgument_sampler: return kernel_argument_size(kArgument_float3x3);  // a sampler is passed as its transform
    case kArgument_image_chroma:
      // 48 + 8 = 56 bytes. The calls are virtual, so a backend's own sizes carry through.
      return kernel_argument_size(kArgument_float3x3) + kernel_argument_size(kArgument_float2);
    case kArgument_half: return 2;
    case kArgument_float:
    case kArgument_half2: return 4;
    case kArgument_half3: return 6;
    case kArgument_float2:
    case kArgument_half4: return 8;
    case kArgument_float3: return 12;
    case kArgument_float4:
    case kArgument_half2x2:
    case kArgument_color:
    case kArgument_sampler_transform_row0:
    case kArgument_sampler_transform_row1:
    case kArgument_vertex_transform_row0:
    case kArgument_vertex_transform_row1: return 16;
    case kArgument_half3x3: return 24;
    case kArgument_float2x2:
    case kArgument_half4x4: return 32;
    // 48 bytes rather than 36: three vectors padded to 16 bytes each, though a lone float3 takes
    // 12.
    case kArgument_float3x3:
    case kArgument_sampler_transform:
    case kArgument_vertex_transform: return 48;
    case kArgument_float4x4:
    case kArgument_sampler_transform_and_extent: return 64;
    default: return 0;
  }
}

}  // namespace VL
