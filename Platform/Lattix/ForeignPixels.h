// Inks and L*a*b* of images and of single colours. For this layer only.
#pragma once
#include "Lattix/ForeignColors.h"
#include "Lattix/Matrix3.h"

class LXForeignPixels {
 public:
  static bool areIn(const Ref<LXColorSpace>&);
  LXForeignPixels() = default;
  LXForeignPixels(const Ref<LXColorSpace>&, size_t pixels);  // `pixels`: as LXForeignColorsFromInks takes them

  explicit operator bool() const { return static_cast<bool>(colors_.convert); }
  const Ref<LXColorSpace>& rgb() const { return colors_.rgb; }
  // In place, from four floats each, which go from 0 to 1 over the range of the space. Black stands where others have
  // alpha.
  void makeRGB(float* pixels, size_t count) const;
  // Of components as a colour has them: L* up to 100, a* and b* as they are.
  LXTriple rgbOf(const double* components) const;

 private:
  void convert(float* codes, size_t count) const;
  LXForeignColors colors_;
  bool lab_ = false;
  float scale_[4] = {1, 1, 1, 1}, offset_[4] = {};
};
