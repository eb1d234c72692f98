// Requests for what is no face.
#pragma once
#include "Sightline/Observation.h"
#include "Sightline/Request.h"

// Finds sheets, cards and screens, also in perspective: OQRectangleObservations, the clearest and largest first.
class OQDetectRectanglesRequest final : public OQRequest {
  BW_CLASS(OQDetectRectanglesRequest)
  float minimumSize = 0.2f;                              // of the longer side, as a part of the picture's short side
  float minimumAspectRatio = 0, maximumAspectRatio = 1;  // the shorter side over the longer
  float quadratureTolerance = 30;  // degrees by which corners may miss the right angle, on average
  float minimumConfidence = 0;
  size_t maximumObservations = 1;

 private:
  Ref<BWArray> perform(const sightline::Picture&) override;
};

// One OQPixelBufferObservation of the upright picture's size, 'L008': 255 where it shows a person.
class OQGeneratePersonSegmentationRequest final : public OQRequest {
  BW_CLASS(OQGeneratePersonSegmentationRequest)
  enum QualityLevel { Accurate, Balanced, Fast };  // a fast mask is not drawn to the edges of the picture
  QualityLevel qualityLevel = Accurate;
  float pixelAspect = 1;  // width over height, for a picture that was stretched

 private:
  Ref<BWArray> perform(const sightline::Picture&) override;
};

// One OQPixelBufferObservation, 'L00f': from 0 to 1, how much each place draws the eye.
class OQGenerateAttentionBasedSaliencyImageRequest final : public OQRequest {
  BW_CLASS(OQGenerateAttentionBasedSaliencyImageRequest)
  static constexpr int kMapSide = 64;

 private:
  Ref<BWArray> perform(const sightline::Picture&) override;
};
