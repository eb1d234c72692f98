#pragma once
#include "Basework/Dictionary.h"

// What the user has set for a domain: the property list "<domain>.plist" in the user's configuration folder, read at
// each call. Nil when there is none.
Ref<BWDictionary> bwUserDefaults(std::string_view domain);
