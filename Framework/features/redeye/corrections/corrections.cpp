// The filter in which the repairs of red eyes travel with a photo.
#include "filters/filter-kit.h"
#include "redeye/corrections/correction.h"
#include "redeye/corrections/corrections-metadata.h"

namespace VL::RedEye {
namespace {

// Lists may come from untrusted files, and each repair makes the recipe deeper.
constexpr int kMostRepairs = 512;

// Each repair is replayed on the result of those before it, so their order matters. The same two
// inputs are written to and restored from metadata.
class VLRedEyeCorrections final : public VLFilter {
  VL_FILTER(VLRedEyeCorrections, VLFilter, .about = "Replays the repairs of red eyes that were found in a photo.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWString, inputCameraModel);
  VL_INPUT(BWArray, inputCorrectionInfo, .about = "The repairs as they were recorded; each sees those before it.");

  // Keeps a copy of a list, so that adding to the caller's array or removing from it later doesn't
  // alter the filter. Other values pass unchanged.
  void setValue(Any value, std::string_view key) override {
    VLFilter::setValue(as<BWArray>(value) ? Any(value->copy()) : value, key);
  }
  bool isIdentity() override { return !inputCorrectionInfo->count(); }

  Ref<VLImage> output() override {
    if (isEndless(*this, inputImage)) return inputImage;
    Ref<VLImage> image = inputImage;
    int replayed = 0;
    for (const Ref<BWObject>& repair : *inputCorrectionInfo) {
      const Ref<VLImage> changed = repairedPixels(image, repair, inputCameraModel);
      // Repairs with nothing to replay don't count towards the limit.
      if (!changed) continue;
      // The changed pixels are transparent elsewhere, so the image shows through around them.
      image = changed->imageByCompositingOverImage(image);
      if (++replayed == kMostRepairs) break;
    }
    return image;
  }

  Ref<BWArray> _outputProperties() const override {
    return propertiesOfCorrections({inputCorrectionInfo, inputCameraModel});
  }

  // The inputs are touched only once the properties have been read; on failure they keep their
  // values.
  bool _initFromProperties(const Ref<BWArray>& properties) override {
    const std::optional<Corrections> stored = correctionsOfProperties(properties);
    if (!stored) return false;
    inputCorrectionInfo = stored->repairs;
    inputCameraModel = stored->cameraModel;
    return true;
  }
};

}  // namespace
}  // namespace VL::RedEye
