// The guided filter: within each window the alpha is taken for a linear function of the guide, a · guide + b. The
// coefficients are found and averaged at a small working size, and can then be applied to a guide of any size.
//
// After allocateResources come encodeStateOn, any number of encodeStepOn, and encodeApplyCoefficientsOn; or
// encodeUpsampleOn alone. The textures serve one command buffer at a time. Constraints are 1 for foreground, 0 for
// background and -1 where the alpha is free. Alphas may have any range.
#pragma once
#include <vector>

#include "depth/matting/box-means.h"

class XMattingFilter {
 public:
  using Commands = const Ref<QRNCommandBuffer>&;
  using Texture = const Ref<QRNTexture>&;
  struct Configuration {
    uint32_t width, height, radius, depthRadius, slices;
    float epsilon;  // the larger, the less the alpha follows faint detail of the guide
  };

  DeviceStatus allocateResources(const Configuration&);
  void releaseResources();

  // Segmentation and constraints may be nil. A disparity is one channel of halves or bytes.
  DeviceStatus encodeStateOn(Commands, Texture color, Texture disparity, Texture segmentation, Texture constraints);
  DeviceStatus encodeCoefficientsOn(Commands);
  DeviceStatus encodeStepOn(Commands);  // replaces the alpha with the filtered one
  // Without a disparity, the colour's alpha is used in its place.
  DeviceStatus encodeApplyCoefficientsOn(Commands, Texture color, Texture disparity, Texture constraints,
                                         Texture destination);
  DeviceStatus encodeUpsampleOn(Commands, Texture segmentation, Texture color, Texture disparity, Texture matte);

  // Uses the stack as a queue: moves its slices down by one, and makes the texture the last.
  static void encodePushOn(Commands, Texture stack, Texture);

 protected:
  explicit XMattingFilter(bool usesDisparity) : usesDisparity_(usesDisparity) {}

 private:
  bool hasLargeWindows() const;
  DeviceStatus encodeMeansOn(Commands, const std::vector<Ref<QRNTexture>>& stacks,
                             const std::vector<Ref<QRNTexture>>& means) const;

  bool usesDisparity_;
  Configuration config_{};
  XMattingBoxTensorFilter boxTensorFilter_;
  Ref<QRNTexture> guide_, alpha_, meanGuide_, meanAlpha_, constraints_;
  std::vector<Ref<QRNTexture>> inverseCovariance_;
  std::vector<Ref<QRNTexture>> ofWindows_, coefficients_;  // coefficients of single windows, and their averages
  bool constrained_ = false, stateComputed_ = false, coefficientsComputed_ = false;
};

// The guided filter with the colour as its guide.
struct XMattingRGBFilter : XMattingFilter {
  XMattingRGBFilter() : XMattingFilter(false) {}
};
// The guided filter with a guide of the colour and a fourth value, such as a disparity.
struct XMattingRGBDFilter : XMattingFilter {
  XMattingRGBDFilter() : XMattingFilter(true) {}
};
