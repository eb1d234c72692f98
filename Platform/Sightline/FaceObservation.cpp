/*
 * Describes one face through a shared, constant mesh, from which landmarks, attributes, pose,
 * segments and the legacy record are computed when asked for. The bits in parts_ decide which of
 * these are given out, and without a mesh none is. Adding parts or a track makes a copy and leaves
 * the original as it was. The angles are stored when the observation is made from a mesh, and an
 * archive keeps them beside the mesh.
 */
#include "Sightline/FaceObservation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Lattix/GeometryCoding.h"
#include "Sightline/FaceMesh.h"

BW_CLASS_IMPLEMENT(OQFaceObservation, OQDetectedObjectObservation)

using namespace sightline;

// The base class is initialised before mesh_, so the box is computed before the parameter is moved
// from. The body has to use the member.
OQFaceObservation::OQFaceObservation(std::shared_ptr<const FaceMesh> mesh, float confidence)
    : OQDetectedObjectObservation(mesh->normalized(mesh->bounds()), confidence), mesh_(std::move(mesh)), revision_(3) {
  if (float yaw, pitch, roll; computeYawPitchRollFromPoseMatrix(mesh_->pose(), &yaw, &pitch, &roll))
    roll_ = roll, yaw_ = yaw, pitch_ = pitch;
}

Ref<OQFaceObservation> OQFaceObservation::faceObservationWithRequestRevision(uint64_t revision,
                                                                             const LXRect& boundingBox,
                                                                             const Ref<BWNumber>& roll,
                                                                             const Ref<BWNumber>& yaw,
                                                                             const Ref<BWNumber>& pitch) {
  // There is no mesh here, so has() stays false even if _withParts() sets bits later.
  auto face = make<OQFaceObservation>();
  face->confidence_ = 1;
  face->boundingBox_ = boundingBox;
  face->revision_ = revision;
  face->roll_ = roll, face->yaw_ = yaw, face->pitch_ = pitch;
  return face;
}

Ref<OQFaceObservation> OQFaceObservation::_withParts(uint32_t more) const {
  auto face = faceObservationWithRequestRevision(revision_, boundingBox_, roll_, yaw_, pitch_);
  // The factory has set the confidence to 1, so the real one must be restored. Parts accumulate:
  // landmarks (1) and then pose (4) give 5.
  face->confidence_ = confidence_;
  face->mesh_ = mesh_;
  face->parts_ = parts_ | more;
  face->track_ = track_;
  return face;
}

Ref<OQFaceObservation> OQFaceObservation::_withTrack(Track track) const {
  auto face = _withParts(0);
  face->track_ = track;
  return face;
}

// The order of rotations is pitch, yaw, roll, so the roll is the slope of the line through the eyes.
bool OQFaceObservation::computeYawPitchRollFromPoseMatrix(const OQPose& pose, float* yaw, float* pitch, float* roll) {
  const auto &right = pose.columns[0], &up = pose.columns[1], &forward = pose.columns[2];
  // The length of the right axis as seen in the image, which is the cosine of the yaw. With right
  // = (0.87, 0, -0.5) the yaw is atan2(0.5, 0.87), about 0.52 or 30°, and the roll is 0.
  const float inPlane = std::hypot(right[0], right[1]);
  // In a full profile the right axis points along z and has no slope in the image, so there is no
  // roll to measure. The negated comparison also catches NaN, and the sum is finite only if its
  // terms are.
  if (!(inPlane > 1e-4f) || !std::isfinite(inPlane + right[2] + up[2] + forward[2])) return false;
  *yaw = std::atan2(-right[2], inPlane);
  *pitch = std::atan2(up[2], forward[2]);
  *roll = std::atan2(right[1], right[0]);
  return true;
}

Ref<OQFaceLandmarks2D> OQFaceObservation::landmarks() const {
  return has(Landmarks) ? make<OQFaceLandmarks2D>(mesh_, confidence_) : nullptr;
}

OQFaceAttributes OQFaceObservation::faceAttributes() const {
  if (!has(Attributes)) return {};
  const OQFaceAttributeLabel smiling{OQFaceAttributeSmiling, mesh_->smiling()};
  // The lower of the two probabilities counts, so a wink with 0.95 and 0.1 gives 0.1.
  const OQFaceAttributeLabel closed{OQFaceAttributeEyesClosed,
                                    std::min(mesh_->eyeClosed(Left), mesh_->eyeClosed(Right))};
  return {.smilingCategory = {{smiling}}, .eyesCategory = {{closed}}};
}

OQPose OQFaceObservation::pose() const { return has(Pose) ? mesh_->pose() : OQPose(); }

Ref<OQFaceSegments> OQFaceObservation::faceSegments() const {
  return has(Segments) ? make<OQFaceSegments>(mesh_) : nullptr;
}

std::optional<OQFaceLegacyVisagen> OQFaceObservation::legacyVisagen() const {
  // The smile and blink bits have no effect by themselves: without the Legacy bit there is no
  // record to hold their scores.
  if (!has(Legacy)) return std::nullopt;
  auto features = make<BWDictionary>();
  // A probability of exactly 0.5 still scores 0.
  const auto score = [&](const char* key, float probability) { features->set(key, probability > 0.5f ? 1 : 0); };
  if (has(LegacySmile)) score(OQFaceLegacyVisagenFeature_SmileScore, mesh_->smiling());
  if (has(LegacyBlink)) {
    score(OQFaceLegacyVisagenFeature_LeftEyeClosedScore, mesh_->eyeClosed(Left));
    score(OQFaceLegacyVisagenFeature_RightEyeClosedScore, mesh_->eyeClosed(Right));
  }
  // Boxes and points are in pixels here, unlike boundingBox_, which is normalised. The angle
  // changes its sign because roll is counter-clockwise: a roll of 0.1 becomes about -5.7 degrees.
  return OQFaceLegacyVisagen{.faceBoundingBox = mesh_->bounds(),
                             .leftEye = mesh_->centerOf(kEyes[Left].lids),
                             .rightEye = mesh_->centerOf(kEyes[Right].lids),
                             .mouth = mesh_->centerOf(kOuterLips),
                             .faceAngle = -roll_->doubleValue() * 180 / std::numbers::pi,
                             .trackID = track_.id,
                             .trackDuration = track_.duration,
                             .features = features};
}

void OQFaceObservation::encodeWithCoder(BWCoder& coder) const {
  // The key "mesh" is written only if there is a mesh, and initWithCoder() relies on its absence
  // to recognise an observation that has just a position.
  if (mesh_) mesh_->encodeWithCoder(coder);
  coder.encodeDouble(confidence_, "confidence");
  encodeRectForKey(coder, "boundingBox", boundingBox_);
  coder.encodeInteger(static_cast<int64_t>(revision_), "requestRevision");
  coder.encodeObject(roll_, "roll");
  coder.encodeObject(yaw_, "yaw");
  coder.encodeObject(pitch_, "pitch");
  coder.encodeInteger(parts_, "parts");
  coder.encodeInteger(track_.id, "trackID");
  coder.encodeInteger(track_.duration, "trackDuration");
}

bool OQFaceObservation::initWithCoder(BWCoder& coder) {
  mesh_ = FaceMesh::withCoder(coder);
  confidence_ = static_cast<float>(coder.decodeDouble("confidence"));
  boundingBox_ = decodeRectForKey(coder, "boundingBox");
  revision_ = static_cast<uint64_t>(coder.decodeInteger("requestRevision"));
  roll_ = coder.decode<BWNumber>("roll");
  yaw_ = coder.decode<BWNumber>("yaw");
  pitch_ = coder.decode<BWNumber>("pitch");
  parts_ = static_cast<uint32_t>(coder.decodeInteger("parts"));
  track_ = {static_cast<int32_t>(coder.decodeInteger("trackID")),
            static_cast<int32_t>(coder.decodeInteger("trackDuration"))};
  // No mesh is fine if none was archived. If the key is there but FaceMesh::withCoder() refused
  // its data, decoding fails as a whole.
  return mesh_ || !coder.containsValueForKey("mesh");
}
