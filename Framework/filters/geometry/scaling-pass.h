// How the scaling filters resize an image: step by step, with one kernel for each step.
#pragma once
#include "filters/filter-kit.h"

inline constexpr double kLargestScale = 1e30;  // any extent multiplied by this is still finite

// Scales a rectangle and rounds it to whole pixels. Factors may be rounded floats, so a tiny overhang adds no row or
// column.
LXRect scaledPixels(const LXRect&, double sx, double sy);

struct ScalingPass {
  double sx = 1, sy = 1;  // the size of the result over that of the image
  // The kernel's reach, by which the result also extends: in pixels of the image or the result, whichever are larger.
  double marginX = 0, marginY = 0;

  static constexpr ScalingPass horizontal(double s, double margin) { return {s, 1, margin, 0}; }
  static constexpr ScalingPass vertical(double s, double margin) { return {1, s, 0, margin}; }
};
// Applies a kernel of (sampler, parameters…). It reads the image at its own position divided by the factors, also
// between pixels.
Ref<VLImage> scaled(const Ref<VLImage>&, const VL::GeneralKernel&, const ScalingPass&, const Arguments& parameters);
// Prepares an image for scaling passes: clamps it, so that its edge stays opaque, and limits its alpha to 1, so that a
// larger alpha afterwards is known to be ringing.
Ref<VLImage> withEndlessEdge(const Ref<VLImage>&);
// Clamps a clamped image again, after passes have scaled it down. Nothing changes far beyond its edge, but later passes
// that reach there would read many times the image. Only for reductions below a sixteenth; others are returned as they
// are.
Ref<VLImage> clampedNearby(const Ref<VLImage>&, const LXRect& picture, double sx, double sy);
// Enlarges with the cubic B-spline, by factors from 1 on. The result fades out beyond the image, like that of a blur;
// some blurs end with this step.
Ref<VLImage> splineEnlarged(const Ref<VLImage>&, double sx, double sy);
// Removes the ringing that scaling passes leave at an edge, which would show as a line when the image is composited.
Ref<VLImage> withoutRinging(const Ref<VLImage>&);
