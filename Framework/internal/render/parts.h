// How a request becomes several, each with a render graph of its own.
#pragma once
#include "image/shortcuts.h"

namespace VL {

// Where a picture is put together from many others, as a sheet of photos is, each pixel would pay for all of them. So
// the rectangle is cut into parts that show few of them each, as long as that saves more than it costs.
struct Part {
  LXRect rect;
  Shortcuts shortcuts = {};  // past the layers that it doesn't show
};
// Without this, a sheet of 300 photos takes 3 s and 900 MB for 0.3 s and 150 MB.
std::vector<Part> parts_by_content(const Image&, const LXRect&);

// The largest sides of what a rectangle reads of any picture below: of a wider one, some pixels beyond its edges.
LXSize largest_read(const Image&, const LXRect&);

// What kernels and other code make on the way to a rectangle.
struct PixelsMade {
  double most = 0;  // of one picture
  double all = 0;
  double reads = 0;  // by those that go along rows or columns, such as blurs, for all of their pixels
};
PixelsMade pixels_made(const Image&, const LXRect&);

// Of a length, into the fewest parts of at most that much, which are about as large as one another and multiples of the
// step.
uint64_t length_of_parts(uint64_t length, uint64_t most, uint64_t step);

}  // namespace VL
