#pragma once
#include "Strixel/CodesModule.h"

namespace codes {

Modules writeSymbol(const Message&);    // with Zint
Modules drawQRSymbol(const QRSymbol&);  // from its code words, which Zint doesn't take

}  // namespace codes
