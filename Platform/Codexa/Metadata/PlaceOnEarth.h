#pragma once
#include "Basework/Dictionary.h"

// The {GPS} of a picture as files hold it: no number has a sign, a Ref tells the side. Callers may give signed numbers
// and decimal degrees; these become degrees, minutes and seconds. What is still as in `before`, the file's, stays so.
Ref<BWDictionary> LXPlaceWithSides(const Ref<BWDictionary>& place, const Ref<BWDictionary>& before = nullptr);
