// The image as a tile that covers the plane, as it is or transformed.
#include "filters/filter-kit.h"
#include "filters/geometry/transform-input.h"
#include "filters/geometry/warp-geometry.h"
#include "filters/tile/tile.vlkl.h"

namespace {

class VLSimpleTile final : public VLFilter {
  VL_FILTER(VLSimpleTile, VLFilter, .categories = {TileEffect, Video, StillImage, BuiltIn, TavrinPrivate},
            .about = "Repeats a picture over the plane.")
  VL_INPUT(VLImage, inputImage);

  Ref<VLImage> output() override {
    const LXRect e = inputImage->extent();
    if (!inputImage || LXRectIsInfinite(e)) return inputImage;
    if (LXRectIsEmpty(e)) return VLImage::emptyImage();
    const Region region = [e](int, const LXRect& r) {
      const Stretch x = readOfTile(r.x, r.width, e.x, e.width), y = readOfTile(r.y, r.height, e.y, e.height);
      return LXRect{x.start, y.start, x.length, y.length};
    };
    return kernelImage(VL::_tile, LXRectInfinite, region, inputImage->imageByClampingToExtent(),
                       {vec(e.x, e.y), vec(e.width, e.height, 1 / e.width, 1 / e.height)});
  }
};

class VLAffineTile final : public VLFilter {
  VL_FILTER(VLAffineTile, VLFilter, "6", "10.4", {TileEffect, Video, StillImage, BuiltIn},
            "Transforms a picture and repeats it over the plane.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWAffineTransform, inputTransform, .type = Transform, .def = {0.4, 0, 0, 0.4, 0, 0},
           .identity = {1, 0, 0, 1, 0, 0});

  Ref<BWDictionary> customAttributes() const override { return identityOffTheDesktop(); }
  Ref<VLImage> output() override {
    const auto m = inputImage ? transformOf(*this, inputTransform.object()) : std::nullopt;
    if (!m) return nullptr;
    if (LXRectIsInfinite(inputImage->extent())) return inputImage->imageByApplyingTransform(*m);
    const LXAffineTransform back = LXAffineTransformInvert(*m);
    // Reads between the centres of pixels, so one more on each side.
    const Region region = [back](int, const LXRect& r) {
      return LXRectInset(LXRectApplyAffineTransform(r, back), -1, -1);
    };
    return kernelImage(VL::_lowq_affine, LXRectInfinite, region, inputImage->imageByApplyingFilter("VLSimpleTile"),
                       {vec(back.tx, back.ty), vec(back.a, back.c), vec(back.b, back.d)});
  }
};

}  // namespace
