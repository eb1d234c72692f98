// The parts that requests add to the observation of a face. "Left" means left in the upright image.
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
  // In pixels of the upright image, from its bottom left corner.
  std::vector<LXPoint> pointsInImageOfSize(LXSize) const;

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
  uint64_t requestRevision() const { return mesh_ ? 3 : 0; }  // revision 3 was the first with pupils

  using Region = Ref<OQFaceLandmarkRegion2D>;
  Region allPoints() const;    // the points of all other regions
  Region faceContour() const;  // from the left ear along the chin to the right ear
  Region leftEye() const;      // 8 points: 0 and 4 are the corners, 2 and 6 the middles of the lids
  Region rightEye() const;
  Region leftPupil() const;  // the centre of the iris
  Region rightPupil() const;
  Region leftEyebrow() const;
  Region rightEyebrow() const;
  Region nose() const;
  Region noseCrest() const;   // 3 points, from the bridge to the tip
  Region medianLine() const;  // from between the eyebrows to the chin
  Region outerLips() const;
  Region innerLips() const;  // 6 points: 1 and 4 are the middles of the lips

 private:
  std::shared_ptr<const sightline::FaceMesh> mesh_;
  float confidence_ = 0;
};

inline constexpr const char* OQFaceAttributeSmiling = "OQFaceAttributeSmiling";
inline constexpr const char* OQFaceAttributeEyesClosed = "OQFaceAttributeEyesClosed";  // both eyes are closed

struct OQFaceAttributeLabel {
  std::string_view identifier;
  float confidence;
};

struct OQFaceAttributeCategory {
  std::vector<OQFaceAttributeLabel> allLabelsWithConfidences;
};

// Categories that weren't requested have no labels.
struct OQFaceAttributes {
  OQFaceAttributeCategory smilingCategory, eyesCategory;
};

// The head's rotation. The columns are its right, up and forward; x runs right, y up and z towards the camera.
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
  LXRect boundingBox() const;  // the face's bounding box

  // A probability map of a segment over a normalised region: 'L00f', upright. It is 0 for bits without a segment. With
  // `normalize` it has 256 × 256 values, otherwise one for each pixel of the analysed image. Nil, with an error, if the
  // region has no area.
  Ref<DQPixelBuffer> createProbabilityImageOfFaceSegment(uint64_t segment, const LXRect& region, bool normalize,
                                                         Ref<BWError>* error = nullptr) const;

 private:
  std::shared_ptr<const sightline::FaceMesh> mesh_;
};

// Keys in the legacy record's `features`. Scores are 0 or 1, and missing unless requested.
inline constexpr const char* OQFaceLegacyVisagenFeature_SmileScore = "SmileScore";
inline constexpr const char* OQFaceLegacyVisagenFeature_LeftEyeClosedScore = "LeftEyeClosedScore";
inline constexpr const char* OQFaceLegacyVisagenFeature_RightEyeClosedScore = "RightEyeClosedScore";

// A face as the legacy detector reports it: in pixels of the upright image, from its bottom left corner.
struct OQFaceLegacyVisagen {
  LXRect faceBoundingBox;
  LXPoint leftEye, rightEye, mouth;
  double faceAngle = 0;       // degrees, clockwise
  int32_t trackID = 0;        // counts from 1
  int32_t trackDuration = 0;  // number of images that have shown the face, including this one
  Ref<BWDictionary> features;
};
