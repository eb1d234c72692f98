/*
 * Turns a rectangle into a region of whole pixels.
 */
#include "Lattix/Region.h"

BW_CLASS_IMPLEMENT(LXRegion, BWObject)

Ref<LXRegion> LXSNewRegionWithRect(const LXRect& r) { return make<LXRegion>(LXRectIntegral(r)); }
