#pragma once
#include "render/render-types.h"

namespace VL {
uint64_t unionArea(const LXRectArray&);  // what the rectangles cover together, in whole pixels
}
