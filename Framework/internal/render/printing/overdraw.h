#pragma once
#include "device/render-types.h"

namespace VL {
uint64_t unionArea(const LXRectArray&);  // the area of the union, in whole pixels
}
