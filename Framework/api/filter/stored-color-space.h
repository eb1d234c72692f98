// Colour spaces in the archives of filters. Device spaces are stored as a word, calibrated ones and Lab as numbers. For
// others it is what the graphics layer returns: the name, which unlike a profile keeps an extended range, or the
// profile.
#pragma once
#include "Lattix/ColorSpace.h"

Ref<BWObject> storedColorSpace(const Ref<LXColorSpace>&);
Ref<LXColorSpace> restoredColorSpace(const Ref<BWObject>&);  // nil if it describes none
