// Converts CMYK and L*a*b* colours of images and of single colours. Only for this layer.
#pragma once
#include "Lattix/Color/ForeignColors.h"
#include "Lattix/Color/Matrix3.h"

class LXForeignPixels {
 public:
  static bool areIn(const Ref<LXColorSpace>&);
  LXForeignPixels() = default;
  LXForeignPixels(const Ref<LXColorSpace>&, size_t pixels);  // `pixels`: see LXForeignColorsFromInks

  explicit operator bool() const { return static_cast<bool>(colors_.convert); }
  const Ref<LXColorSpace>& rgb() const { return colors_.rgb; }
  // Converts in place. Each pixel has four floats, from 0 to 1 over the range of the space; black is in
  // the place of alpha.
  void makeRGB(float* pixels, size_t count) const;
  // Converts the components of a colour: L* is up to 100, a* and b* have their real values.
  LXTriple rgbOf(const double* components) const;

 private:
  void convert(float* codes, size_t count) const;
  LXForeignColors colors_;
  bool lab_ = false;
  float scale_[4] = {1, 1, 1, 1}, offset_[4] = {};
};
