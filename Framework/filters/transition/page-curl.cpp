// The source rolls up like a page and uncovers the target.
#include "filters/transition/curl.h"
#include "filters/transition/page-curl.vlkl.h"
#include "filters/transition/sweep.h"
#include "filters/transition/transition.h"

namespace {

// Region of interest of kernels whose images are the front, the back and the shading.
Region pageCurlROI(const Curl& curl, const LXRect& source, const LXRect& shading = LXRectNull) {
  // The indices follow the order of the images in the kernels' arguments. The shading is needed
  // whole, since any pixel of the roll can reflect any part of it. The other two are limited to
  // the source and one pixel around it, which also bounds requests for an infinite rectangle. The
  // curl is captured by value, because the region can be used after between() has returned.
  return [=](int index, const LXRect& r) {
    if (index == 2) return shading;
    return LXRectIntersection(curl.regionOf(index == 0 ? Curl::Layer::Lower : Curl::Layer::Upper, r),
                              LXRectInset(source, -1, -1));
  };
}

// Kernels take their arguments by position, so the order of the lists matters. An empty list adds
// nothing, which is how optional arguments are left out.
Arguments joined(std::initializer_list<Arguments> lists) {
  Arguments all;
  for (const Arguments& list : lists) all.insert(all.end(), list.begin(), list.end());
  return all;
}

// The shadow extends slightly beyond the extent, which is rounded to whole pixels, as extents of images are.
Ref<VLImage> rolledOff(const VL::GeneralKernel& kernel, const LXRect& extent, const Region& region,
                       const Arguments& arguments, const Ref<VLImage>& target) {
  // The small inset keeps rounding errors from adding a row of pixels: an edge at 300.0004 would
  // be rounded out to 301, but now stays at 300.
  return kernelImage(kernel, LXRectInfinite, region, arguments)
      ->imageByCroppingToRect(LXRectIntegral(LXRectInset(extent, 0.001, 0.001)))
      ->imageByCompositingOverImage(target);
}

// The extent sets the path and timing of the roll, while the picture within it sets what is drawn.
// Curl holds the geometry for one moment, and gives the extent, the regions and the kernel's
// arguments, so that the three agree.
class VLPageCurlTransition final : public TransitionFilter {
  VL_FILTER(VLPageCurlTransition, VLFilter, "9", "10.4", {Transition, Video, StillImage, BuiltIn},
            "Rolls a picture up like a page, and so uncovers the next one. "
            "Crop the result to the picture, because the roll goes on beside it.")
  VL_INPUT(VLImage, inputBacksideImage, .about = "What is on the back of the page; the picture itself without one.");
  VL_INPUT(VLImage, inputShadingImage, .about = "The lights on a ball, which the back of the page reflects.");
  VL_INPUT(VLVector, inputExtent, .def = {0, 0, 300, 300}, .about = "The rectangle that the roll crosses.");
  VL_INPUT(BWNumber, inputTime);
  VL_INPUT(BWNumber, inputAngle, .about = "The direction in which the roll moves.");
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 100, .min = 0.01, .sliderMin = 0.01, .sliderMax = 400,
           .about = "The radius of the roll.");

  Ref<VLImage> between() override {
    const LXRect page = inputExtent->LXRectValue();
    const auto front = boundedBy(inputImage, page), shading = heldByTexture(boundedBy(inputShadingImage, page));
    // A shading image that was given but can't be used leaves no result, rather than a roll
    // without lights.
    if (!front || (inputShadingImage && !shading)) return nullptr;
    const LXRect flat = front->extent(), ball = shading->extent();
    // Cropped to the front's extent, because the regions of both layers are limited to that
    // rectangle.
    const auto back = inputBacksideImage ? inputBacksideImage->imageByCroppingToRect(flat) : front;

    // With a page 300 wide, angle 0 and radius 100, the line where the roll touches the page moves
    // from 0 to 400, so that at time 1 the whole roll has passed the edge.
    const Curl curl(page, inputAngle->doubleValue(), inputTime->doubleValue(), inputRadius->doubleValue());
    // The kernel and its arguments must change together: only the one with shading takes the third
    // image and the ball's rectangle.
    const bool shaded = !LXRectIsEmpty(ball);
    return rolledOff(shaded ? VL::_pageCurlTransition : VL::_pageCurlTransNoEmap, curl.extentOf(flat),
                     pageCurlROI(curl, flat, ball),
                     shaded ? joined({{front, back, shading->imageByClampingToExtent()},
                                      curl.arguments(),
                                      {VLVector::vectorWithLXRect(ball)}})
                            : joined({{front, back}, curl.arguments()}),
                     inputTargetImage);
  }
};

// Uses the same geometry as the transition above, but a shadow and a paper colour in place of the
// shading image.
class VLPageCurlWithShadowTransition final : public TransitionFilter {
  VL_FILTER(VLPageCurlWithShadowTransition, VLFilter, "9", "10.9", {Transition, Video, StillImage, BuiltIn},
            "Rolls a picture up like a page of paper that casts a shadow, and so uncovers the next one. "
            "Crop the result to the picture, because the roll goes on beside it.")
  VL_INPUT(VLImage, inputBacksideImage, .about = "What is on the back; without one the picture shines through.");
  VL_INPUT(VLVector, inputExtent, .def = {0, 0, 0, 0},
           .about = "The rectangle that the roll crosses; that of the picture when it is empty.");
  VL_INPUT(BWNumber, inputTime);
  VL_INPUT(BWNumber, inputAngle, .about = "The direction in which the roll moves.");
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 100, .min = 0.01, .sliderMin = 0.01, .sliderMax = 400,
           .about = "The radius of the roll.");
  VL_INPUT(BWNumber, inputShadowSize, .type = Distance, .def = 0.5, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1);
  VL_INPUT(BWNumber, inputShadowAmount, .type = Distance, .def = 0.7, .min = 0, .max = 1, .sliderMin = 0,
           .sliderMax = 1);
  VL_INPUT(VLVector, inputShadowExtent, .type = Rectangle, .def = {0, 0, 0, 0},
           .about = "The part of the page that casts the shadow; all of the picture when it is empty.");

  Ref<VLImage> between() override {
    const auto front = boundedBy(inputImage, inputExtent->LXRectValue());
    if (!front) return nullptr;
    const LXRect flat = front->extent();
    // Standardizing matters for negative sizes: {100, 0, -40, 50} becomes {60, 0, 40, 50}, so that
    // x and y are the lowest corner, as the shadow's arguments need.
    const auto orFlat = [&](const LXRect& r) { return LXRectIsEmpty(r) ? flat : LXRectStandardize(r); };
    const Curl curl(orFlat(inputExtent->LXRectValue()), inputAngle->doubleValue(), inputTime->doubleValue(),
                    inputRadius->doubleValue());

    // Without an image of its own, the back is pale paper.
    constexpr double kBright = 0.764706, kDark = 0.701961;
    // The shared empty image counts as no back at all. It is recognized by its pointer, so another
    // image without content counts as printed.
    const bool printed = inputBacksideImage && inputBacksideImage.get() != VLImage::emptyImage().get();
    // Without a back, the front is passed twice, and the first colour of the sheen covers it in
    // part.
    const Arguments sides{front, printed ? inputBacksideImage->imageByCroppingToRect(flat) : front};
    const Arguments sheen{printed ? vec(0, 0, 0, 0) : vec(kBright, kBright, kBright, 0.8), vec(kDark, kDark, kDark, 1)};

    // Rolls thinner than 16 pixels cast a proportionally weaker shadow: a radius of 8 halves it.
    // The rest of the roll on the page scales it too. With a page 300 wide, angle 0, radius 100
    // and time 0.9, 0.4 of the roll remains, and the default amount of 0.7 becomes 0.28.
    constexpr double kRadiusOfFullShadow = 16, kLargestShadow = 0.3045;  // kLargestShadow is in radii
    // The shadow extends beyond the roll, and must disappear with it.
    const double amount = within(inputShadowAmount->doubleValue(), 0, 1) *
                          std::min(curl.radius() / kRadiusOfFullShadow, 1.0) * curl.remaining();
    // The lower limit keeps the size above zero even when the input is 0.
    const double size = within(inputShadowSize->doubleValue(), 0.01, 1) * kLargestShadow;
    const LXRect caster = orFlat(inputShadowExtent->LXRectValue());
    // The caster is passed as two opposite corners, not as origin and size.
    const Arguments shadow{vec(caster.x, caster.y, LXRectGetMaxX(caster), LXRectGetMaxY(caster)), size, amount};

    // Room for the shadow on every side of the roll. The default size gives 2 * 100 * 0.15225,
    // about 30 pixels, at radius 100.
    const double margin = 2 * curl.radius() * size;
    // Selects both the kernel and whether the shadow's arguments are in the list; one without the
    // other would shift the sheen to the wrong position.
    const bool shadowed = amount > 0.001;
    return rolledOff(shadowed ? VL::_pageCurlWithShadowTransition : VL::_pageCurlNoShadowTransition,
                     LXRectInset(curl.extentOf(flat), -margin, -margin), pageCurlROI(curl, flat),
                     joined({sides, curl.arguments(), shadowed ? shadow : Arguments{}, sheen}), inputTargetImage);
  }
};

}  // namespace
