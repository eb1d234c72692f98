// Requests for faces. Their results are OQFaceObservations, the largest face first.
#pragma once
#include <optional>

#include "Sightline/FaceObservation.h"
#include "Sightline/Request.h"

// What the requests of the legacy detector share.
class OQVisagenRequest : public OQRequest {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }

  // As a part of the picture's short side. The search goes as deep as such faces need, and leaves out smaller ones.
  std::optional<float> visagenMinimumFaceSize;
  int visagenNumberOfDetectionAngles = 1;  // evenly around the circle; each finds heads that lean up to 60° from it
  bool visagenEnhanceEyesAndMouthLocalization = false;
  bool visagenExtractBlink = false, visagenExtractSmile = false;

 protected:
  std::vector<Ref<OQFaceObservation>> legacyFaces(const sightline::Picture&, bool fast) const;
};

// Finds faces down to 1/26 of the picture's long side; a fast search down to 1/13, and one for smaller faces to 1/57.
class OQDetectFaceRectanglesRequest final : public OQVisagenRequest {
  BW_CLASS(OQDetectFaceRectanglesRequest)
  int detectionLevel = 0;
  static constexpr int kDetectionLevelFast = 2;
  std::optional<float> minimumFaceSize;  // counts as that of the legacy detector does

  // With this revision the legacy settings count instead, and faces have a legacy record.
  static constexpr uint64_t kRevisionVisagen = 0xDECAF001;
  int visagenType = 0;
  static constexpr int kVisagenTypeFast = 1;

 private:
  Ref<BWArray> perform(const sightline::Picture&) override;
};

// Follows faces through the pictures that it is performed on, in their order. A face keeps the track ID of its legacy
// record while it overlaps its last place, even if it was missed in five pictures in a row.
class OQTrackLegacyVisagenObjectRequest final : public OQVisagenRequest {
  BW_CLASS(OQTrackLegacyVisagenObjectRequest)
  OQTrackLegacyVisagenObjectRequest() = default;
  // For the faces whose middle lies in the observation's box.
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

// Adds one part to faces that were found before, which needs no second look at the picture.
class OQFacePartRequest : public OQRequest {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }
  Ref<BWArray> inputFaceObservations;  // nil to search for them first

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
