// Repeats an image over the plane, as it is or transformed.
#include "Velorin/image/nearest-sampling.h"
#include "filters/filter-kit.h"
#include "filters/geometry/transform-input.h"
#include "filters/geometry/warp-geometry.h"
#include "filters/tile/padded-tile.h"
#include "filters/tile/tile.vlkl.h"
#include "filters/within-reach.h"

namespace {

class VLSimpleTile final : public VLFilter {
  VL_FILTER(VLSimpleTile, VLFilter, .categories = {TileEffect, Video, StillImage, BuiltIn, TavrinPrivate},
            .about = "Repeats a picture over the plane.")
  VL_INPUT(VLImage, inputImage);

  Ref<VLImage> output() override {
    const LXRect e = inputImage->extent();
    if (!inputImage || LXRectIsInfinite(e)) return inputImage;
    if (LXRectIsEmpty(e)) return VLImage::emptyImage();
    return repeated(inputImage->imageByClampingToExtent(), e, e)->_imageWithLightUpTo(inputImage->_light());
  }

 private:
  // Repeats a part of the tile, and leaves the rest transparent. Where two copies meet, a render reads the first and
  // the last pixel, and so needs a texture that holds everything between them. The halves of larger tiles are therefore
  // repeated separately. Tiles that are too large to be rendered at all aren't divided, since there would be no end to
  // it.
  static Ref<VLImage> repeated(const Ref<VLImage>& image, const LXRect& e, const LXRect& part) {
    if (std::max(part.width, part.height) > kLargestTexture && isWithinReach(e)) {
      const double w = std::floor(part.width / 2), h = std::floor(part.height / 2);
      const bool across = w > h;
      const auto half = [&](const LXRect& r) { return repeated(image->imageByCroppingToRect(open(r, e)), e, r); };
      return VLBlendKernel::componentAdd()->applyWithForeground(
          half(across ? LXRect{part.x, part.y, w, part.height} : LXRect{part.x, part.y, part.width, h}),
          half(across ? LXRect{part.x + w, part.y, part.width - w, part.height}
                      : LXRect{part.x, part.y + h, part.width, part.height - h}));
    }
    const Region region = [=](int, const LXRect& r) {
      const Stretch x = readOfTile(r.x, r.width, e.x, e.width, {part.x, part.width}),
                    y = readOfTile(r.y, r.height, e.y, e.height, {part.y, part.height});
      return LXRect{x.start, y.start, x.length, y.length};
    };
    return kernelImage(VL::_tile, LXRectInfinite, region, image,
                       {vec(e.x, e.y), vec(e.width, e.height, 1 / e.width, 1 / e.height)});
  }
  // Adds a pixel of the repeated edge, if the part lies at the edge of the tile, so that it doesn't fade out there.
  static LXRect open(const LXRect& part, const LXRect& tile) {
    const double left = part.x == tile.x, right = LXRectGetMaxX(part) == LXRectGetMaxX(tile);
    const double below = part.y == tile.y, above = LXRectGetMaxY(part) == LXRectGetMaxY(tile);
    return {part.x - left, part.y - below, part.width + left + right, part.height + below + above};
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
    // If the copies get much smaller, the tile is scaled down first, to whole pixels, so that copies meet exactly. It
    // is then read as a whole, and so is its source, which may be twice as long.
    const LXRect e = inputImage->extent();
    const double x = reductionBefore(std::hypot(m->a, m->b)), y = reductionBefore(std::hypot(m->c, m->d));
    const LXSize size{std::max(std::round(e.width * x), 1.0), std::max(std::round(e.height * y), 1.0)};
    if ((x == 1 && y == 1) || !hasFiniteArea(inputImage) || isSampledNearest(inputImage) ||
        std::max(size.width, size.height) > kLargestTexture / 2)
      return transformed(repeated(inputImage), *m);
    const LXRect inside{1, 1, size.width, size.height}, padded = LXRectInset(inside, -1, -1);
    const auto tile = repeated(laidOver(inputImage, inside)->imageByCroppingToRect(inside));
    return transformed(paddedTileRepeated(tile->imageByCroppingToRect(padded)->_imageByRenderingToIntermediate()),
                       LXAffineTransformConcat({e.width / size.width, 0, 0, e.height / size.height, e.x, e.y}, *m));
  }

 private:
  static Ref<VLImage> repeated(const Ref<VLImage>& tile) { return tile->imageByApplyingFilter("VLSimpleTile"); }
  static Ref<VLImage> transformed(const Ref<VLImage>& plane, const LXAffineTransform& m) {
    const LXAffineTransform back = LXAffineTransformInvert(m);
    // Interpolates between the centres of pixels, so the region has one more on each side.
    const Region region = [back](int, const LXRect& r) {
      return LXRectInset(LXRectApplyAffineTransform(r, back), -1, -1);
    };
    return kernelImage(VL::_lowq_affine, LXRectInfinite, region, plane,
                       {vec(back.tx, back.ty), vec(back.a, back.c), vec(back.b, back.d)});
  }
};

}  // namespace
