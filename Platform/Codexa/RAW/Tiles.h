// Values that a file holds in tiles without compression, which LibRaw would read as rows.
#pragma once
#include <optional>

#include "Codexa/Metadata/ExifBlock.h"

// Them in rows; none for other pictures, and no bytes for a damaged one.
std::optional<std::vector<uint8_t>> LXRowsOfTiles(std::span<const uint8_t> file, const LXTagDirectory& picture);
