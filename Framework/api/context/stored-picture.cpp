/*
 * Builds the chain of steps that turns an image into the values a destination stores. storedIn()
 * adds them in an order that matters, since each works on what the one before leaves: blending and
 * colour matching first, then cropping, alpha, luma and chroma, noise, and the order of rows last.
 * The result is again an image, for the caller to render. The rectangle functions convert between
 * the rows of image and destination, and widen a rectangle to whole groups of chroma.
 */
#include "Velorin/context/stored-picture.h"

#include <cmath>

#include "Plexa/Layout.h"
#include "Velorin/VLColorKernel.h"
#include "Velorin/VLFilter.h"
#include "api/context/clear-codes.vlkl.h"
#include "api/context/dither.vlkl.h"
#include "color/ycc-matrix.h"
#include "core/settings.h"
#include "image/color-match-image.h"
#include "image/pixel-images.h"
#include "render/render-destination.h"

namespace {

LXRect whole(const VLRenderDestination& d) {
  return {0, 0, static_cast<double>(d.width()), static_cast<double>(d.height())};
}

VL::YCCMatrix codesOf(const VLRenderDestination& d) {
  const auto f = static_cast<VL::PixelFormat>(d.format());
  VL::YCCMatrix m{};
  VL::get_rgb_to_ycc_matrix(d._yccMatrix(), VL::format_is_ycc_full_range(f), VL::ycc_depth_of(f), m);
  return m;
}

// Converts red, green and blue to luma and chroma.
Ref<VLImage> inYCC(const Ref<VLImage>& image, const VL::YCCMatrix& m) {
  const auto row = [](const LXTriple& t) { return VLImage::Vector3{float(t[0]), float(t[1]), float(t[2])}; };
  return image->_imageByApplyingColorMatrixRed(row(m.rows[0]), row(m.rows[1]), row(m.rows[2]), row(m.offset));
}

Ref<VLVector> blackOf(const VL::YCCMatrix& m) { return VLVector::vectorWithX(m.offset[0], m.offset[1], m.offset[2]); }

// Adds noise. Without the filter that generates it, the image stays as it is.
Ref<VLImage> dithered(const Ref<VLImage>& image, uint32_t depth) {
  constexpr uint32_t kFine = 10;  // with this many bits, steps are invisible
  const auto noise = depth < kFine ? VLFilter::filterWithName("VLRandomGenerator")->outputImage() : nullptr;
  if (!noise) return image;
  // The noise is added to plain colours, so alpha is divided out before and multiplied in again
  // after. Its strength is one step of the format: 1/256 for 8 bits.
  return VLColorKernel::kernelWithInternalRepresentation(&VL::_destDither)
      ->applyWithExtent(image->extent(), nullptr,
                        {image->imageByUnpremultiplyingAlpha(), noise, std::exp2(-static_cast<double>(depth))})
      ->imageByPremultiplyingAlpha();
}

// Blends the image with the old pixels of the destination in the rectangle, within the extent of the blend kernel.
Ref<VLImage> blended(const VLRenderDestination& d, const Ref<VLImage>& image, const Ref<LXColorSpace>& space,
                     const LXRect& inRect) {
  Ref<VLImage> back = d.imageRepresentation();
  if (!back) return image;
  // Where the foreground is clear, such a kernel leaves the old pixels as they are, so those
  // beyond the image needn't be read.
  if (d.blendKernel()->isBackIfForeIsClear()) back = back->imageByCroppingToRect(image->extent());
  if (d.isCompressed()) back = back->imageByInsertingIntermediate(false);
  return d.blendKernel()
      ->applyWithForeground(image, back->imageByColorMatchingWorkingSpaceToRGBorGrayColorSpace(space))
      ->imageByCroppingToRect(LXRectIntegral(inRect));
}

}  // namespace

// Applying this twice gives the first rectangle again, which withSharedChroma() uses. In a flipped
// destination 100 high, y = 10 with height 20 becomes y = 70.
LXRect inRowsOf(const VLRenderDestination& d, const LXRect& r) {
  if (!d.isFlipped() || LXRectIsInfinite(r)) return r;
  return {r.x, static_cast<double>(d.height()) - LXRectGetMaxY(r), r.width, r.height};
}

LXRect withSharedChroma(const VLRenderDestination& d, const LXRect& r) {
  const auto planes = biplanar_format(PlexaGetPixelFormat(d.surface()));
  if (!planes || LXRectIsInfinite(r) || r != LXRectIntegral(r)) return r;
  const auto around = [](double from, double length, double group) {
    const double first = std::floor(from / group) * group;
    return std::pair(first, std::ceil((from + length) / group) * group - first);
  };
  // Chroma groups count from the first stored row. With an odd height, groups counted from the
  // other end would be off by one row.
  const LXRect rows = inRowsOf(d, r);
  // With groups of 2, x = 3 and width 4 cover pixels 3 to 6. The start moves down to 2 and the end
  // up to 8, so the width becomes 6.
  const auto [x, width] = around(rows.x, rows.width, planes->chromaDivX);
  const auto [y, height] = around(rows.y, rows.height, planes->chromaDivY);
  return inRowsOf(d, {x, y, width, height});
}

Ref<VLImage> storedIn(const VLRenderDestination& d, Ref<VLImage> image, bool blend, const LXRect& inRect) {
  blend = blend && d.blendKernel();
  // An opaque image that isn't blended has alpha one already. Calling it premultiplied skips the
  // steps below that set alpha or divide by it.
  const auto alpha = image->isOpaque() && !blend ? VLRenderDestination::Premultiplied : d.alphaMode();
  const auto format = static_cast<VL::PixelFormat>(d.format());
  const bool matches = !VL_NO_CM() && !VL::format_only_alpha(format);
  // A nil space means that values aren't converted.
  const auto space = matches ? d.colorSpace() : nullptr;
  if (const auto base = image->baseColorSpace(); image->_internalRepresentation()->outshines(space.get())) {
    const auto codes = image->imageByColorMatchingWorkingSpaceToColorSpace(base);
    image = VLImage::imageWithInternalRepresentation(
        VL::ColorMatchImage::fromSpaceForOutput(codes->_internalRepresentation(), base, *space));
  }
  // Only one of the two blends takes place: this one mixes working-space colours before matching,
  // the other mixes colours that are already in the destination's space.
  if (blend && !d.blendsInDestinationColorSpace()) image = blended(d, image, nullptr, inRect);
  image = image->imageByColorMatchingWorkingSpaceToRGBorGrayColorSpace(space);
  if (blend && d.blendsInDestinationColorSpace()) image = blended(d, image, space, inRect);
  image = image->imageByCroppingToRect(whole(d));
  // Comes after the crop, so that the extent is within the destination.
  if (alpha == VLRenderDestination::NoAlpha) image = image->imageBySettingAlphaOneInExtent(image->extent());
  if (d.isClamped()) image = image->_imageByClampingAlpha();
  // The matrix expects red, green and blue of the destination, so matching must be done by now.
  if (d._yccMatrix()) image = inYCC(image, codesOf(d));
  // In memory, 10-bit wide-gamut formats apply the sRGB curve when they are written: this undoes it in advance.
  const VL::Type kind = d._internalRenderDestination()->type();
  if (kind == VL::Type::RenderToBitmap || kind == VL::Type::RenderToSurface)
    image = VLImage::imageWithInternalRepresentation(
        VL::with_codes_for(space, image->_internalRepresentation(), VL::Curve::Decode, format));
  // Comes after the conversions, so that the noise is measured in steps of the stored values.
  if (d.isDithered()) image = dithered(image, d.ditherDepth());
  if (alpha == VLRenderDestination::Unpremultiplied) image = image->imageByUnpremultiplyingAlpha();
  // In luma and chroma, black isn't zero in each channel but the offsets of the matrix, so clear
  // pixels need those codes.
  if (alpha == VLRenderDestination::Unpremultiplied && d._yccMatrix())
    image = VLColorKernel::kernelWithInternalRepresentation(&VL::_clearCodes)
                ->applyWithExtent(image->extent(), nullptr, {image, blackOf(codesOf(d))});
  // The flip comes last because the steps above, including the blend rectangle, use the rows of
  // the image.
  return d.isFlipped() ? image->imageByApplyingTransform({1, 0, 0, -1, 0, static_cast<double>(d.height())}) : image;
}
