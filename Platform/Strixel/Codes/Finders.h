#pragma once
#include "Strixel/Codes/Print.h"

namespace codes {

// A finder pattern: the square with a ring around it that marks three corners of a symbol.
struct Finder {
  static constexpr int kModules = 7;  // the pattern's width in modules
  Point middle;
  float across;  // the average of its width and height, in pixels
};

// Returns the finder patterns whose modules are black.
std::vector<Finder> findersIn(const Print&);

}  // namespace codes
