// Pictures that are rendered into the memory from which they are read. Where each pixel is made of the one that it
// replaces, that goes well. Else the picture goes to memory of its own first.
#pragma once
#include "graph/programs/program-node.h"
#include "surface/pixel-memory.h"

namespace VL {

class Image;

// Whether a program that writes the memory would read pixels that it has replaced. `inPieces`: it runs several times.
bool eats_sources(const Context&, ProgramNode& root, const PixelMemory& written, bool inPieces);
// Whether the picture is read from that memory at all.
bool reads(const Image&, const PixelMemory&);

}  // namespace VL
