// Y'CbCr and L*a*b*: their values in the colour channels of an image.
#include "Velorin/image/own-kernels.h"
#include "api/image/image-kernels.vlkl.h"
#include "color/ycc-matrix.h"
#include "image/pixel-images.h"

// Converts between the RGB working space and Y'CbCr or L*a*b* values that lie in the colour
// channels. The Y'CbCr methods look up a matrix for the standard, range and bit depth, and this
// function applies its rows and offsets as one colour matrix. Decoding multiplies first and then
// matches from the given space to the working space; encoding does the reverse, so the matrix
// meets values of the given space both ways. The L*a*b* pair keeps the same mirrored order around
// linear sRGB. Overloads without a precision use 8 bits.
static Ref<VLImage> multiplied(const Ref<VLImage>& image, const VL::YCCMatrix& y) {
  if (!image) return nullptr;
  VL::ColorMatrix m;
  for (size_t i = 0; i < 3; ++i) {
    std::copy(y.rows[i].begin(), y.rows[i].end(), m.rows[i].begin());
    m.bias[i] = y.offset[i];
  }
  return VLImage::imageWithInternalRepresentation(make<VL::ColorMatrixImage>(image->_internalRepresentation(), m));
}

Ref<VLImage> VLImage::imageWithYCCImage(const Ref<VLImage>& image, int matrix, bool fullRange, int precision,
                                        const Ref<LXColorSpace>& space) {
  VL::YCCMatrix m;
  // A negative precision is refused before the cast, which would turn -1 into a huge unsigned
  // number. Since the matrix is looked up before the extent is tested, unsupported arguments give
  // nil even for an empty image.
  if (!image || precision < 0 ||
      !VL::get_ycc_to_rgb_bias_matrix(matrix, fullRange, static_cast<unsigned>(precision), m))
    return nullptr;
  if (LXRectIsEmpty(image->extent())) return image;
  return multiplied(image, m)->imageByColorMatchingColorSpaceToWorkingSpace(space);
}

Ref<VLImage> VLImage::imageWithYImage(const Ref<VLImage>& luma, const Ref<VLImage>& chroma, int chromaScale, int matrix,
                                      bool fullRange, int precision, const Ref<LXColorSpace>& space) {
  const auto scale = static_cast<double>(chromaScale);
  // Clamping comes before scaling, so the edge chroma pixels repeat outwards. With a scale of 2,
  // two chroma columns cover luma columns 0 to 3, and a fifth luma column takes the repeated edge.
  const auto colors = chroma->imageByClampingToExtent()->imageByApplyingTransform({scale, 0, 0, scale, 0, 0});
  if (!luma || !colors) return nullptr;
  // The clamped chroma has no bounds of its own, so the extent of the luma limits the result.
  const auto both =
      applied(VL::_yccCombiner, luma->extent(), {luma->_internalRepresentation(), colors->_internalRepresentation()});
  return imageWithYCCImage(both, matrix, fullRange, precision, space);
}

Ref<VLImage> VLImage::imageYCC444(const Ref<VLImage>& image, int matrix, bool fullRange, int precision,
                                  const Ref<LXColorSpace>& space) {
  VL::YCCMatrix m;
  if (!image || precision < 0 || !VL::get_rgb_to_ycc_matrix(matrix, fullRange, static_cast<unsigned>(precision), m))
    return nullptr;
  if (LXRectIsEmpty(image->extent())) return image;
  auto colors = image->imageByColorMatchingWorkingSpaceToColorSpace(space);
  // Skipped for images that are opaque already, which saves them a step.
  if (!colors->isOpaque()) colors = colors->imageBySettingAlphaOneInExtent(colors->extent());
  return multiplied(colors, m);
}

Ref<VLImage> VLImage::imageWithYCCImage(const Ref<VLImage>& image, int matrix, bool fullRange,
                                        const Ref<LXColorSpace>& space) {
  return imageWithYCCImage(image, matrix, fullRange, 8, space);
}
Ref<VLImage> VLImage::imageWithYImage(const Ref<VLImage>& luma, const Ref<VLImage>& chroma, int chromaScale, int matrix,
                                      bool fullRange, const Ref<LXColorSpace>& space) {
  return imageWithYImage(luma, chroma, chromaScale, matrix, fullRange, 8, space);
}
Ref<VLImage> VLImage::imageYCC444(const Ref<VLImage>& image, int matrix, bool fullRange,
                                  const Ref<LXColorSpace>& space) {
  return imageYCC444(image, matrix, fullRange, 8, space);
}

// The kernels know linear sRGB, which is the working space of most contexts.
Ref<VLImage> VLImage::imageByConvertingWorkingSpaceToLab() const {
  const auto linear =
      imageByColorMatchingWorkingSpaceToColorSpace(LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB));
  return image_ ? applied(VL::_RGBtoLAB, extent(), {linear->image_})->imageByTaggingWithColorSpace(nullptr) : nullptr;
}
Ref<VLImage> VLImage::imageByConvertingLabToWorkingSpace() const {
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  // The kernel yields linear sRGB, so the match to the working space has to follow it.
  return image_ ? applied(VL::_LABtoRGB, extent(), {image_})->imageByColorMatchingColorSpaceToWorkingSpace(linear)
                : nullptr;
}
