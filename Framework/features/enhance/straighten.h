// Levels a photo by the straight lines in it, unless the camera's accelerometer contradicts them.
#pragma once
#include <optional>

#include "Velorin/VLContext.h"
#include "Velorin/VLImageRowReader.h"

namespace VL::Enhance {

// Angles are in degrees. Those that are missing come from the user's defaults, or have the usual value.
struct LevelOptions {
  std::optional<float> minTiltAngle, maxTiltAngle;
  bool detectVerticalLines = false;
  std::optional<float> verticalAngleThreshold, dominantAngleDiffThreshold;
};

// Returns the angle in radians, counter-clockwise, that levels an upright photo. `smallCopy` is a reduced copy of it.
// Empty if the photo should stay as it is, and without the vision module.
std::optional<double> levelingAngle(const Ref<VLImage>&, const VLImageRowReader& smallCopy, const Ref<VLContext>&,
                                    const LevelOptions&);

LXAffineTransform rotationAboutCenter(const LXRect&, double angle);
// The largest rectangle with the same aspect ratio and centre that lies within the rotated one.
LXRect rectWithinRotated(const LXRect&, double angle);

}  // namespace VL::Enhance
