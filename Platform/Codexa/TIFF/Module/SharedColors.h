// Luma for each pixel, and colours that a block of them shares, as libtiff gives them for files that aren't JPEG
// inside.
#pragma once
#include "Layout.h"
#include "Runs.h"

// In strips. libtiff's own way to RGB leaves out the last blocks of a strip whose rows don't have whole bytes each.
bool hasSharedColors(TIFF*, const Layout&);
bool decodeSharedColors(TIFF*, const Layout&, const Target&);
