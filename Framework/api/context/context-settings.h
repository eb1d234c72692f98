// What the options of a context say, and the settings among them that can be read and changed later.
#pragma once
#include <optional>

#include "Basework/Dictionary.h"
#include "device/context.h"

// The option by which the toolkit of user interfaces marks its contexts, and their name.
inline constexpr const char* kSkinframe = "Skinframe";

std::optional<bool> asSwitch(const BWObject*);  // true, false, 1 or 0; nothing for all else
// Nothing, with a message in the log, for a colour space that can't be used.
std::optional<VL::ContextOptions> readContextOptions(const BWDictionary&);
// The settings that the options hold, given to a new context.
void applyContextSettings(VL::Context&, const BWDictionary&, const char* method);

Ref<BWObject> contextSetting(const VL::Context&, std::string_view key, const char* method);
void changeContextSetting(VL::Context&, std::string_view key, const Any& value, const char* method);
