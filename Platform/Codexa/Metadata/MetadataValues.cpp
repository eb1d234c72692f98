#include <algorithm>

#include "Codexa/Metadata.h"

namespace {

using Values = std::vector<std::pair<std::string_view, std::string_view>>;  // texts by path
using Kind = LXImageMetadataTag::Kind;

struct Builder {
  std::string_view space, prefix;

  // In face regions, areas and dimensions are types that several standards share. Other programs look for their fields
  // in the namespaces of these types.
  Builder forFieldsOf(std::string_view name) const {
    if (space != "http://www.metadataworkinggroup.com/schemas/regions/") return *this;
    if (name == "Area") return {"http://ns.adobe.com/xmp/sType/Area#", "stArea"};
    if (name == "AppliedToDimensions") return {"http://ns.adobe.com/xap/1.0/sType/Dimensions#", "stDim"};
    return *this;
  }

  // Groups the values by the start of their paths, up to one of the characters in `ends`. Keeps their order.
  static std::vector<std::pair<std::string_view, Values>> grouped(const Values& values, const char* ends) {
    std::vector<std::pair<std::string_view, Values>> groups;
    for (auto& [path, text] : values) {
      const size_t end = std::min(path.find_first_of(ends), path.size());
      const auto name = path.substr(0, end);
      auto group = std::find_if(groups.begin(), groups.end(), [&](auto& g) { return g.first == name; });
      if (group == groups.end()) group = groups.insert(group, {name, {}});
      group->second.push_back({path.substr(end), text});
    }
    return groups;
  }

  // Builds a tag. The rest of its values' paths begins with "[0]" or ".Field", or is empty.
  Ref<LXImageMetadataTag> tag(std::string_view name, const Values& values) const {
    LXImageMetadataTag::Content c{space, prefix, name};
    const std::string_view rest = values[0].first;
    if (rest.starts_with('[')) {
      c.kind = Kind::Sequence;
      for (auto& [index, inside] : grouped(values, "]")) {
        Values element = inside;
        for (auto& value : element) value.first.remove_prefix(!value.first.empty());
        c.children.push_back(tag(name, element));
      }
    } else if (rest.starts_with('.')) {
      c.kind = Kind::Structure;
      Values fields = values;
      for (auto& value : fields) value.first.remove_prefix(!value.first.empty());
      c.children = forFieldsOf(name).tags(fields);
    } else {
      c.text = values[0].second;
    }
    return make<LXImageMetadataTag>(std::move(c));
  }

  LXImageMetadataTag::Children tags(const Values& values) const {
    LXImageMetadataTag::Children tags;
    for (auto& [name, inside] : grouped(values, ".[")) tags.push_back(tag(name, inside));
    return tags;
  }
};

}  // namespace

Ref<LXImageMetadata> LXImageMetadataCreateWithValues(std::string_view space, std::string_view prefix,
                                                     const std::vector<std::pair<std::string, std::string>>& values) {
  return make<LXImageMetadata>(Builder{space, prefix}.tags({values.begin(), values.end()}));
}
