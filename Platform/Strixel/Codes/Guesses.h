// Finds QR codes before ZXing does. By itself ZXing finds nearly as many in photos (41 of 51, not 43), but misses codes
// on sheets of many, and takes over 5 minutes for a picture full of false finders.
#pragma once
#include "Strixel/Codes/Finders.h"
#include "Strixel/Codes/Views.h"

namespace codes {

// Three finders that may belong to one symbol.
struct Guess {
  std::array<Point, 3> finders;  // the one in the corner between the others first
  Ink ink;
  float module;  // its size in pixels
  float doubt;   // 0 where all is as it should be; symbols that can be read seldom have more than 1
};

// Guesses which finder patterns belong to one symbol. Returns only a few guesses for each of them.
std::vector<Guess> guessSymbols(const Views&, Ink);

}  // namespace codes
