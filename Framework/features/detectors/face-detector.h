#pragma once
#include "detectors/detector.h"

// Finds faces with landmarks. It keeps nothing from one search to the next.
class VLOQFaceDetector final : public RenderingDetector {
  BW_CLASS(VLOQFaceDetector)
  VLOQFaceDetector() = default;
  VLOQFaceDetector(const Ref<VLContext>& context, const Ref<BWDictionary>& options)
      : RenderingDetector(context), minFeatureSize_(acceptedFaceSize(*options)) {}
  Ref<BWArray> featuresInImage(const Ref<VLImage>&, const Ref<BWDictionary>& options) override;
  bool hasFailed() const { return hasFailed_; }  // whether the last search failed, for example for lack of memory

 private:
  bool hasFailed_ = false;
  std::optional<float> minFeatureSize_;
};
