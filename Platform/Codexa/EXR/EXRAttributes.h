// What OpenEXR files tell of the camera and the scene, to and from a picture's properties. For this layer.
#pragma once
#include <OpenEXR/openexr.h>

#include "Basework/Dictionary.h"

// Into the first part of a file whose header is not yet written. Properties without an attribute are left out.
bool LXWriteEXRAttributes(exr_context_t, const BWDictionary& properties);
void LXAddEXRProperties(exr_const_context_t, BWDictionary& properties);
