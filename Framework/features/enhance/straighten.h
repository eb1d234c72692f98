// Levels a photo by the straight lines in it, unless the camera's accelerometer tells against that.
#pragma once
#include <optional>

#include "Velorin/VLContext.h"
#include "Velorin/VLImageRowReader.h"

namespace VL::Enhance {

// Angles are in degrees; those that aren't given are the user's preferences, or the usual ones.
struct LevelOptions {
  std::optional<float> minTiltAngle, maxTiltAngle;
  bool detectVerticalLines = false;
  std::optional<float> verticalAngleThreshold, dominantAngleDiffThreshold;
};

// The angle in radians, counter-clockwise, that levels an upright photo, of which there is a small copy. Nothing when
// it should stay as it is, and without the vision module.
std::optional<double> levelingAngle(const Ref<VLImage>&, const VLImageRowReader& smallCopy, const Ref<VLContext>&,
                                    const LevelOptions&);

LXAffineTransform rotationAboutCenter(const LXRect&, double angle);
// The largest rectangle of the same shape and centre that the turned one covers.
LXRect rectWithinRotated(const LXRect&, double angle);

}  // namespace VL::Enhance
