/*
 * Changes each pixel's tone by a line that depends on its surroundings. A small image is converted
 * to linear Display P3, reduced to moments and halved; the averaged moments give the lines, which
 * are averaged again and stretched over the full picture. The last kernel applies them in the same
 * colour space, as they only fit values of that space. The strength enters only there, so changing
 * it leaves the two cached intermediates valid.
 */
#include <cmath>

#include "raw/color-spaces.h"
#include "raw/decoder/local-tone.vlkl.h"
#include "raw/decoder/stage.h"

namespace {

constexpr double kSmallSide = 256;      // longest side of the small image in which surroundings are averaged
constexpr double kSurroundings = 0.02;  // radius of the surroundings, as a share of the longer side

// Each tile asks for the whole image, so that all tiles find the same one in the cache.
Ref<VLImage> spread(Ref<VLImage> image, double radius) {
  const LXRect extent = image->extent(), needed = LXRectInset(extent, -radius - 1, -radius - 1);
  // Repeats the border outwards, so that averages near an edge take in no empty pixels.
  image = image->imageByClampingToExtent();
  for (const LXPoint d : {LXPoint{radius / 2, 0}, LXPoint{0, radius / 2}})
    image = kernelImage(VL::_rawToneSpread, LXRectInfinite, [=](int, LXRect) { return needed; }, {image, d});
  return image->imageByCroppingToRect(extent);
}

class RAWProfileGainTableMap final : public VLFilter {
  VL_FILTER(RAWProfileGainTableMap, VLFilter,
            .about = "Lightens dark areas and darkens light ones, and keeps their texture.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputSmallImage,
           .about = "The same in a small size, to know each place's surroundings by; otherwise the image itself.");
  VL_INPUT(BWNumber, inputStrength, .type = Scalar, .def = 0.0, .sliderMin = 0, .sliderMax = 1);

  Ref<VLImage> output() override {
    const double strength = within(inputStrength->doubleValue(), 0, 1);
    if (strength == 0 || !hasEdges(inputImage)) return inputImage;
    const auto small = atOrigin(hasEdges(inputSmallImage) ? inputSmallImage : inputImage);
    const LXRect extent = inputImage->extent(), whole = small->extent();
    const double side = std::max(whole.width, whole.height);
    // A side of 4000 has a logarithm of 3.97, so 4 halvings make it 250, and the radius becomes
    // 0.02 * 4000 / 16 = 5. Sides up to 256 aren't halved.
    const int count = std::max(0, truncated(std::ceil(std::log2(side / kSmallSide))));
    const double factor = std::exp2(count), radius = kSurroundings * side / factor;

    const auto moments =
        halvings(applyInSpace(VL::_rawToneMoments, small, {}, linearDisplayP3()), count, VL::_rawToneHalve)
            ->imageByInsertingIntermediate(true);
    // Clamping before the enlargement keeps the lines from fading out at the border. The scale
    // undoes the halvings and the small image's reduction: with 4 halvings and half the picture's
    // width it is 16 * 2 = 32. Each axis has its own scale, as the proportions may differ a
    // little.
    const auto lines = spread(kernelImage(VL::_rawToneLines, moments->extent(), {spread(moments, radius)}), radius)
                           ->imageByInsertingIntermediate(true)
                           ->imageByClampingToExtent()
                           ->imageByApplyingTransform({factor * extent.width / whole.width, 0, 0,
                                                       factor * extent.height / whole.height, extent.x, extent.y});
    return applyInOutSpace(VL::_rawLocalTone, inputImage, {lines, strength}, linearDisplayP3());
  }
};

}  // namespace
