// Samples that are numbers before they are colours: heights, densities, labels.
#pragma once
#include <algorithm>

#include "Layout.h"
#include "Runs.h"

// Returns a sample as a float. Not for 16-bit and 32-bit floats.
float numberAt(const uint8_t* row, size_t index, const Layout&);
void makeFloat(const Run&, const Layout&, const Target&);
// Tells photographs from labels in unsigned integers. A photograph's white is the largest possible number. Labels are
// far smaller, and keep their values; the largest number may occur beside them, where a map has no data.
class ColorRange {
 public:
  explicit ColorRange(const Layout& l) : white_(l.largestNumber()) {}
  void add(float sample) {
    if (sample < white_)
      largest_ = std::max(largest_, sample);
    else
      hasWhite_ = true;
  }
  bool isOfPhotograph() const { return largest_ > white_ / 256 || (hasWhite_ && !largest_); }

 private:
  float white_, largest_ = 0;
  bool hasWhite_ = false;
};
// Call these after the last pixel was decoded. They scale a photograph's colours, and alpha, to 0 to 1.
void scalePhotograph(const Layout&, const Target&);
void scaleAlpha(const Layout&, const Target&);
