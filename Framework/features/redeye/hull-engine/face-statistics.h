// How bright, how red and how sharp a face is. Repairs store all of it, and take their grey from the brightness.
#pragma once
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye::HullEngine {

struct FocusStats {
  // Variance of the Laplacian, divided by the range of the middle 90 % of the samples: large when sharp.
  double variance = 0;
  int32_t nNonZero = 0;  // number of different values of the Laplacian
};

// Measures one sample of each pixel in the rectangle `centres`, which must keep a pixel's distance from the edges.
// Pixels that are nearly clipped don't count. Results are 0 if there is nothing to measure.
FocusStats focusStatsWithBitmap(const Bitmap&, int32_t sample, const BitmapRect& centres);

struct FaceStatistics {
  float skinval = 0;  // the average of chroma × red, over the pixels where that exceeds 0.05
  float avgLuminance = 0, minLuminance = 0, maxLuminance = 0;
  float darkPercent = 0, clipPercent = 0;
  FocusStats focus;
};

FaceStatistics gatherFaceStatistics(const Bitmap& face);  // `face` holds B, G, R, A

}  // namespace VL::RedEye::HullEngine
