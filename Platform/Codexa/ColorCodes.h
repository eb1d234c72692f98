// Colour spaces by the numbers of ISO 23091-2, which HEIF files and video use. For this layer.
#pragma once
#include "Codexa/Modules.h"
#include "Lattix/ColorSpace.h"

codexa::ColorCode LXColorCodeOf(const Ref<LXColorSpace>&);       // the matrix is not told
Ref<LXColorSpace> LXColorSpaceWithColorCode(codexa::ColorCode);  // nil for those without a name
