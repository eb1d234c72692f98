// How the scaling filters change the size of a picture: step by step, each step one kernel.
#pragma once
#include "filters/filter-kit.h"

inline constexpr double kLargestScale = 1e30;  // an extent times it is still a number

// The whole pixels of a rectangle that was scaled. Clients have their factors as floats or with a few digits, and
// expect no further column for the last of them.
LXRect scaledPixels(const LXRect&, double sx, double sy);

struct ScalingPass {
  double sx = 1, sy = 1;  // the size of the result over that of the image
  // What the kernel reads around a place, and how far its result fades out, counted in the larger pixels of the two.
  double marginX = 0, marginY = 0;

  static constexpr ScalingPass horizontal(double s, double margin) { return {s, 1, margin, 0}; }
  static constexpr ScalingPass vertical(double s, double margin) { return {1, s, 0, margin}; }
};
// A kernel of (sampler, parameters…) that reads the image at its own place divided by the factors, between pixels too.
Ref<VLImage> scaled(const Ref<VLImage>&, const VL::GeneralKernel&, const ScalingPass&, const Arguments& parameters);
// What such passes read of a picture: its edge goes on for ever, and so stays as solid as it is. Where its alpha
// exceeds 1 afterwards, they have made it so.
Ref<VLImage> withEndlessEdge(const Ref<VLImage>&);
// What passes have made of a picture whose edge goes on for ever, after the picture has become so much smaller. Far
// beyond the edge nothing changes any more, but passes that reach there would read many times the picture: so the edge
// goes on from nearby again. Larger ones are left as they are.
Ref<VLImage> clampedNearby(const Ref<VLImage>&, const LXRect& picture, double sx, double sy);
// With the cubic spline, by factors from 1 on. It fades out beyond the picture, as the blurs do that end with it.
Ref<VLImage> splineEnlarged(const Ref<VLImage>&, double sx, double sy);
// What such passes made of a picture, with an edge that lies between clear and the picture's colour. Whoever lays it on
// another would else see a line there.
Ref<VLImage> withinPicture(const Ref<VLImage>&);
