// What the components of a file's pixels stand for. Plain data, shared with the modules.
#pragma once
#include <cstdint>

// Decoders write inks and L*a*b* with four components of 16 bits, as Lattix/Color/ForeignColors.h says.
enum class LXStoredColors : uint8_t { GrayOrRGB, Inks, Lab };
