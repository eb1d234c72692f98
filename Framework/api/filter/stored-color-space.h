// Colour spaces in the archives of filters. Device spaces are stored as a word, calibrated ones and Lab as numbers.
// Other spaces are stored as the graphics layer describes them: by name, which unlike a profile keeps an extended
// range, or as a profile.
#pragma once
#include "Lattix/ColorSpace.h"

Ref<BWObject> storedColorSpace(const Ref<LXColorSpace>&);
Ref<LXColorSpace> restoredColorSpace(const Ref<BWObject>&);  // nil if the object describes no colour space
