// Captions, keywords and the like by the standard of the press as XMP, for files that have no place for them in their
// own form. For this layer.
#pragma once
#include <span>

#include "Codexa/Metadata.h"

// Those that XMP doesn't tell already; its lists of keywords are completed.
LXImageMetadataTag::Children LXPropertiesOfPressRecord(std::span<const uint8_t> record,
                                                       const LXImageMetadataTag::Children& there);
