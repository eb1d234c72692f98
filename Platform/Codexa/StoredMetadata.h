// Metadata among pictures' properties, which are no plain values, in a form for archives.
#pragma once
#include "Basework/Dictionary.h"
#include "Lattix/ColorSpace.h"

// As data by property: XMP, and under kLXImagePropertyFileRecord the camera's tags, both as a file written of the
// picture would have them. The properties may have those for destinations.
Ref<BWDictionary> LXStoredMetadataOf(const Ref<BWDictionary>& properties, size_t width, size_t height,
                                     const Ref<LXColorSpace>&);
// Puts them back among the plain properties of a picture of that size.
void LXRestoreMetadata(const BWDictionary& stored, size_t width, size_t height, BWDictionary& properties);
