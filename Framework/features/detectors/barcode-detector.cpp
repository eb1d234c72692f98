#include "detectors/barcode-detector.h"

#include "Strixel/Strixel.h"
#include "detectors/working-image.h"

BW_CLASS_IMPLEMENT(VLBarcodeDetector, VLDetector)

static Ref<VLQRCodeDescriptor> descriptorOf(const BWDictionary& symbol) {
  const auto properties = as<BWDictionary>(symbol[kSTXBCodeProperties]);
  return VLQRCodeDescriptor::descriptorWithPayload(as<BWData>(symbol[kSTXBBarcodeRawData]),
                                                   (*properties)[kSTXBSymbolVersion]->integerValue(),
                                                   static_cast<uint8_t>((*properties)[kSTXBQRMask]->intValue()),
                                                   "MLHQ"[(*properties)[kSTXBErrorCorrectionLevel]->intValue()]);
}

static Ref<VLQRCodeFeature> featureOf(const BWDictionary& symbol, double height) {
  LXPoint p[4];
  for (size_t i = 0; i < 4; i++) {
    const auto point = as<BWDictionary>((*as<BWArray>(symbol[kSTXBCodeLocation]))[i]);
    p[i] = {(*point)["X"]->floatValue(), height - (*point)["Y"]->floatValue()};
  }
  const auto [left, right] = std::minmax({p[0].x, p[1].x, p[2].x, p[3].x});
  const auto [bottom, top] = std::minmax({p[0].y, p[1].y, p[2].y, p[3].y});
  return VLQRCodeFeature::featureWithInternalRepresentation(
      {{left, bottom, right - left, top - bottom}, p[0], p[3], p[1], p[2], descriptorOf(symbol)});
}

VLBarcodeDetector::VLBarcodeDetector(const Ref<VLContext>& context, const Ref<BWDictionary>& options)
    : RenderingDetector(context) {
  isCheckedAccuracy((*options)[VLDetectorAccuracy], VLDetectorAccuracyHigh);
}

Ref<BWArray> VLBarcodeDetector::featuresInImage(const Ref<VLImage>& image, const Ref<BWDictionary>&) {
  const VL::Signpost search = interval();
  auto features = make<BWArray>();
  const std::unique_ptr<STXBConfig, void (*)(STXBConfig*)> config(STXBConfigCreate(), STXBConfigFree);
  if (!config) return features;
  STXBConfigSetSymbologiesEnabled(config.get(), {kSTXBSymbologyQR});
  STXBConfigSetMaxQRModuleSamples(config.get(), 5000);

  const LXRect extent = image->extent();
  const auto frame = STXBCreateFrameInfoBySearchingForBarcodesInDQPixelBuffer(
      config.get(), videoPixels(image, context()), {0, 0, extent.width, extent.height});
  const auto symbols = as<BWArray>((*frame)[kSTXBSymbolDescriptionArray]);
  for (const auto& one : *symbols)
    if (const auto symbol = as<BWDictionary>(one); (*symbol)[kSTXBBarcodeRawData])
      features->push_back(featureOf(*symbol, extent.height));
  return features;
}
