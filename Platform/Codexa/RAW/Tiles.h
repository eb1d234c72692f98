// Rearranges uncompressed values to rows if a file has them in tiles, or in strips that don't follow one another.
// LibRaw would take them for rows.
#pragma once
#include <optional>

#include "Codexa/Metadata/ExifBlock.h"

// Returns the rows; nullopt if the values are in rows already, and no bytes for a damaged image.
std::optional<std::vector<uint8_t>> LXRowsOfTiles(std::span<const uint8_t> file, const LXTagDirectory& picture);
