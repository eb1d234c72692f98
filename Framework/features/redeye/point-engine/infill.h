#pragma once
#include "redeye/bitmap/bitmask.h"

namespace VL::RedEye::PointEngine {

// Fills the masked pixels from those around them, along parallel chords. Of eighteen directions it takes the one in
// which the chords' ends agree best, so that an edge which runs through the hole is carried on. A mask that can't be
// walked around is filled in part, or not at all.
void infillChannelWithBitmask(Bitmap& channel, const Bitmask&);

}  // namespace VL::RedEye::PointEngine
