/*
 * Wraps an image in the conversions that its destination needs: a debug tint, colour matching,
 * alpha and finally the channel order. Nothing is rendered here; each step returns a new image on
 * top of the last. Matching and alpha are left out when the request has a destination object.
 * Packing has to come last, since it changes the pixel grid.
 */
#include "render/output-image.h"

#include "core/settings.h"
#include "device/context.h"
#include "image/color-match-image.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/pixel-images.h"

namespace VL {

// For debugging: 2 paints a context's output in its own colour, any other value keeps one channel of it.
static Ref<Image> tinted(const Context& context, Ref<Image> image) {
  const int32_t form = VL_DEBUG_CONTEXT_COLOR();
  if (!form) return image;
  const std::array<double, 3> color = context.traits().debugColor;
  ColorMatrix m;
  // The row is cleared first, so with form 2 only the bias is left and every pixel gets the debug
  // colour. Otherwise the colour lies on the diagonal: {0, 1, 0} keeps green and drops red and
  // blue.
  for (size_t i = 0; i < 3; ++i) {
    m.rows[i] = {};
    (form == 2 ? m.bias : m.rows[i])[i] = color[i];
  }
  return make<ColorMatrixImage>(std::move(image), m);
}

static Ref<Image> matched(Ref<Image> image, const Ref<LXColorSpace>& output) {
  if (!output) return image;
  if (image->outshines(output.get())) {
    // The base space must be taken before the image is moved from.
    const Ref<LXColorSpace> base(image->baseColorspace());
    image = ColorMatchImage::toSpace(std::move(image), base);
    image = ColorMatchImage::fromSpaceForOutput(std::move(image), base, *output);
  }
  return ColorMatchImage::toSpace(std::move(image), output);
}

static Ref<Image> with_alpha_for(const Context& context, Ref<Image> image, PixelFormat format) {
  // This comes before the test for opaque images, so these two formats get the swizzle in any
  // case.
  if (format == kVLFormatRGB10WideGamut || format == kVLFormatRGB10WideLinear)
    return make<SwizzleImage>(std::move(image), kSwizzle_rgb1);
  if (format_only_alpha(format) || image->alpha_one()) return image;
  // Format 0 says nothing about alpha, so it isn't taken for a format without it.
  if (format && !format_has_alpha(format)) return make<SwizzleImage>(std::move(image), kSwizzle_rgb1);
  if (!context.outputPremultiplied || format_has_unpremul_alpha(format))
    return make<PremultiplyImage>(std::move(image), Alpha::Unpremultiply);
  // Float formats can hold colours greater than alpha, so they are left as they are.
  if (!format_is_float(format) && context.allowClampToAlpha()) return make<ClampToAlphaImage>(std::move(image));
  return image;
}

// For formats that store several neighbouring pixels as one: passes them to a kernel that packs them.
static Ref<Image> packed(Ref<Image> image, const output_swizzle_info& swizzle, const Affine& transform) {
  const double xdiv = static_cast<double>(swizzle.xdiv), ydiv = static_cast<double>(swizzle.ydiv);
  std::vector<LXPoint> taps;
  // Each tap shifts the image so that the kernel finds another source pixel at the same place. For
  // output pixel 0 with centre 0.5, 4 * 0.5 - 1.5 = 0.5 is the centre of source pixel 0, and the
  // other taps give 1.5, 2.5 and 3.5.
  if (swizzle.xdiv == 4) {
    for (const double x : {-1.5, -0.5, 0.5, 1.5}) taps.push_back({x, 0});
  } else if (swizzle.xdiv == 2) {
    // A negative d swaps the two rows, so that the kernel gets them in the order of the flipped
    // output. With one row, both taps stay on its centre.
    const double dy = swizzle.ydiv == 2 ? 0.5 * transform.d : 0;
    taps = {{-0.5, -dy}, {0.5, -dy}};
    if (swizzle.ydiv == 2) taps.insert(taps.end(), {{-0.5, dy}, {0.5, dy}});
  }
  ObjectArray inputs;
  for (const LXPoint& p : taps)
    inputs.push_back(
        make<AffineImage>(image, Affine(xdiv, 0, 0, ydiv, p.x, p.y).inverse(), AffineImage::Quality::Pixels));
  const LXRect extent = LXRectIntegral(Affine(xdiv, 0, 0, ydiv, 0, 0).inverse().applyToRect(image->extent()));
  // The inputs are already scaled to the packed grid, so the kernel needs just the rectangle that
  // it makes.
  return make<ColorKernelImage>(*Kernel::builtin(swizzle.kind), std::move(inputs), extent,
                                [](int32_t, const LXRect& r) { return r; });
}

static Ref<Image> swizzled(Ref<Image> image, const OutputRequest& request) {
  const output_swizzle_info& s = request.swizzle;
  if (s.kind == kSwizzle_identity) {
    const PixelFormat f = request.format;
    const bool planes =
        f == kVLFormatYCC420f || f == kVLFormatYCC422f || f == kVLFormatYCC420v || f == kVLFormatYCC422v;
    return planes ? Ref<Image>(make<SwizzleImage>(std::move(image), kSwizzle_ycc_to_rgb)) : image;
  }
  // Here one output pixel is made of one source pixel, so reordering the channels is enough.
  if (s.xdiv < 2 && s.ydiv < 2) return make<SwizzleImage>(std::move(image), s.kind);
  return packed(std::move(image), s, request.transform);
}

Ref<Image> output_image(const Context& context, Ref<Image> image, const OutputRequest& request) {
  image = tinted(context, std::move(image));
  if (!request.destination) {
    if (!VL_NO_CM() && context.workingColorSpace() && !format_only_alpha(request.format))
      image = matched(std::move(image), request.colorSpace);
    image = with_alpha_for(context, std::move(image), request.format);
  }
  return swizzled(std::move(image), request);
}

}  // namespace VL
