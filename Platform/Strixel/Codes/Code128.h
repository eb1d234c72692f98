#pragma once
#include "Strixel/CodesModule.h"

namespace codes {

// The library that writes the other symbols shifts some of the letters after accents.
Modules writeCode128(const Message&);

}  // namespace codes
