#include "filters/filter-kit.h"
#include "filters/tile/padded-tile.h"

namespace {

// The noise is the same at every time and in every process.
class VLRandomGenerator final : public VLFilter {
  VL_FILTER(VLRandomGenerator, VLFilter, "6", "10.4", {Generator, Video, StillImage, BuiltIn},
            "Fills the plane with noise in all four channels, which repeats every 256 pixels; "
            "imageBySettingAlphaOneInExtent makes it opaque.")

  Ref<VLImage> output() override { return paddedTileRepeated(VLImage::noiseImagePadded()); }
};

}  // namespace
