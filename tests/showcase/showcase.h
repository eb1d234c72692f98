// Filters at settings that show their effect; README.md says how they are written down.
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
// Those of one filter; one without family and settings when it has none.
std::vector<Line> linesOf(const std::string& filter);

// Every filter class of the library, listed or not, by name.
std::vector<std::string> allFilters();
std::string classOfInput(const VLFilter&, const std::string& key);

// Two pictures with the same extent, which starts at the origin.
struct Pictures {
  Ref<VLImage> photo, other;
};
// With its defaults and the pictures.
Ref<VLFilter> plainFilter(const std::string& name, const Pictures&);
// Raises for a key that the filter lacks, or a value that doesn't suit it.
Ref<VLFilter> filter(const Line&, const Pictures&);

std::string photoPath();
Ref<VLImage> photo();  // 512 x 512, with one face

}  // namespace showcase
