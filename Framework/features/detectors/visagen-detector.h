#pragma once
#include "Sightline/FaceRequests.h"
#include "detectors/detector.h"

// The legacy face detector: no landmarks, but tracking, turned heads and a minimum size.
class VLVisagenDetector final : public RenderingDetector {
  BW_CLASS(VLVisagenDetector)
  VLVisagenDetector() = default;
  VLVisagenDetector(const Ref<VLContext>&, const Ref<BWDictionary>& options);
  Ref<BWArray> featuresInImage(const Ref<VLImage>&, const Ref<BWDictionary>& options) override;

 private:
  Ref<OQVisagenRequest> request_;
};
