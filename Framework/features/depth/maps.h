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

// The picture stretched bilinearly over (0, 0, size), with solid edges. One that is there already, or has no finite
// extent, comes back as it is.
Ref<VLImage> resizedTo(const Ref<VLImage>&, LXSize);
inline LXSize sizeOf(const Ref<VLImage>& image) { return {image->extent().width, image->extent().height}; }

// A matte stretched likewise over the extent of a map, wherever that lies. It stays as it is unless both are finite.
Ref<VLImage> laidOver(const Ref<VLImage>& matte, const Ref<VLImage>& map);

// Files hold a single pixel in place of a matte that they don't have: nil for what isn't wider and taller than that.
Ref<VLImage> unlessPlaceholder(const Ref<VLImage>&);

// A client's matte as the filters take it: at the origin and finite. Nil for a placeholder.
Ref<VLImage> matteFor(const Ref<VLImage>& photo, const Ref<VLImage>& matte);

// The size at which a shift map is refined: half that of the capture, but within the map's own and the image's.
LXSize shiftmapSize(LXSize image, LXSize shiftmap, LXSize capture);
