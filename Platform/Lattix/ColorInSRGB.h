// For those who go by a colour's numbers.
#pragma once
#include "Lattix/Color.h"

// The colour in sRGB, with components beyond 0 and 1 for what is out of its reach: wide colours, and light brighter
// than white. Nil when it can't be converted.
Ref<LXColor> LXColorCreateCopyInSRGB(const Ref<LXColor>&);
