// Converts integer values of a colour space to linear light and back, for averaging pixels.
#pragma once
#include <vector>

#include "Lattix/ColorSpace.h"

class LXLightCodes {
 public:
  static bool exist(const Ref<LXColorSpace>&);  // false if light depends on more than one channel
  LXLightCodes(const Ref<LXColorSpace>&, uint16_t largest);
  const float* light() const { return light_.data(); }  // linear light of each integer value, relative to the largest
  uint16_t nearest(float light) const;                  // the value that is nearest to this light, from 0 to 65535

 private:
  std::vector<float> light_, values_;
};
