// The base class of all transitions.
#pragma once
#include "filters/filter-kit.h"

// Shows "inputImage", the source, at time 0 and "inputTargetImage" at time 1.
class TransitionFilter : public VLFilter {
 public:
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputTargetImage);
  VL_INPUT(BWNumber, inputTime);  // declared again by classes that list other inputs before it

  // The peak brightness for tone mapping changes with the images, so that white doesn't jump at either end.
  Ref<VLImage> output() final {
    const auto image = between();
    if (!image || image.get() == inputImage.get() || image.get() == inputTargetImage.get()) return image;
    return image->_imageWithLightBetween(inputImage, inputTargetImage, within(inputTime->doubleValue(), 0, 1));
  }

 private:
  virtual Ref<VLImage> between() = 0;
};
