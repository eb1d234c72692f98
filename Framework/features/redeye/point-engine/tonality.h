// How dark a mended pupil becomes: tables from the shade that a pixel has to the luma that it gets. Catch-lights keep
// theirs.
#pragma once
#include <array>

#include "redeye/point-engine/repair.h"

namespace VL::RedEye::PointEngine {

using TransferTable = std::array<uint8_t, 256>;

// Darkens a pupil's average shade to the target; it never brightens.
TransferTable automaticTransferTable(int32_t average, int32_t target);

// Takes the lowest and the median shade of one template to those of the other.
TransferTable buildTransferTable(const ShadeTemplate& source, const ShadeTemplate& target);
// Moves the target's median, so that it divides the target's range as the median of the existing shades divides theirs.
ShadeTemplate withMedianLike(ShadeTemplate target, const ShadeTemplate& existing);
// The target, moved a third of the way toward the existing shades.
ShadeTemplate movedToward(ShadeTemplate target, const ShadeTemplate& existing);

}  // namespace VL::RedEye::PointEngine
