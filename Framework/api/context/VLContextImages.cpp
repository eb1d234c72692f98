// Images of the 2-D graphics layer: chooses their format, and whether they are rendered now, later or not at all.
#include "Velorin/context/context-settings.h"
#include "Velorin/context/requested-picture.h"
#include "core/log.h"
#include "device/context.h"

namespace {

constexpr const char* kMethod = "createLXImage";
// Property on rendered images that tells whether their pixels are made on demand. Source images
// that are passed on unchanged don't get it here.
constexpr const char* kDeferredKey = "org.velorin.deferred";

// Logs why there is no image and returns null, so that callers can log and leave in one statement.
// The reason is a format string for the remaining arguments.
template <class... A>
std::nullptr_t refuse(const char* why, const A&... a) {
  vl_logger_api().log(BWLog::Error, std::string("[VLContext createLXImage:fromRect:format:colorSpace:] ") + why, a...);
  return nullptr;
}

VL::PixelFormat withoutAlpha(VL::PixelFormat f) {
  // Relies on the order of the enumeration: a gray format with alpha must come at this same
  // distance after the one without. LA8 minus the distance gives L8. Keep the spacing when adding
  // gray formats.
  constexpr int32_t kGrayAndAlphaAfterGray = VL::kVLFormatLA8 - VL::kVLFormatL8;
  return VL::format_is_luminance(f) && VL::format_has_alpha(f)
             ? static_cast<VL::PixelFormat>(f - kGrayAndAlphaAfterGray)
             : VL::format_with_x_for_format(f);
}

}  // namespace

// The createLXImage() overloads end up here. The request is checked first, then described in a
// RequestedPicture, and then met by an unchanged source image, by one rendered on demand or by one
// rendered now. Null means that there is no image.
Ref<LXImage> VLContext::makeLXImage(const Ref<VLImage>& image, const LXRect& asked, VLFormat code, bool premultiplied,
                                    const Ref<LXColorSpace>& space, Deferred deferred, const RenderCallback& callback) {
  if (!context_) return refuse("will return nil because there is no VLContext.");
  if (context_->deviceRemoved) return refuse("will return nil because the VLContext belongs to an ejected GPU.");
  const LXRect rect = LXRectStandardize(asked);
  // Infinite rectangles and those beside the image give null without a message, unlike the
  // refusals around them.
  if (LXRectIsInfinite(rect) || LXRectIsEmpty(LXRectIntersection(rect, image->extent()))) return nullptr;
  const VL::PixelFormat format = VL::format_modernize(code, kMethod);
  if (VL::format_LXBitmapInfo(format, true) == VL::invalid_LXBitmapInfo)
    return refuse("unsupported format %{public}s.", VL::name_for_format(format));
  // A null colour space skips this check.
  if (space && !VLRenderDestination::_canHoldColorSpace(format, space)) return refuse("unsupported colorspace.");

  // The image is turned upside down around the middle of the rectangle, which therefore keeps its
  // place. For y from 10 to 30 the middle is 20, and y becomes 40 - y: 10 goes to 30 and 30 to 10.
  RequestedPicture p{.context = this,
                     .mirrored = image->imageByApplyingTransform({1, 0, 0, -1, 0, 2 * LXRectGetMidY(rect)}),
                     .rect = rect,
                     .format = format,
                     .space = space,
                     .callback = callback};
  // Alpha can be dropped if the image is opaque and also fills the rectangle. An opaque image that
  // is smaller leaves transparent pixels around it.
  if (p.mirrored->isOpaque() && LXRectContainsRect(p.mirrored->extent(), rect)) p.format = withoutAlpha(format);
  // A format that is itself unpremultiplied overrules the argument.
  if (VL::format_has_alpha(p.format))
    p.alpha = premultiplied && !VL::format_has_unpremul_alpha(p.format) ? VLRenderDestination::Premultiplied
                                                                        : VLRenderDestination::Unpremultiplied;
  constexpr size_t kLargestAtOnce = 4096;
  // This overrules even an explicit wish for a deferred image, and has to come before the two
  // decisions below that depend on it.
  if (!context_->supportsDeferredLXImage() || VL::format_has_unpremul_alpha(format)) deferred = Deferred::No;
  // Without a wish the longer side decides: 4096 x 4096 is rendered at once, 5000 x 10 on demand.
  const bool onDemand = deferred == Deferred::Yes ||
                        (deferred == Deferred::Unspecified && std::max(p.width(), p.height()) > kLargestAtOnce);

  // The toolkit named kSkinframe relies on getting a copy of the pixels, unless it asks for a deferred image.
  const bool mustRender = deferred == Deferred::No && context_->clientName() == kSkinframe;
  Ref<LXImage> result = mustRender ? nullptr : unchangedSource(p);
  // A source image with a provider is passed on if the caller gets a deferred image anyway.
  // Otherwise it is rendered, so that the pixels exist on return.
  if (!result || (result->imageProvider() && !onDemand)) {
    result = onDemand ? renderedOnDemand(p) : renderedNow(p);
    if (!result) return nullptr;
    result->setProperty(kDeferredKey, onDemand);
    if (onDemand) return result;  // such an image determines its headroom when it is asked for it
  }
  // Reached by images rendered now and by unchanged sources. A headroom below 1 leaves the image
  // as it is.
  const float headroom = p.headroom(result);
  return headroom >= 1 ? LXImageCreateCopyWithHeadroom(result, headroom) : result;
}

Ref<LXImage> VLContext::createLXImage(const Ref<VLImage>& image, const LXRect& rect) {
  // Goes on without a context, so that makeLXImage() logs the reason and returns null.
  if (!context_) return createLXImage(image, rect, kVLFormatRGBA8, nullptr);
  const Ref<LXColorSpace> space(context_->outputColorSpace());
  const bool bright = LXColorSpaceUsesExtendedRange(space) || LXColorSpaceIsHDR(space);
  // The format follows the output colour space: floats for RGB with an extended range or HDR,
  // otherwise 8 bits. A space that is neither RGB nor gray is replaced by the default RGB space.
  switch (LXColorSpaceGetModel(space)) {
    case kLXColorSpaceModelRGB: return createLXImage(image, rect, bright ? kVLFormatRGBAh : kVLFormatRGBA8, space);
    case kLXColorSpaceModelMonochrome: return createLXImage(image, rect, kVLFormatLA8, space);
    default: return createLXImage(image, rect, kVLFormatRGBA8, defaultRGBColorSpace());
  }
}
Ref<LXImage> VLContext::createLXImage(const Ref<VLImage>& image, const LXRect& rect, VLFormat code) {
  if (!context_) return createLXImage(image, rect, code, nullptr);
  const VL::PixelFormat format = VL::format_modernize(code, kMethod);
  const Ref<LXColorSpace> space(context_->outputColorSpace());
  // The caller's format is fixed, so the colour space gives way: a gray format with an RGB output
  // space gets the default gray space.
  const bool fits = VLRenderDestination::_canHoldColorSpace(format, space);
  return createLXImage(image, rect, format,
                       fits                              ? space
                       : VL::format_is_luminance(format) ? defaultGrayColorSpace()
                                                         : defaultRGBColorSpace());
}
Ref<LXImage> VLContext::createLXImage(const Ref<VLImage>& image, const LXRect& rect, VLFormat format,
                                      const Ref<LXColorSpace>& space) {
  // A missing context counts as premultiplied, which avoids reading through null before
  // makeLXImage() refuses.
  return makeLXImage(image, rect, format, !context_ || context_->outputPremultiplied, space, Deferred::Unspecified, {});
}
Ref<LXImage> VLContext::createLXImage(const Ref<VLImage>& image, const LXRect& rect, VLFormat format,
                                      const Ref<LXColorSpace>& space, bool deferred) {
  return createLXImage(image, rect, format, !context_ || context_->outputPremultiplied, space, deferred, {});
}
Ref<LXImage> VLContext::createLXImage(const Ref<VLImage>& image, const LXRect& rect, VLFormat format,
                                      bool premultiplied, const Ref<LXColorSpace>& space, bool deferred,
                                      RenderCallback callback) {
  // False means rendering now whatever the size; the limit for large images applies when no wish
  // is given.
  return makeLXImage(image, rect, format, premultiplied, space, deferred ? Deferred::Yes : Deferred::No, callback);
}
