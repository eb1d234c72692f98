// Draws the person mask: the network's small probability map is enlarged along the edges in the image.
#include <opencv2/imgproc.hpp>

#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/People.h"

namespace vision {
namespace {

constexpr int kReach = 4;

cv::Mat localMean(const cv::Mat& values) {
  cv::Mat mean;
  cv::blur(values, mean, {2 * kReach + 1, 2 * kReach + 1});
  return mean;
}

// The fast guided filter of He and Sun. In each small window, the mask is modelled as slopes · colour + offset. These
// four coefficients are smooth, so they can be enlarged, and the colours of the large image add the edges. It uses all
// three channels, because brightness alone would confuse an ear with a wall that is equally bright.
using Guidance = cv::Mat4f;

Guidance fitted(const cv::Mat1f& mask, const cv::Mat& colors) {
  constexpr float kNoise = 20;  // regularisation: the variance of colours without an edge
  cv::Mat3f guide;
  colors.convertTo(guide, CV_32F);
  cv::Mat3f weighted(guide.size()), squares(guide.size()), products(guide.size());
  for (int y = 0; y < guide.rows; y++)
    for (int x = 0; x < guide.cols; x++) {
      const cv::Vec3f c = guide(y, x);
      weighted(y, x) = c * mask(y, x);
      squares(y, x) = c.mul(c);
      products(y, x) = {c[0] * c[1], c[0] * c[2], c[1] * c[2]};
    }
  const cv::Mat3f meanGuide = localMean(guide), meanWeighted = localMean(weighted), meanSquares = localMean(squares),
                  meanProducts = localMean(products);
  const cv::Mat1f meanMask = localMean(mask);
  Guidance guidance(guide.size());
  for (int y = 0; y < guide.rows; y++)
    for (int x = 0; x < guide.cols; x++) {
      const cv::Vec3f m = meanGuide(y, x), variance = meanSquares(y, x) - m.mul(m),
                      mixed = meanProducts(y, x) - cv::Vec3f(m[0] * m[1], m[0] * m[2], m[1] * m[2]);
      const cv::Matx33f spread{variance[0] + kNoise, mixed[0], mixed[1], mixed[0],
                               variance[1] + kNoise, mixed[2], mixed[1], mixed[2],
                               variance[2] + kNoise};
      const cv::Vec3f slope = spread.inv(cv::DECOMP_CHOLESKY) * (meanWeighted(y, x) - m * meanMask(y, x));
      guidance(y, x) = {slope[0], slope[1], slope[2], meanMask(y, x) - slope.dot(m)};
    }
  return guidance;
}

Guidance guidanceOf(const cv::Mat1f& mask, const cv::Mat& colors) {
  constexpr int kBand = 32;
  Guidance guidance(mask.size());
  inParallel(mask.rows / kBand, [&](int band) {
    const int first = band * kBand, above = std::min(first, kReach);
    const cv::Range seen(first - above, std::min(first + kBand + kReach, mask.rows));
    fitted(mask.rowRange(seen), colors.rowRange(seen))
        .rowRange(above, above + kBand)
        .copyTo(guidance.rowRange(first, first + kBand));
  });
  return localMean(guidance);
}

// Rows of coefficients are widened once, and interpolated vertically on the fly. This saves four float planes of
// the mask's size.
void drawAlongEdges(const Guidance& small, const cv::Mat& colors, cv::Mat1b& mask) {
  // The filter leaves a haze on both sides of an edge. This part of the range is cut off at each end.
  constexpr float kHaze = 0.15f, kGain = 255 / (1 - 2 * kHaze);
  const cv::Mat4f widened = resized((small - cv::Scalar(0, 0, 0, kHaze)) * kGain, {mask.cols, small.rows});
  inParallel(mask.rows, [&, width = mask.cols, rows = small.rows](int y) {
    const float place = std::clamp((y + 0.5f) * rows / mask.rows - 0.5f, 0.f, rows - 1.f);
    const int row = std::min(static_cast<int>(place), rows - 2);
    const float lower = place - row, upper = 1 - lower;
    const cv::Vec4f *above = widened[row], *below = widened[row + 1];
    const auto* color = colors.ptr<cv::Vec3b>(y);
    uint8_t* out = mask[y];
    for (int x = 0; x < width; x++) {
      const cv::Vec4f g = above[x] * upper + below[x] * lower;
      const float value = g[0] * color[x][0] + g[1] * color[x][1] + g[2] * color[x][2] + g[3];
      out[x] = static_cast<uint8_t>(std::clamp(value + 0.5f, 0.f, 255.f));
    }
  });
}

}  // namespace

void drawPersonMask(const Pixels& pixels, float pixelAspect, bool followsEdges, const Plane<uint8_t>& plane) {
  const cv::Mat colors = uprightColors(pixels);
  const cv::Mat1f probability = sightPeople(colors, pixelAspect, followsEdges);

  cv::Mat1b mask = matrixOver(plane);
  if (followsEdges)
    drawAlongEdges(guidanceOf(probability, resized(colors, probability.size())), colors, mask);
  else
    resized(probability, mask.size()).convertTo(mask, CV_8U, 255);
}

}  // namespace vision
