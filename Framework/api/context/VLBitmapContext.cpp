/*
 * Draws images into memory that the caller supplies, through a context made with the request for
 * the software renderer. setBitmap() checks and keeps the pointer, row length, bounds and format;
 * drawImage() then scales and moves an image so that one rectangle lands on another, and renders
 * the bounds into that memory. Without an accepted bitmap, drawing does nothing. Only the pointer
 * is kept, so the memory must stay valid for as long as images are drawn.
 */
#include "Velorin/VLBitmapContext.h"

#include "Velorin/VLRenderDestination.h"
#include "core/log.h"
#include "device/context.h"

BW_CLASS_IMPLEMENT(VLBitmapContext, VLContext)

Ref<VLBitmapContext> VLBitmapContext::contextWithOptions(const Ref<BWDictionary>& options) {
  // Works on a copy, so that the caller's dictionary stays as it is, and sets the renderer last,
  // so that it overrides the caller's own value.
  const auto all = make<BWDictionary>();
  all->addEntriesFrom(*options);
  all->set(kVLContextUseSoftwareRenderer, true);
  const auto context = VLContext::contextWithOptions(all);
  return context ? make<VLBitmapContext>(context->_internalContext()) : nullptr;
}

// Nil if the bitmap is refused. A null bitmap or empty bounds aren't refused: they give a context
// that draws nothing until a later setBitmap().
Ref<VLBitmapContext> VLBitmapContext::contextWithBitmap(void* bitmap, ptrdiff_t rowBytes, const LXRect& bounds,
                                                        VLFormat format, const Ref<BWDictionary>& options) {
  auto context = contextWithOptions(options);
  return context && context->setBitmap(bitmap, rowBytes, bounds, format) ? context : nullptr;
}

bool VLBitmapContext::setBitmap(void* bitmap, ptrdiff_t rowBytes, const LXRect& asked, VLFormat code) {
  constexpr const char* kMethod = "setBitmap";
  constexpr double kLongestSide = 1'000'000;
  const auto refuse = [&](const char* text, const auto&... a) {
    vl_logger_api().log(BWLog::Error, text, kMethod, a...);
    return false;
  };
  if (isNil()) return false;
  // Forgets the old bitmap before the checks, so that after a refusal drawImage() does nothing
  // instead of writing into the earlier memory.
  bitmap_ = nullptr;
  const LXRect bounds = LXRectStandardize(asked);
  if (!bitmap || LXRectIsEmpty(bounds)) return true;
  if (!(std::max(bounds.width, bounds.height) < kLongestSide)) return refuse("%{public}s bounds is too large\n");
  VL::PixelFormat format = VL::format_modernize(code, kMethod);
  if (format == VL::kVLFormatI8) format = VL::kVLFormatL8;
  if (!VL::format_is_supported_render_to_bitmap(format))
    return refuse("%{public}s format %{public}s is unsupported.\n", VL::name_for_format(format));
  // With a step of 16, for example, 4096 bytes pass and 4100 are refused, as 4 remain.
  if (const auto step = static_cast<ptrdiff_t>(VL::format_destination_rowbytes_requirement(format)); rowBytes % step)
    return refuse("%{public}s rowBytes must be a multiple of %ld.\n", step);
  bitmap_ = bitmap;
  rowBytes_ = rowBytes;
  bounds_ = bounds;
  format_ = format;
  return true;
}

LXRect VLBitmapContext::bounds() const { return bitmap_ ? bounds_ : LXRectNull; }

void VLBitmapContext::drawImage(const Ref<VLImage>& image, const LXRect& inRect, const LXRect& fromRect) {
  constexpr const char* kMethod = "drawImage";
  const LXRect in = LXRectStandardize(inRect), from = LXRectStandardize(fromRect);
  if (!bitmap_ || LXRectIsEmpty(in) || LXRectIsEmpty(LXRectIntersection(from, image->extent()))) return;
  // An infinite side would make the scale and offset below infinite or not a number.
  if (LXRectIsInfinite(in) || LXRectIsInfinite(from)) {
    vl_logger_api().log(BWLog::Error, "%{public}s given an infinite rect", kMethod);
    return;
  }
  Ref<LXColorSpace> space(_internalContext()->outputColorSpace());
  if (!VLRenderDestination::_canHoldColorSpace(format_, space)) {
    const bool gray = VL::format_is_luminance(format_);
    vl_logger_api().log(BWLog::Error,
                        "%{public}s context's output colorspace can't be used with pixel format %{public}s. Using "
                        "default %s output colorspace instead.\n",
                        kMethod, VL::name_for_format(format_), gray ? "grayscale" : "RGB");
    space = gray ? defaultGrayColorSpace() : defaultRGBColorSpace();
  }
  // Maps `from` onto `in`: from {10, 0, 100, 50} to {0, 0, 200, 100}, both scales are 2 and the x
  // offset is 0 - 2 * 10 = -20, so x = 10 lands on 0 and x = 110 on 200.
  const double sx = in.width / from.width, sy = in.height / from.height;
  const auto placed = image->imageByApplyingTransform({sx, 0, 0, sy, in.x - sx * from.x, in.y - sy * from.y});
  // For an image beside the bounds, render() would write no pixels.
  const bool isBeside = LXRectIsEmpty(LXRectIntersection(bounds_, placed->extent()));
  VLContext::render(isBeside ? VLImage::clearImage() : placed, bitmap_, rowBytes_, bounds_, format_, space);
}
