#pragma once
#include "Quarn/Quarn.h"
#include "depth/device-status.h"

// Finds the shift that is in focus, and moves the subject's shifts towards it, all on the device. It only encodes
// commands. Its buffers serve one command buffer at a time.
class XFocalPlane {
 public:
  struct Configuration {
    float x, y, width, height;  // the region in focus, in fractions of the map, from its lower left corner
    float zeroShiftPercentile;
  };
  struct Preprocessing {
    float zeroShiftPercentile, alphaThreshold, amplitude, exponent, gamma, minFactor, maxFactor;
    float reserved[4] = {};
  };
  Configuration config{};

  DeviceStatus allocateResources();
  void releaseResources();

  // Each function first encodes the steps of the functions above it. The matte may have any size; input and output may
  // be the same texture.
  DeviceStatus encodeMinMaxOn(const Ref<QRNCommandBuffer>&, const Ref<QRNTexture>& shifts);
  DeviceStatus encodeFocalPlaneCalcOn(const Ref<QRNCommandBuffer>&, const Ref<QRNTexture>& shifts);
  DeviceStatus encodeDisparityRefinementPreprocessingOn(const Ref<QRNCommandBuffer>&, const Ref<QRNTexture>& matte,
                                                        const Ref<QRNTexture>& input, const Ref<QRNTexture>& output,
                                                        const Preprocessing&);

 private:
  // The results are floats: the least and the greatest shift, and the one in focus.
  Ref<QRNBuffer> minMaxAtomic_, minMaxResult_, zeroShiftResult_;
};
