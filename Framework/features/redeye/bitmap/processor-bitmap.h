// Between bitmaps and the pixels of processors, whose regions need not be the rectangles that were asked for.
#pragma once
#include "Velorin/VLImageProcessorInOut.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

// A copy of a rectangle of whole pixels, a sample for each of their bytes; zeros where the input has none. False when
// the memory is short.
Bitmap bitmapOfInput(VLImageProcessorInput&, const LXRect&);

// Processors have B, G, R, A bytes, and some of what analyses pictures wants the other order.
void swapRedAndBlue(Bitmap&);

void clearOutput(VLImageProcessorOutput&);
// Writes what falls into the output's region of a bitmap that stands for the rectangle, and has the output's format.
void writeToOutput(const Bitmap&, const LXRect&, VLImageProcessorOutput&);

}  // namespace VL::RedEye
