#pragma once
#include "detectors/detector.h"

// Faces with landmarks. It keeps nothing from one search to the next, and reads only the options of a search.
class VLOQFaceDetector final : public RenderingDetector {
  BW_CLASS(VLOQFaceDetector)
  VLOQFaceDetector() = default;
  explicit VLOQFaceDetector(const Ref<VLContext>& context) : RenderingDetector(context) {}
  Ref<BWArray> featuresInImage(const Ref<VLImage>&, const Ref<BWDictionary>& options) override;
};
