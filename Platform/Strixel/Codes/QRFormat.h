// How QR symbols are laid out, which ZXing knows but doesn't tell.
#pragma once
#include "Strixel/CodesModule.h"

namespace codes {

// Returns the version whose symbols hold this many data codewords at the error correction level; 0 if there is none.
int versionHolding(size_t codeWords, int level);

constexpr int kQRVersions = 40;
int correctingWords(int version, int level);  // the number of error correction codewords
int dataWords(int version, int level);

// The format information: the error correction level and the mask in 15 bits, each of which is stored in two modules.
constexpr int kFormatBits = 15;
int formatWord(int level, int mask);
struct Place {
  int column, row;
};
std::array<Place, 2> placesOfFormatBit(int bit, int side);

// Reads the mask from the format information of a dark-on-light symbol whose other properties are known.
int maskOf(const QRSymbol&, const Pixels&);

}  // namespace codes
