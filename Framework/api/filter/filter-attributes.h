// What filter classes tell of themselves, put together from their declarations, from what depends on the host, and from
// what was registered under their names. Null classes, and classes that are no filters, have nothing.
#pragma once
#include "Velorin/VLFilter.h"

// What overrides the declaration: the class's own, under what was registered. Asks the instance, or one that it makes.
Ref<BWDictionary> customAttributesOf(const BWClass&, const VLFilter* instance = nullptr);
Ref<BWObject> defaultOf(const VLFilterClassInfo::Input&, const Ref<BWDictionary>& custom);

Ref<BWDictionary> classAttributesForClass(const BWClass*);
Ref<BWDictionary> classAttributesForName(std::string_view name);
std::vector<std::string> classCategoriesForClass(const BWClass*);

// "VLColorCubeWithColorSpace" as people write it: "Color Cube With Color Space".
std::string spokenName(std::string_view name);
std::string_view shortInputKey(std::string_view key);  // without the "input" that it may begin with
