// Operations of VLImage that apply a filter.
#include <algorithm>

#include "Velorin/VLFilter.h"

// Runs filters by name on this image and returns their output, or nil for a nil image or an
// unknown name. Both routes set the image first and the other inputs after it, so an entry for the
// input image key replaces it.
Ref<VLImage> VLImage::filteredImage(std::string_view name,
                                    std::initializer_list<BWDictionary::Entry> keysAndValues) const {
  if (isNil()) return nullptr;
  const auto filter = VLFilter::filterWithName(name);
  if (!filter) return nullptr;
  filter->setValue(self(), kVLInputImageKey);
  for (const auto& [key, value] : keysAndValues) filter->setValue(value, key);
  return filter->outputImage();
}

Ref<VLImage> VLImage::imageByApplyingFilter(std::string_view name, const Ref<BWDictionary>& inputs) const {
  if (isNil()) return nullptr;
  const auto filter = VLFilter::filterWithName(name, nullptr);
  if (!filter) return nullptr;
  const auto& keys = filter->inputKeys();
  // Filters that take no input image, such as generators, don't list this key.
  if (std::find(keys.begin(), keys.end(), kVLInputImageKey) != keys.end()) filter->setValue(self(), kVLInputImageKey);
  for (const auto& [key, value] : *inputs) filter->setValue(value, key);
  return filter->outputImage();
}

Ref<VLImage> VLImage::imageByApplyingGaussianBlurWithSigma(double sigma) const {
  // A sigma below 0.16, including zero and negative values, returns the image unchanged.
  return sigma < 0.16 ? self() : imageByApplyingFilter("VLGaussianBlur", {{kVLInputRadiusKey, sigma}});
}

// Filters return nil for an empty text or a shadow without colour. Compositing that must still return the background.
Ref<VLImage> VLImage::imageByCompositingOverImage(const Ref<VLImage>& background) const {
  if (isNil()) return background;
  const bool nothing = LXRectIsEmpty(extent());
  // With both empty the result is empty; with one empty, the other is returned without a filter.
  if (LXRectIsEmpty(background->extent())) return nothing ? empty() : self();
  if (nothing) return background;
  return filteredImage("VLSourceOverCompositing", {{kVLInputBackgroundImageKey, background}});
}
