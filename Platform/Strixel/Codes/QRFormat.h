// How QR symbols are laid out, which ZXing knows but doesn't tell.
#pragma once
#include "Strixel/CodesModule.h"

namespace codes {

// The only version that holds so many data code words at a level; 0 if there is none.
int versionHolding(size_t codeWords, int level);

constexpr int kQRVersions = 40;
int correctingWords(int version, int level);  // code words for the correction of errors
int dataWords(int version, int level);

// The bits that say the level and the mask, and the two modules that have each.
constexpr int kFormatBits = 15;
int formatWord(int level, int mask);
struct Place {
  int column, row;
};
std::array<Place, 2> placesOfFormatBit(int bit, int side);

// Reads the mask from the format information of a symbol, dark on light, of which all else is known.
int maskOf(const QRSymbol&, const Pixels&);

}  // namespace codes
