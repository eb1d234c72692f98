#pragma once
#include "Strixel/Codes/Print.h"

namespace codes {

struct View {
  Pixels pixels;
  Prints prints;
  float scale;  // the whole image's size divided by this one's
};

// An image, and copies that are each half as large as the one before. Print that is too coarse or too noisy at one size
// is fine at a smaller one.
class Views {
 public:
  explicit Views(const Pixels& whole);
  size_t count() const { return views_.size(); }
  const View& operator[](size_t i) const { return views_[i]; }
  // Returns the index of the largest view in which `length` takes at most `asPixels` pixels; if there is none, the
  // smallest.
  size_t showing(float length, float asPixels) const;

 private:
  std::vector<Picture> halvings_;
  std::vector<View> views_;
};

}  // namespace codes
