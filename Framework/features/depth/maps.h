// The pictures that the depth filters hand to one another. All start at (0, 0), and their sizes differ: each stands for
// the whole photo.
//
// - A disparity or shift map has 1 / metres in red.
// - A matte has in red how much of a pixel is the person, or the hair.
// - A blur map has in red the square root of the blur radius as a fraction of the largest: 0 is in focus, and 1 is the
//   tuning's "maxBlur" times the picture's longer side, or its width in version 1. Its other channels mean nothing.
//   While a photo is blurred it carries that root in its alpha, and its colours are not multiplied with it.
#pragma once
#include "filters/filter-kit.h"

// The linear colour space in which the effect blurs. It has room for high dynamic range.
const Ref<LXColorSpace>& linearP3ColorSpace();

// Stretches an image bilinearly to (0, 0, size), with solid edges. Returns it unchanged if it has that extent already,
// or an infinite one.
Ref<VLImage> resizedTo(const Ref<VLImage>&, LXSize);
inline LXSize sizeOf(const Ref<VLImage>& image) { return {image->extent().width, image->extent().height}; }

// Stretches a matte to the extent of a map, as resizedTo() does. Returns it unchanged unless both are finite.
Ref<VLImage> laidOver(const Ref<VLImage>& matte, const Ref<VLImage>& map);

// Files hold a single pixel in place of a matte that they don't have. Returns nil for images that aren't wider and
// taller than that.
Ref<VLImage> unlessPlaceholder(const Ref<VLImage>&);

// Prepares an application's matte for the filters: finite, and at the origin. Nil for a placeholder.
Ref<VLImage> matteFor(const Ref<VLImage>& photo, const Ref<VLImage>& matte);

// The size at which a shift map is refined: half that of the capture, but at most the image's, and at least the map's
// own.
LXSize shiftmapSize(LXSize image, LXSize shiftmap, LXSize capture);
