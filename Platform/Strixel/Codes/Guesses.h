// Finds QR codes before ZXing does. By itself ZXing finds nearly as many in photos (41 of 51, not 43), but misses codes
// on sheets of many, and takes over 5 minutes for a picture full of false finders.
#pragma once
#include "Strixel/Codes/Finders.h"
#include "Strixel/Codes/Views.h"

namespace codes {

// Three finders that may belong to one symbol.
struct Guess {
  std::array<Point, 3> finders;  // first the one at the symbol's top left, between the two others
  Ink ink;
  float module;  // the size of a module in pixels
  float doubt;   // 0 for a perfect symbol; those that can be read seldom have more than 1
};

// Guesses which finder patterns belong to one symbol. Returns only a few guesses for each of them.
std::vector<Guess> guessSymbols(const Views&, Ink);

}  // namespace codes
