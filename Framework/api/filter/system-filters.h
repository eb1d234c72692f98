// Filters in bundles: folders "*.vlfilter" whose description lists, under "VLFilterList", the filter classes in their
// code. Those in the system's folder are loaded when a filter is first looked for.
#pragma once
#include <string>
#include <vector>

#include "Basework/Bundle.h"

struct SystemFilter {
  std::string name;
  Ref<BWBundle> bundle;
};
// Loads the bundles of the folders, in the order of their names, and logs what it can't use.
std::vector<SystemFilter> loadFilterBundles(const std::vector<std::string>& folders);

const std::vector<SystemFilter>& systemFilters();
Ref<BWBundle> systemFilterBundle(std::string_view className);  // nil for classes of the library and of applications
// Returns a filter class of the library, of the application or of those bundles; null if there is none.
const BWClass* filterClassNamed(std::string_view name);
