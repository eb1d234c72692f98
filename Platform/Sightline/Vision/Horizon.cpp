// Finds an image's tilt. Straight lines cause a ridge in its Fourier spectrum, perpendicular to them.
#include <algorithm>

#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/Picture.h"

namespace vision {
namespace {

constexpr int kSide = 256;
constexpr int kLowestFrequency = 8, kHighestFrequency = 100;  // lower frequencies are shading, higher ones noise
constexpr float kStep = 0.25f / 360 * kFullTurn;
constexpr int kStepsEachWay = 60;
// How much a ridge must exceed the median of all directions. Foliage and faces don't reach this.
constexpr float kLeastRise = 0.09f;

// The log spectrum of the square in the middle of the image. The lowest frequencies are in the corners.
cv::Mat_<float> logSpectrumOf(const cv::Mat& colors) {
  const int side = std::min(colors.cols, colors.rows);
  const cv::Rect middle((colors.cols - side) / 2, (colors.rows - side) / 2, side, side);
  cv::Mat gray, window, spectrum, parts[2];
  cv::cvtColor(resized(colors(middle), {kSide, kSide}), gray, cv::COLOR_RGB2GRAY);
  gray.convertTo(gray, CV_32F, 1, -cv::mean(gray)[0]);
  // Without a window function, the edges of the square would be its strongest lines. OpenCV's window is the square root
  // of a Hann window.
  cv::createHanningWindow(window, gray.size(), CV_32F);
  cv::dft(gray.mul(window.mul(window)), spectrum, cv::DFT_COMPLEX_OUTPUT);
  cv::split(spectrum, parts);
  cv::magnitude(parts[0], parts[1], spectrum);
  cv::log(spectrum + 1, spectrum);
  return spectrum;
}

// For each step of tilt, the sum of the spectrum perpendicular to lines of that direction.
using Profile = cv::Mat_<float>;

Profile profileAround(float direction, const cv::Mat_<float>& spectrum) {
  cv::Mat_<cv::Point2f> rays(kHighestFrequency - kLowestFrequency, 2 * kStepsEachWay + 1);
  for (int step = 0; step < rays.cols; step++) {
    const cv::Point2f across = turned({0, 1}, direction + float(step - kStepsEachWay) * kStep);
    for (int i = 0; i < rays.rows; i++) rays(i, step) = across * float(kLowestFrequency + i);
  }
  cv::Mat samples;
  Profile sums;
  cv::remap(spectrum, samples, rays, cv::noArray(), cv::INTER_LINEAR, cv::BORDER_WRAP);
  cv::reduce(samples, sums, 0, cv::REDUCE_SUM);
  cv::blur(sums, sums, {3, 1});
  return sums;
}

constexpr float kLevel = 0, kUpright = -kFullTurn / 4;

// How much each direction exceeds the median of all, relative to it. 0 for an image of one colour.
Profile risesOf(const Profile& profile) {
  std::vector<float> sorted(profile.begin(), profile.end());
  std::ranges::nth_element(sorted, sorted.begin() + kStepsEachWay);
  const float median = sorted[kStepsEachWay];
  return median > 0 ? Profile(profile / median - 1) : Profile(profile.size(), 0);
}

// Horizontal and vertical lines are added up to find a ridge: leaves and petals may look like either kind alone.
struct Rises {
  Profile level, upright, both;

  explicit Rises(const cv::Mat& colors) {
    const cv::Mat_<float> spectrum = logSpectrumOf(colors);
    const Profile levelSums = profileAround(kLevel, spectrum), uprightSums = profileAround(kUpright, spectrum);
    level = risesOf(levelSums);
    upright = risesOf(uprightSums);
    both = risesOf(levelSums + uprightSums);
  }

  // A maximum at the end of the range is only the slope of a ridge outside.
  bool hasRidgeAt(int step) const {
    return std::abs(step - kStepsEachWay) <= kStepsEachWay - 2 && both(step) >= kLeastRise &&
           both(step) > both(step - 1) && both(step) >= both(step + 1);
  }
  float tiltOfRidgeAt(int step) const {
    const float up = both(step) - both(step - 1), down = both(step) - both(step + 1);
    return (float(step - kStepsEachWay) + (up - down) / (2 * (up + down))) * kStep;  // vertex of a parabola
  }
};

}  // namespace

float findHorizon(const Pixels& pixels) {
  const Rises rises(uprightColors(pixels));
  const auto highest = int(std::max_element(rises.both.begin(), rises.both.end()) - rises.both.begin());
  if (!rises.hasRidgeAt(highest)) return 0;
  // Boards and signs in perspective have several directions, and none of them shows how the camera was held.
  constexpr int kApart = 5;
  constexpr float kNearlyAsHigh = 0.75f;
  for (int step = 1; step + 1 < rises.both.cols; step++)
    if (std::abs(step - highest) >= kApart && rises.both(step) >= kNearlyAsHigh * rises.both(highest) &&
        rises.both(step) > rises.both(step - 1) && rises.both(step) >= rises.both(step + 1))
      return 0;
  return rises.tiltOfRidgeAt(highest);
}

// The strongest lines may also belong to a heeling ship, a fort from above or a board on a table. Only a horizon is
// seen at both sides of the image, at whatever height.
bool goesOnBothSides(const Pixels& pixels, float turn) {
  constexpr int kHeights = 5, kApart = 6;
  constexpr float kLeastLevelRise = 0.065f;  // a hazy shore has 0.08, the walls of a fort from above 0.04
  const cv::Mat colors = uprightColors(pixels);
  const int side = std::min(colors.cols / 3, colors.rows), step = kStepsEachWay + int(std::lround(turn / kStep));
  const cv::Range near(std::max(step - kApart, 0), std::min(step + kApart, 2 * kStepsEachWay) + 1);
  const auto showsItAt = [&](int x, int y) {
    const Profile level = Rises(colors({x, y, side, side})).level.colRange(near);
    return *std::max_element(level.begin(), level.end()) >= kLeastLevelRise;
  };
  const auto showsIt = [&](int x) {
    for (int i = 0; i < kHeights; i++)
      if (showsItAt(x, (colors.rows - side) * i / (kHeights - 1))) return true;
    return false;
  };
  return side > 0 && near.size() > 0 && showsIt(0) && showsIt(colors.cols - side);
}

std::vector<DetectedAngle> findDominantAngles(const Pixels& pixels, float leastDifference, size_t maximumCount) {
  const Rises rises(uprightColors(pixels));
  std::vector<DetectedAngle> ridges, dominant;
  for (int step = 0; step < rises.both.cols; step++)
    for (const auto& [direction, rise] : {std::pair{kLevel, rises.level(step)}, {kUpright, rises.upright(step)}})
      if (rises.hasRidgeAt(step) && rise >= kLeastRise)
        ridges.push_back({direction + rises.tiltOfRidgeAt(step), rise / kLeastRise * kLeastStrength});
  std::ranges::sort(ridges, std::greater(), &DetectedAngle::strength);
  for (const DetectedAngle& ridge : ridges) {
    const auto isNear = [&](const DetectedAngle& d) { return std::abs(d.angle - ridge.angle) < leastDifference; };
    if (dominant.size() < maximumCount && std::ranges::none_of(dominant, isNear)) dominant.push_back(ridge);
  }
  return dominant;
}

}  // namespace vision
