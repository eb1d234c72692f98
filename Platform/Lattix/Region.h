#pragma once
#include "Basework/Object.h"
#include "Lattix/Geometry.h"

// A region of the screen, as window servers expect it.
class LXRegion : public BWObject {
  BW_CLASS(LXRegion)
  LXRegion() = default;
  explicit LXRegion(const LXRect& bounds) : bounds_(bounds) {}
  const LXRect& bounds() const { return bounds_; }

 private:
  const LXRect bounds_ = LXRectNull;
};

Ref<LXRegion> LXSNewRegionWithRect(const LXRect&);  // rounded out to whole pixels
