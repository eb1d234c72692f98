/*
 * Forwards the calls of a VLContext to the internal VL::Context that it holds; if it holds none,
 * settings and size limits read as 0 or nil. Rendering, changing a setting and clearing the caches
 * go through inTurn(), so that they don't overlap on one context, while abort() goes around it to
 * reach a render that is under way. Plain queries read the internal context directly. The cache
 * figures at the end come from the surface cache and aren't tied to a context.
 */
#include "Velorin/VLContext.h"

#include "Velorin/VLFilterShape.h"
#include "Velorin/context/context-settings.h"
#include "Velorin/context/turn.h"
#include "Work/DefaultFPEnvironment.h"
#include "color/color-space.h"
#include "core/timer.h"
#include "device/surface-cache.h"
#include "gpu/quarn-context.h"
#include "opengl/gl-context.h"

BW_CLASS_IMPLEMENT(VLContext, BWObject)

VLContext::VLContext() = default;
VLContext::VLContext(Ref<VL::Context> context) : context_(std::move(context)) {}
VLContext::~VLContext() = default;

bool VLContext::isOpenGLBased() const { return context_ && context_->type() == VL::Type::GLContext; }
bool VLContext::isOpenCLBased() const { return context_ && context_->type() == VL::Type::CLContext; }
bool VLContext::isQuarnBased() const { return object_cast<VL::QuarnContext>(context_.get()); }
Ref<QRNDevice> VLContext::device() const { return internalCommandQueue()->device(); }
Ref<QRNCommandQueue> VLContext::internalCommandQueue() const {
  // The cast gives null for a context of another backend, which has no such queue.
  const auto* gpu = object_cast<VL::QuarnContext>(context_.get());
  return gpu ? gpu->queue() : nullptr;
}
// Reports just a queue that the client passed to contextWithQRNCommandQueue(). One that the
// library made for itself is left out here, though internalCommandQueue() returns it.
Ref<QRNCommandQueue> VLContext::clientCommandQueue() const { return onClientQueue_ ? internalCommandQueue() : nullptr; }

// Settings of a context.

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
  // Waits for a running render, which keeps the settings that it started with.
  if (context_) inTurn(*context_, "setObject", [&] { changeContextSetting(*context_, key, value, "setObject"); });
}

uint64_t VLContext::maximumInputImageSize() const { return context_ ? context_->max_input_image_size() : 0; }
uint64_t VLContext::maximumOutputImageSize() const { return context_ ? context_->max_output_image_size() : 0; }
static LXSize square(uint64_t side) { return {static_cast<double>(side), static_cast<double>(side)}; }
LXSize VLContext::inputImageMaximumSize() const { return square(maximumInputImageSize()); }
LXSize VLContext::outputImageMaximumSize() const { return square(maximumOutputImageSize()); }

void VLContext::clearCaches() {
  // Taking a turn keeps the caches from being emptied during a render.
  if (context_) inTurn(*context_, "clearCaches", [&] { context_->clear_caches(); });
}
void VLContext::flatten(const Ref<VLImage>&, const LXRect&, VLFormat, const Ref<LXColorSpace>&) {
  vl_logger_api().log(BWLog::Info, "%{public}s was called but ignored.", "flatten");
}
// Takes no turn, since it would then wait for the very render that it is to stop. The shadow is a
// context with a flag of its own, so it has to be told separately.
void VLContext::abort() {
  if (!context_) return;
  context_->setAbortflag(true);
  if (const Ref<VL::Context> shadow = context_->shadow()) shadow->setAbortflag(true);
}

// False for the library's own contexts, since _renderInTurn() gives them a clone when they are
// busy.
bool VLContext::_isInsideOwnRender() const { return !isLibrarys_ && VL::HeldTurn::isHeld(context_->index()); }

// Runs `render` during this context's turn; needs an internal context. For a library context,
// exchange() sets the mark and tells in the same step whether it was set before, so of two threads
// one gets the context and the other a clone. _createClone() doesn't mark the clone as the
// library's, so the call on it goes straight on to the turn.
void VLContext::_renderInTurn(const std::function<void(const Ref<VL::Context>&)>& render) {
  constexpr uint32_t kFrameBegins = 0x2b420004, kFrameEnds = 0x2b420008;
  // An application's provider can't know the library's own contexts, and could deadlock on one that is busy: it gets a
  // clone.
  if (isLibrarys_ && isTaken_.exchange(true)) return _createClone()->_renderInTurn(render);
  const Ref<VLContext> kept(this);  // a provider may release the application's last reference to this context
  // Clears the mark on every way out, exceptions included. It is declared after `kept` and so
  // destroyed before it, while the context with the flag still exists.
  struct Taken {
    std::atomic<bool>& flag;
    ~Taken() { flag = false; }
  } const taken{isTaken_};
  inTurn(*context_, "render", [&] {
    const work::DefaultFPEnvironment fpEnvironment;
    const uint32_t index = context_->index();
    // Names the frame that is about to begin: with a frameNumber of 7, the trace point and the
    // interval both say 8. The closing trace point reads the counter afresh, after `render` has
    // run.
    if (VL_KDEBUG()) VL::tracePoint(kFrameBegins, index, context_->frameNumber + 1);
    {
      // The inner block ends the interval right after `render`, before the closing trace point and
      // endFrame().
      const VL::Signpost interval(vl_signpost_log_render(), VL::signpostID(index, 0), "render_lock", "frame %lu",
                                  context_->frameNumber + 1);
      render(context_);
    }
    if (VL_KDEBUG()) VL::tracePoint(kFrameEnds, index, context_->frameNumber);
    context_->endFrame();
  });
}

std::string VLContext::description() const {
  if (!context_) return BWObject::description();
  const VL::Context& c = *context_;
  std::string text = bwFormat("<%s: %p (%s %d)", isa().name, this, c.name(), c.index());
  if (isQuarnBased()) text += bwFormat(" QRNDevice=%p", static_cast<const void*>(device().get()));
  if (!LXRectIsInfinite(c.bounds())) text += " bounds=" + VLFilterShape::extentText(c.bounds());
  text += ">\n";
  const auto line = [&](const char* format, const auto& value) { text += "    " + bwFormat(format, value) + "\n"; };
  if (onClientQueue_) line("withQRNCommandQueue: %p", static_cast<const void*>(clientCommandQueue().get()));
  if (c.lxcontext()) line("withLXContext: %p", static_cast<const void*>(c.lxcontext()));
  // The check must come first, because the static_cast to GLContext doesn't test the class itself.
  if (_isGLBackedContext())
    line("withGLContext: %p", static_cast<const void*>(static_cast<const VL::GLContext&>(c).client().get()));
  if (const std::string name = c.clientName(); !name.empty()) line("name: %s", name);
  // A volatility of -1 stands for no cached intermediates; each other value reads as yes.
  line("cacheIntermediates: %s", c.cacheVolatility() == -1 ? "no" : "yes");
  // A priority outside -1 to 1 has no word here and gets no line.
  if (const int32_t p = c.priority(); p >= -1 && p <= 1)
    line("priority: %s", p < 0 ? "low" : p > 0 ? "high" : "default");
  line("workingSpace: %s", VL::description_cs(c.workingColorSpace().get(), true));
  line("workingFormat: %s", VL::name_for_format(c.workingFormat));
  if (c.lossyIntermediates()) line("lossyIntermediates: %s", "true");
  line("downsampleQuality: %s", c.downsampleQuality() ? "High" : "Low");
  // The shift turns bytes into megabytes: 268435456 >> 20 is 256. The memory limit below is
  // already in megabytes, and is left out if it is 0.
  line("maxRenderLoad: %ld MB", c.max_render_load_bytes() >> 20);
  if (c.memoryLimitMB) line("memoryLimit: %ld MB", c.memoryLimitMB);
  return text;
}

void VLContextCache::resetStatistics() { VL::ResetCacheStatistics(); }
uint64_t VLContextCache::peakNonVolatileSize() { return VL::GetSurfaceCachePeakNonVolatileSize(); }
uint64_t VLContextCache::currentNonVolatileSize() { return VL::GetSurfaceCacheNonVolatileSize(); }
uint64_t VLContextCache::countAllocated() { return VL::GetSurfaceCacheCountAllocated(); }
float VLContextCache::fillTime() { return VL::GetSurfaceCacheFillTime(); }
Ref<BWArray> VLContextCache::peakNonVolatileList() { return VL::CopyPeakNonVolatileList(); }
