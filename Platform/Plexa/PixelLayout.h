#pragma once
#include <optional>

#include "Plexa/Plexa.h"

// What PlexaCreate needs for pixels of a format, with rows of a multiple of the alignment, 32 for 0. For memory whose
// rows lie there already, the alignment is their length, and clientAddress is set afterwards. Nothing for an empty size
// and for formats that can't be allocated.
std::optional<PlexaProperties> PlexaLayout(uint64_t width, uint64_t height, uint64_t rowAlignment, uint32_t code);
