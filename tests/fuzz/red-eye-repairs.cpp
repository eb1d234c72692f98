// Red-eye repairs in a photo's XMP. All that can be read can be replayed, and stored again.
#include "fuzz/search.h"
#include "support/repaired-face.h"

using namespace VL::RedEye;

// Takes as samples the XMP of automatic repairs to a drawn face, whose features are described in
// two ways. Each input is then read as filters, which are stored again, and the red-eye
// corrections among them are rendered. The face and its photo are made once and kept for all runs.
static const RedEyedFace& face() {
  static const auto& drawn = *new RedEyedFace(60);
  return drawn;
}

std::vector<Ref<BWData>> samples() {
  const auto photo = face().photo.image();
  std::vector<Ref<BWData>> stored;
  for (const auto& points : {faceWithContours(face().record), faceWithEyePoints(face())})
    stored.push_back(VLFilter::serializedXMPFromFilters({photo->autoRedEyeFilterWithFeatures(BWArray::of(points))},
                                                        photo->extent()));
  return stored;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const auto& photo = *new Ref<VLImage>(face().photo.image());
  const auto filters = VLFilter::filterArrayFromSerializedXMP(BWData::withBytes(data, size), photo->extent());
  VLFilter::serializedXMPFromFilters(filters, photo->extent());
  for (const auto& filter : filters) {
    if (filter->name() != "VLRedEyeCorrections") continue;
    // The correction needs the photo as its input before its output is requested.
    filter->setValue(photo, kVLInputImageKey);
    renderSmall(filter->outputImage(), photo->extent());
  }
  return 0;
}
