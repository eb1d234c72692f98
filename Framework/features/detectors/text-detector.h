#pragma once
#include "detectors/detector.h"

// Lines of text with their words. The options of a search go over its own.
class VLTextDetector final : public RenderingDetector {
  BW_CLASS(VLTextDetector)
  VLTextDetector() = default;
  // Nil without the modules that read.
  static Ref<VLTextDetector> withContext(const Ref<VLContext>&, const Ref<BWDictionary>& options);
  Ref<BWArray> featuresInImage(const Ref<VLImage>&, const Ref<BWDictionary>& options) override;

 private:
  explicit VLTextDetector(const Ref<VLContext>& context) : RenderingDetector(context) {}
  float minFeatureSize_ = 0;
};
