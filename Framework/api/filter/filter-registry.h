// Filters that were registered by name, and the names of the built-in ones.
#pragma once
#include <span>

#include "Basework/Coder.h"
#include "Basework/Dictionary.h"
#include "Basework/PropertyList.h"

class VLFilter;

Ref<BWDictionary> registeredAttributes(std::string_view name);

// Returns the names of the built-in filters, in the order in which they are listed.
std::span<const char* const> builtinFilterNames();

// Whether files and archives may make the filter. They may make those of the application, and those of the library that
// are listed, or named in unlisted-filters.h. Of the library's others, one writes files and one makes any filter by its
// name.
bool mayComeFromOutside(const BWClass& filter);
bool mayComeFromOutside(std::string_view name);
// Makes the filter that a file or an archive names; nil if it may not. Its inputs are then untrusted: no file that they
// name is opened.
Ref<VLFilter> filterFromOutside(std::string_view name);
// The classes that archives may contain for an input that declares this class, also in lists.
BWClassSet archivedClassesOf(std::string_view declaredClass);
// Returns the object because of which readers would refuse the value. Null if there is none, and for values that are
// nested too deeply, which are refused anyway.
const BWObject* refusedIn(const Ref<BWObject>& value, const BWClassSet&, int levels = kBWPropertyListDepth);
