// What ZXing knows of a symbol but doesn't tell.
#pragma once
#include "Strixel/CodesModule.h"

namespace codes {

// The only version that holds so many data code words at a level; 0 if there is none.
int versionHolding(size_t codeWords, int level);

// Read from the format bits of a symbol, dark on light, of which all else is known.
int maskOf(const QRSymbol&, const Pixels&);

}  // namespace codes
