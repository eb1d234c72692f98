/*
 * Finds rectangles by rendering a reduced copy of the image, running one request on it and scaling
 * the results to the image's extent. The constructor keeps the options that pass its checks in
 * featureOptions_; featuresInImage() lays those of the search over them in a fresh dictionary,
 * from which requestFor() and handlerOptionsFor() take the settings. The request is made anew for
 * each search, so no setting or result carries over to the next.
 */
#include "detectors/rectangle-detector.h"

#include "Sightline/ImageRequests.h"
#include "detectors/working-image.h"

BW_CLASS_IMPLEMENT(VLRectangleDetector, VLDetector)

namespace {

// Both the default size and the least that the constructor accepts.
constexpr double kSmallestSize = 0.2;
constexpr double kWorkingSide = 1024;  // longer side of the searched image in pixels; the search sees no finer detail

Ref<OQDetectRectanglesRequest> requestFor(const BWDictionary& options) {
  const auto request = make<OQDetectRectanglesRequest>();
  request->minimumConfidence = 0.5f;
  request->quadratureTolerance = 15;
  const Ref<BWObject> count = options[VLDetectorMaxFeatureCount], size = options[VLDetectorMinFeatureSize];
  // One rectangle is asked for unless a count is given. That of a search hasn't passed the
  // constructor's check, so a negative one is raised to 0 here.
  request->maximumObservations = count ? std::max<int64_t>(count->integerValue(), 0) : 1;
  request->minimumSize = size ? size->floatValue() : kSmallestSize;
  if (const auto aspect = options[VLDetectorAspectRatio]) {
    // The range is expressed in ratios up to 1, so 1.5 and its inverse 0.667 mean the same: both
    // allow 0.62 to 0.713. For a square the upper end, 1.07, is cut to 1.
    const float given = aspect->floatValue(), ratio = given > 1 ? 1 / given : given;
    request->minimumAspectRatio = std::max(0.f, 0.93f * ratio);
    request->maximumAspectRatio = std::min(1.f, 1.07f * ratio);
  }
  return request;
}

// A missing accuracy counts as high and needs no handler option; anything but high chooses the
// fast level.
Ref<BWDictionary> handlerOptionsFor(const BWDictionary& options) {
  if (!options[VLDetectorAccuracy] || isAccuracy(options[VLDetectorAccuracy], VLDetectorAccuracyHigh)) return nullptr;
  return {{OQRequestOptionDetectionLevel, OQRequestOptionDetectionLevel_Fast}};
}

// Found positions are fractions of the picture, so the size of the rendered copy doesn't matter:
// 0.25 across an image 4000 wide gives 1000.
Ref<VLRectangleFeature> featureOf(const OQRectangleObservation& found, const LXRect& extent) {
  const auto toPixels = LXAffineTransformMakeScale(extent.width, extent.height);
  const auto at = [&](LXPoint p) { return LXPointApplyAffineTransform(p, toPixels); };
  return VLRectangleFeature::withBounds(LXRectApplyAffineTransform(found.boundingBox(), toPixels), at(found.topLeft()),
                                        at(found.topRight()), at(found.bottomLeft()), at(found.bottomRight()));
}

}  // namespace

VLRectangleDetector::VLRectangleDetector(const Ref<VLContext>& context, const Ref<BWDictionary>& options)
    : RenderingDetector(context), featureOptions_(make<BWDictionary>()) {
  // A detector can't be set to low accuracy, only a single search can.
  if (isCheckedAccuracy((*options)[VLDetectorAccuracy], VLDetectorAccuracyHigh))
    featureOptions_->set(VLDetectorAccuracy, VLDetectorAccuracyHigh);

  if (const auto size = (*options)[VLDetectorMinFeatureSize];
      size->floatValue() >= kSmallestSize && size->floatValue() <= 1)
    featureOptions_->set(VLDetectorMinFeatureSize, size);
  else if (size)
    reportIgnored(VLDetectorMinFeatureSize, "Invalid");

  if (const auto count = (*options)[VLDetectorMaxFeatureCount]; count->integerValue() >= 1)
    featureOptions_->set(VLDetectorMaxFeatureCount, count);
  else if (count)
    reportIgnored("optionMaxCount", "Invalid");
}

Ref<BWArray> VLRectangleDetector::featuresInImage(const Ref<VLImage>& image, const Ref<BWDictionary>& given) {
  const VL::Signpost search = interval();
  if (!image) return nullptr;
  if (LXRectIsInfinite(image->extent()))
    vl_logger_api().log(BWLog::Error, "Cannot find features in an infinite image.");
  const auto options = make<BWDictionary>();
  options->addEntriesFrom(*featureOptions_);
  options->addEntriesFrom(*given);

  const auto request = requestFor(*options);
  const auto pixels = workingPixels(image, context(), kWorkingSide);
  OQImageRequestHandler::withDQPixelBuffer(pixels, 1, handlerOptionsFor(*options))->performRequests({request});
  auto features = make<BWArray>();
  for (const auto& found : *request->results())
    features->push_back(featureOf(*as<OQRectangleObservation>(found), image->extent()));
  return features;
}
