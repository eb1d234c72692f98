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
constexpr std::string_view kDublinCore = "http://purl.org/dc/elements/1.1/", kBasic = "http://ns.adobe.com/xap/1.0/",
                           kPhotoshop = "http://ns.adobe.com/photoshop/1.0/",
                           kCamera = "http://ns.adobe.com/exif/1.0/aux/";

// Tags that other places repeat. The press has the day and the time apart.
constexpr struct {
  LXTagDirectory LXTagBlock::* directory;
  uint16_t tag;
  std::string_view space, property;
  bool isDate = false;
  uint8_t pressDay = 0, pressTime = 0;
} kRepeated[] = {{&LXTagBlock::exif, 0x9003, kPhotoshop, "DateCreated", true, 55, 60},
                 {&LXTagBlock::exif, 0x9004, kBasic, "CreateDate", true, 62, 63},
                 {&LXTagBlock::main, 0x0132, kBasic, "ModifyDate", true},
                 {&LXTagBlock::main, 0x0131, kBasic, "CreatorTool"},
                 {&LXTagBlock::exif, 0xA430, kCamera, "OwnerName"},
                 {&LXTagBlock::exif, 0xA431, kCamera, "SerialNumber"},
                 {&LXTagBlock::exif, 0xA434, kCamera, "Lens"},
                 {&LXTagBlock::exif, 0xA435, kCamera, "LensSerialNumber"}};

std::string textOf(const LXTagDirectory& tags, uint16_t tag) {
  const auto found = tags.find(tag);
  if (found == tags.end()) return "";
  const auto& bytes = found->second.bytes;
  return LXTextInUTF8({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

std::string textOf(const Ref<LXImageMetadata>& xmp, std::string_view space, std::string_view name) {
  for (const auto& tag : xmp->tags()) {
    if (tag->space() != space || tag->name() != name) continue;
    std::vector<std::string> texts{tag->text()};
    if (tag->isArray()) texts.clear();
    for (const auto& child : tag->children()) texts.push_back(child->text());
    return LXJoinedTexts(texts);
  }
  return "";
}

// Of 2026:12:27 13:05:00 as of 2026-12-27T13:05:00.25+01:00, without what follows the seconds.
std::string digitsOf(std::string_view date) {
  constexpr size_t kDay = 10;
  std::string digits(date.substr(0, date.find_first_of("+-.Z", kDay)));
  std::erase_if(digits, [](char c) { return c < '0' || c > '9'; });
  return digits;
}

void findOldRepeats(const BWDictionary& properties, const LXFileRecord& before, const LXTagBlock& tags,
                    LXOldTexts& old) {
  const auto xmp = as<LXImageMetadata>(properties[kLXImagePropertyMetadata]);
  const auto press = LXPressRecordOf(before.resources);
  for (const auto& r : kRepeated) {
    const bool isMain = r.directory == &LXTagBlock::main;
    if (!properties[isMain ? kLXImagePropertyTIFFDictionary : kLXImagePropertyExifDictionary]) continue;
    const std::string text = textOf(before.tags.*r.directory, r.tag);
    if (text.empty() || text == textOf(tags.*r.directory, r.tag)) continue;
    const auto repeats = [&](const std::string& other) {
      const std::string digits = digitsOf(other);
      return r.isDate ? !digits.empty() && digitsOf(text).starts_with(digits) : other == text;
    };
    if (repeats(textOf(xmp, r.space, r.property))) old.properties.emplace_back(r.space, r.property);
    if (r.pressDay && repeats(LXPressTextOf(press, r.pressDay)))
      old.pressFields.insert(old.pressFields.end(), {r.pressDay, r.pressTime});
  }
}

}  // namespace

bool LXOldTexts::has(const LXImageMetadataTag& tag) const {
  return std::ranges::count(properties, std::pair<std::string_view, std::string_view>(tag.space(), tag.name())) > 0;
}

LXOldTexts LXFindOldTexts(const BWDictionary& properties, const LXTagBlock& tags) {
  LXOldTexts old;
  const auto record = as<LXFileRecord>(properties[kLXImagePropertyFileRecord]);
  if (!record) return old;
  const LXFileRecord& before = *record;
  const auto xmp = as<LXImageMetadata>(properties[kLXImagePropertyMetadata]);
  const bool hasTags = bool(properties[kLXImagePropertyTIFFDictionary]);
  const auto press = LXPressRecordOf(before.resources);
  for (const auto& s : kShared) {
    const std::string tag = textOf(before.tags.main, s.tag), property = textOf(before.xmp, kDublinCore, s.property);
    const bool tagChanged = hasTags && tag != textOf(tags.main, s.tag);
    const bool propertyChanged = xmp && property != textOf(xmp, kDublinCore, s.property);
    if (!tagChanged && !propertyChanged) continue;
    // Cameras put their own name where people expect a caption: beside another text it stays. Alone it would hide the
    // new one from programs that look there first.
    if ((tag == property || property.empty()) && !tagChanged) old.tags.push_back(s.tag);
    if (tag == property && !propertyChanged) old.properties.emplace_back(kDublinCore, s.property);
    // The other places can't be seen among the properties.
    const auto isCopy = [&](const std::string& text) { return propertyChanged || LXIsCutFrom(text, tag); };
    std::string inWindows = textOf(before.tags.main, s.windowsTag);
    std::erase(inWindows, '\0');  // two bytes a letter
    if (isCopy(inWindows)) old.tags.push_back(s.windowsTag);
    if (isCopy(LXPressTextOf(press, s.pressField))) old.pressFields.push_back(s.pressField);
    for (const auto& t : before.texts)
      if (t.keyword == s.keyword && isCopy(LXTextInUTF8(t.text))) old.keywords.push_back(s.keyword);
  }
  findOldRepeats(properties, before, tags, old);
  return old;
}
