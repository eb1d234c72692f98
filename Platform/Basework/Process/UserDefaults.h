#pragma once
#include "Basework/Dictionary.h"

// The user's folder in an environment variable such as XDG_DATA_HOME, or else one inside HOME. Empty if neither is an
// absolute path, as for services: the working directory may contain files of strangers.
std::string bwUserFolder(const char* variable, const char* belowHome);

// The user's settings for a domain: the property list "<domain>.plist" in the user's configuration folder. It is read
// at each call. Nil if there is none.
Ref<BWDictionary> bwUserDefaults(std::string_view domain);
