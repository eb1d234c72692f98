// Masks that grow from the centre of a pupil. Each is read from one bitmap and written to another of the same size, of
// which it touches only the pixels that it visits. Centres are columns and rows; one outside gives no mask.
#pragma once
#include "core/geometry.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

// Write 255 for the bytes of a channel above the threshold, and 0 for others, ring by ring from the centre. The first
// function goes on in squares until it has met `budget` bright bytes, and returns how many it has met. The second goes
// on in circles until it has met that fraction of the budget.
uint32_t radialFillRGBA8(const Bitmap& input, Bitmap& output, int channel, uint8_t threshold, uint32_t budget,
                         IPoint center);
void radialFillRGBA8_circular(const Bitmap& input, Bitmap& output, int channel, uint8_t threshold, uint32_t budget,
                              float fraction, IPoint center);
// Writes the channel's bytes above the threshold, and 0 for the others.
void clipRepair(const Bitmap& input, Bitmap& output, int channel, uint8_t threshold);

// Draws a disc of 255 with about this area, or as large as fits into the plane.
void radialSplatR8(Bitmap& plane, int32_t area, IPoint center);

// Copies the bright run of each row, up and down from the centre, until it vanishes, gets narrow or passes a neck.
// Returns how many pixels it has visited, which are more than it has copied if there is a neck.
size_t convexFill(const Bitmap& source, Bitmap& destination, uint8_t threshold, IPoint center);

}  // namespace VL::RedEye
