#pragma once
#include <optional>

#include "Sightline/FaceParts.h"
#include "Sightline/Observation.h"

// A face, from the forehead to the chin. Its confidence is the probability that it is one. It can be archived.
class OQFaceObservation final : public OQDetectedObjectObservation {
  BW_CLASS(OQFaceObservation)
  OQFaceObservation() = default;
  // One that only tells a place; requests add nothing to it.
  static Ref<OQFaceObservation> faceObservationWithRequestRevision(uint64_t revision, const LXRect& boundingBox,
                                                                   const Ref<BWNumber>& roll = nullptr,
                                                                   const Ref<BWNumber>& yaw = nullptr,
                                                                   const Ref<BWNumber>& pitch = nullptr);
  uint64_t requestRevision() const { return revision_; }

  // In radians: counter-clockwise in the picture, towards its right side, and downwards.
  const Ref<BWNumber>& roll() const { return roll_; }
  const Ref<BWNumber>& yaw() const { return yaw_; }
  const Ref<BWNumber>& pitch() const { return pitch_; }
  // False for a pose that doesn't tell them apart, such as a full profile.
  static bool computeYawPitchRollFromPoseMatrix(const OQPose&, float* yaw, float* pitch, float* roll);

  float faceJunkinessIndex() const { return isNil() ? 0 : 1 - confidence(); }
  float faceOrientationIndex() const { return 0; }  // all is told of the upright picture

  // Each is there once its request has been performed.
  Ref<OQFaceLandmarks2D> landmarks() const;
  OQFaceAttributes faceAttributes() const;
  OQPose pose() const;  // else the identity
  Ref<OQFaceSegments> faceSegments() const;
  std::optional<OQFaceLegacyVisagen> legacyVisagen() const;

  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

  // For requests.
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
