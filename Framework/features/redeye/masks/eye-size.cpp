/*
 * Classes a scale by size; Medium and Large start at their enum values.
 */
#include "redeye/masks/eye-size.h"

RedEyeSize VLRedEyeUtilsSizeFromScale(float scale) {
  using enum RedEyeSize;
  return scale < float(Medium) ? Small : scale < float(Large) ? Medium : Large;
}
