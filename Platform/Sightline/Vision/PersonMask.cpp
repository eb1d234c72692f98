// Which pixels show a person: a network's small answer, enlarged along the edges of the picture.
#include <opencv2/imgproc.hpp>

#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/Network.h"
#include "Sightline/Vision/Picture.h"

namespace vision {
namespace {

constexpr int kInputSide = 256;

cv::Mat1b brightnessOf(const cv::Mat& colors) {
  cv::Mat gray;
  cv::cvtColor(colors, gray, cv::COLOR_RGB2GRAY);
  return gray;
}

cv::Mat localMean(const cv::Mat& values) {
  constexpr int kWindow = 9;
  cv::Mat mean;
  cv::blur(values, mean, {kWindow, kWindow});
  return mean;
}

// The fast guided filter of He and Sun. In each small window the mask is taken as slope · brightness + offset; these
// two are smooth, so they can be enlarged, and the brightness of the large picture brings the edges.
struct Guidance {
  cv::Mat1f slope, offset;
};

Guidance guidanceOf(const cv::Mat& mask, const cv::Mat& colors) {
  constexpr double kNoise = 6.5;  // variance of brightness that is no edge
  const cv::Mat1f guide = brightnessOf(colors);
  const cv::Mat meanGuide = localMean(guide), meanMask = localMean(mask);
  const cv::Mat covariance = localMean(guide.mul(mask)) - meanGuide.mul(meanMask);
  const cv::Mat variance = localMean(guide.mul(guide)) - meanGuide.mul(meanGuide);
  const cv::Mat slope = covariance / (variance + kNoise);
  return {localMean(slope), localMean(meanMask - slope.mul(meanGuide))};
}

// Rows are widened once and then mixed on the way, which spares two planes of floats of the mask's size.
void drawAlongEdges(const Guidance& small, const cv::Mat1b& guide, cv::Mat1b& mask) {
  // The filter leaves a haze on both sides of an edge, which this much of the range holds.
  constexpr float kHaze = 0.15f, kGain = 255 / (1 - 2 * kHaze);
  const cv::Size widened(mask.cols, kInputSide);
  const cv::Mat1f slope = resized(small.slope * kGain, widened),
                  offset = resized((small.offset - kHaze) * kGain, widened);
  inParallel(mask.rows, [&, width = mask.cols](int y) {
    const float place = std::clamp((y + 0.5f) * kInputSide / mask.rows - 0.5f, 0.f, kInputSide - 1.f);
    const int row = std::min(static_cast<int>(place), kInputSide - 2);
    const float lower = place - row, upper = 1 - lower;
    const float *slopes = slope[row], *nextSlopes = slope[row + 1], *offsets = offset[row],
                *nextOffsets = offset[row + 1];
    const uint8_t* brightness = guide[y];
    uint8_t* out = mask[y];
    for (int x = 0; x < width; x++) {
      const float value =
          (upper * slopes[x] + lower * nextSlopes[x]) * brightness[x] + upper * offsets[x] + lower * nextOffsets[x];
      out[x] = static_cast<uint8_t>(std::clamp(value + 0.5f, 0.f, 255.f));
    }
  });
}

}  // namespace

void drawPersonMask(const Pixels& pixels, bool followsEdges, const Plane<uint8_t>& plane) {
  static const Network& network = Network::builtIn("sightline-person.onnx");
  const cv::Mat colors = uprightColors(pixels), small = resized(colors, {kInputSide, kInputSide});
  const cv::Mat output = network.run({planarInput(small, 0, 1)})[0];
  const cv::Mat probability = planeOf(output, 0);

  cv::Mat1b mask = matrixOver(plane);
  if (followsEdges)
    drawAlongEdges(guidanceOf(probability, small), brightnessOf(colors), mask);
  else
    resized(probability, mask.size()).convertTo(mask, CV_8U, 255);
}

}  // namespace vision
