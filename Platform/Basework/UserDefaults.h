#pragma once
#include "Basework/Dictionary.h"

// The user's folder that an environment variable such as XDG_DATA_HOME names, or one below HOME. Empty where neither is
// an absolute path, as for services, whose working folder may hold files of strangers.
std::string bwUserFolder(const char* variable, const char* belowHome);

// What the user has set for a domain: the property list "<domain>.plist" in the user's configuration folder, read at
// each call. Nil when there is none.
Ref<BWDictionary> bwUserDefaults(std::string_view domain);
