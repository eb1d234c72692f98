// Blurs that turn a point of light into a disc, as a lens out of focus does, or into a ring.
#include <cmath>

#include "core/geometry.h"
#include "filters/blur/disc-blur.vlkl.h"
#include "filters/blur/disc-recipe.h"
#include "filters/blur/reach.h"
#include "filters/blur/stencils.h"
#include "filters/geometry/scaling-pass.h"

namespace {

// The extent gets a margin of one pixel on each side after halving, so a width of 100 becomes 52.
// In the other direction, a region needs twice its size and one more pixel around it.
Ref<VLImage> halved(const Ref<VLImage>& image) {
  const Region region = [](int, const LXRect& r) { return LXRect(VL::Rectangle(r).scale(2).inset(-1, -1)); };
  return kernelImage(VL::_downhalf, VL::Rectangle(image->extent()).scale(0.5).inset(-1, -1), region, {image});
}

// Performs one addition of the recipe in a single pass: scales the sum so far and adds one or two
// groups of samples from a box.
Ref<VLImage> added(const Ref<VLImage>& sum, const Ref<VLImage>& box, const DiscRecipe::Addition& step) {
  // Without a second group, b repeats a, so the reach below needs no special case.
  const DiscRecipe::Group &a = step.first, &b = step.second ? *step.second : a;
  // Quarter turns and mirroring only swap coordinates or change their signs, so the largest
  // coordinate bounds the group on both axes. Rounding up covers places between pixels.
  const double reach = std::ceil(std::max({a.place.x, a.place.y, b.place.x, b.place.y}));
  const LXRect extent = LXRectUnion(sum->extent(), LXRectInset(box->extent(), -reach, -reach));
  // Input 0 is the sum, read just where it is written. Input 1 is the box, read up to `reach`
  // away.
  const Region region = [=](int input, const LXRect& r) { return input ? LXRectInset(r, -reach, -reach) : r; };
  if (!step.second)
    return kernelImage(a.count == 4 ? VL::_add4 : VL::_add8, extent, region,
                       {sum, box, vec(a.place.x, a.place.y), vec(step.kept, a.weight)});
  // A second group has eight positions by the recipe's rule, so only the count of the first
  // chooses the kernel.
  return kernelImage(
      a.count == 4 ? VL::_add4and8 : VL::_add8and8, extent, region,
      {sum, box, vec(a.place.x, a.place.y, b.place.x, b.place.y), vec(step.kept, a.weight, b.weight, 0)});
}

// Must give the same result as stencilsOf, which expresses the same recipe for the bank.
Ref<VLImage> byKernels(const DiscRecipe& recipe, Ref<VLImage> image) {
  std::vector boxes{image};
  // Each box is made from the one before with samples `width` apart, so boxes[level] is 3^level
  // wide. For a boxLevel of 2 the widths are 1, 3 and 9.
  for (int level = 0, width = 1; level < recipe.boxLevel; ++level, width *= 3) {
    image = kernelImage(VL::_box3, LXRectInset(image->extent(), -width, -width), grownBy(width), {image, width});
    boxes.push_back(image);
  }
  // The sum begins as the widest box. The additions must run in their order, since each `kept`
  // scales all that was summed before it.
  for (const auto& step : recipe.additions) image = added(image, boxes[step.level], step);
  return image;
}

// Converts the recipe for the kernel bank: a stage for each box, and one for all additions.
Stencils stencilsOf(const DiscRecipe& recipe) {
  Stencils stencils(QKBImageStencils::Sum);
  for (int level = 0, width = 1; level < recipe.boxLevel; ++level, width *= 3) {
    stencils.beginStage();
    for (int i = 0; i < 9; ++i) stencils.read((i % 3 - 1) * width, (i / 3 - 1) * width, 1.0 / 9);
  }
  stencils.beginStage();
  double kept = 1;  // the share of this step that remains after all later steps
  // Going backwards turns the running sums into fixed weights. If two additions keep 0.5 and 0.8,
  // the groups of the last have their own weights, those of the first are multiplied by 0.8, and
  // the box at the start gets 0.4.
  for (auto step = recipe.additions.rbegin(); step != recipe.additions.rend(); kept *= step++->kept)
    for (const auto& group : {std::optional(step->first), step->second}) {
      if (!group) continue;
      auto [x, y] = group->place;
      // Each step turns (x, y) to (y, -x), and four turns lead back to the start. From the fifth
      // on, swapped coordinates give the mirror images: (1, 2) yields (1, 2), (2, -1), (-1, -2),
      // (-2, 1), then (2, 1), (-1, 2), (-2, -1), (1, -2).
      for (int i = 0; i < group->count; ++i, x = std::exchange(y, -x))
        stencils.readFrom(step->level, i < 4 ? x : y, i < 4 ? y : x, kept * group->weight);
    }
  // The middle of the widest box, with which byKernels begins its sum.
  stencils.read(0, 0, kept);
  return stencils;
}

Ref<VLImage> applyRecipe(const DiscRecipe& recipe, Ref<VLImage> image) {
  // A matrix excludes halvings: it is made for radii up to 3, while halving leaves a radius above
  // 10.
  if (const size_t count = recipe.matrix.size()) {
    const int size = static_cast<int>(std::sqrt(count));
    return image->imageByApplyingFilter(bwFormat("VLConvolution%dX%d", size, size),
                                        {{"inputWeights", VLVector::vectorWithValues(recipe.matrix.data(), count)}});
  }
  // Groups may lie between pixels, where one linear sample stands for several weighted pixels.
  image = image->imageBySamplingLinear();
  for (int i = 0; i < recipe.halvings; ++i) image = halved(image);
  const auto blurred = byKernels(recipe, image);
  image = withBankForm(blurred, [&] { return stencilsOf(recipe).appliedTo(image, blurred->extent()); });
  // Undoes the halvings in one step: a radius of 100 is halved three times, to 12.5, and the
  // result is enlarged 8 times.
  return splineEnlarged(image, 1 << recipe.halvings, 1 << recipe.halvings);
}

// Plans the blur once for all images that it gets.
class PlannedBlur : public VLFilter {
 public:
  VL_INPUT(VLImage, inputImage);

  // A new image keeps the plan, which doesn't depend on it. Any other key discards it, so
  // subclasses may add inputs without further care.
  void setValue(Any value, std::string_view key) override {
    if (key != kVLInputImageKey) _recipe.reset();
    VLFilter::setValue(std::move(value), key);
  }

 protected:
  Ref<VLImage> blurred(float radius, float ringAmount, float ringSize, float softness) {
    constexpr float kMostRadius = 500, kMost = 1e6;  // kMost prevents an integer overflow of the planner's weights
    if (LXRectIsEmpty(inputImage->extent())) return VLImage::emptyImage();
    // Also returns the input for a negative or NaN radius. makeRecipe needs one above 0.
    if (!(radius > 0.0001)) return inputImage;
    radius = std::min(radius, kMostRadius), softness = static_cast<float>(within(std::fabs(softness), 0, kMost));
    // The planner wants the inner bound of the rim as a part of the radius, so a ring size of 0.1
    // becomes 0.9.
    if (!_recipe)
      _recipe = makeRecipe(radius, static_cast<float>(within(ringAmount, 0, kMost)), 1 - ringSize, softness);
    const double reach = 2 * radius + softness + 4;  // enough for reduced copies too
    return clampedLike(inputImage, reach, reach, applyRecipe(*_recipe, inputImage));
  }

 private:
  // Empty until the first blur and after a change of a parameter. It holds for the current
  // parameters only.
  std::optional<DiscRecipe> _recipe;
};

class VLDiscBlur final : public PlannedBlur {
  VL_FILTER(VLDiscBlur, VLFilter, "9", "10.5", {Blur, Video, StillImage, BuiltIn},
            "Makes each pixel the mean of a disc around it.")
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 8, .min = 0, .sliderMin = 0, .sliderMax = 100);

  // With a ring amount of 0 the ring size has no effect.
  Ref<VLImage> output() override { return blurred(inputRadius->floatValue(), 0, 0, 1); }
};

class VLBokehBlur final : public PlannedBlur {
  VL_FILTER(VLBokehBlur, VLFilter, "11", "10.13", {Blur, Video, StillImage, BuiltIn},
            "Blurs as a lens out of focus does, with discs whose rim may be brighter.")
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 20, .min = 0, .max = 500, .sliderMin = 0, .sliderMax = 100);
  VL_INPUT(BWNumber, inputRingAmount, .type = Scalar, .def = 0, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "How much brighter the rim is; 1 is twice as bright.");
  VL_INPUT(BWNumber, inputRingSize, .type = Scalar, .def = 0.1, .min = 0, .max = 0.2, .sliderMin = 0, .sliderMax = 0.2,
           .about = "The width of the rim, as a part of the radius.");
  VL_INPUT(BWNumber, inputSoftness, .type = Scalar, .def = 1, .min = 0, .max = 10, .sliderMin = 0.25, .sliderMax = 0.4,
           .about = "Over how many pixels the edge fades, for radii up to 20.");

  Ref<VLImage> output() override {
    return blurred(inputRadius->floatValue(), inputRingAmount->floatValue(), inputRingSize->floatValue(),
                   inputSoftness->floatValue());
  }
};

class VLRingBlur final : public VLFilter {
  VL_FILTER(VLRingBlur, VLFilter, "11", "10.13", {Blur, Video, StillImage, BuiltIn, TavrinPrivate},
            "Makes each pixel the mean of points on a circle around it.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 8, .min = 0, .sliderMin = 0, .sliderMax = 100);
  VL_INPUT(BWNumber, inputPointCount, .type = Count, .def = 16, .min = 8, .max = 32,
           .about = "How many points, rounded up to 8, 16, 24 or 32.");

  Ref<VLImage> output() override {
    static const VL::GeneralKernel* const kKernels[] = {&VL::_ringAvg8, &VL::_ringAvg16, &VL::_ringAvg24,
                                                        &VL::_ringAvg32};
    if (LXRectIsEmpty(inputImage->extent())) return VLImage::emptyImage();
    const double r = within(inputRadius->floatValue(), 0, kMostBlurReach);
    if (r <= 0.5) return inputImage;
    // The points in the first eighth of the circle. Each vector holds two.
    const int groups = (std::clamp(truncated(inputPointCount->floatValue()), 8, 32) + 7) / 8;
    const double step = M_PI / 4 / groups;
    Arguments arguments{inputImage};
    for (int i = 0; i < groups; i += 2) {
      // The half step keeps the points of the eighth off the axis and the diagonal, where mirror
      // images would coincide. For 16 points the angles are 11.25° and 33.75°. If groups is odd,
      // the last b lies beyond the eighth.
      const double a = (i + 0.5) * step, b = a + step;
      arguments.push_back(vec(r * std::cos(a), r * std::sin(a), r * std::cos(b), r * std::sin(b)));
    }
    return kernelImage(*kKernels[groups - 1], LXRectInset(inputImage->extent(), -r, -r), grownBy(r), arguments);
  }
};

}  // namespace
