#pragma once
#include "Basework/Any.h"

// A copy that shares no list with the original, however deep it lies. What can't be copied is taken as it is.
Ref<BWObject> bwDeepCopy(const Ref<BWObject>&);
