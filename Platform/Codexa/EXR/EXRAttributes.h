// What OpenEXR files tell of the camera and the scene, to and from a picture's properties. For this layer.
#pragma once
#include <OpenEXR/openexr.h>

#include <string_view>

#include "Basework/Dictionary.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Metadata/FileRecord.h"

// Into the first part of a file whose header is not yet written. Camera tags without an attribute are left out.
bool LXWriteEXRAttributes(exr_context_t, const LXWrittenPicture&);
bool LXIsEXRProperty(std::string_view attribute);       // whether a property tells it
Ref<BWData> LXXMPOfEXR(exr_const_context_t, int part);  // nil when there is none
void LXAddEXRProperties(exr_const_context_t, int part, BWDictionary& properties);
LXResolution LXResolutionOfEXR(exr_const_context_t, int part);
