/*
 * Turns IPTC records into XMP properties or plain texts, and copies records without chosen fields.
 * Whatever reads a record goes through forEachField, which walks the bytes and stops at the first
 * field that is damaged. textsOf picks the texts of one field number, propertiesOf builds a tag
 * from them for each row of kProperties, and dateOf adds the creation date.
 * LXPropertiesOfPressRecord then compares these tags with the XMP that is already there and
 * returns just those that add something.
 */
#include "Codexa/Metadata/PressProperties.h"

#include <algorithm>
#include <set>

#include "Codexa/Metadata/FileTexts.h"

namespace {

using Tag = LXImageMetadataTag;
using Kind = Tag::Kind;

constexpr const char *kDublinCore = "http://purl.org/dc/elements/1.1/",
                     *kPhotoshop = "http://ns.adobe.com/photoshop/1.0/",
                     *kPress = "http://iptc.org/std/Iptc4xmpCore/1.0/xmlns/";
// The kind decides how a repeated field is stored: a plain text takes the first occurrence, while
// the other kinds get one child for each. The order of the rows is the order of the resulting
// tags.
constexpr LXPressProperty kProperties[] = {{5, kDublinCore, "dc", "title", Kind::Alternatives},
                                           {25, kDublinCore, "dc", "subject", Kind::Bag},
                                           {80, kDublinCore, "dc", "creator", Kind::Sequence},
                                           {116, kDublinCore, "dc", "rights", Kind::Alternatives},
                                           {120, kDublinCore, "dc", "description", Kind::Alternatives},
                                           {10, kPhotoshop, "photoshop", "Urgency"},
                                           {15, kPhotoshop, "photoshop", "Category"},
                                           {20, kPhotoshop, "photoshop", "SupplementalCategories", Kind::Bag},
                                           {40, kPhotoshop, "photoshop", "Instructions"},
                                           {85, kPhotoshop, "photoshop", "AuthorsPosition"},
                                           {90, kPhotoshop, "photoshop", "City"},
                                           {95, kPhotoshop, "photoshop", "State"},
                                           {101, kPhotoshop, "photoshop", "Country"},
                                           {103, kPhotoshop, "photoshop", "TransmissionReference"},
                                           {105, kPhotoshop, "photoshop", "Headline"},
                                           {110, kPhotoshop, "photoshop", "Credit"},
                                           {115, kPhotoshop, "photoshop", "Source"},
                                           {122, kPhotoshop, "photoshop", "CaptionWriter"},
                                           {92, kPress, "Iptc4xmpCore", "Location"},
                                           {100, kPress, "Iptc4xmpCore", "CountryCode"}};
// These two aren't in the table because dateOf has to combine them into one property.
constexpr uint8_t kDate = 55, kTime = 60;

// Calls f with each field's number, its text, and all of its bytes.
template <class F>
void forEachField(std::span<const uint8_t> record, F f) {
  constexpr uint8_t kMark = 0x1C, kApplication = 2;
  constexpr size_t kLong = 0x8000, kMostDigits = 4;
  // A header takes five bytes: the mark, the record's number, the field's number and a length of
  // two bytes, high byte first. Asking for all five here also keeps the subtractions from
  // record.size() below from wrapping around.
  while (record.size() >= 5 && record[0] == kMark) {
    size_t length = size_t{record[3]} << 8 | record[4], start = 5;
    // For example, 0x8002 followed by 01 00 means two length bytes, thus a text of 256 bytes that
    // starts at offset 7.
    if (length >= kLong) {  // extended length: the lower bits tell how many bytes it takes
      const size_t digits = length - kLong;
      // Compares with the bytes that remain instead of adding to start, so a huge length can't
      // overflow. With four digits at most, the length stays within 32 bits.
      if (digits > kMostDigits || digits > record.size() - start) break;
      length = 0;
      for (const uint8_t digit : record.subspan(start, digits)) length = length << 8 | digit;
      start += digits;
    }
    if (length > record.size() - start) break;
    const std::string_view text(reinterpret_cast<const char*>(record.data()) + start, length);
    // Fields of other records are passed as number 0, because their numbers have other meanings.
    // They match no row of the table, and LXPressRecordWithout keeps them unless 0 is among the
    // fields to remove.
    f(record[1] == kApplication ? record[2] : 0, text, record.first(start + length));
    record = record.subspan(start + length);
  }
}

std::vector<std::string> textsOf(std::span<const uint8_t> record, uint8_t wanted) {
  std::vector<std::string> texts;
  forEachField(record, [&](uint8_t field, std::string_view text, auto) {
    if (field == wanted) texts.push_back(LXTextInUTF8(text));
  });
  return texts;
}

// 20261227 and 130500+0100 become 2026-12-27T13:05:00+01:00. Parts that aren't known are zeros, and left out.
std::string dateOf(std::span<const uint8_t> record) {
  const auto dates = textsOf(record, kDate), times = textsOf(record, kTime);
  const auto isNumber = [](std::string_view t) { return t.find_first_not_of("0123456789") == t.npos; };
  // The year must be known, as nothing can be told without it. If a record repeats the date, the
  // first one counts.
  if (dates.empty() || dates[0].size() != 8 || !isNumber(dates[0]) || dates[0].starts_with("0000")) return "";
  std::string date = dates[0].substr(0, 4);
  // The month is at 4 and the day at 6. 20261200 gives 2026-12 and returns before the time is
  // looked at, so a time only ever follows a complete day.
  for (const size_t at : {4, 6}) {
    if (dates[0].substr(at, 2) == "00") return date;
    date += "-" + dates[0].substr(at, 2);
  }
  // Six digits, one character for the sign and four digits of the zone make 11. A time in another
  // form is dropped, but the date stays.
  if (times.empty() || times[0].size() != 11 || !isNumber(times[0].substr(0, 6)) || !isNumber(times[0].substr(7)))
    return date;
  const std::string& t = times[0];
  // The five characters from 4 are the seconds, the sign and the zone's hours: 00+01 in
  // 130500+0100. The zone's minutes follow from 9.
  return date + "T" + t.substr(0, 2) + ":" + t.substr(2, 2) + ":" + t.substr(4, 5) + ":" + t.substr(9);
}

Tag::Children propertiesOf(std::span<const uint8_t> record) {
  Tag::Children tags;
  for (const auto& [field, space, prefix, name, kind] : kProperties) {
    const auto texts = textsOf(record, field);
    if (texts.empty()) continue;
    Tag::Content property{space, prefix, name, kind, kind == Kind::Text ? texts[0] : "", {}, ""};
    // Marks the entry as the default language, by which readers of alternatives find it.
    const char* language = kind == Kind::Alternatives ? "x-default" : "";
    if (kind != Kind::Text)
      for (const std::string& text : texts)
        property.children.push_back(make<Tag>(Tag::Content{space, prefix, name, Kind::Text, text, {}, language}));
    tags.push_back(make<Tag>(std::move(property)));
  }
  if (const std::string date = dateOf(record); !date.empty())
    tags.push_back(make<Tag>(Tag::Content{kPhotoshop, "photoshop", "DateCreated", Kind::Text, date, {}, ""}));
  return tags;
}

// Returns a new list: first the entries of `list` in their order, then those of `others` that it
// lacks. Neither argument is changed.
Ref<Tag> completed(const Tag& list, const Tag& others) {
  const auto& [space, prefix, name, kind, text, children, language] = list.content();
  Tag::Content all{space, prefix, name, Kind::Bag, "", children};
  // A property that was written as a single text becomes the first entry of the new list, so it
  // isn't lost.
  if (!list.isArray()) all.children = {make<Tag>(Tag::Content{space, prefix, name, Kind::Text, text})};
  // The set holds views, not copies, so the tags' texts have to outlive it. New entries are added
  // to it as well, which drops keywords that the record itself repeats.
  std::set<std::string_view> texts;
  for (const auto& tag : all.children) texts.insert(tag->text());
  for (const auto& other : others.children()) {
    const auto next = texts.lower_bound(other->text());  // texts that begin with this one are sorted right behind it
    if (next != texts.end() && LXIsCutFrom(other->text(), *next)) continue;
    texts.insert(next, other->text());
    all.children.push_back(other);
  }
  return make<Tag>(std::move(all));
}

}  // namespace

std::span<const LXPressProperty> LXPressProperties() { return kProperties; }

Tag::Children LXPropertiesOfPressRecord(std::span<const uint8_t> record, const Tag::Children& there) {
  Tag::Children wanted;
  for (auto& tag : propertiesOf(record)) {
    // The namespace and the name identify a property; the prefix doesn't matter.
    const auto same =
        std::ranges::find_if(there, [&](auto& t) { return t->space() == tag->space() && t->name() == tag->name(); });
    // A missing property is taken over whole and a bag is completed. For the other kinds, what is
    // there wins over the record.
    if (same == there.end())
      wanted.push_back(tag);
    else if (tag->kind() == Kind::Bag)
      wanted.push_back(completed(**same, *tag));
  }
  return wanted;
}

std::string LXPressTextOf(std::span<const uint8_t> record, uint8_t field) {
  return LXJoinedTexts(textsOf(record, field));
}

std::vector<uint8_t> LXPressRecordWithout(std::span<const uint8_t> record, std::span<const uint8_t> fields) {
  std::vector<uint8_t> kept;
  // Copies each kept field with its header, so the result is a record again. Bytes behind the
  // point where the walk stops aren't copied.
  forEachField(record, [&](uint8_t field, auto, std::span<const uint8_t> whole) {
    if (!std::ranges::count(fields, field)) kept.insert(kept.end(), whole.begin(), whole.end());
  });
  return kept;
}

std::string LXJoinedTexts(std::span<const std::string> texts) {
  std::string all;
  // The separator depends on what was joined so far: "" and "a" give "a", but "a", "" and "b" give
  // "a; ; b".
  for (const std::string& text : texts) all += (all.empty() ? "" : "; ") + text;
  return all;
}

std::optional<std::string> LXTextOfProperty(const Ref<BWObject>& value) {
  const auto isText = [](const Ref<BWObject>& o) { return o->isKindOf<BWString>() || o->isKindOf<BWNumber>(); };
  if (isText(value)) return value->description();
  std::vector<std::string> texts;
  // Entries that are neither texts nor numbers are skipped. An empty text still counts as a text,
  // so it gives "" and not nullopt.
  for (auto& item : *as<BWArray>(value))
    if (isText(item)) texts.push_back(item->description());
  return texts.empty() ? std::nullopt : std::optional(LXJoinedTexts(texts));
}

bool LXIsCutFrom(std::string_view text, std::string_view whole) {
  // Counted in bytes. A beginning of 31 bytes or more is taken for a cut text, while a shorter one
  // has to be equal: "Paris" isn't cut from "Paris in spring".
  constexpr size_t kShortestField = 32;
  return text == whole || (text.size() >= kShortestField - 1 && whole.starts_with(text));
}
