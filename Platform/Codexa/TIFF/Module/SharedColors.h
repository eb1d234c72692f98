// Y'CbCr with chroma subsampling, if it isn't compressed as JPEG.
#pragma once
#include "Layout.h"
#include "Runs.h"

// Whether a file has subsampled Y'CbCr in strips. It is decoded here, because libtiff's own conversion to RGB leaves
// out the last blocks of a strip whose rows don't take whole bytes.
bool hasSharedColors(TIFF*, const Layout&);
bool decodeSharedColors(TIFF*, const Layout&, const Target&);
