#pragma once
#include "detectors/detector.h"

// Sheets, cards and screens. The options of a search go over its own.
class VLRectangleDetector final : public RenderingDetector {
  BW_CLASS(VLRectangleDetector)
  VLRectangleDetector() = default;
  VLRectangleDetector(const Ref<VLContext>&, const Ref<BWDictionary>& options);
  Ref<BWArray> featuresInImage(const Ref<VLImage>&, const Ref<BWDictionary>& options) override;  // nil for no image

 private:
  Ref<BWDictionary> featureOptions_;
};
