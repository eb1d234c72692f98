// Saliency: what attracts the eye first. These are faces, and whatever stands out from its surroundings.
#include <opencv2/imgproc.hpp>

#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/FaceSightings.h"

namespace vision {
namespace {

// The spectral residual of Hou and Zhang: what remains of an image after the smooth part of its log spectrum,
// which all images share, is removed. Channels are weighted by their deviation, so that the noise of a nearly
// uniform one has no effect.
cv::Mat surpriseIn(const cv::Mat& channel) {
  cv::Scalar mean, deviation;
  cv::meanStdDev(channel, mean, deviation);
  cv::Mat spectrum, parts[2], amplitude;
  cv::dft(channel - mean, spectrum, cv::DFT_COMPLEX_OUTPUT);
  cv::split(spectrum, parts);
  cv::magnitude(parts[0], parts[1], amplitude);

  // Simple shapes have frequencies with almost no amplitude, which must not be amplified to the level of the others.
  const double floor = 0.1 * cv::mean(amplitude)[0] + 1e-3;
  cv::Mat expected;
  cv::log(amplitude + floor, expected);
  cv::blur(expected, expected, {3, 3});
  cv::exp(expected, expected);
  for (cv::Mat& part : parts) part /= expected;

  cv::Mat residual;
  cv::merge(parts, 2, spectrum);
  cv::idft(spectrum, residual);
  cv::split(residual, parts);
  return (parts[0].mul(parts[0]) + parts[1].mul(parts[1])) * deviation[0];
}

// From 0 to 1; all 0 for an image of one colour.
cv::Mat surpriseInColors(const cv::Mat& lab) {
  // The Fourier transform wraps around, and the seam between opposite sides would stand out most.
  constexpr int kMargin = 8;
  cv::Mat wide;
  cv::copyMakeBorder(lab, wide, kMargin, kMargin, kMargin, kMargin, cv::BORDER_REPLICATE);
  std::vector<cv::Mat> channels;
  cv::split(wide, channels);
  cv::Mat sum = cv::Mat::zeros(lab.size(), CV_32F);
  for (const cv::Mat& channel : channels) sum += surpriseIn(channel)(cv::Rect({kMargin, kMargin}, sum.size()));
  cv::GaussianBlur(sum, sum, {}, 3, 3, cv::BORDER_CONSTANT);
  cv::normalize(sum, sum, 1, 0, cv::NORM_INF);
  return sum;
}

// How far each colour is from the nearest colours at the image's edge: 1 or more if none there are similar. This marks
// large objects as a whole, while the spectral residual only marks their outline.
cv::Mat strangenessOf(const cv::Mat_<cv::Vec3f>& lab) {
  constexpr float kStrange = 60;
  constexpr size_t kLikes = 6;  // fewer similar pixels may be noise
  std::vector<cv::Vec3f> edge;
  for (int i = 0; i < lab.cols; i += 2) edge.insert(edge.end(), {lab(0, i), lab(lab.rows - 1, i)});
  for (int i = 0; i < lab.rows; i += 2) edge.insert(edge.end(), {lab(i, 0), lab(i, lab.cols - 1)});

  cv::Mat_<float> result(lab.size());
  std::vector<float> distances(edge.size());
  std::transform(lab.begin(), lab.end(), result.begin(), [&](const cv::Vec3f& color) {
    std::ranges::transform(edge, distances.begin(), [&](const cv::Vec3f& e) { return (color - e).dot(color - e); });
    std::ranges::nth_element(distances, distances.begin() + kLikes);
    return std::sqrt(distances[kLikes]) / kStrange;
  });
  cv::GaussianBlur(result, result, {}, 1.5);
  return result;
}

// Combines the spectral residual and the difference from the colours at the image's edge, from 0 to 1.
cv::Mat prominenceIn(const cv::Mat& colors) {
  cv::Mat lab;
  cv::cvtColor(colors, lab, cv::COLOR_RGB2Lab);
  lab.convertTo(lab, CV_32F);
  cv::Mat sum = 0.5 * surpriseInColors(lab) + strangenessOf(lab);
  cv::normalize(sum, sum, 1, 0, cv::NORM_INF);
  return sum;
}

void addBump(cv::Mat_<float>& map, const Window& face, cv::Size2f picture) {
  for (int y = 0; y < map.rows; y++)
    for (int x = 0; x < map.cols; x++) {
      const cv::Point2f place((x + 0.5f) * picture.width / map.cols, (y + 0.5f) * picture.height / map.rows);
      const cv::Point2f away = (place - face.center) / face.size.width;
      map(y, x) = std::max(map(y, x), std::exp(-away.dot(away)));
    }
}

}  // namespace

void drawSaliency(const Pixels& pixels, const Plane<float>& plane) {
  const cv::Mat colors = uprightColors(pixels);
  cv::Mat_<float> map = matrixOver(plane);
  const std::vector<Sighting> faces = sightFaces(Pyramid(colors), 0, 1);
  prominenceIn(resized(colors, map.size())).convertTo(map, CV_32F, faces.empty() ? 1 : 0.5);
  for (const Sighting& sighting : faces) addBump(map, sighting.face, colors.size());
}

}  // namespace vision
