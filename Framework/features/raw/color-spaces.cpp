/*
 * Moves an image into a linear space for a colour kernel, and from there back to the working space
 * where the caller wants it.
 */
#include "raw/color-spaces.h"

Ref<LXColorSpace> GetLinearAdobeRGB() {
  // Built on the first call and never freed, so later calls share one object.
  static const auto& space = *new Ref<LXColorSpace>(
      LXColorSpaceCreateExtendedLinearized(LXColorSpaceCreateWithName(kLXColorSpaceAdobeRGB1998)));
  return space;
}

Ref<LXColorSpace> linearDisplayP3() { return LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearDisplayP3); }

Ref<VLImage> applyInSpace(const VL::ColorKernel& kernel, const Ref<VLImage>& image, Arguments others,
                          const Ref<LXColorSpace>& space) {
  if (!image) return nullptr;
  // The list is a copy, so putting the image in front leaves the caller's arguments as they were.
  others.insert(others.begin(), image->imageByColorMatchingWorkingSpaceToColorSpace(space));
  return kernelImage(kernel, image->extent(), others);
}

Ref<VLImage> applyInOutSpace(const VL::ColorKernel& kernel, const Ref<VLImage>& image, Arguments others,
                             const Ref<LXColorSpace>& space) {
  return applyInSpace(kernel, image, std::move(others), space)->imageByColorMatchingColorSpaceToWorkingSpace(space);
}
