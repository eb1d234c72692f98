#pragma once
#include "Basework/Dictionary.h"

// Converts "{GPS}" to the form of Exif: unsigned degrees, minutes and seconds, with the hemisphere in a
// "Ref". Callers may also give signed numbers and decimal degrees. Values that are still as in `before`,
// the file's own, aren't changed.
Ref<BWDictionary> LXPlaceWithSides(const Ref<BWDictionary>& place, const Ref<BWDictionary>& before = nullptr);
