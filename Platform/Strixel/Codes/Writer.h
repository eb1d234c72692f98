#pragma once
#include "Strixel/CodesModule.h"

namespace codes {

Modules writeSymbol(const Message&);    // encodes a message with Zint
Modules drawQRSymbol(const QRSymbol&);  // draws a symbol from its codewords, which Zint can't do

}  // namespace codes
