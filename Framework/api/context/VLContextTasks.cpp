// Starts renders as tasks, and refuses those that can't be done.
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/context/best-context.h"
#include "Velorin/context/stored-picture.h"
#include "Velorin/context/turn.h"
#include "core/log.h"

// Returns nullptr whatever happens, so a caller can log, fill the error and leave in one return
// statement. The text goes into the error under two keys, one meant for display and one not
// localized.
static std::nullptr_t fail(const char* method, Ref<BWError>* error, const char* domain, int code,
                           const std::string& text) {
  vl_logger_api().log(BWLog::Error, "%{public}s %{public}s", method, text);
  BWError::fill(error, domain, code, {{"VLNonLocalizedDescriptionKey", text}, {kBWLocalizedDescriptionKey, text}});
  return nullptr;
}

static constexpr const char* kRenderDomain = "VLContextRenderDestination";

// Uses the domain and code 5 that start also gives when a finished task carries an error text, so
// running out of memory looks like any other failed render to code that reads only domain and
// code.
static std::nullptr_t failForMemory(const char* method, Ref<BWError>* error) {
  return fail(method, error, kRenderDomain, 5, "Render failed because there is not enough memory.");
}

// The checks run from context to destination to image, and the first that fails decides the error.
// Their order matters: the destination is dereferenced only after the test for null. A
// std::bad_alloc thrown in the body ends in the handler at the bottom and becomes an error too.
Ref<VLRenderTask> VLContext::start(const char* method, Purpose purpose, Ref<VLImage> image,
                                   const Ref<VLRenderDestination>& given, Ref<BWError>* error,
                                   const LXRect& inRect) try {
  // A provider may release the application's last references.
  const Ref<VLContext> kept(this);
  const Ref<VLRenderDestination> destination = given;
  // Refusals before the render have their own domain, apart from kRenderDomain for the render
  // itself. Codes 1, 3 and 4 each stand for more than one cause, so only the text tells those
  // apart.
  const auto refuse = [&](int code, const char* text) { return fail(method, error, "VLContextStartTask", code, text); };
  if (!context_) return refuse(1, "The VLContext is invalid.");
  if (context_->deviceRemoved) return refuse(4, "The VLContext is invalid due to device ejection.");
  if (_isInsideOwnRender()) return refuse(1, kInsideOwnRender);
  if (!destination) return refuse(2, "The destination is nil.");
  if (!destination->_internalRenderDestination()) return refuse(3, "The destination is invalid.");
  // A frame may be tagged with a space that nothing can be converted into.
  if (destination->colorSpace() && !LXColorSpaceSupportsOutput(destination->colorSpace()))
    return refuse(3, "unsupported colorspace.");
  // The destination starts at 0, 0 in the image's coordinates. An image that begins at x = 200
  // misses a destination 100 wide and is refused with code 4.
  const LXRect bounds{0, 0, static_cast<double>(destination->width()), static_cast<double>(destination->height())};
  if (LXRectIsEmpty(LXRectIntersection(image->extent(), bounds)))
    return refuse(4, "The image extent and destination extent do not intersect.");
  image = storedIn(*destination, std::move(image), purpose != Purpose::Clear, withSharedChroma(*destination, inRect));

  using enum VL::Context::RenderMode;
  // Preparing goes through the same checks and the same call as a real render; only the mode
  // differs.
  const auto task = renderInBestContext(*this, *image, *destination, inRowsOf(*destination, LXRectIntegral(inRect)),
                                        purpose == Purpose::Prepare ? PrepareOnly : Render, !onClientQueue_);
  // No task at all is reported like the earlier test for a render inside a render. A task that
  // exists can still carry an error, which is why its text is read next.
  if (!task) return refuse(1, kInsideOwnRender);
  if (!task->error().empty()) return fail(method, error, kRenderDomain, 5, task->error());
  return make<VLRenderTask>(task);
} catch (const std::bad_alloc&) {
  return failForMemory(method, error);
}

namespace {

// Moves a rectangle of the image so that its corner lies at a point. An infinite one has no corner, so the image's
// origin lies there. If the image isn't moved, the rectangle is extended to all pixels that share chroma with some
// inside, as they would in a render of the whole image.
struct Placement {
  Placement(const LXRect& r, LXPoint to, const Ref<VLRenderDestination>& d) : from(r), dx(to.x), dy(to.y) {
    if (!LXRectIsInfinite(from)) dx -= from.x, dy -= from.y;
    // For a rectangle at (10, 20) and a target point (15, 20), dx is 5 and dy is 0, so shown
    // starts at (15, 20). It is computed before from is widened, so the area drawn stays as asked.
    shown = LXRectOffset(from, dx, dy);
    // The destination may be null here, as start reports that only later.
    if (d && !dx && !dy) from = withSharedChroma(*d, from);
  }
  // Crops first, because from is in the coordinates of the unmoved image.
  Ref<VLImage> of(const Ref<VLImage>& image) const {
    return image->imageByCroppingToRect(from)->imageByApplyingTransform(LXAffineTransformMakeTranslation(dx, dy));
  }
  LXRect from, shown;
  double dx, dy;
};

}  // namespace

Ref<VLRenderTask> VLContext::startTaskToRender(const Ref<VLImage>& image, const Ref<VLRenderDestination>& destination,
                                               Ref<BWError>* error) {
  return start("startTaskToRender", Purpose::Render, image, destination, error);
}
// Placing the image can run out of memory before start and its handler are entered, so this method
// needs a handler of its own.
Ref<VLRenderTask> VLContext::startTaskToRender(const Ref<VLImage>& image, const LXRect& fromRect,
                                               const Ref<VLRenderDestination>& destination, LXPoint atPoint,
                                               Ref<BWError>* error) try {
  const Placement place(fromRect, atPoint, destination);
  return start("startTaskToRender", Purpose::Render, place.of(image), destination, error, place.shown);
} catch (const std::bad_alloc&) {
  return failForMemory("startTaskToRender", error);
}
Ref<VLRenderTask> VLContext::startTaskToClear(const Ref<VLRenderDestination>& destination, Ref<BWError>* error) {
  return start("startTaskToClear", Purpose::Clear, VLImage::clearImage(), destination, error);
}
bool VLContext::prepareRender(const Ref<VLImage>& image, const LXRect& fromRect,
                              const Ref<VLRenderDestination>& destination, LXPoint atPoint, Ref<BWError>* error) try {
  const Placement place(fromRect, atPoint, destination);
  // The task is dropped; whether there is one is the whole answer.
  return static_cast<bool>(start("prepareRender", Purpose::Prepare, place.of(image), destination, error, place.shown));
} catch (const std::bad_alloc&) {
  failForMemory("prepareRender", error);
  return false;
}
