// Values that a file holds without compression in tiles, or in strips that don't follow one another. LibRaw would read
// them as rows.
#pragma once
#include <optional>

#include "Codexa/Metadata/ExifBlock.h"

// Them in rows; none for other pictures, and no bytes for a damaged one.
std::optional<std::vector<uint8_t>> LXRowsOfTiles(std::span<const uint8_t> file, const LXTagDirectory& picture);
