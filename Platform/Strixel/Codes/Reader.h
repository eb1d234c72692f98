#pragma once
#include "Strixel/Codes/Picture.h"

namespace codes {

// The symbols, dark on light, of a small part of a picture.
std::vector<QRSymbol> readSymbols(const Pixels&);

// A symbol that is alone in its picture, and upright. It needs no search, which data that look like finders mislead.
std::vector<QRSymbol> readLoneSymbol(const Pixels&);

}  // namespace codes
