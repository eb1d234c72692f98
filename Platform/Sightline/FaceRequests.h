// Face requests. Their results are OQFaceObservations, the largest face first.
#pragma once
#include <optional>

#include "Sightline/FaceObservation.h"
#include "Sightline/Request.h"

// Settings that the legacy detector's requests share.
class OQVisagenRequest : public OQRequest {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }

  // Relative to the image's shorter side. Smaller faces are left out, and the search is only as fine as
  // this size needs.
  std::optional<float> visagenMinimumFaceSize;
  // The angles are evenly spaced over 360°. Each finds heads that are tilted up to 60° from it.
  int visagenNumberOfDetectionAngles = 1;
  bool visagenEnhanceEyesAndMouthLocalization = false;
  bool visagenExtractBlink = false, visagenExtractSmile = false;

 protected:
  std::vector<Ref<OQFaceObservation>> legacyFaces(const sightline::Picture&, bool fast) const;
};

// The smallest faces that are found have 1/26 of the image's longer side: 1/13 in a fast search, and down to 1/57 if
// minimumFaceSize asks for smaller ones.
class OQDetectFaceRectanglesRequest final : public OQVisagenRequest {
  BW_CLASS(OQDetectFaceRectanglesRequest)
  int detectionLevel = 0;
  static constexpr int kDetectionLevelFast = 2;
  std::optional<float> minimumFaceSize;  // relative to the shorter side, as in the legacy detector

  // With this revision the legacy settings are used instead, and faces have a legacy record.
  static constexpr uint64_t kRevisionVisagen = 0xDECAF001;
  int visagenType = 0;
  static constexpr int kVisagenTypeFast = 1;

 private:
  Ref<BWArray> perform(const sightline::Picture&) override;
};

// Tracks faces through a sequence of images, on which the request is performed in order. A face keeps its track ID
// while it overlaps its last position, even if it was missed in up to five images in a row.
class OQTrackLegacyVisagenObjectRequest final : public OQVisagenRequest {
  BW_CLASS(OQTrackLegacyVisagenObjectRequest)
  OQTrackLegacyVisagenObjectRequest() = default;
  // Tracks only faces whose centre is inside the observation's bounding box.
  static Ref<OQTrackLegacyVisagenObjectRequest> withDetectedObjectObservation(const Ref<OQDetectedObjectObservation>&);
  static constexpr uint64_t kRevisionVisagen = 0xDECAF000;
  int trackingLevel = 0;
  static constexpr int kTrackingLevelFast = 1;

 private:
  Ref<BWArray> perform(const sightline::Picture&) override;
  struct Track {
    OQFaceObservation::Track told;
    LXRect box;
    int missed;
  };
  LXRect region_;
  std::vector<Track> tracks_;
  int32_t lastID_ = 0;
};

// Adds one part to known faces. This doesn't analyse the image again.
class OQFacePartRequest : public OQRequest {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }
  Ref<BWArray> inputFaceObservations;  // nil: detect faces first

 protected:
  explicit OQFacePartRequest(OQFaceObservation::Part part) : part_(part) {}

 private:
  Ref<BWArray> perform(const sightline::Picture&) override;
  const OQFaceObservation::Part part_;
};

class OQDetectFaceLandmarksRequest final : public OQFacePartRequest {
  BW_CLASS(OQDetectFaceLandmarksRequest)
  OQDetectFaceLandmarksRequest() : OQFacePartRequest(OQFaceObservation::Landmarks) {}
};

class OQClassifyFaceAttributesRequest final : public OQFacePartRequest {
  BW_CLASS(OQClassifyFaceAttributesRequest)
  OQClassifyFaceAttributesRequest() : OQFacePartRequest(OQFaceObservation::Attributes) {}
};

class OQDetectFacePoseRequest final : public OQFacePartRequest {
  BW_CLASS(OQDetectFacePoseRequest)
  OQDetectFacePoseRequest() : OQFacePartRequest(OQFaceObservation::Pose) {}
};

class OQGenerateFaceSegmentsRequest final : public OQFacePartRequest {
  BW_CLASS(OQGenerateFaceSegmentsRequest)
  OQGenerateFaceSegmentsRequest() : OQFacePartRequest(OQFaceObservation::Segments) {}
};
