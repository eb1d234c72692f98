// How a request becomes several, each with a render graph of its own.
#pragma once
#include "image/shortcuts.h"

namespace VL {

// In an image that is composited from many others, such as a sheet of photos, each pixel would pay for all layers. So
// the rectangle is cut into parts that show few of them each, as long as that saves more than it costs.
struct Part {
  LXRect rect;
  Shortcuts shortcuts = {};  // skip the layers that the part doesn't show
};
// Without this, a sheet of 300 photos takes 3 s and 900 MB instead of 0.3 s and 150 MB.
std::vector<Part> parts_by_content(const Image&, const LXRect&);

// The largest width and height that are read of any image below to render a rectangle, with the margins of filters.
LXSize largest_read(const Image&, const LXRect&);

// How many pixels kernels and processors compute to render a rectangle.
struct PixelsMade {
  double most = 0;  // pixels of the image that has the most
  double all = 0;
  double reads = 0;  // pixels read by filters along rows or columns, such as blurs
};
PixelsMade pixels_made(const Image&, const LXRect&);

// The length of the parts if a length is cut into the fewest equal ones of at most `most`. A multiple of the step.
uint64_t length_of_parts(uint64_t length, uint64_t most, uint64_t step);

}  // namespace VL
