#include "depth/shot.h"

#include "Basework/Array.h"
#include "Codexa/ImageProperties.h"

namespace {

// Returns the value at a path of keys in nested dictionaries. Nil if a step isn't a dictionary: properties come from
// the application, so any value may have any type.
Ref<BWObject> at(Ref<BWObject> value, std::initializer_list<const char*> path) {
  for (const char* key : path) value = as<BWDictionary>(value)->valueForKey(key);
  return value;
}

}  // namespace

Ref<VLVector> focusRegionOf(const Ref<VLImage>& photo) {
  const auto regions = as<BWArray>(
      at(photo->properties(), {kLXImagePropertyExifAuxDictionary, "Regions", kLXImagePropertyExifAuxROIRegionList}));
  for (const auto& region : *regions) {
    if (as<BWString>(at(region, {kLXImagePropertyExifAuxROIRegionType}))->str() !=
        kLXImagePropertyExifAuxROIRegionFocusType)
      continue;
    const auto number = [&](const char* key) { return as<BWNumber>(at(region, {key})); };
    const auto x = number("X"), y = number("Y"), width = number("Width"), height = number("Height");
    if (!x || !y || !width || !height) continue;
    const double w = width->doubleValue(), h = height->doubleValue();
    return LXRect{x->doubleValue() - w / 2, 1 - y->doubleValue() - h / 2, w, h};
  }
  return nullptr;
}

Ref<BWObject> lumaNoiseOf(const Ref<VLImage>& photo) {
  return at(photo->properties(), {kLXImagePropertyMakerTavrinDictionary, "29"});
}
