// What was registered under the names of filters, and the names of those that the library brings.
#pragma once
#include <span>

#include "Basework/Dictionary.h"

class VLFilter;

Ref<BWDictionary> registeredAttributes(std::string_view name);

// In the order in which filters are listed.
std::span<const char* const> builtinFilterNames();

// Whether files and archives may make it: filters of the program itself, and of the library's those that are listed
// or unlisted-filters.h names. Of the others one writes files, and one makes any filter by its name.
bool mayComeFromOutside(const BWClass& filter);
bool mayComeFromOutside(std::string_view name);
// The filter that a file or an archive asks for by its name; nil for one that it may not make. Whoever wrote it sets
// the inputs, and has no say in what is read here.
Ref<VLFilter> filterFromOutside(std::string_view name);
// What archives may hold for an input that declares this class: nil where that would let in anything.
const BWClass* archivedClassOf(std::string_view declaredClass);
