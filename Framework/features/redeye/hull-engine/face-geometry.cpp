#include "redeye/hull-engine/face-geometry.h"

#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::HullEngine {
namespace {

constexpr float kLeastDownsampledIOD = 200;
constexpr float kMostSearchedIOD = 400;  // in larger images edges are too soft to be found

LXPoint axisOf(const EyeLandmarks& eye) { return eye.contour[4] - eye.contour[0]; }
bool isInReach(LXPoint p) { return std::abs(p.x) <= kFarthestPixel && std::abs(p.y) <= kFarthestPixel; }

// Rounds the eye's rectangle outward to multiples of `step`, the size of a pixel of the eye images.
std::optional<Eye> eyeGeometry(const EyeLandmarks& landmarks, int32_t step) {
  const auto& contour = landmarks.contour;
  if (!std::ranges::all_of(contour, isInReach)) return std::nullopt;
  const double width = length(axisOf(landmarks));
  const LXPoint u = unit(axisOf(landmarks));
  const double opening = std::abs(cross(u, contour[6] - contour[2]));
  const auto stretch = float(width / 2 / opening);
  if (!std::isfinite(stretch)) return std::nullopt;

  const double along = 1.3 * width, across = 1.8 * opening;
  const LXPoint half{(std::abs(u.x) * along + std::abs(u.y) * across) / 2,
                     (std::abs(u.y) * along + std::abs(u.x) * across) / 2};
  const LXPoint low = landmarks.center - half, high = landmarks.center + half;
  const auto down = [=](double v) { return roundToInt(std::floor(v / step) * step); };
  const auto up = [=](double v) { return roundToInt(std::ceil(v / step) * step); };
  const BitmapRect rect = makeBitmapRect(down(low.x), down(low.y), up(high.x), up(high.y));
  if (std::min(rect.width(), rect.height()) < kLeastEyePixels * step) return std::nullopt;

  const auto cosine = float(u.x), sine = float(-u.y);
  return Eye{rect, landmarks.center, contour, {cosine, -sine, stretch * sine, stretch * cosine}};
}

}  // namespace

// The mean of two estimates: from how far the nose is off the middle, and from how much narrower one eye looks.
double yawAngle(const FaceRecord& face) {
  const LXPoint mouth = face.mouthCenter.value_or(LXPoint{});
  const LXPoint down = mouth - (face.leftEye.center + face.rightEye.center) * 0.5;
  const double noseOffset = cross(face.noseTip - mouth, down) / cross(face.rightEye.center - mouth, down);
  const double narrowing = 1 - length(axisOf(face.rightEye)) / length(axisOf(face.leftEye));
  // One eye without landmarks must not cost the other its repair.
  const double byNose = std::isfinite(noseOffset) ? 45 * std::sin(1.3 * noseOffset) : 0;
  const double byEyes = narrowing < 1 && std::isfinite(narrowing) ? 32 * std::atan(5.5 * narrowing) : 0;
  return (byNose + byEyes) / 2 * kPi / 180;
}

OrFailure<FaceContext> faceContext(const FaceRecord& face, RepairSettings& settings) {
  // Both centres are needed, because all sizes are relative to the distance between them.
  for (const EyeLandmarks* eye : {&face.leftEye, &face.rightEye})
    if (!eye->present || !isInReach(eye->center)) return Failure::EmptyEyeRectangle;
  settings.IOD = float(length(face.rightEye.center - face.leftEye.center) / std::cos(yawAngle(face)));
  if (settings.IOD < kLeastDownsampledIOD) settings.downsampleType = 0;
  if (settings.downsampleType < 0 || settings.downsampleType > 3) return Failure::IllegalDownsampleType;
  const float reduction = std::min(settings.IOD / kMostSearchedIOD, 1000.0f);
  const int32_t step = std::max(settings.downsampleType, int32_t(reduction)) + 1;
  settings.scale = 1 / float(step);

  const std::optional<Eye> left = eyeGeometry(face.leftEye, step), right = eyeGeometry(face.rightEye, step);
  if (!left && !right) return Failure::EmptyEyeRectangle;
  const BitmapRect both = unionBitmapRects((left ? left : right)->rect, (right ? right : left)->rect);
  // Stored repairs need both eyes, each within the face: a missing eye gets an empty rectangle.
  const Eye none{makeBitmapRect(both.mincol, both.minrow, both.mincol, both.minrow)};
  return FaceContext{both, {left.value_or(none), right.value_or(none)}};
}

}  // namespace VL::RedEye::HullEngine
