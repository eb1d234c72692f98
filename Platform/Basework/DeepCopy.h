#pragma once
#include "Basework/Any.h"

// A copy that shares no array or dictionary with the original, at any depth. Objects that can't be copied are shared.
Ref<BWObject> bwDeepCopy(const Ref<BWObject>&);
