#pragma once
#include "Strixel/Codes/Picture.h"

namespace codes {

// The symbols, dark on light, of a small part of a picture.
std::vector<QRSymbol> readSymbols(const Pixels&);

// Reads a symbol that is alone in its image, and upright. That needs no search, which data that look like
// finder patterns could mislead.
std::vector<QRSymbol> readLoneSymbol(const Pixels&);

}  // namespace codes
