// What was registered under the names of filters, and the names of those that the library brings.
#pragma once
#include <span>

#include "Basework/Coder.h"
#include "Basework/Dictionary.h"
#include "Basework/PropertyList.h"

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
// What archives may hold for an input that declares this class, also in lists.
BWClassSet archivedClassesOf(std::string_view declaredClass);
// The object for which readers would refuse the value as a whole; null where there is none, and for what is nested too
// deeply in any case.
const BWObject* refusedIn(const Ref<BWObject>& value, const BWClassSet&, int levels = kBWPropertyListDepth);
