// The light that the integer values of a colour space stand for: whoever mixes pixels needs it.
#pragma once
#include <vector>

#include "Lattix/ColorSpace.h"

class LXLightCodes {
 public:
  static bool exist(const Ref<LXColorSpace>&);  // not where light depends on more than one value
  LXLightCodes(const Ref<LXColorSpace>&, uint16_t largest);
  const float* light() const { return light_.data(); }  // of each value; the largest has 1
  uint16_t nearest(float light) const;                  // the value from 0 to 65535

 private:
  std::vector<float> light_, values_;
};
