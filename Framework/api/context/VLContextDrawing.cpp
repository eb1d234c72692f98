// Contexts with a destination of their own: a bitmap of the 2-D graphics layer, or an OpenGL framebuffer.
#include <cmath>

#include "Lattix/BitmapContext.h"
#include "Velorin/VLContext.h"
#include "core/log.h"
#include "device/context.h"

// The new context is built on the internals of an ordinary one and then bound to the drawing,
// where drawImage() finds it through lxcontext(). Without a drawing this is plain
// contextWithOptions(). With one, options is dereferenced and must not be null.
Ref<VLContext> VLContext::contextWithLXContext(const Ref<LXContext>& drawing, const Ref<BWDictionary>& options) {
  if (!drawing) return contextWithOptions(options);
  const auto all = make<BWDictionary>();
  // The drawing's colour space goes in first, as a default, and the caller's options are added
  // after it.
  all->set(kVLContextOutputColorSpace, Ref<BWObject>(drawing->details().colorSpace));
  all->addEntriesFrom(*options);
  auto context = _withInternalRepresentation(contextWithOptions(all)->context_, "contextWithLXContext");
  if (!context) return nullptr;
  context->context_->set_lxcontext(Ref<BWObject>(drawing));
  // render() fills the bounds, so they start as the whole drawing with the origin at 0, 0.
  context->setBounds({0, 0, static_cast<double>(drawing->width()), static_cast<double>(drawing->height())});
  return context;
}

LXAffineTransform VLContext::CTM() const { return context_ ? context_->CTM() : LXAffineTransform(); }
void VLContext::setCTM(const LXAffineTransform& m) {
  if (context_) context_->setCTM(m);
}
// Gives one rectangle per entry of query, in the same order, but an empty vector if the image or
// the context is missing, so check the size before indexing by position.
std::vector<LXRect> VLContext::measureRequirementsOf(const Ref<VLImage>& image,
                                                     const std::vector<Ref<VLImage>>& query) const {
  std::vector<LXRect> rects;
  if (!image || isNil()) return rects;
  // The bounds lie in the space after the CTM, the image in the space before it. If the CTM scales
  // by 2, bounds of 200 x 100 at the origin ask for 100 x 50 of the image.
  const LXRect shown = LXRectApplyAffineTransform(bounds(), LXAffineTransformInvert(CTM()));
  for (const Ref<VLImage>& source : query) rects.push_back(image->regionOfInterestForImage(source, shown));
  return rects;
}

LXRect VLContext::bounds() const { return context_ ? context_->bounds() : LXRectNull; }
void VLContext::setBounds(const LXRect& r) {
  if (context_) context_->setBounds(r);
}

Ref<LXLayer> VLContext::createLXLayerWithSize(LXSize size) const {
  if (isNil()) return nullptr;
  const auto space = workingColorSpace() ? workingColorSpace() : defaultRGBColorSpace();
  // This bitmap of one pixel is a model: the layer takes its kind of pixels from it, and its size
  // from the argument.
  const auto like = LXBitmapContextCreate(
      nullptr, {.width = 1, .height = 1, .colorSpace = space, .bitmapInfo = kLXImageAlphaPremultipliedFirst});
  return LXLayerCreateWithContext(like, size);
}

// Returns the pixel format that is nearest to that of the bitmap.
static VL::PixelFormat formatOf(const LXImageDescription& d) {
  // The results have an alpha channel even if the bitmap has none. Colour models other than
  // monochrome are treated as RGB.
  const bool gray = LXColorSpaceGetModel(d.colorSpace) == kLXColorSpaceModelMonochrome;
  if (d.bitmapInfo & kLXBitmapFloatComponents) {
    if (gray) return VL::kVLFormatLAf;
    return d.bitsPerComponent <= 16 ? VL::kVLFormatRGBAh : VL::kVLFormatRGBAf;
  }
  // Integer depths are rounded up to 8 or 16 bits: 5 bits per component give an 8-bit format, 10
  // bits a 16-bit one.
  if (d.bitsPerComponent <= 8) return gray ? VL::kVLFormatLA8 : VL::kVLFormatRGBA8;
  return gray ? VL::kVLFormatLA16 : VL::kVLFormatRGBA16;
}

// Returns the pixels that interpolation reads when one rectangle is drawn into the other.
static LXRect pixelsReadFor(const LXRect& in, const LXRect& from) {
  // Works on one axis. The step is the number of source pixels per destination pixel, and the
  // reach is half the width of the filter: half a source pixel when enlarging, half a step when
  // shrinking.
  const auto side = [](double in, double inLength, double from, double fromLength) {
    const double step = fromLength / inLength, reach = std::max(step, 1.0) / 2;
    // These are the centres of the first and last destination pixels whose centres lie inside.
    // Drawing 5 to 15 into 0 to 40 has a step of 0.25 and centres 0.5 and 39.5, which read from
    // 4.625 to 15.375, so pixels 4 to 16 are needed.
    const double first = std::ceil(in - 0.5) + 0.5, last = std::ceil(in + inLength - 0.5) - 0.5;
    const double start = std::floor(from + (first - in) * step - reach);
    return std::pair{start, std::ceil(from + (last - in) * step + reach) - start};
  };
  const auto [x, width] = side(in.x, in.width, from.x, from.width);
  const auto [y, height] = side(in.y, in.height, from.y, from.height);
  return {x, y, width, height};
}

void VLContext::drawImage(const Ref<VLImage>& image, const LXRect& inRect, const LXRect& fromRect) {
  constexpr const char* kMethod = "drawImage";
  // A drawing takes precedence over an OpenGL framebuffer if the context has both.
  const Ref<LXContext> drawing(context_ ? bwCast<LXContext>(context_->lxcontext()) : nullptr);
  if (!drawing && !_isGLBackedContext()) {
    vl_logger_api().log(BWLog::Error, "%{public}s requires a VLContext created with a GL context or a LX context.",
                        kMethod);
    return;
  }
  if (!canRender(kMethod)) return;
  // Standardizing turns negative sizes into positive ones before they are tested and divided. An
  // empty rectangle, or one that misses the image, draws nothing and logs nothing.
  const LXRect in = LXRectStandardize(inRect), from = LXRectStandardize(fromRect);
  if (!image || LXRectIsEmpty(in) || LXRectIsEmpty(LXRectIntersection(from, image->extent()))) return;
  if (LXRectIsInfinite(in) || LXRectIsInfinite(from)) {
    vl_logger_api().log(BWLog::Error, "%{public}s given an infinite rect", kMethod);
    return;
  }
  if (!drawing) return drawIntoFramebuffer(image, in, from);
  const LXImageDescription& d = drawing->details();
  // Both rectangles have an area here, so neither divisor is zero.
  const double x = in.width / from.width, y = in.height / from.height;
  // Leaves out the transparent surroundings, which would be mixed into the edge of the image.
  const LXRect pixels =
      LXRectIntersection(LXRectUnion(LXRectIntegral(from), pixelsReadFor(in, from)), LXRectIntegral(image->extent()));
  // The pixels keep the scale of the drawing, so their place can stick out of the requested
  // rectangle. With the scale 4 from the example above, pixels 4 to 16 go to -4 to 44 although 0
  // to 40 was asked for.
  const LXRect place{in.x + (pixels.x - from.x) * x, in.y + (pixels.y - from.y) * y, pixels.width * x,
                     pixels.height * y};
  if (const auto picture = createLXImage(image, pixels, formatOf(d), d.colorSpace))
    LXContextDrawImage(drawing, place, picture, in);
}

// Draws without scaling, because the destination takes its size from the source rectangle.
void VLContext::drawImage(const Ref<VLImage>& image, LXPoint at, const LXRect& fromRect) {
  const LXRect from = LXRectStandardize(fromRect);
  if (!LXRectIsEmpty(image->extent())) drawImage(image, {at.x, at.y, from.width, from.height}, from);
}

void VLContext::render(const Ref<VLImage>& image) {
  if (LXRectIsEmpty(image->extent())) return;
  const auto shown = image->imageByApplyingTransform(CTM())->_imageByRenderingToIntermediate();
  // The same rectangle serves as source and destination, so the CTM is the only scaling. Infinite
  // bounds are replaced by the extent after the CTM: a 100 x 50 image under a CTM that scales by 2
  // is drawn into 200 x 100.
  LXRect rect = bounds();
  if (LXRectIsInfinite(rect)) rect = shown->extent();
  if (LXRectIsInfinite(rect)) {
    vl_logger_api().log(BWLog::Error, "%{public}s cannot render an infinite image into an infinite context.", "render");
    return;
  }
  drawImage(shown, rect, rect);
}
