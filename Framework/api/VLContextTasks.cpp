// Renders as tasks: what becomes of an image on its way into a destination, and the turn in which it is rendered.
#include "Velorin/VLColor.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "color/color-space.h"
#include "color/ycc-matrix.h"
#include "core/log.h"
#include "image/image.h"
#include "render/context.h"
#include "render/render-destination.h"
#include "render/render-task.h"

// Turns an image and a destination into a scheduled render task, or into a log entry, a filled-in
// error and nil. The public calls differ just in the image and the mode they hand to start(),
// which checks the context and destination, has storedIn() add the conversions as further image
// steps, and then renders. The context's per-render fields are set inside _renderInTurn(), so they
// belong to the render whose turn it is.
static std::nullptr_t fail(const char* method, Ref<BWError>* error, const char* domain, int code,
                           const std::string& text) {
  vl_logger_api().log(BWLog::Error, "%{public}s %{public}s", method, text);
  BWError::set(error, domain, code, {{"VLNonLocalizedDescriptionKey", text}, {kBWLocalizedDescriptionKey, text}});
  return nullptr;
}

static LXRect whole(const VLRenderDestination& d) {
  return {0, 0, static_cast<double>(d.width()), static_cast<double>(d.height())};
}

// Luma and chroma instead of red, green and blue.
static Ref<VLImage> inYCC(const Ref<VLImage>& image, int32_t matrix, VLFormat f) {
  VL::YCCMatrix m{};
  const auto depth = VL::format_is_float(f) ? 0 : static_cast<unsigned>(VL::format_bits_per_component(f));
  VL::get_rgb_to_ycc_matrix(matrix, VL::format_is_ycc_full_range(f), depth, m);
  // Collects a column of the matrix: what one input channel adds to each of the three outputs. The
  // offset needs unpremultiplied colours: at alpha 0.5, premultiplied input would give 0.5·Mc +
  // offset instead of 0.5·(Mc + offset).
  const auto given = [&](size_t from) {
    return VLImage::Vector3{float(m.rows[0][from]), float(m.rows[1][from]), float(m.rows[2][from])};
  };
  return image->imageByUnpremultiplyingAlpha()
      ->_imageByApplyingColorMatrixRed(given(0), given(1), given(2),
                                       {float(m.offset[0]), float(m.offset[1]), float(m.offset[2])})
      ->imageByPremultiplyingAlpha();
}

// The image as the destination stores it, in the order of its rows.
static Ref<VLImage> storedIn(const VLRenderDestination& d, Ref<VLImage> image) {
  // An opaque image counts as premultiplied, which skips both alpha steps below, since neither
  // would change a pixel of alpha 1.
  const auto alpha = image->isOpaque() ? VLRenderDestination::Premultiplied : d.alphaMode();
  if (const auto space = d.colorSpace(); space && !VL_NO_CM() && !VL::format_only_alpha(d.format())) {
    const auto base = image->baseColorSpace();
    // HDR content bound for a space that can't hold it is tone mapped first. The tone mapping
    // takes colours in the base space, hence the conversion before it; its result is in the
    // working space again, as the matching below expects.
    if (VL::ColorSpace_is_HDR(base.get()) && !VL::ColorSpace_is_HDR(space.get()) &&
        !LXColorSpaceUsesExtendedRange(space))
      image =
          image->imageByColorMatchingWorkingSpaceToColorSpace(base)->imageByToneMappingColorSpaceToWorkingSpace(base);
    image = image->imageByColorMatchingWorkingSpaceToRGBorGrayColorSpace(space);
  }
  image = image->imageByCroppingToRect(whole(d));
  if (alpha == VLRenderDestination::None) image = image->imageBySettingAlphaOneInExtent(image->extent());
  if (d.isClamped()) image = image->_imageByClampingAlpha();
  // Follows the colour matching, because the matrix applies to RGB values of the destination's
  // space. It takes and returns premultiplied colours, so unpremultiplying has to wait until after
  // it.
  if (d._yccMatrix()) image = inYCC(image, d._yccMatrix(), d.format());
  if (alpha == VLRenderDestination::Unpremultiplied) image = image->imageByUnpremultiplyingAlpha();
  // Maps y to height - y: with a height of 100, rows 0 to 10 land at 90 to 100. The crop above
  // used unflipped coordinates.
  return d.isFlipped() ? image->imageByApplyingTransform({1, 0, 0, -1, 0, static_cast<double>(d.height())}) : image;
}

Ref<VLRenderTask> VLContext::start(const char* method, Ref<VLImage> image, const Ref<VLRenderDestination>& destination,
                                   bool prepareOnly, Ref<BWError>* error) {
  const auto refuse = [&](int code, const char* text) { return fail(method, error, "VLContextStartTask", code, text); };
  if (!context_) return refuse(1, "The VLContext is invalid.");
  if (context_->deviceRemoved) return refuse(4, "The VLContext is invalid due to device ejection.");
  if (!destination) return refuse(2, "The destination is nil.");
  if (!destination->_internalRenderDestination()) return refuse(3, "The destination is invalid.");
  // Tested before storedIn() crops and flips the image. Touching edges don't count: an image that
  // starts at x = 100 misses a destination 100 wide.
  if (LXRectIsEmpty(LXRectIntersection(image->extent(), whole(*destination))))
    return refuse(4, "The image extent and destination extent do not intersect.");

  image = storedIn(*destination, std::move(image));
  Ref<VL::RenderTask> task;
  _renderInTurn([&] {
    VL::Context& c = *context_;
    ++c.frameNumber;
    c.renderRect = image->extent();
    c.tileCounter = 0;
    c.setAbortflag(false);
    c.renderMode = prepareOnly ? VL::Context::RenderMode::PrepareOnly : VL::Context::RenderMode::Render;
    task = destination->_internalRenderDestination()->render(image->_internalRepresentation(), context_);
    // Back to the normal mode before the turn ends, so that a prepare doesn't affect later
    // renders.
    c.renderMode = VL::Context::RenderMode::Render;
    task->waitUntilScheduled();
  });
  // Catches errors known once the task is scheduled; nothing here waits for it to complete.
  if (!task->error().empty()) return fail(method, error, "VLContextRenderDestination", 5, task->error());
  return make<VLRenderTask>(task);
}

// The crop is in the image's coordinates, so it precedes the shift. From (10, 20) to (100, 50) the
// shift is (90, 30).
static Ref<VLImage> moved(const Ref<VLImage>& image, const LXRect& from, LXPoint to) {
  return image->imageByCroppingToRect(from)->imageByApplyingTransform(
      LXAffineTransformMakeTranslation(to.x - from.x, to.y - from.y));
}

Ref<VLRenderTask> VLContext::startTaskToRender(const Ref<VLImage>& image, const Ref<VLRenderDestination>& destination,
                                               Ref<BWError>* error) {
  return start("startTaskToRender", image, destination, false, error);
}
Ref<VLRenderTask> VLContext::startTaskToRender(const Ref<VLImage>& image, const LXRect& fromRect,
                                               const Ref<VLRenderDestination>& destination, LXPoint atPoint,
                                               Ref<BWError>* error) {
  return start("startTaskToRender", moved(image, fromRect, atPoint), destination, false, error);
}
Ref<VLRenderTask> VLContext::startTaskToClear(const Ref<VLRenderDestination>& destination, Ref<BWError>* error) {
  return start("startTaskToClear", VLImage::clearImage(), destination, false, error);
}
// Drops the task and reports just whether start() got one.
bool VLContext::prepareRender(const Ref<VLImage>& image, const LXRect& fromRect,
                              const Ref<VLRenderDestination>& destination, LXPoint atPoint, Ref<BWError>* error) {
  return static_cast<bool>(start("prepareRender", moved(image, fromRect, atPoint), destination, true, error));
}
