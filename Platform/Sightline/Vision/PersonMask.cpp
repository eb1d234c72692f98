// Which pixels show a person: a network's small answer, enlarged along the edges of the picture.
#include <opencv2/imgproc.hpp>

#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/Network.h"
#include "Sightline/Vision/Picture.h"

namespace vision {
namespace {

constexpr int kInputSide = 256;

cv::Mat brightnessOf(const cv::Mat& colors) {
  cv::Mat gray;
  cv::cvtColor(colors, gray, cv::COLOR_RGB2GRAY);
  gray.convertTo(gray, CV_32F, 1.0 / 255);
  return gray;
}

cv::Mat localMean(const cv::Mat& values) {
  constexpr int kWindow = 9;
  cv::Mat mean;
  cv::blur(values, mean, {kWindow, kWindow});
  return mean;
}

// The fast guided filter of He and Sun. In each small window the mask is taken as slope · brightness + offset; the two
// factors are smooth, so they can be enlarged, and the brightness of the large picture brings the edges.
cv::Mat alongEdges(const cv::Mat& mask, const cv::Mat& smallGuide, const cv::Mat& guide) {
  constexpr double kNoise = 1e-4;  // variance of brightness that is no edge
  const cv::Mat meanGuide = localMean(smallGuide), meanMask = localMean(mask);
  const cv::Mat covariance = localMean(smallGuide.mul(mask)) - meanGuide.mul(meanMask);
  const cv::Mat variance = localMean(smallGuide.mul(smallGuide)) - meanGuide.mul(meanGuide);
  const cv::Mat slope = covariance / (variance + kNoise);
  const cv::Mat offset = meanMask - slope.mul(meanGuide);

  cv::Mat result = resized(localMean(offset), guide.size());
  cv::accumulateProduct(resized(localMean(slope), guide.size()), guide, result);
  return result;
}

}  // namespace

void drawPersonMask(const Pixels& pixels, bool followsEdges, const Plane<uint8_t>& plane) {
  static const Network& network = Network::builtIn("sightline-person.onnx");
  const cv::Mat colors = uprightColors(pixels), small = resized(colors, {kInputSide, kInputSide});
  const cv::Mat output = network.run({planarInput(small, 0, 1)})[0];
  const cv::Mat probability = planeOf(output, 0);

  const cv::Mat mask = matrixOver(plane);
  if (!followsEdges) return resized(probability, mask.size()).convertTo(mask, CV_8U, 255);
  // The filter leaves a haze on both sides of an edge, which this much of the range holds.
  constexpr double kHaze = 0.15, kGain = 255 / (1 - 2 * kHaze);
  alongEdges(probability, brightnessOf(small), resized(brightnessOf(colors), mask.size()))
      .convertTo(mask, CV_8U, kGain, -kHaze * kGain);
}

}  // namespace vision
