#pragma once
#include "device/render-types.h"

namespace VL {
uint64_t unionArea(const LXRectArray&);  // what the rectangles cover together, in whole pixels
}
