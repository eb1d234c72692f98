// The settings and the result of a perspective estimator. Angles are in radians.
#pragma once
#include <cmath>
#include <numbers>

namespace VL::Perspective {

inline constexpr double kDegree = std::numbers::pi / 180;

// VLImageOptions.h describes these as options.
struct VLPerspectiveAutoCalcConfig {
  double focalLength = 28;
  double lineSearchRangeV = 15 * kDegree, lineSearchRangeH = 10 * kDegree;
  double pitchLimit = 30 * kDegree, yawLimit = 30 * kDegree, rollLimit = 30 * kDegree;
  double minimumPitchCorrectionAreaCoverage = 0, minimumYawCorrectionAreaCoverage = 0;
  bool generateDebugImage = false;
};

// The numbers are part of the results that applications get.
enum class FailureReason { None = 0, BeyondLimit = 1, TooFewLines = 2, TooLittleArea = 3, RollBeyondLimit = 4 };

struct Estimate {
  double pitch = 0, yaw = 0, roll = 0;  // the rotation that undoes the camera's
  double confidence = 0;
  FailureReason pitchFailureReason = FailureReason::TooFewLines, yawFailureReason = FailureReason::TooFewLines;
  bool isConvincing = true;  // sure enough to correct a photo without asking
};

// False for NaN.
inline bool withinLimit(double angle, double limit) { return angle == 0 || std::fabs(angle) <= limit; }

}  // namespace VL::Perspective
