// Copies pixels between bitmaps and the inputs and outputs of image processors, whose regions may differ from the
// rectangles that were asked for.
#pragma once
#include "Velorin/VLImageProcessorInOut.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

// Copies a rectangle of the input, with a sample for each byte of a pixel, and zeros where the input has no pixels.
// Empty if memory is short.
Bitmap bitmapOfInput(VLImageProcessorInput&, const LXRect&);

// Converts between the processors' BGRA and the RGBA that some of the analysis expects.
void swapRedAndBlue(Bitmap&);

void clearOutput(VLImageProcessorOutput&);
// Writes a bitmap that covers `rect` and has the output's format, as far as it lies in the output's region.
void writeToOutput(const Bitmap&, const LXRect&, VLImageProcessorOutput&);

}  // namespace VL::RedEye
