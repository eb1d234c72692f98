#pragma once
#include "Strixel/Codes/Picture.h"

namespace codes {

// Reads the dark-on-light symbols in a small part of an image.
std::vector<QRSymbol> readSymbols(const Pixels&);

// Reads a symbol that is alone in its image, and upright. That needs no search, which data that look like
// finder patterns could mislead.
std::vector<QRSymbol> readLoneSymbol(const Pixels&);

}  // namespace codes
