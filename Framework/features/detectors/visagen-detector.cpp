/*
 * Finds faces with a request that the constructor sets up once and featuresInImage() performs
 * again on each image, after turning it upright and reducing it. The detector's options settle
 * whether that request detects or tracks; those of a search give the orientation and whether
 * blinks and smiles are looked for. As searches share request_ and write to it, two of them
 * mustn't run at once on one detector.
 */
#include "detectors/visagen-detector.h"

#include "detectors/working-image.h"

BW_CLASS_IMPLEMENT(VLVisagenDetector, VLDetector)

namespace {

// Only true and false themselves count, not 1 and 0.
std::optional<bool> switchOf(const Ref<BWObject>& value) {
  if (value.get() == BWNumber::yes().get() || value.get() == BWNumber::no().get()) return value->boolValue();
  return std::nullopt;
}

// Tracking has to start from an observed object. No face is known yet, so it gets one that covers
// the whole picture, the unit square.
Ref<OQVisagenRequest> trackingRequest(bool fast) {
  const auto everywhere = OQFaceObservation::faceObservationWithRequestRevision(0, {0, 0, 1, 1});
  const auto request = OQTrackLegacyVisagenObjectRequest::withDetectedObjectObservation(everywhere);
  request->revision = request->kRevisionVisagen;
  if (fast) request->trackingLevel = request->kTrackingLevelFast;
  return request;
}

Ref<OQVisagenRequest> detectionRequest(bool fast) {
  const auto request = make<OQDetectFaceRectanglesRequest>();
  request->revision = request->kRevisionVisagen;
  if (fast) request->visagenType = request->kVisagenTypeFast;
  return request;
}

// `toImage` is applied to pixels of the adjusted image, not to fractions. The tracking ID and
// frame count are filled in either way, and `tracked` tells whether they count.
Ref<VLFaceFeature> featureOf(const OQFaceLegacyVisagen& face, const LXAffineTransform& toImage, bool tracked) {
  const auto scores = [&](const char* key) { return (*face.features)[key]->boolValue(); };
  return VLFaceFeature::withBounds(LXRectApplyAffineTransform(face.faceBoundingBox, toImage),
                                   {.hasLeftEyePosition = true,
                                    .leftEyePosition = LXPointApplyAffineTransform(face.leftEye, toImage),
                                    .hasRightEyePosition = true,
                                    .rightEyePosition = LXPointApplyAffineTransform(face.rightEye, toImage),
                                    .hasMouthPosition = true,
                                    .mouthPosition = LXPointApplyAffineTransform(face.mouth, toImage),
                                    .hasFaceAngle = true,
                                    .faceAngle = static_cast<float>(face.faceAngle),
                                    .hasTrackingID = tracked,
                                    .trackingID = face.trackID,
                                    .hasTrackingFrameCount = tracked,
                                    .trackingFrameCount = face.trackDuration,
                                    .hasSmile = scores(OQFaceLegacyVisagenFeature_SmileScore),
                                    .leftEyeClosed = scores(OQFaceLegacyVisagenFeature_LeftEyeClosedScore),
                                    .rightEyeClosed = scores(OQFaceLegacyVisagenFeature_RightEyeClosedScore)});
}

}  // namespace

VLVisagenDetector::VLVisagenDetector(const Ref<VLContext>& context, const Ref<BWDictionary>& given)
    : RenderingDetector(context) {
  const BWDictionary& options = *given;
  const bool low = isCheckedAccuracy(options[VLDetectorAccuracy], VLDetectorAccuracyLow);
  if (options[VLDetectorTracking] && !switchOf(options[VLDetectorTracking])) reportIgnored(VLDetectorTracking);
  const bool tracks = switchOf(options[VLDetectorTracking]).value_or(false);
  // Odd counts from 1 to 11 pass. fmod() keeps the sign and the fraction, so -3 gives -1 and 2.5
  // gives 0.5, and both are refused.
  const auto isAngleCount = [](float count) { return count <= 11 && std::fmod(count, 2) == 1; };

  request_ = tracks ? trackingRequest(low) : detectionRequest(low);
  // An explicit true or false wins; otherwise better positions are sought for detection unless its
  // accuracy is low, and not for tracking.
  request_->visagenEnhanceEyesAndMouthLocalization =
      switchOf(options[VLDetectorBetterEyeLocs]).value_or(!low && !tracks);
  request_->visagenMinimumFaceSize = acceptedFaceSize(options);
  if (const auto angles = acceptedNumber(options, VLDetectorNumberOfAngles, isAngleCount))
    request_->visagenNumberOfDetectionAngles = static_cast<int>(*angles);
}

Ref<BWArray> VLVisagenDetector::featuresInImage(const Ref<VLImage>& image, const Ref<BWDictionary>& options) {
  VL::Signpost search = interval("count:%d", 0);
  auto features = make<BWArray>();
  if (request_ && hasFiniteArea(image)) {
    LXAffineTransform toImage;
    const auto adjusted = adjustedImageFromImage(image, (*options)[VLDetectorImageOrientation]->intValue(), toImage);
    // Both are set for each search, or the request would keep the choice of the one before.
    request_->visagenExtractBlink = (*options)[VLDetectorEyeBlink]->boolValue();
    request_->visagenExtractSmile = (*options)[VLDetectorSmile]->boolValue();
    // The adjusted image is about 1228 pixels long at most, below the limit of 2048 in
    // workingPixels(), so it isn't reduced again. If it were, the pixel positions of the faces
    // wouldn't fit `toImage`.
    OQImageRequestHandler::withDQPixelBuffer(workingPixels(adjusted, context()))->performRequests({request_});
    for (const auto& face : *request_->results())
      features->push_back(featureOf(*as<OQFaceObservation>(face)->legacyVisagen(), toImage,
                                    request_->isKindOf<OQTrackLegacyVisagenObjectRequest>()));
  }
  search.end("count:%d", features->count());
  return features;
}
