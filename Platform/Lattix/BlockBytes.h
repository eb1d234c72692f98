// The blocks of an image provider as rows without gaps.
#pragma once
#include "Lattix/ImageProvider.h"

// Writes that part of the whole picture's bytes; what no block covers is 0. False when a block has no pixels.
bool LXImageBlockSetCopyBytes(const LXImageBlockSet&, const LXImageProvider&, uint8_t* buffer, size_t position,
                              size_t count);
