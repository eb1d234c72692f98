// Which class serves each type of detector, and the options that several of them read.
#include "detectors/detector.h"

#include "detectors/barcode-detector.h"
#include "detectors/face-detector.h"
#include "detectors/rectangle-detector.h"
#include "detectors/text-detector.h"
#include "detectors/visagen-detector.h"

BW_CLASS_IMPLEMENT(VLDetector, BWObject)

static bool wantsLegacyFaces(const BWDictionary& options) {
  // The order decides between conflicting options: ForceSightline wins over ForceVisagen and over
  // tracking.
  if (options["ForceSightline"]->boolValue()) return false;
  if (options["ForceVisagen"]->boolValue() || options[VLDetectorTracking]->boolValue()) return true;
  // Low accuracy alone leads to the legacy detector; if better eye locations are wanted too, it
  // doesn't.
  return isAccuracy(options[VLDetectorAccuracy], VLDetectorAccuracyLow) &&
         !options[VLDetectorBetterEyeLocs]->boolValue();
}

Ref<VLDetector> VLDetector::detectorOfType(std::string_view type, const Ref<VLContext>& context,
                                           const Ref<BWDictionary>& options) {
  // Has to come before the plain test for faces, which would otherwise take every search for them.
  if (type == VLDetectorTypeFace && wantsLegacyFaces(*options)) return make<VLVisagenDetector>(context, options);
  if (type == VLDetectorTypeFace) return make<VLOQFaceDetector>(context, options);
  if (type == VLDetectorTypeRectangle) return make<VLRectangleDetector>(context, options);
  if (type == VLDetectorTypeQRCode) return make<VLBarcodeDetector>(context, options);
  if (type == VLDetectorTypeText) return VLTextDetector::withContext(context, options);
  vl_logger_api().log(BWLog::Error, "[VLDetector detectorOfType:context:options:] failed because type %s is unknown.",
                      type);
  return nullptr;
}

// A detector that doesn't override this finds nothing, and its callers get an empty array rather
// than null.
Ref<BWArray> VLDetector::featuresInImage(const Ref<VLImage>&, const Ref<BWDictionary>&) { return make<BWArray>(); }

bool isAccuracy(const Ref<BWObject>& value, std::string_view accuracy) {
  return as<BWString>(value)->str() == accuracy;
}

bool isCheckedAccuracy(const Ref<BWObject>& value, std::string_view accuracy) {
  // A missing value is not reported. An unknown one is logged and then matches neither accuracy,
  // so the result is false whichever the caller asks about.
  if (value && !isAccuracy(value, VLDetectorAccuracyLow) && !isAccuracy(value, VLDetectorAccuracyHigh))
    reportIgnored(VLDetectorAccuracy);
  return isAccuracy(value, accuracy);
}

std::optional<float> acceptedFaceSize(const BWDictionary& options) {
  // Accepts sizes above 0 and up to 1. Zero, 1.5 or NaN is logged, and the caller gets nothing, as
  // if the option weren't there.
  return acceptedNumber(options, VLDetectorMinFeatureSize, [](float size) { return size > 0 && size <= 1; });
}

void reportIgnored(const char* option, const char* fault) {
  vl_logger_api().log(BWLog::Default, "%s %s specified. Ignoring.", fault, option);
}
