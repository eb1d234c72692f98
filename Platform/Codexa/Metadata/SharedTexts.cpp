#include "Codexa/Metadata/SharedTexts.h"

#include <algorithm>

#include "Codexa/ImageProperties.h"
#include "Codexa/Metadata/DatesInText.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/Notes.h"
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
                           kCamera = "http://ns.adobe.com/exif/1.0/aux/",
                           kWindowsPhoto = "http://ns.microsoft.com/photo/1.0/",
                           kWindowsPhotoOfOthers = "http://ns.microsoft.com/photo/1.0";

// Tags that other places repeat. Dates have their zone and the fraction of their second in further tags of the
// camera's; the press has the day and the time apart.
struct Repeat {
  LXTagDirectory LXTagBlock::* directory;
  uint16_t tag;
  std::string_view space, property;
  uint16_t zone = 0, fraction = 0;
  uint8_t pressDay = 0, pressTime = 0;
  std::string_view keyword = {};
};
constexpr Repeat kRepeated[] = {
    {&LXTagBlock::exif, 0x9003, kPhotoshop, "DateCreated", 0x9011, 0x9291, 55, 60, kLXDateKeyword},
    {&LXTagBlock::exif, 0x9004, kBasic, "CreateDate", 0x9012, 0x9292, 62, 63},
    {&LXTagBlock::main, 0x0132, kBasic, "ModifyDate", 0x9010, 0x9290},
    {&LXTagBlock::exif, 0x9003, kLXExifSpace, "DateTimeOriginal", 0x9011, 0x9291},
    {&LXTagBlock::exif, 0x9004, kLXExifSpace, "DateTimeDigitized", 0x9012, 0x9292},
    {&LXTagBlock::main, 0x0132, kLXTIFFSpace, "DateTime", 0x9010, 0x9290},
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

// Those of all languages, first the one for readers of any other. A list is one text.
std::vector<std::string> textsOf(const Ref<LXImageMetadata>& xmp, std::string_view space, std::string_view name) {
  for (const auto& tag : xmp->tags()) {
    if (tag->space() != space || tag->name() != name) continue;
    if (!tag->isArray() && tag->children().empty()) return {tag->text()};
    const bool inLanguages = tag->kind() == LXImageMetadataTag::Kind::Alternatives;
    std::vector<std::string> texts;
    for (const bool first : {true, false})
      for (const auto& child : tag->children())
        if ((inLanguages && child->language() == "x-default") == first) texts.push_back(child->text());
    if (!inLanguages || texts.empty()) return {LXJoinedTexts(texts)};
    return texts;
  }
  return {""};
}

// Of 2026:12:27 13:05:00 as of 2026-12-27T13:05:00.25+01:00, without what follows the seconds.
std::string digitsOf(std::string_view date) {
  constexpr size_t kDay = 10;
  std::string digits(date.substr(0, date.find_first_of("+-.Z", kDay)));
  std::erase_if(digits, [](char c) { return c < '0' || c > '9'; });
  return digits;
}

// The 25 and the +01:00 of such a date.
std::pair<std::string, std::string> afterSeconds(const std::string& date) {
  constexpr size_t kSeconds = 19;
  if (date.size() <= kSeconds) return {};
  const size_t zone = std::min(date.find_first_of("+-Z", kSeconds), date.size());
  return {date[kSeconds] == '.' ? date.substr(kSeconds + 1, zone - kSeconds - 1) : "", date.substr(zone)};
}

// Such a tag as the file had it and as it is to be, from which follows what is old of its copies.
struct RepeatedTag {
  const Repeat& row;
  const LXTagBlock &before, &tags;
  const bool hasCameraTags;  // or nothing is said of them
  const std::string text = textOf(before.*row.directory, row.tag), newText = textOf(tags.*row.directory, row.tag);
  const bool isDate = row.zone, isFirst = text.empty(), changed = text != newText;

  bool mayHaveOldCopies() const { return isFirst ? isDate && changed : isDate || changed; }
  // The copy tells what the tag told. A first date takes the place of another that only the copies told.
  bool isRepeatedBy(const std::string& copy) const {
    if (!isDate) return copy == text;
    const std::string digits = digitsOf(copy);
    return !digits.empty() && (isFirst ? !digitsOf(newText).starts_with(digits) : digitsOf(text).starts_with(digits));
  }
  // Somebody changed the zone or the fraction of the date, and the copy tells another.
  bool isOldPart(uint16_t part, const std::string& told) const {
    const std::string now = textOf(tags.exif, part);
    return !told.empty() && hasCameraTags && textOf(before.exif, part) != now && told != now;
  }
  bool isOldCopy(const std::string& copy) const {
    const auto [fraction, zone] = afterSeconds(copy);
    return isRepeatedBy(copy) && (changed || isOldPart(row.zone, zone) || isOldPart(row.fraction, fraction));
  }
};

void findOldRepeats(const BWDictionary& properties, const LXFileRecord& before, const LXTagBlock& tags,
                    LXOldTexts& old) {
  const auto xmp = as<LXImageMetadata>(properties[kLXImagePropertyMetadata]);
  const auto press = LXPressRecordOf(before.resources);
  const bool hasMainTags = bool(properties[kLXImagePropertyTIFFDictionary]),
             hasCameraTags = bool(properties[kLXImagePropertyExifDictionary]);
  for (const Repeat& r : kRepeated) {
    const RepeatedTag tag{r, before.tags, tags, hasCameraTags};
    if (!(r.directory == &LXTagBlock::main ? hasMainTags : hasCameraTags) || !tag.mayHaveOldCopies()) continue;
    const std::string told = LXTextOfXMP(xmp, r.space, r.property);
    const bool cameWithTag = tag.isFirst && told != LXTextOfXMP(before.xmp, r.space, r.property);
    if (!cameWithTag && tag.isOldCopy(told)) old.properties.emplace_back(r.space, r.property);
    for (const auto& t : before.texts) {
      if (t.keyword != r.keyword) continue;
      const std::string date = LXDateInText(t.text);
      if (date.empty() ? tag.changed : tag.isOldCopy(date)) old.keywords.push_back(r.keyword);
    }
    if (!r.pressDay) continue;
    const std::string time = LXPressTextOf(press, r.pressTime);  // 130500+0100
    if (!tag.isRepeatedBy(LXPressTextOf(press, r.pressDay) + (tag.isFirst ? time.substr(0, 6) : ""))) continue;
    const std::string zone = time.size() == 11 ? time.substr(6).insert(3, ":") : "";
    if (tag.changed) old.pressFields.push_back(r.pressDay);
    if (tag.changed || tag.isOldPart(r.zone, zone)) old.pressFields.push_back(r.pressTime);
  }
}

// Notes, which programs for Windows keep as a tag of their own as well, and old ones as the file's comment.
void findOldNotes(const BWDictionary& properties, const LXFileRecord& before, const LXTagBlock& tags, LXOldTexts& old) {
  constexpr uint16_t kNote = 0x9286, kNoteInWindows = 0x9C9C;
  const auto was = before.tags.exif.find(kNote), is = tags.exif.find(kNote);
  if (!properties[kLXImagePropertyExifDictionary] || was == before.tags.exif.end() ||
      (is != tags.exif.end() && is->second == was->second))
    return;
  const auto note = LXTextOfNote(was->second.bytes, before.tags.bigEndian);
  if (!note || note->empty()) return;
  const auto inWindows = before.tags.main.find(kNoteInWindows);
  if (inWindows != before.tags.main.end() && LXTextOfUTF16(inWindows->second.bytes, false) == *note)
    old.tags.push_back(kNoteInWindows);
  for (const auto& t : before.texts)
    if (t.keyword == kLXCommentKeyword && LXTextInUTF8(t.text) == *note) old.keywords.push_back(kLXCommentKeyword);
}

// The stars of a photo, which programs for Windows repeat as a tag, and in hundredths as a tag and a property.
void findOldRating(const LXFileRecord& before, const Ref<LXImageMetadata>& xmp, LXOldTexts& old) {
  constexpr uint16_t kStars = 0x4746, kHundredths = 0x4749;
  const auto isChanged = [&](std::string_view space) {
    return LXTextOfXMP(before.xmp, space, "Rating") != LXTextOfXMP(xmp, space, "Rating");
  };
  if (!xmp || !isChanged(kBasic)) return;
  old.tags.insert(old.tags.end(), {kStars, kHundredths});
  for (const auto space : {kWindowsPhoto, kWindowsPhotoOfOthers})
    if (!isChanged(space)) old.properties.emplace_back(space, "Rating");
}

}  // namespace

std::string LXTextOfXMP(const Ref<LXImageMetadata>& xmp, std::string_view space, std::string_view name) {
  return textsOf(xmp, space, name)[0];
}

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
    const std::string tag = textOf(before.tags.main, s.tag);
    const auto were = textsOf(before.xmp, kDublinCore, s.property);
    const auto are = xmp ? textsOf(xmp, kDublinCore, s.property) : were;
    const bool tagChanged = hasTags && tag != textOf(tags.main, s.tag), propertyChanged = were[0] != are[0];
    if (!tagChanged && were == are) continue;
    // A new translation leaves the text itself as it was, and so its copies.
    const auto isGone = [&](const std::string& text) {
      return std::ranges::count(were, text) > 0 && std::ranges::count(are, text) == 0;
    };
    // Cameras put their own name where people expect a caption: beside another text it stays. Alone it would hide the
    // new one from programs that look there first.
    if ((isGone(tag) || (propertyChanged && were[0].empty())) && !tagChanged) old.tags.push_back(s.tag);
    // A first tag takes the place of what only the others told.
    if ((tag.empty() || std::ranges::count(were, tag)) && were == are)
      old.properties.emplace_back(kDublinCore, s.property);
    // The other places can't be seen among the properties.
    const auto isCopy = [&](const std::string& text) {
      return propertyChanged || isGone(text) || (tagChanged && (tag.empty() || LXIsCutFrom(text, tag)));
    };
    std::string inWindows = textOf(before.tags.main, s.windowsTag);
    std::erase(inWindows, '\0');  // two bytes a letter
    if (isCopy(inWindows)) old.tags.push_back(s.windowsTag);
    if (isCopy(LXPressTextOf(press, s.pressField))) old.pressFields.push_back(s.pressField);
    for (const auto& t : before.texts)
      if (t.keyword == s.keyword && isCopy(LXTextInUTF8(t.text))) old.keywords.push_back(s.keyword);
  }
  for (const auto& p : LXPressProperties())  // cities, headlines and so on
    if (xmp && p.space != kDublinCore && LXTextOfXMP(before.xmp, p.space, p.name) != LXTextOfXMP(xmp, p.space, p.name))
      old.pressFields.push_back(p.field);
  findOldRepeats(properties, before, tags, old);
  findOldNotes(properties, before, tags, old);
  findOldRating(before, xmp, old);
  return old;
}
