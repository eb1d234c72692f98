// Automatic adjustment as applications use it.
#pragma once
#include "Velorin/VLDetector.h"
#include "support/repaired-face.h"

namespace VL::Enhance {

using RedEye::Photo;
using RedEye::photoOf;

inline Ref<VLImage> adjusted(Ref<VLImage> image, const Ref<BWArray>& filters) {
  for (const auto& filter : *filters) {
    filter->setValue(image, kVLInputImageKey);
    image = as<VLFilter>(filter)->outputImage();
  }
  return image;
}

// Returns the names in their order, such as "VLAffineTransform VLCrop".
inline std::string namesOf(const Ref<BWArray>& filters) {
  std::string names;
  for (const auto& filter : *filters) names += (names.empty() ? "" : " ") + std::string(as<VLFilter>(filter)->name());
  return names;
}

inline Ref<VLFilter> filterNamed(const Ref<BWArray>& filters, std::string_view name) {
  for (const auto& filter : *filters)
    if (as<VLFilter>(filter)->name() == name) return as<VLFilter>(filter);
  return nullptr;
}

// Options that switch everything off except for what is given, and prevent a search for faces.
inline Ref<BWDictionary> only(const Ref<BWDictionary>& given) {
  const auto options = BWDictionary::of({{kVLImageAutoAdjustEnhance, false},
                                         {kVLImageAutoAdjustRedEye, false},
                                         {kVLImageAutoAdjustFeatures, make<BWArray>()}});
  options->addEntriesFrom(*given);
  return options;
}

}  // namespace VL::Enhance
