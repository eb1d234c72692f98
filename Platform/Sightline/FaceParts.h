// What requests add to the observation of a face. "Left" is the side that lies to the left in the upright picture.
#pragma once
#include <array>
#include <memory>
#include <vector>

#include "Basework/Error.h"
#include "Dequel/PixelBuffer.h"
#include "Lattix/Geometry.h"

namespace sightline {
class FaceMesh;
}

class OQFaceLandmarkRegion2D final : public BWObject {
  BW_CLASS(OQFaceLandmarkRegion2D)
  explicit OQFaceLandmarkRegion2D(std::vector<LXPoint> normalized = {}) : points_(std::move(normalized)) {}
  size_t pointCount() const { return points_.size(); }
  std::vector<LXPoint> pointsInImageOfSize(LXSize) const;  // upright, from its bottom left corner

 private:
  std::vector<LXPoint> points_;
};

// Outlines begin at their left end and run clockwise.
class OQFaceLandmarks2D final : public BWObject {
  BW_CLASS(OQFaceLandmarks2D)
  OQFaceLandmarks2D() = default;
  OQFaceLandmarks2D(std::shared_ptr<const sightline::FaceMesh> mesh, float confidence)
      : mesh_(std::move(mesh)), confidence_(confidence) {}
  float confidence() const { return confidence_; }
  uint64_t requestRevision() const { return mesh_ ? 3 : 0; }  // the one that has pupils

  using Region = Ref<OQFaceLandmarkRegion2D>;
  Region allPoints() const;    // those of all others
  Region faceContour() const;  // from the left ear over the chin to the right one
  Region leftEye() const;      // 8 points: the corners are 0 and 4, the middles of the lids 2 and 6
  Region rightEye() const;
  Region leftPupil() const;  // the centre of the iris
  Region rightPupil() const;
  Region leftEyebrow() const;
  Region rightEyebrow() const;
  Region nose() const;
  Region noseCrest() const;   // 3 points, from the bridge to the tip
  Region medianLine() const;  // from between the brows to the chin
  Region outerLips() const;
  Region innerLips() const;  // 6 points: the middles of the lips are 1 and 4

 private:
  std::shared_ptr<const sightline::FaceMesh> mesh_;
  float confidence_ = 0;
};

inline constexpr const char* OQFaceAttributeSmiling = "OQFaceAttributeSmiling";
inline constexpr const char* OQFaceAttributeEyesClosed = "OQFaceAttributeEyesClosed";  // both of them

struct OQFaceAttributeLabel {
  std::string_view identifier;
  float confidence;
};

struct OQFaceAttributeCategory {
  std::vector<OQFaceAttributeLabel> allLabelsWithConfidences;
};

// Without labels where they were not asked for.
struct OQFaceAttributes {
  OQFaceAttributeCategory smilingCategory, eyesCategory;
};

// How the head is turned: its own right, up and forward, where x runs right, y up and z towards the camera.
struct OQPose {
  std::array<std::array<float, 4>, 4> columns{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
};

enum OQFaceSegment : uint64_t {
  OQFaceSegmentSkin = 1 << 1,
  OQFaceSegmentRightSclera = 1 << 5,
  OQFaceSegmentLeftSclera = 1 << 6,
  OQFaceSegmentRightIris = 1 << 7,
  OQFaceSegmentLeftIris = 1 << 8,
};

class OQFaceSegments final : public BWObject {
  BW_CLASS(OQFaceSegments)
  explicit OQFaceSegments(std::shared_ptr<const sightline::FaceMesh> mesh = nullptr) : mesh_(std::move(mesh)) {}
  LXRect boundingBox() const;  // that of the face

  // How likely each place of a normalised region belongs to the segment: 'L00f', upright, zeros for the bits that name
  // no segment. A normalised map has 256 × 256 values, another one for each pixel of the picture that was searched.
  // Nil, with an error, for a region without area.
  Ref<DQPixelBuffer> createProbabilityImageOfFaceSegment(uint64_t segment, const LXRect& region, bool normalize,
                                                         Ref<BWError>* error = nullptr) const;

 private:
  std::shared_ptr<const sightline::FaceMesh> mesh_;
};

// Keys of the legacy record's features. A score is 0 or 1, and missing unless it was asked for.
inline constexpr const char* OQFaceLegacyVisagenFeature_SmileScore = "SmileScore";
inline constexpr const char* OQFaceLegacyVisagenFeature_LeftEyeClosedScore = "LeftEyeClosedScore";
inline constexpr const char* OQFaceLegacyVisagenFeature_RightEyeClosedScore = "RightEyeClosedScore";

// A face as the legacy detector tells it: in pixels of the upright picture, from its bottom left corner.
struct OQFaceLegacyVisagen {
  LXRect faceBoundingBox;
  LXPoint leftEye, rightEye, mouth;
  double faceAngle = 0;       // degrees, clockwise
  int32_t trackID = 0;        // counts from 1
  int32_t trackDuration = 0;  // the pictures that have shown the face, this one included
  Ref<BWDictionary> features;
};
