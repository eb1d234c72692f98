#pragma once
#include <optional>

#include "Sightline/FaceParts.h"
#include "Sightline/Observation.h"

// A face, from the eyebrows to the chin. The confidence is the probability that it really is a face. Observations
// can be archived.
class OQFaceObservation final : public OQDetectedObjectObservation {
  BW_CLASS(OQFaceObservation)
  OQFaceObservation() = default;
  // Creates an observation that has only a position; requests can't add landmarks or other parts to it.
  static Ref<OQFaceObservation> faceObservationWithRequestRevision(uint64_t revision, const LXRect& boundingBox,
                                                                   const Ref<BWNumber>& roll = nullptr,
                                                                   const Ref<BWNumber>& yaw = nullptr,
                                                                   const Ref<BWNumber>& pitch = nullptr);
  uint64_t requestRevision() const { return revision_; }

  // In radians. Positive roll is counter-clockwise in the image, positive yaw towards its right side,
  // positive pitch down.
  const Ref<BWNumber>& roll() const { return roll_; }
  const Ref<BWNumber>& yaw() const { return yaw_; }
  const Ref<BWNumber>& pitch() const { return pitch_; }
  // False if the pose doesn't determine the angles, as in a full profile.
  static bool computeYawPitchRollFromPoseMatrix(const OQPose&, float* yaw, float* pitch, float* roll);

  float faceJunkinessIndex() const { return isNil() ? 0 : 1 - confidence(); }
  float faceOrientationIndex() const { return 0; }  // results always refer to the upright image

  // Landmarks, attributes and the other parts are empty until a request has added them.
  Ref<OQFaceLandmarks2D> landmarks() const;
  OQFaceAttributes faceAttributes() const;
  OQPose pose() const;  // the identity if it wasn't requested
  Ref<OQFaceSegments> faceSegments() const;
  std::optional<OQFaceLegacyVisagen> legacyVisagen() const;

  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

  // Internal: the parts that requests can add to an observation.
  enum Part : uint32_t {
    Landmarks = 1,
    Attributes = 2,
    Pose = 4,
    Segments = 8,
    Legacy = 16,
    LegacySmile = 32,
    LegacyBlink = 64,
  };
  struct Track {
    int32_t id, duration;
  };
  OQFaceObservation(std::shared_ptr<const sightline::FaceMesh>, float confidence);
  Ref<OQFaceObservation> _withParts(uint32_t more) const;
  Ref<OQFaceObservation> _withTrack(Track) const;

 private:
  bool has(Part part) const { return mesh_ && (parts_ & part); }

  std::shared_ptr<const sightline::FaceMesh> mesh_;
  uint64_t revision_ = 0;
  Ref<BWNumber> roll_, yaw_, pitch_;
  uint32_t parts_ = 0;
  Track track_{};
};
