// Pictures from files and from tiles that a render draws much smaller. Those are read as small as they are needed, so
// that a sheet of photos doesn't hold all their pixels at once.
#pragma once
#include <map>

#include "device/render-types.h"
#include "graph/nodes/sources/halvings.h"

namespace VL {

class Context;
class Image;
class RasterImage;

// By the source's digest: how often its sides can be halved before anything is read, because whoever reads it would
// halve them as often.
using HalvingsMap = std::map<ImageDigest, Halvings>;
HalvingsMap BuildMapToHalvings(const Image* root, const Context&);

// The source whose colours the image has, pixel by pixel; null when it does more.
const RasterImage* source_of_colors(const Image&);

// Whether the image is all of a source that can be read smaller, however it lies.
bool comes_smaller(const Image&);

// What a clamp was made of, if that is all of such a source, however it lies, so that the edge pixels of a smaller one
// go on just as well; null otherwise.
const Image* below_clamp_of_source(const Image&);

}  // namespace VL
