// Converts OpenEXR's standard attributes of the camera and the scene to and from an image's properties. Internal to
// Codexa.
#pragma once
#include <OpenEXR/openexr.h>

#include <string_view>

#include "Basework/Dictionary.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Metadata/FileRecord.h"

// Adds the attributes to the first part of a file whose header isn't written yet. Exif tags
// without an attribute are left out.
bool LXWriteEXRAttributes(exr_context_t, const LXWrittenPicture&);
bool LXIsEXRProperty(std::string_view attribute);       // whether LXWriteEXRAttributes() writes it
Ref<BWData> LXXMPOfEXR(exr_const_context_t, int part);  // nil when there is none
void LXAddEXRProperties(exr_const_context_t, int part, BWDictionary& properties);
LXResolution LXResolutionOfEXR(exr_const_context_t, int part);
