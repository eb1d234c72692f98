// Reads the options of a context, and the settings among them that can be changed later.
#pragma once
#include <optional>

#include "Basework/Dictionary.h"
#include "device/context.h"

// The option by which a certain user interface toolkit marks its contexts, and their name.
inline constexpr const char* kSkinframe = "Skinframe";

std::optional<bool> asSwitch(const BWObject*);  // accepts true, false, 1 and 0; returns nothing for other values
// Returns nothing, with a message in the log, if a colour space isn't supported.
std::optional<VL::ContextOptions> readContextOptions(const BWDictionary&);
// Applies the settings among the options to a new context.
void applyContextSettings(VL::Context&, const BWDictionary&, const char* method);

Ref<BWObject> contextSetting(const VL::Context&, std::string_view key, const char* method);
void changeContextSetting(VL::Context&, std::string_view key, const Any& value, const char* method);
