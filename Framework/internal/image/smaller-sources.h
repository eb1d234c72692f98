// Decodes sources at a reduced size if a render draws them much smaller, so that a sheet of photos doesn't hold all
// their pixels at once.
#pragma once
#include <map>

#include "device/render-types.h"
#include "graph/nodes/sources/halvings.h"

namespace VL {

class Context;
class Image;

// By the source's digest: how often its sides are halved while it is decoded, because all readers would halve it at
// least as often.
using HalvingsMap = std::map<ImageDigest, Halvings>;
HalvingsMap BuildMapToHalvings(const Image* root, const Context&);

// Whether the image is a source that is only converted to the working space.
bool has_colors_of_source(const Image&);

// Whether the image is a whole source that can be decoded at a reduced size, perhaps moved, mirrored or rotated by
// quarter turns.
bool comes_smaller(const Image&);

// If the image is a clamp of a source that can be decoded at a reduced size, and whose edge pixels can be repeated at
// that size as well: returns the clamp's child. Null otherwise.
const Image* below_clamp_of_source(const Image&);

}  // namespace VL
