#pragma once
#include "depth/matting/guided-filter.h"

// Turns a rough segmentation into one that follows its guides, by many rounds of the guided filter at a small size.
// One solve at a time.
class XMattingSolver {
 public:
  using Commands = XMattingFilter::Commands;
  using Texture = XMattingFilter::Texture;
  struct Configuration {
    uint32_t width, height;  // size of the segmentation
    uint32_t radius, subsampling;
    float epsilon;
    uint32_t iterations;
    bool useDepth;
    float foregroundThreshold, backgroundThreshold;
    uint32_t erosionSize;
  };

  DeviceStatus allocateResources(const Configuration&);
  void releaseResources();

  // Commits its work and doesn't wait for it. The constraints may be nil; guides and output may have any size.
  DeviceStatus enqueueSolveOn(const Ref<QRNCommandQueue>&, Texture constraints, Texture colorGuide, Texture extraGuide,
                              Texture segmentation, Texture output);

  // Fixes the pixels well within the segmentation's foreground or background, and leaves the others free.
  DeviceStatus encodeConstraintsOn(Commands, Texture segmentation, Texture constraints) const;
  // Copies the filtered values to the segmentation, where the constraints leave it free.
  static DeviceStatus encodeApplySolverConstraintsOn(Commands, Texture constraints, Texture filtered,
                                                     Texture segmentation);

 private:
  Configuration config_{};
  XMattingFilter mattingFilter_ = XMattingRGBFilter();
  Ref<QRNTexture> thresholded_, erodedForeground_, erodedBackground_;
};
