#pragma once
#include "detectors/detector.h"

// Finds QR codes. The image is always searched at its full size, whatever the accuracy.
class VLBarcodeDetector final : public RenderingDetector {
  BW_CLASS(VLBarcodeDetector)
  VLBarcodeDetector() = default;
  VLBarcodeDetector(const Ref<VLContext>&, const Ref<BWDictionary>& options);
  Ref<BWArray> featuresInImage(const Ref<VLImage>&, const Ref<BWDictionary>& options) override;
};
