/*
 * Turns the faces that VLOQDetectFaces finds into VLFaceFeature objects. A search merges the
 * detector's own minimum size with the options of the call, asks for the details a feature needs,
 * and converts the faces one by one. Detection and the conversion of landmarks must use the same
 * orientation, or the points land in the wrong place.
 */
#include "detectors/face-detector.h"

#include "Sightline/Engines.h"
#include "Velorin/VLFaceFunctions.h"

BW_CLASS_IMPLEMENT(VLOQFaceDetector, VLDetector)

static float clockwiseDegreesOf(const OQFaceObservation& face) {
  const OQPose pose = face.pose();
  // A first column equal to that of a default pose is taken to tell no roll. The face's own roll
  // value then stands in, as it does when the matrix can't be split into angles.
  const bool tellsRoll = pose.columns[0] != OQPose().columns[0];
  float yaw, pitch, roll;
  if (!tellsRoll || !OQFaceObservation::computeYawPitchRollFromPoseMatrix(pose, &yaw, &pitch, &roll))
    roll = face.roll()->floatValue();
  // The factor is -180/π, so a roll of 0.5 radians becomes about -28.65 degrees.
  return roll * -57.29578f;
}

static bool holds(const OQFaceAttributeCategory& category, std::string_view identifier) {
  // The first label with this identifier decides. A missing label counts as false, and so does a
  // confidence of exactly 0.5.
  for (const OQFaceAttributeLabel& label : category.allLabelsWithConfidences)
    if (label.identifier == identifier) return label.confidence > 0.5f;
  return false;
}

static Ref<VLFaceFeature> featureOf(const OQFaceObservation& face, const Ref<BWDictionary>& landmarks) {
  const auto region = [&](const char* name) { return as<BWArray>((*landmarks)[name]); };
  const auto leftEye = region(kVLOQLandmarkLeftEye), rightEye = region(kVLOQLandmarkRightEye);
  const auto lips = region(kVLOQLandmarkOuterLips);
  const OQFaceAttributes attributes = face.faceAttributes();
  const bool eyesClosed = holds(attributes.eyesCategory, OQFaceAttributeEyesClosed);
  // The average of an empty region divides by a count of 0, so a position means something only if
  // its flag is set. One label covers both eyes, hence their flags are equal.
  return VLFaceFeature::withBounds(VLOQBoundingRect(region(kVLOQLandmarkAllPoints)),
                                   {.hasLeftEyePosition = leftEye->count() > 0,
                                    .leftEyePosition = VLOQAverage(leftEye),
                                    .hasRightEyePosition = rightEye->count() > 0,
                                    .rightEyePosition = VLOQAverage(rightEye),
                                    .hasMouthPosition = lips->count() > 0,
                                    .mouthPosition = VLOQAverage(lips),
                                    .hasFaceAngle = true,
                                    .faceAngle = clockwiseDegreesOf(face),
                                    .hasSmile = holds(attributes.smilingCategory, OQFaceAttributeSmiling),
                                    .leftEyeClosed = eyesClosed,
                                    .rightEyeClosed = eyesClosed,
                                    .landmarks = landmarks});
}

Ref<BWArray> VLOQFaceDetector::featuresInImage(const Ref<VLImage>& image, const Ref<BWDictionary>& options) {
  VL::Signpost search = interval("count:%d", 0);
  const BWDictionary& given = *options;
  const int orientation = given[VLDetectorImageOrientation]->intValue();
  const auto wanted = make<BWDictionary>();
  if (minFeatureSize_) wanted->set(VLDetectorMinFeatureSize, *minFeatureSize_);
  // Added after the detector's own size, so that a size given with the call wins, but before the
  // requests below, which the caller can't switch off: featureOf reads landmarks and pose.
  wanted->addEntriesFrom(given);
  wanted->set(kVLOQDetectOptionRequestLandmarks, true);
  wanted->set(kVLOQDetectOptionRequestAttributes,
              given[VLDetectorSmile]->boolValue() || given[VLDetectorEyeBlink]->boolValue());
  wanted->set(kVLOQDetectOptionRequestPose, true);
  wanted->set(kVLOQDetectOptionRequestFast, isAccuracy(given[VLDetectorAccuracy], VLDetectorAccuracyLow));

  const Ref<BWArray> observations = VLOQDetectFaces(image, orientation, context(), wanted);
  hasFailed_ = !observations && sightline::engines(nullptr);
  auto features = make<BWArray>();
  for (const auto& observation : *observations) {
    const auto face = as<OQFaceObservation>(observation);
    features->push_back(featureOf(*face, VLOQDenormalizedLandmarks(image, orientation, face)));
  }
  search.end("count:%d", features->count());
  return features;
}
