// Converts integer values of a colour space to linear light and back, for averaging pixels.
#pragma once
#include <vector>

#include "Lattix/ColorSpace.h"

class LXLightCodes {
 public:
  static bool exist(const Ref<LXColorSpace>&);  // false if light depends on more than one channel
  LXLightCodes(const Ref<LXColorSpace>&, uint16_t largest);
  const float* light() const { return light_.data(); }  // for each value, relative to the largest
  uint16_t nearest(float light) const;                  // the nearest value, from 0 to 65535

 private:
  std::vector<float> light_, values_;
};
