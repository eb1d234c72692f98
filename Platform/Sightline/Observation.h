// Results of requests. Observations are immutable. Positions are normalised: from (0, 0) at the bottom left corner of
// the upright image to (1, 1) at its top right corner.
#pragma once
#include "Dequel/PixelBuffer.h"
#include "Lattix/Geometry.h"

class OQObservation : public BWObject {
  BW_CLASS(OQObservation)
  explicit OQObservation(float confidence = 0) : confidence_(confidence) {}
  float confidence() const { return confidence_; }  // from 0 to 1

 protected:
  float confidence_;
};

class OQDetectedObjectObservation : public OQObservation {
  BW_CLASS(OQDetectedObjectObservation)
  explicit OQDetectedObjectObservation(const LXRect& boundingBox = {}, float confidence = 0)
      : OQObservation(confidence), boundingBox_(boundingBox) {}
  LXRect boundingBox() const { return boundingBox_; }  // may extend beyond the image

 protected:
  LXRect boundingBox_;
};

class OQRectangleObservation final : public OQDetectedObjectObservation {
  BW_CLASS(OQRectangleObservation)
  OQRectangleObservation() = default;
  OQRectangleObservation(LXPoint topLeft, LXPoint topRight, LXPoint bottomLeft, LXPoint bottomRight, float confidence);
  LXPoint topLeft() const { return topLeft_; }
  LXPoint topRight() const { return topRight_; }
  LXPoint bottomLeft() const { return bottomLeft_; }
  LXPoint bottomRight() const { return bottomRight_; }

 private:
  LXPoint topLeft_, topRight_, bottomLeft_, bottomRight_;
};

// A map of the whole image, from its top row down.
class OQPixelBufferObservation final : public OQObservation {
  BW_CLASS(OQPixelBufferObservation)
  OQPixelBufferObservation() = default;
  explicit OQPixelBufferObservation(Ref<DQPixelBuffer> map) : OQObservation(1), map_(std::move(map)) {}
  const Ref<DQPixelBuffer>& pixelBuffer() const { return map_; }

 private:
  Ref<DQPixelBuffer> map_;
};
