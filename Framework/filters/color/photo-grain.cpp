// The grain of film, coarser and stronger the faster the film is.
#include <cmath>

#include "Basework/Process/LeakedSingleton.h"
#include "Basework/Process/Module.h"
#include "core/hash.h"
#include "filters/color/known-headroom.h"
#include "filters/color/photo-grain.vlkl.h"
#include "filters/filter-kit.h"
#include "filters/tile/padded-tile.h"

namespace {

// A tile with a border of a pixel, which tools/lookgen makes. Nil without its file.
const Ref<VLImage>& grainTile() {
  return bwLeakedSingleton([]() -> Ref<VLImage> {
    const auto data = BWData::withContentsOfFile(bwProductFile("looks/noiseImage.rgba"), BWData::Reading::Mapped);
    if (!data) return nullptr;
    // Rows are 2080 bytes long: 514 pixels of 4 bytes take 2056, and 24 bytes of padding follow. A
    // tile of another size needs another stride.
    return VLImage::imageWithBitmapData(data, 2080, {514, 514}, kVLFormatRGBA8, Ref<LXColorSpace>());
  });
}

// The speeds whose grain the channels of the tile hold.
constexpr struct {
  float iso, contrast;
} kSpeeds[] = {{10, 0.3f}, {50, 0.5077f}, {400, 0.6596f}, {3200, 0.9788f}};

// Interpolates between the neighbouring speeds on a logarithmic scale, so that each doubling
// counts the same. ISO 100 lies between 50 and 400, at log 2 / log 8 = 1/3 of the way, and gets
// about 0.558. The speed must lie within the table, or the result is extrapolated.
float contrastAt(float iso) {
  const int i = iso < kSpeeds[1].iso ? 0 : iso < kSpeeds[2].iso ? 1 : 2;
  const auto &slower = kSpeeds[i], &faster = kSpeeds[i + 1];
  return std::lerp(slower.contrast, faster.contrast, std::log(iso / slower.iso) / std::log(faster.iso / slower.iso));
}

// Two separate groups of nine bits from the hash give shifts of 0 to 511 whole pixels, which
// covers the 512 pixels that the tile has without its border. Seed 0 leaves the pattern where it
// is.
LXAffineTransform shiftFor(double seed) {
  if (seed == 0) return LXAffineTransformIdentity;
  VL::XXHashHelper hash(VL::XXHashHelper::Kind::Lasting);
  hash.add(seed);
  return LXAffineTransformMakeTranslation(double(hash.digest() & 0x1FF), double(hash.digest() >> 9 & 0x1FF));
}

class VLPhotoGrain final : public VLFilter {
  VL_FILTER(VLPhotoGrain, VLFilter,
            .categories = {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, BuiltIn, TavrinPrivate},
            .about = "Adds the grain of a film of some speed.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputISO, .type = Scalar, .def = 10, .min = 10, .sliderMin = 10, .sliderMax = 3200, .identity = 0,
           .about = "The speed of the film: faster ones have coarser and stronger grain.");
  VL_INPUT(BWNumber, inputAmount, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 1, .identity = 0);
  VL_INPUT(BWNumber, inputSeed, .type = Scalar, .def = 0, .min = 0, .sliderMin = 0, .sliderMax = 1,
           .about = "Each number gives another pattern, and always the same one.");

  Ref<VLImage> output() override {
    const float amount = inputAmount->floatValue();
    // The negated comparison lets an amount that is NaN return the image unchanged too.
    if (!inputImage || !(amount >= 0.001)) return inputImage;
    const Ref<VLImage>& tile = grainTile();
    if (!tile) return nullptr;
    // Clamped before any logarithm is taken, so that a speed of 0 counts as 10.
    const auto iso = float(within(inputISO->floatValue(), kSpeeds[0].iso, kSpeeds[3].iso));
    const auto grain = paddedTileRepeated(kernelImage(VL::_blendGrains, tile->extent(), {tile, std::log10(iso)}))
                           ->imageByApplyingTransform(shiftFor(inputSeed->doubleValue()));
    // The limit moves from the image's headroom to 1 as the amount grows: a headroom of 4 and an
    // amount of 0.5 give 2.5. A headroom that isn't above 0 is passed on as 0.
    const float before = inputImage->contentHeadroom(), brightest = amount >= 1  ? 1
                                                                    : before > 0 ? std::lerp(before, 1.f, amount)
                                                                                 : 0;
    return onStraightColorUpTo(brightest, inputImage, VL::_grainBlendAndMix, {grain, contrastAt(iso), amount});
  }
};

}  // namespace
