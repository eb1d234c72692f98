#pragma once
#include <optional>

#include "Plexa/Plexa.h"

// The properties that PlexaCreate() needs for pixels of a format. The length of rows is a multiple of `rowAlignment`,
// or of 32 if that is 0. For pixels that are already in memory, pass the length of their rows as the alignment, and set
// clientAddress afterwards. Returns nullopt if the size is empty or too large, or the format can't be allocated.
std::optional<PlexaProperties> PlexaLayout(uint64_t width, uint64_t height, uint64_t rowAlignment, uint32_t code);
