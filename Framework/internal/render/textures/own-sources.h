// Images that are rendered into the memory from which they are read. They are rendered to an intermediate first.
#pragma once
#include "graph/programs/program-node.h"
#include "surface/pixel-memory.h"

namespace VL {

class Image;

// Whether a program would read pixels of `written` that were replaced before. `inPieces`: it runs several times.
bool reads_overwritten_pixels(const Context&, ProgramNode& root, const PixelMemory& written, bool inPieces);
// Whether the image is read from that memory at all.
bool reads(const Image&, const PixelMemory&);

}  // namespace VL
