#pragma once
#include "detectors/detector.h"

// Finds sheets, cards and screens. Options of a search override those of the detector.
class VLRectangleDetector final : public RenderingDetector {
  BW_CLASS(VLRectangleDetector)
  VLRectangleDetector() = default;
  VLRectangleDetector(const Ref<VLContext>&, const Ref<BWDictionary>& options);
  Ref<BWArray> featuresInImage(const Ref<VLImage>&, const Ref<BWDictionary>& options) override;  // nil for no image

 private:
  Ref<BWDictionary> featureOptions_;
};
