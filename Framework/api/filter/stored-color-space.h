// Colour spaces in the archives of filters: a word for a device's, the numbers of a calibrated one or of Lab, and for
// all others what the graphics layer says of them: the name, which unlike a profile keeps an extended range, or the
// profile.
#pragma once
#include "Lattix/ColorSpace.h"

Ref<BWObject> storedColorSpace(const Ref<LXColorSpace>&);
Ref<LXColorSpace> restoredColorSpace(const Ref<BWObject>&);  // nil for what describes none
