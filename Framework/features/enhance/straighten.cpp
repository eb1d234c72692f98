#include "enhance/straighten.h"

#include "Codexa/ImageProperties.h"
#include "Sightline/Engines.h"
#include "Velorin/AutoCropper.h"
#include "core/log.h"
#include "core/settings.h"
#include "enhance/preferences.h"
#include "filters/geometry/warp-geometry.h"

namespace VL::Enhance {
namespace {

constexpr const char* kMakerNoteProperty_AccelerationVector = "8";
constexpr double kDegree = kPi / 180;

// How the camera was held, in degrees.
struct Attitude {
  double pitch = 0;
  double deviation = 0;        // the acceleration's difference from gravity, if the camera was moving
  std::optional<double> tilt;  // empty if the orientation is unknown
};

// The angle in degrees that is added to the direction of gravity, so that the sum is 0 for a level image.
std::optional<double> offsetOfRoll(int orientation, double roll) {
  switch (orientation) {
    case 1: return roll < 0 ? 180 : -180;
    case 3: return 0;
    case 6: return 90;
    case 8: return -90;
    default: return std::nullopt;
  }
}

Attitude attitudeOf(const Ref<BWDictionary>& properties) {
  if (!properties) return {};
  acLog("autoRotateFilterFFT: props exist\n");
  const int orientation = (*properties)[kLXImagePropertyOrientation]->intValue();
  acLog("Orientation = %d\n", orientation);
  const Ref<BWDictionary> notes = as<BWDictionary>((*properties)[kLXImagePropertyMakerTavrinDictionary]);
  const Ref<BWArray> vector = as<BWArray>((*notes)[kMakerNoteProperty_AccelerationVector]);
  const double x = (*vector)[0]->floatValue(), y = (*vector)[1]->floatValue(), z = (*vector)[2]->floatValue();
  if (notes) acLog("  Found makerNotes\n");
  if (vector) acLog("    Found vector: %.3f,%.3f,%.3f\n", x, y, z);
  acLog("acc = (%.5f, %.5f, %.5f)\n", x, y, z);

  Attitude attitude{std::atan2(z, std::hypot(x, y)) / kDegree, std::hypot(x, y, z) - 1};
  const double roll = std::atan2(y, x) / kDegree;
  if (const std::optional<double> offset = offsetOfRoll(orientation, roll)) {
    attitude.tilt = -(roll + *offset);
    acLog("accelTilt = %.3f deg, accelPitch = %.3f deg, accMagnitudeDev %.3f\n", *attitude.tilt, attitude.pitch,
          attitude.deviation);
  } else {
    acLog("accelPitch = %.3f deg, accelMagnitudeDev = %.3f\n", attitude.pitch, attitude.deviation);
  }
  return attitude;
}

// A copy of an image as rows of BGRA bytes.
class SmallCopy {
 public:
  explicit SmallCopy(const VLImageRowReader& rows) : width_(int(rows.width())), height_(int(rows.height())) {
    bytes_.reserve(rows.width() * rows.height() * 4);
    for (uint32_t y = 0; y < rows.height(); y++)
      for (uint64_t x = 0; x < rows.width(); x++)
        for (const int channel : {rows.blue(), rows.green(), rows.red(), rows.alpha()})
          bytes_.push_back(rows.rowAtIndex(y)[4 * x + channel]);
  }
  vision::Pixels all() const { return {bytes_.data(), width_, height_, size_t(width_) * 4, 1}; }

 private:
  std::vector<uint8_t> bytes_;
  int width_, height_;
};

// Returns the rotation of the lines in the photo, in radians.
double detectedAngle(const vision::Module& engines, const SmallCopy& photo, const LevelOptions& options) {
  if (!options.detectVerticalLines) return engines.horizonDetectionFFT(photo.all());
  const std::vector<vision::DetectedAngle> lines = engines.horizonDetectionFFTAngles(
      photo.all(), float(options.dominantAngleDiffThreshold.value_or(10) * kDegree), 5);
  const auto standsUpright = [&](const vision::DetectedAngle& line) {
    return line.strength > vision::kLeastStrength &&
           std::fabs(std::fabs(line.angle) - kPi / 2) < options.verticalAngleThreshold.value_or(2) * kDegree;
  };
  if (lines.empty() || std::ranges::any_of(lines, standsUpright)) return 0;
  return std::remainder(lines[0].angle, kPi / 2);
}

constexpr double kMostDisagreement = 2 * kDegree;

// Scales photos to one size, which decides on the lines that are found. So a copy of a photo is levelled as the photo
// is.
Ref<VLImage> atOneSize(const Ref<VLImage>& photo) {
  constexpr uint32_t kLongerSide = 1024;
  const LXRect frame = photo->extent();
  const double scale = kLongerSide / std::max(frame.width, frame.height);
  if (scale <= 1) return photo->_scaleImageToMaxDimension(kLongerSide);
  const auto enlarge = LXAffineTransformMakeScale(scale, scale);
  return photo->imageByClampingToExtent()->imageByApplyingTransform(enlarge)->imageByCroppingToRect(
      LXRectApplyAffineTransform(frame, enlarge));
}

// Checks the angle against the vertical lines. If a sign, a room or a house front is seen at an angle, its horizontal
// lines slope, however the camera was held. Returns the angle of the vertical lines, or nothing if it contradicts. If
// there are no clear vertical lines, the horizontal ones must be on both sides of the photo.
std::optional<double> confirmedAngle(const Ref<VLImage>& photo, const Ref<VLContext>& context,
                                     const vision::Module& engines, const SmallCopy& small, double angle) {
  const auto uprights = atOneSize(photo)->autoPerspectiveResultWithOptions(
      {{kVLAutoPerspectiveContext, context}, {kVLAutoPerspectiveLineSearchRangeH, 0}});
  if ((*uprights)["confidence"]->doubleValue() < 0.5)
    return engines.horizonGoesOnBothSides(small.all(), float(angle)) ? std::optional(angle) : std::nullopt;
  const double upright = -as<VLFilter>((*uprights)["filter"])->valueForKey("inputRoll")->doubleValue();
  return std::fabs(upright - angle) <= kMostDisagreement ? std::optional(upright) : std::nullopt;
}

}  // namespace

std::optional<double> levelingAngle(const Ref<VLImage>& photo, const VLImageRowReader& smallCopy,
                                    const Ref<VLContext>& context, const LevelOptions& options) {
  const Attitude camera = attitudeOf(photo->properties());
  const auto preference = [](const char* key, float usual) {
    return getHXPreferenceFloat(key, kPhotoPreferences, usual);
  };
  const float mostPitch = preference("MaxAccelPitch", 25), mostDeviation = preference("MaxAccelMagDev", 0.03f);
  const float leastTilt = options.minTiltAngle.value_or(preference("MinPixelTilt", 1));
  const float mostTilt = options.maxTiltAngle.value_or(preference("MaxPixelTilt", 10));
  const float mostDisagreement = preference("MaxAccelFFTDiff", 5);
  acLog("MaxPitch = %.3f, MaxPixelTilt = %.3f, MinPixelTilt = %.3f, MaxAccelMagDev = %.3f, MaxAccelFFTDifff = %.3f\n",
        mostPitch, mostTilt, leastTilt, mostDeviation, mostDisagreement);
  if (std::fabs(camera.pitch) > mostPitch) return std::nullopt;

  const vision::Module* engines = sightline::engines(nullptr);
  if (!engines || !smallCopy.width()) return std::nullopt;
  const SmallCopy small(smallCopy);
  const double angle = detectedAngle(*engines, small, options);
  const double degrees = angle / kDegree;
  acLog("FFT detected angle = %.3f deg\n", degrees);

  const auto isInRange = [&](double tilt) { return std::fabs(tilt) >= leastTilt && std::fabs(tilt) <= mostTilt; };
  const bool contradicted = camera.tilt && std::fabs(camera.deviation) <= mostDeviation &&
                            std::fabs(degrees - *camera.tilt) > mostDisagreement;
  if (angle == 0 || !isInRange(degrees) || contradicted) return std::nullopt;
  const std::optional<double> confirmed = confirmedAngle(photo, context, *engines, small, angle);
  return confirmed && isInRange(*confirmed / kDegree) ? confirmed : std::nullopt;
}

LXAffineTransform rotationAboutCenter(const LXRect& r, double angle) {
  const double x = LXRectGetMidX(r), y = LXRectGetMidY(r);
  return LXAffineTransformConcat(LXAffineTransformTranslate(LXAffineTransformMakeRotation(angle), -x, -y),
                                 LXAffineTransformMakeTranslation(x, y));
}

// Relative to the rotated image, the crop is rotated the other way. The box around that rotated crop must fit into the
// image.
LXRect rectWithinRotated(const LXRect& r, double angle) {
  const LXRect around = LXRectApplyAffineTransform(r, LXAffineTransformMakeRotation(angle));
  return AutoCropper::scaleRect(r, std::min(r.width / around.width, r.height / around.height));
}

}  // namespace VL::Enhance
