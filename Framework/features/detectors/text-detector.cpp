/*
 * Finds text by bringing the image upright and to a moderate size, rendering it as video pixels
 * and handing these to the recognizer. withContext() makes a detector that has a context, and
 * yields none without the recognizer. For a search, searchFor() translates the options, and
 * featureOf() turns each line found, with its words, into a feature in the coordinates of the
 * original image.
 */
#include "detectors/text-detector.h"

#include <algorithm>

#include "Lattix/Points.h"
#include "Scribbet/TextDetector.h"
#include "detectors/working-image.h"

BW_CLASS_IMPLEMENT(VLTextDetector, VLDetector)

namespace {

constexpr std::pair<const char*, const char*> kLanguageCodes[] = {
    {VLDetectorLanguageASCII, "ASCII"},   {VLDetectorLanguageEnglish, "en"}, {VLDetectorLanguageDanish, "da"},
    {VLDetectorLanguageDutch, "nl"},      {VLDetectorLanguageFrench, "fr"},  {VLDetectorLanguageGerman, "de"},
    {VLDetectorLanguageIcelandic, "is"},  {VLDetectorLanguageItalian, "it"}, {VLDetectorLanguageNorwegian, "no"},
    {VLDetectorLanguagePortuguese, "pt"}, {VLDetectorLanguageSpanish, "es"}, {VLDetectorLanguageSwedish, "se"},
};

// Extra characters follow the code after a semicolon: French with "@#" gives "fr;@#". For a
// language that isn't in the table the result is empty, and the extra characters are dropped.
std::string recognitionLanguageFor(const BWDictionary& options) {
  const Ref<BWObject> extra = options[VLDetectorExtraCharacters];
  for (const auto& [language, code] : kLanguageCodes)
    if (as<BWString>(options[VLDetectorLanguage])->str() == language)
      return extra ? bwFormat("%s;%@", code, extra) : code;
  return {};
}

scribbet::Options searchFor(const BWDictionary& options, float minFeatureSize, double height) {
  if (const auto size = options[VLDetectorMinFeatureSize]) minFeatureSize = size->floatValue();
  // The size is a fraction of the height of the prepared image, not of the original: 0.05 of 750
  // pixels is 37.5, cut to 37.
  scribbet::Options search{.minimumCharacterHeight = BWNumber::truncated(minFeatureSize * height),
                           .recognitionLanguage = recognitionLanguageFor(options)};
  // The pointers lead to fields of `search`, so a missing option leaves the recognizer's default
  // in place.
  for (const auto& [key, value] : {std::pair{VLDetectorDetectDiacritics, &search.detectDiacritics},
                                   {VLDetectorReturnSubFeatures, &search.returnSubFeatures},
                                   {VLTextDetectorMinimizeFalseDetections, &search.minimizeFalseDetections}})
    if (options[key]) *value = options[key]->boolValue();
  return search;
}

// Corners are clamped to the image: if its edge cuts off some text, they may lie beyond.
Ref<VLTextFeature> featureOf(const scribbet::Feature& found, const LXAffineTransform& toImage, const LXRect& extent) {
  // Words go through the same function, one level down; a feature without any gets nil instead of
  // an empty array.
  Ref<BWArray> words = found.subFeatures.empty() ? nullptr : make<BWArray>();
  for (const scribbet::Feature& word : found.subFeatures) words->push_back(featureOf(word, toImage, extent));
  std::array<LXPoint, 4> corners;
  for (size_t i = 0; i < corners.size(); i++) {
    const LXPoint p = LXPointApplyAffineTransform(found.corners[i], toImage);
    corners[i] = {std::clamp(p.x, extent.x, LXRectGetMaxX(extent)), std::clamp(p.y, extent.y, LXRectGetMaxY(extent))};
  }
  // The bounds are taken from the clamped corners, so they lie within the image too. The
  // recognizer's corners are passed in the order 0, 3, 1, 2, not in its own.
  return VLTextFeature::withBounds(LXRectAroundPoints(corners), corners[0], corners[3], corners[1], corners[2], words,
                                   found.text);
}

}  // namespace

Ref<VLTextDetector> VLTextDetector::withContext(const Ref<VLContext>& context, const Ref<BWDictionary>& options) {
  if (!scribbet::isAvailable())
    return vl_logger_api().log(BWLog::Error, "The text detector class was not loaded."), nullptr;
  const auto detector = Ref<VLTextDetector>::adopt(new VLTextDetector(context));
  if (const float size = (*options)[VLDetectorMinFeatureSize]->floatValue(); size >= 0 && size <= 1)
    detector->minFeatureSize_ = size;
  else
    reportIgnored(VLDetectorMinFeatureSize);
  return detector;
}

Ref<BWArray> VLTextDetector::featuresInImage(const Ref<VLImage>& image, const Ref<BWDictionary>& options) {
  const VL::Signpost search = interval();
  auto features = make<BWArray>();
  if (!hasFiniteArea(image)) return features;
  LXAffineTransform inverseCTM;
  const auto prepared = adjustedImageFromImage(image, (*options)[VLDetectorImageOrientation]->intValue(), inverseCTM);
  const auto pixels = videoPixels(prepared, context());
  if (!pixels) return features;

  const double width = prepared->extent().width, height = prepared->extent().height;
  Ref<BWError> error;
  const auto lines = scribbet::detectFeaturesInBuffer(pixels, {0, 0, width, height},
                                                      searchFor(*options, minFeatureSize_, height), &error);
  if (error) vl_logger_api().log(BWLog::Error, "Text detection failed with error: %@", error);
  // The recognizer's positions are fractions counted from the top, whereas images count from the
  // bottom. With 1024 by 768 pixels, (0.5, 0.25) becomes (512, 576), from where inverseCTM leads
  // to the original.
  const auto toImage = LXAffineTransformConcat({width, 0, 0, -height, 0, height}, inverseCTM);
  for (const scribbet::Feature& line : lines) features->push_back(featureOf(line, toImage, image->extent()));
  return features;
}
