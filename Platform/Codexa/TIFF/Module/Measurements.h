// Samples that are numbers before they are colours: heights, densities, labels.
#pragma once
#include <algorithm>

#include "Layout.h"
#include "Runs.h"

// Of a row in which all samples are such numbers.
float numberAt(const uint8_t* row, size_t index, const Layout&);
void makeFloat(const Run&, const Layout&, const Target&);
// Whole numbers without a sign can be a photograph's, whose white is the largest that there is. Labels stay far below
// it, and as they are; only maps have it beside them, where nothing is known.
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
// Once all pixels are there.
void scalePhotograph(const Layout&, const Target&);
void scaleAlpha(const Layout&, const Target&);
