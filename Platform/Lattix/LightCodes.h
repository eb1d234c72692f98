// The light that the integer values of a colour space stand for: whoever mixes pixels needs it.
#pragma once
#include <vector>

#include "Lattix/ColorSpace.h"

class LXLightCodes {
 public:
  // For values from 0 to `largest`. False as a condition for a space in which a value alone stands for no light.
  LXLightCodes(const Ref<LXColorSpace>&, uint16_t largest);
  explicit operator bool() const { return !light_.empty(); }
  const float* light() const { return light_.data(); }  // of each value; the largest has 1
  uint16_t nearest(float light) const;                  // the value from 0 to 65535

 private:
  std::vector<float> light_, values_;
};
