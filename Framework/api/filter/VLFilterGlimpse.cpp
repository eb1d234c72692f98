// Describes a filter and its inputs on a page for people.
#include "Basework/AttributedString.h"
#include "Velorin/VLFilter.h"

Ref<BWAttributedString> VLFilter::debugGlimpseObject() const {
  if (isNil()) return nullptr;
  static const auto &kBold = *new Ref<BWDictionary>({{"bold", true}}),
                    &kCode = *new Ref<BWDictionary>({{"code", true}});
  std::vector<BWAttributedString::Run> runs{{isa().name, kBold}};
  const auto add = [&](std::string text, const Ref<BWDictionary>& style = nullptr) {
    runs.push_back({std::move(text), style});
  };
  add("\n" + localizedDescriptionForFilterName(name()) + "\n\n");

  const auto all = attributes();
  if (const auto categories = as<BWArray>((*all)[kVLAttributeFilterCategories])) {
    constexpr std::string_view kPrefix = "VLCategory";
    add("Categories:");
    for (const auto& c : *categories)
      if (const std::string word = c->description(); word.starts_with(kPrefix)) add(" " + word.substr(kPrefix.size()));
    add("\n");
  }
  for (const auto& key : inputKeys()) {
    const auto input = as<BWDictionary>((*all)[key]);
    add("\n");
    add(key, kCode);
    if (const auto className = (*input)[kVLAttributeClass]) {
      add(" (");
      add(className->description(), kCode);
      add(")");
    }
    add("\n");
    if (const auto text = (*input)[kVLAttributeDescription]) add(text->description() + "\n");
    constexpr std::pair<const char*, const char*> kValues[] = {{kVLAttributeDefault, "Default: "},
                                                               {kVLAttributeMin, "Min: "},
                                                               {kVLAttributeMax, "Max: "},
                                                               {kVLAttributeSliderMin, "Slider Min: "},
                                                               {kVLAttributeSliderMax, "Slider Max: "}};
    for (const auto& [attribute, label] : kValues)
      if (const auto value = (*input)[attribute]) add(label + value->description() + "\n");
  }
  return make<BWAttributedString>(std::move(runs));
}
