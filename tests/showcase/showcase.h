// Filters with settings that show their effect. README.md describes the files that list them.
#pragma once
#include <string>
#include <vector>

#include "Velorin/VLFilter.h"

namespace showcase {

struct Line {
  std::string family, filter;
  std::vector<std::pair<std::string, std::string>> settings;  // key and value, as written
};
const std::vector<Line>& lines();
// Returns the lines of a filter. If it has none, the result is one line without family and settings.
std::vector<Line> linesOf(const std::string& filter);

// Returns the names of all filter classes of the library, sorted. They needn't be in a category.
std::vector<std::string> allFilters();
std::string classOfInput(const VLFilter&, const std::string& key);

// Two images with the same extent, which starts at the origin.
struct Pictures {
  Ref<VLImage> photo, other;
};
// Returns the filter with its defaults and these images.
Ref<VLFilter> plainFilter(const std::string& name, const Pictures&);
// Returns the filter with the line's settings. Throws if the filter lacks a key, or a value has the wrong type.
Ref<VLFilter> filter(const Line&, const Pictures&);

std::string photoPath();
Ref<VLImage> photo();  // 512 x 512, with one face

}  // namespace showcase
