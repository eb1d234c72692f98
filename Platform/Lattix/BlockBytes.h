// Copies the blocks of an image provider to rows without padding.
#pragma once
#include "Lattix/ImageProvider.h"

// Writes a range of the whole image's bytes; pixels without a block are 0. False if a block has no pixels.
bool LXImageBlockSetCopyBytes(const LXImageBlockSet&, const LXImageProvider&, uint8_t* buffer, size_t position,
                              size_t count);
