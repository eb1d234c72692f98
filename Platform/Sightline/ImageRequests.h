// Requests for other things than faces.
#pragma once
#include "Sightline/Observation.h"
#include "Sightline/Request.h"

// Finds sheets of paper, cards and screens, also in perspective. The results are OQRectangleObservations, the clearest
// and largest first.
class OQDetectRectanglesRequest final : public OQRequest {
  BW_CLASS(OQDetectRectanglesRequest)
  float minimumSize = 0.2f;  // length of a rectangle's longer side, relative to the image's shorter side
  float minimumAspectRatio = 0, maximumAspectRatio = 1;  // shorter side divided by longer side
  float quadratureTolerance = 30;                        // mean deviation of the corners from 90°, in degrees
  float minimumConfidence = 0;
  size_t maximumObservations = 1;

 private:
  Ref<BWArray> perform(const sightline::Picture&) override;
};

// Returns one OQPixelBufferObservation with the size of the upright image, 'L008': 255 where a person is.
class OQGeneratePersonSegmentationRequest final : public OQRequest {
  BW_CLASS(OQGeneratePersonSegmentationRequest)
  enum QualityLevel { Accurate, Balanced, Fast };  // a fast mask isn't refined along the edges in the image
  QualityLevel qualityLevel = Accurate;
  float pixelAspect = 1;  // width of a pixel divided by its height, for stretched images

 private:
  Ref<BWArray> perform(const sightline::Picture&) override;
};

// Returns one OQPixelBufferObservation, 'L00f': how much each position attracts attention, from 0 to 1.
class OQGenerateAttentionBasedSaliencyImageRequest final : public OQRequest {
  BW_CLASS(OQGenerateAttentionBasedSaliencyImageRequest)
  static constexpr int kMapSide = 64;

 private:
  Ref<BWArray> perform(const sightline::Picture&) override;
};
