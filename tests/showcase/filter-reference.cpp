// Prints docs/filters.md from what the filters say of themselves. scripts/filter-reference runs it.
#include <Velorin/Velorin.h>

#include <algorithm>
#include <cstdio>
#include <map>

#include "showcase/showcase.h"

namespace {

using Names = std::vector<std::string>;

// Each filter stands once, under the first of these that it belongs to.
constexpr const char* kKinds[] = {
    kVLCategoryColorAdjustment,  kVLCategoryColorEffect, kVLCategoryBlur,
    kVLCategorySharpen,          kVLCategoryStylize,     kVLCategoryGeometryAdjustment,
    kVLCategoryDistortionEffect, kVLCategoryTileEffect,  kVLCategoryHalftoneEffect,
    kVLCategoryGradient,         kVLCategoryGenerator,   kVLCategoryCompositeOperation,
    kVLCategoryTransition,       kVLCategoryReduction,
};

constexpr const char* kIntroduction = R"(# The filters
`scripts/filter-reference` writes this page from the filters themselves; `attributes()` tells a program the same.

A filter is applied by its name, with those inputs that are not to keep their defaults; [images.md](images.md) shows how.
One without a table takes only "inputImage". A `BWNumber` is given as a plain number, and a `VLVector` also as an
`LXPoint` or `LXRect`. Distances are in pixels, and angles in radians. The range is what a filter is made for, and the
slider's what is worth offering.
)";

struct Chapter {
  std::string title;
  Names filters, sheets;
};

std::string spelled(const Ref<BWObject>& value) {
  if (const auto number = as<BWNumber>(value)) return bwFormat("%.5g", number->doubleValue());
  if (const auto text = as<BWString>(value)) return '"' + text->description() + '"';
  if (const auto color = as<VLColor>(value))
    return bwFormat("rgba(%.3g, %.3g, %.3g, %.3g)", color->red(), color->green(), color->blue(), color->alpha());
  if (const auto transform = as<BWAffineTransform>(value))
    return spelled(VLVector::vectorWithLXAffineTransform(transform->transform<LXAffineTransform>()));
  if (const auto vector = as<VLVector>(value)) {
    if (vector->count() > 10) return bwFormat("%zu numbers", vector->count());
    if (vector->count() == 4 && LXRectIsInfinite(vector->LXRectValue())) return "everything";
    std::string text;
    for (size_t i = 0; i < vector->count(); i++) text += bwFormat(i ? ", %.5g" : "%.5g", vector->valueAtIndex(i));
    return "(" + text + ")";
  }
  return value ? "built in" : "";
}

std::string rangeOf(const BWDictionary& input, const char* minKey, const char* maxKey) {
  const std::string low = spelled(input[minKey]), high = spelled(input[maxKey]);
  if (low.empty()) return high.empty() ? "" : "up to " + high;
  return high.empty() ? "from " + low : low + " to " + high;
}

std::string textOf(const BWDictionary& attributes, const char* key) {
  return attributes[key] ? attributes[key]->description() : "";
}

// The class, and what a number or a vector stands for.
std::string typeOf(const BWDictionary& input) {
  const std::string name = textOf(input, kVLAttributeClass), type = textOf(input, kVLAttributeType);
  const std::string word = type.substr(std::min(type.size(), std::string_view("VLAttributeType").size()));
  const bool telling = (name == "BWNumber" || name == "VLVector") && !word.empty() && word != "Scalar";
  return telling ? name + ", " + word : name;
}

void printFilter(const std::string& name) {
  const auto filter = VLFilter::filterWithName(name);
  const auto attributes = filter->attributes();
  std::printf("\n### <a name=\"%s\"></a>%s\n%s\n", name.c_str(), name.c_str(),
              textOf(*attributes, kVLAttributeDescription).c_str());
  if (filter->outputKeys().size() > 1) {
    std::string keys;
    for (const std::string& key : filter->outputKeys()) keys += (keys.empty() ? "" : ", ") + key;
    std::printf("Outputs: %s.\n", keys.c_str());
  }
  if (filter->inputKeys().empty()) std::printf("It has no inputs.\n");
  if (filter->inputKeys().empty() || filter->inputKeys() == Names{kVLInputImageKey}) return;
  std::printf("\n| input | is | default | range | slider | |\n|---|---|---|---|---|---|\n");
  for (const std::string& key : filter->inputKeys()) {
    const auto input = as<BWDictionary>((*attributes)[key]);
    const Names cells{key,
                      typeOf(*input),
                      spelled((*input)[kVLAttributeDefault]),
                      rangeOf(*input, kVLAttributeMin, kVLAttributeMax),
                      rangeOf(*input, kVLAttributeSliderMin, kVLAttributeSliderMax),
                      key == kVLInputImageKey ? "" : textOf(*input, kVLAttributeDescription)};
    for (const std::string& cell : cells) std::printf("| %s%s", cell.c_str(), cell.empty() ? "" : " ");
    std::printf("|\n");
  }
}

std::vector<Chapter> chapters() {
  Names rest = showcase::allFilters();
  std::vector<Chapter> all;
  const auto take = [&](const std::string& title, const Names& names) {
    Chapter chapter{title};
    for (const std::string& name : names)
      if (std::erase(rest, name)) chapter.filters.push_back(name);
    if (!chapter.filters.empty()) all.push_back(chapter);
  };
  for (const char* kind : kKinds) take(VLFilter::localizedNameForCategory(kind), VLFilter::filterNamesInCategory(kind));
  take("Other", VLFilter::filterNamesInCategories({}));
  take("Not listed", Names(rest));

  // A family's sheet goes where most of its filters are.
  std::map<std::string, std::vector<int>> counts;
  for (const showcase::Line& line : showcase::lines())
    for (size_t i = 0; i < all.size(); i++) {
      counts[line.family].resize(all.size());
      counts[line.family][i] += std::ranges::count(all[i].filters, line.filter);
    }
  for (const auto& [family, count] : counts)
    all[size_t(std::ranges::max_element(count) - count.begin())].sheets.push_back(family);
  return all;
}

}  // namespace

int main() {
  const std::vector<Chapter> all = chapters();
  std::printf("%s\n", kIntroduction);
  for (const Chapter& chapter : all) {
    std::printf("- **%s:**", chapter.title.c_str());
    for (const std::string& name : chapter.filters) std::printf(" [%s](#%s)", name.c_str(), name.c_str());
    std::printf("\n");
  }
  for (const Chapter& chapter : all) {
    std::printf("\n## %s\n", chapter.title.c_str());
    if (&chapter == &all.back())
      std::printf("Steps of other filters and of the features. Their names find them all the same.\n");
    for (const std::string& family : chapter.sheets)
      std::printf("\n![%s](pictures/filters/%s.jpg)\n", family.c_str(), family.c_str());
    for (const std::string& name : chapter.filters) printFilter(name);
  }
}
