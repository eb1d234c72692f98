// Stretches the axes of an image unevenly, each by itself.
#include "filters/geometry/stretch.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

class VLStretch final : public VLFilter {
  VL_FILTER(VLStretch, VLFilter, .categories = {TavrinPrivate},
            .about = "Stretches and squeezes the rows and columns near a point, in a wave.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputPoint, .type = Position, .def = {150, 150},
           .about =
               "The middle of the effect. The wave begins at its y on both axes, so where its x is another, columns "
               "move at the point too.");
  VL_INPUT(VLVector, inputSize, .about = "The size that the wave is in proportion to; the picture's without one.");

  Ref<VLImage> output() override {
    const LXRect e = inputImage->extent(), picture = inputImage->_extentOfPicture();
    // Half the diagonal of the size: 300 × 400 gives 250, and from it a reach of 210, a height of
    // 45 and a radian of 58.5.
    const double radius = length(inputSize ? pointOf(inputSize) : LXPoint{picture.width, picture.height}) / 2;
    // The negated comparison also catches NaN. A tiny radius would make the reciprocals below
    // huge.
    if (!inputImage || !(radius >= 0.001 && std::isfinite(radius))) return inputImage;
    const double reach = 0.84 * radius, height = 0.18 * radius, radian = 0.234 * radius;
    const LXPoint center = pointOf(inputPoint);
    // Gives the place that a result's coordinate is read from. The weight falls smoothly from 1 at
    // the middle to 0 at the reach, beyond which nothing moves; halfway, g is 0.5 and the weight
    // (3 - 1) · 0.25 = 0.5.
    const auto read = [=](double d, double middle) {
      const double g = 1 - std::min(std::fabs(d - middle) / reach, 1.0);
      return d - (3 - 2 * g) * g * g * height * std::sin((d - center.y) / radian);
    };
    // Corners suffice since read() keeps the order along an axis: the slope of the wave stays
    // below 1, being about height / radian = 0.77 at its steepest. Changing these proportions can
    // break that.
    const Region region = throughCorners([=](LXPoint p) { return LXPoint{read(p.x, center.x), read(p.y, center.y)}; });
    // No pixel is moved by more than the height, so the result needs just this much more room.
    return kernelImage(VL::_stretch, LXRectInset(e, -height, -height), region, inputImage,
                       {vec(center), vec(1 / reach, height, 1 / radian)});
  }
};

// How one axis is stretched by a factor: `centre` times in the middle, and more towards the ends as `growth` says.
struct AxisStretch {
  // The order matters, as growth is computed from centre.
  double centre, growth;
  AxisStretch(double factor, double centreAmount)
      : centre(std::lerp(1, factor, centreAmount)), growth(2 * (factor - centre) / factor) {}
  // Maps a place in the target to one in the fitted picture, from 0 to size. With a factor of 1.5
  // and an amount of 0.25, centre is 1.125 and growth 0.5; at the target's end c is 0.75, and 0.75
  // / (1.125 + 0.375) + 0.5 = 1, exactly the picture's end.
  double read(double place, double middle, double size) const {
    const double c = (place - middle) / size;
    return (c / (centre + growth * std::fabs(c)) + 0.5) * size;
  }
};

class VLStretchCrop final : public VLFilter {
  VL_FILTER(VLStretchCrop, VLFilter, "9", "10.6", {DistortionEffect, Video, StillImage, BuiltIn},
            "Fits a picture to a size of other proportions, partly by cropping and partly by stretching its sides.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputSize, .type = Position, .def = {1280, 720}, .about = "The width and height of the result.");
  VL_INPUT(BWNumber, inputCropAmount, .type = Scalar, .def = 0.25, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "How much of what is too long for the new proportions is cut off.");
  VL_INPUT(BWNumber, inputCenterStretchAmount, .type = Scalar, .def = 0.25, .min = 0, .max = 1, .sliderMin = 0,
           .sliderMax = 1, .about = "How much the centre is stretched: at 0 not at all, at 1 as much as the sides.");

  Ref<VLImage> output() override {
    const LXRect e = inputImage->extent(), target{0, 0, inputSize->X(), inputSize->Y()};
    if (!inputImage || isEndless(*this, inputImage)) return nullptr;
    // Testing the product also rejects sides that are finite but overflow when multiplied.
    if (LXRectIsEmpty(e) || !(target.width > 0 && target.height > 0 && std::isfinite(target.width * target.height)))
      return VLImage::emptyImage();
    constexpr double kAlike = 1e-10;
    if (std::fabs(e.width - target.width) < kAlike && std::fabs(e.height - target.height) < kAlike)
      return inputImage->imageByApplyingTransform(LXAffineTransformMakeTranslation(-e.x, -e.y));

    // Crops the axis that is too long for the aspect ratio of the target, if there is one.
    const double aspect = target.width / target.height, crop = within(inputCropAmount->doubleValue(), 0, 1);
    // At most one of the two excesses is above 0. For 400 × 300 and a target of 1280 × 720, the
    // height exceeds 225 by 75; a crop of 0.25 takes 18.75 of it, half from each side, and keeps
    // 400 × 281.25.
    const LXRect kept = LXRectInset(e, crop * std::max(e.width - e.height * aspect, 0.0) / 2,
                                    crop * std::max(e.height - e.width / aspect, 0.0) / 2);
    // The smaller ratio makes one axis fit exactly and leaves the other short, so both stretch
    // factors are at least 1. In the example above, fit is 2.56, size is 1024 × 720, and x is
    // stretched by 1.25.
    const double fit = std::min(target.width / kept.width, target.height / kept.height);
    const LXPoint size{kept.width * fit, kept.height * fit}, center{target.width / 2, target.height / 2};
    const double amount = within(inputCenterStretchAmount->doubleValue(), 0, 1);
    const AxisStretch x(target.width / size.x, amount), y(target.height / size.y, amount);

    // The image fills the target, so its edge must not fade out.
    const auto scaledBy = [&](double sx, double sy) {
      // The translation puts the corner of the kept part at the origin, where the places that
      // read() returns begin.
      return inputImage->imageByClampingToExtent()->imageByApplyingTransform(
          {sx, 0, 0, sy, -kept.x * sx, -kept.y * sy});
    };
    // Without growth the stretch is the same everywhere, so a plain transform does it. This
    // happens at an amount of 1, or when the proportions already agree.
    if (x.growth < kAlike && y.growth < kAlike)
      return scaledBy(fit * x.centre, fit * y.centre)->imageByCroppingToRect(target);
    // read() rises along the whole axis, as throughCorners() requires.
    const Region region = throughCorners(
        [=](LXPoint p) { return LXPoint{x.read(p.x, center.x, size.x), y.read(p.y, center.y, size.y)}; });
    return kernelImage(VL::_stretchcrop, LXRectInfinite, region, scaledBy(fit, fit),
                       {vec(size), vec(center), vec(x.centre, y.centre, x.growth, y.growth)})
        ->imageByCroppingToRect(target);
  }
};

}  // namespace
