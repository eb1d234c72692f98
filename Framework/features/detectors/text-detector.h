#pragma once
#include "detectors/detector.h"

// Finds lines of text with their words. Options of a search override those of the detector.
class VLTextDetector final : public RenderingDetector {
  BW_CLASS(VLTextDetector)
  VLTextDetector() = default;
  // Nil if the modules for text recognition aren't installed.
  static Ref<VLTextDetector> withContext(const Ref<VLContext>&, const Ref<BWDictionary>& options);
  Ref<BWArray> featuresInImage(const Ref<VLImage>&, const Ref<BWDictionary>& options) override;

 private:
  explicit VLTextDetector(const Ref<VLContext>& context) : RenderingDetector(context) {}
  float minFeatureSize_ = 0;
};
