#include "Codexa/Metadata/SharedTexts.h"

#include <algorithm>

#include "Codexa/ImageProperties.h"
#include "Codexa/Metadata/PhotoResources.h"
#include "Codexa/Metadata/PressProperties.h"

namespace {

constexpr struct {
  std::string_view property;
  uint16_t tag, windowsTag;  // 0 for none
  uint8_t pressField;
  std::string_view keyword;
} kShared[] = {{"title", 0, 0x9C9B, 5, "Title"},
               {"description", 0x010E, 0, 120, "Description"},
               {"creator", 0x013B, 0x9C9D, 80, "Author"},
               {"rights", 0x8298, 0, 116, "Copyright"},
               {"subject", 0, 0x9C9E, 25, ""}};
constexpr std::string_view kDublinCore = "http://purl.org/dc/elements/1.1/";

std::string textOf(const LXTagDirectory& tags, uint16_t tag) {
  const auto found = tags.find(tag);
  if (found == tags.end()) return "";
  const auto& bytes = found->second.bytes;
  return LXTextInUTF8({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

std::string textOf(const Ref<LXImageMetadata>& xmp, std::string_view name) {
  for (const auto& tag : xmp->tags()) {
    if (tag->space() != kDublinCore || tag->name() != name) continue;
    std::vector<std::string> texts{tag->text()};
    if (tag->isArray()) texts.clear();
    for (const auto& child : tag->children()) texts.push_back(child->text());
    return LXJoinedTexts(texts);
  }
  return "";
}

}  // namespace

bool LXOldTexts::has(const LXImageMetadataTag& tag) const {
  return tag.space() == kDublinCore && std::ranges::count(properties, tag.name());
}

LXOldTexts LXFindOldTexts(const BWDictionary& properties, const LXTagDirectory& tags) {
  LXOldTexts old;
  const auto record = as<LXFileRecord>(properties[kLXImagePropertyFileRecord]);
  if (!record) return old;
  const LXFileRecord& before = *record;
  const auto xmp = as<LXImageMetadata>(properties[kLXImagePropertyMetadata]);
  const bool hasTags = bool(properties[kLXImagePropertyTIFFDictionary]);
  const auto press = LXPressRecordOf(before.resources);
  for (const auto& s : kShared) {
    const std::string tag = textOf(before.tags.main, s.tag), property = textOf(before.xmp, s.property);
    const bool tagChanged = hasTags && tag != textOf(tags, s.tag);
    const bool propertyChanged = xmp && property != textOf(xmp, s.property);
    if (!tagChanged && !propertyChanged) continue;
    // Cameras put their own name where people expect a caption: beside another text it stays. Alone it would hide the
    // new one from programs that look there first.
    if ((tag == property || property.empty()) && !tagChanged) old.tags.push_back(s.tag);
    if (tag == property && !propertyChanged) old.properties.push_back(s.property);
    // The other places can't be seen among the properties.
    const auto isCopy = [&](const std::string& text) { return propertyChanged || LXIsCutFrom(text, tag); };
    std::string inWindows = textOf(before.tags.main, s.windowsTag);
    std::erase(inWindows, '\0');  // two bytes a letter
    if (isCopy(inWindows)) old.tags.push_back(s.windowsTag);
    if (isCopy(LXPressTextOf(press, s.pressField))) old.pressFields.push_back(s.pressField);
    for (const auto& t : before.texts)
      if (t.keyword == s.keyword && isCopy(LXTextInUTF8(t.text))) old.keywords.push_back(s.keyword);
  }
  return old;
}
