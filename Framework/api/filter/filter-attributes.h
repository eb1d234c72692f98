// The attributes of filter classes: from their declarations, from what depends on the host, and from what was
// registered under their names. Nil for null, and for classes of other objects.
#pragma once
#include "Velorin/VLFilter.h"

// Attributes that override the declared ones: those that were registered, and then the class's own. Asks the instance,
// or makes one.
Ref<BWDictionary> customAttributesOf(const BWClass&, const VLFilter* instance = nullptr);
Ref<BWObject> defaultOf(const VLFilterClassInfo::Input&, const Ref<BWDictionary>& custom);

Ref<BWDictionary> classAttributesForClass(const BWClass*);
Ref<BWDictionary> classAttributesForName(std::string_view name);
std::vector<std::string> classCategoriesForClass(const BWClass*);

// "VLColorCubeWithColorSpace" as people write it: "Color Cube With Color Space".
std::string spokenName(std::string_view name);
std::string_view shortInputKey(std::string_view key);  // removes the "input" with which a key may begin
