/*
 * Compares what a file told when it was read with what the image's properties tell now, and lists
 * the places that still repeat the former text. kPlaces says where each thing may stand, and Told
 * reads any of these places as text, once for the file's record and once for the new tags.
 * LXFindOldTexts takes each changed place and judges the other places of the same thing by it. It
 * only returns lists; leaving the copies out is up to the caller.
 */
#include "Codexa/Metadata/SharedTexts.h"

#include <algorithm>
#include <set>

#include "Codexa/ImageProperties.h"
#include "Codexa/Metadata/DatesInText.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/Notes.h"
#include "Codexa/Metadata/PhotoResources.h"
#include "Codexa/Metadata/PressProperties.h"

namespace {

constexpr std::string_view kDublinCore = "http://purl.org/dc/elements/1.1/", kBasic = "http://ns.adobe.com/xap/1.0/",
                           kPhotoshop = "http://ns.adobe.com/photoshop/1.0/",
                           kCamera = "http://ns.adobe.com/exif/1.0/aux/";

// What a file tells in several places. Dates first.
enum Thing {
  // repeats() compares everything up to Modified as dates. Another date has to be added before it,
  // and anything else behind it.
  Taken,
  Digitized,
  Modified,
  Title,
  Caption,
  Author,
  Rights,
  Keywords,
  Note,
  Stars,
  Program,
  Owner,
  Camera,
  Lens,
  LensNumber
};
// The order matters: isTold in LXFindOldTexts has one entry for each of these, and whatever comes
// after XMP is a place that the image's properties don't show.
enum In { Main, Exif, XMP, Windows, Press, Keyword };  // camera tags, XMP, tags of Windows, IPTC, texts of PNG files

struct Place {
  Thing thing;
  In in;
  uint16_t number = 0;  // of an Exif tag or an IPTC field
  uint16_t more = 0;    // the tag with a date's zone; the field with the day of a time
  std::string_view space = {}, name = {};
  bool isCode = false;  // a code that can't be compared with texts, so any change outdates it
};
// Namespaces are compared as exact texts, so the one of Microsoft is listed both with and without
// its final slash.
constexpr Place kPlaces[] = {
    {Title, XMP, 0, 0, kDublinCore, "title"},
    {Title, Windows, 0x9C9B},
    {Title, Press, 5},
    {Title, Keyword, 0, 0, {}, "Title"},
    {Caption, XMP, 0, 0, kDublinCore, "description"},
    {Caption, Main, 0x010E},
    {Caption, Press, 120},
    {Caption, Keyword, 0, 0, {}, "Description"},
    {Author, XMP, 0, 0, kDublinCore, "creator"},
    {Author, Main, 0x013B},
    {Author, Windows, 0x9C9D},
    {Author, Press, 80},
    {Author, Keyword, 0, 0, {}, "Author"},
    {Rights, XMP, 0, 0, kDublinCore, "rights"},
    {Rights, Main, 0x8298},
    {Rights, Press, 116},
    {Rights, Keyword, 0, 0, {}, "Copyright"},
    {Keywords, XMP, 0, 0, kDublinCore, "subject"},
    {Keywords, Windows, 0x9C9E, 0, {}, {}, true},
    {Keywords, Press, 25, 0, {}, {}, true},
    {Note, Exif, 0x9286},
    {Note, Windows, 0x9C9C},
    {Note, Keyword, 0, 0, {}, kLXCommentKeyword},
    {Stars, XMP, 0, 0, kBasic, "Rating"},
    {Stars, Main, 0x4746, 0, {}, {}, true},
    {Stars, Main, 0x4749, 0, {}, {}, true},
    {Stars, XMP, 0, 0, "http://ns.microsoft.com/photo/1.0/", "Rating", true},
    {Stars, XMP, 0, 0, "http://ns.microsoft.com/photo/1.0", "Rating", true},
    {Taken, Exif, 0x9003, 0x9011},
    {Taken, XMP, 0, 0, kPhotoshop, "DateCreated"},
    {Taken, XMP, 0, 0, kLXExifSpace, "DateTimeOriginal"},
    {Taken, Press, 55},
    {Taken, Press, 60, 55},
    {Taken, Keyword, 0, 0, {}, kLXDateKeyword},
    {Digitized, Exif, 0x9004, 0x9012},
    {Digitized, XMP, 0, 0, kBasic, "CreateDate"},
    {Digitized, XMP, 0, 0, kLXExifSpace, "DateTimeDigitized"},
    {Digitized, Press, 62},
    {Digitized, Press, 63, 62},
    {Modified, Main, 0x0132, 0x9010},
    {Modified, XMP, 0, 0, kBasic, "ModifyDate"},
    {Modified, XMP, 0, 0, kLXTIFFSpace, "DateTime"},
    {Program, Main, 0x0131},
    {Program, XMP, 0, 0, kBasic, "CreatorTool"},
    {Owner, Exif, 0xA430},
    {Owner, XMP, 0, 0, kCamera, "OwnerName"},
    {Camera, Exif, 0xA431},
    {Camera, XMP, 0, 0, kCamera, "SerialNumber"},
    {Lens, Exif, 0xA434},
    {Lens, XMP, 0, 0, kCamera, "Lens"},
    {LensNumber, Exif, 0xA435},
    {LensNumber, XMP, 0, 0, kCamera, "LensSerialNumber"},
};

// XMP properties in which photo catalogues repeat keywords, with the albums above them: "Places|Garden".
constexpr std::pair<std::string_view, std::string_view> kAlbums[] = {
    {"http://ns.adobe.com/lightroom/1.0/", "hierarchicalSubject"},
    {"http://www.digikam.org/ns/1.0/", "TagsList"},
    {"http://ns.microsoft.com/photo/1.0/", "LastKeywordXMP"},
    {"http://ns.microsoft.com/photo/1.0/", "LastKeywordIPTC"},
    {"http://ns.microsoft.com/photo/1.0", "LastKeywordXMP"},
    {"http://ns.microsoft.com/photo/1.0", "LastKeywordIPTC"},
    {"http://ns.iview-multimedia.com/mediapro/1.0/", "CatalogSets"}};

using Texts = std::vector<std::string>;

// The texts in all languages, the default one first. The texts of a list are joined.
Texts textsOf(const LXImageMetadataTag::Children& xmp, std::string_view space, std::string_view name) {
  // The result is never empty: a missing property, or a list without entries, gives one empty
  // text. Callers rely on this when they take element 0.
  for (const auto& tag : xmp) {
    if (tag->space() != space || tag->name() != name) continue;
    if (!tag->isArray() && tag->children().empty()) return {tag->text()};
    const bool inLanguages = tag->kind() == LXImageMetadataTag::Kind::Alternatives;
    Texts texts;
    // The first pass finds just the default language, the second one all the rest. For other lists
    // the first pass finds nothing, and the second keeps their order.
    for (const bool first : {true, false})
      for (const auto& child : tag->children())
        if ((inLanguages && child->language() == "x-default") == first) texts.push_back(child->text());
    // The entries of a list are compared as one text, because a single Exif tag or PNG text holds
    // all the authors, separated in the same way.
    if (!inLanguages || texts.empty()) return {LXJoinedTexts(texts)};
    return texts;
  }
  return {""};
}

// One state of the file's texts. It refers to the tags, the IPTC record and the PNG texts without
// owning them, so it must not outlive them.
struct Told {
  const LXTagBlock& tags;
  LXImageMetadataTag::Children xmp;
  std::span<const uint8_t> press;
  const LXFileTexts& texts;

  Texts at(const Place& p) const {
    if (p.in == XMP) return textsOf(xmp, p.space, p.name);
    // A time of day alone can't be compared with a full date, so its day is put in front: 20261227
    // and 130500+0100 become one text.
    if (p.in == Press)
      return {(p.more ? LXPressTextOf(press, static_cast<uint8_t>(p.more)) : "") +
              LXPressTextOf(press, static_cast<uint8_t>(p.number))};
    // The zone is always looked up among the Exif tags, even for Modified, whose date itself is in
    // the main directory.
    if (p.in != Keyword) return {tag(p, p.number) + (p.more ? tag({p.thing, Exif}, p.more) : "")};
    const auto found = std::ranges::find(texts, p.name, &LXFileText::keyword);
    if (found == texts.end()) return {""};
    // The date in such a text can be in another form, so it is extracted first. If the keyword
    // occurs several times, the first text counts.
    return {p.thing == Taken ? LXDateInText(found->text) : LXTextInUTF8(found->text)};
  }

 private:
  std::string tag(const Place& p, uint16_t number) const {
    const auto& directory = p.in == Exif ? tags.exif : tags.main;
    const auto found = directory.find(number);
    if (found == directory.end()) return "";
    const auto& bytes = found->second.bytes;
    // Has to come before the test for notes: the comment of Windows is a note as well, but its
    // bytes are UTF-16 like those of the other Windows tags.
    if (p.in == Windows) return LXTextOfUTF16(bytes, false);
    if (p.thing == Note) return LXTextOfNote(bytes, tags.bigEndian).value_or("");
    return LXTextInUTF8({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  }
};

// Returns single keywords in sorted order, which std::ranges::includes needs below.
std::set<std::string> keywordsOf(const LXImageMetadataTag::Children& xmp) {
  std::set<std::string> keywords;
  for (const auto& tag : xmp)
    if (tag->space() == kDublinCore && tag->name() == "subject")
      for (const auto& keyword : tag->children()) keywords.insert(keyword->text());
  return keywords;
}

// Returns the digits of a date, so that 2026:12:27 13:05:00+01:00 and 2026-12-27T13:05:00.25+01:00 are equal.
std::string digitsOf(std::string date) {
  // Makes UTC equal to a zone that is written as +00:00.
  if (date.ends_with('Z')) date.replace(date.size() - 1, 1, "+0000");
  // Removes the point and the digits behind it. If nothing follows them, the count is larger than
  // the rest of the text, and erase stops at its end.
  if (const size_t point = date.find('.'); point != date.npos)
    date.erase(point, date.find_first_not_of("0123456789", point + 1) - point);
  std::string digits;
  // Signs count only behind the day, where they belong to the zone. The hyphens of 2026-12-27 are
  // at 4 and 7, so they are left out, and the result is 20261227130500+0100.
  for (size_t i = 0; i < date.size(); i++)
    if ((date[i] >= '0' && date[i] <= '9') || (i > 10 && (date[i] == '+' || date[i] == '-'))) digits += date[i];
  return digits;
}

bool repeats(const Place& place, const std::string& copy, const std::string& text) {
  // Without this, two places that are both empty would count as copies of each other.
  if (copy.empty() || text.empty()) return false;
  if (place.thing > Modified) return copy == text || LXIsCutFrom(copy, text);
  const std::string a = digitsOf(copy), b = digitsOf(text);
  // Either date may be the less precise one: 20261227 repeats 20261227130500+0100, and so does a
  // time without its zone. A text without digits has to be excluded, because every text starts
  // with an empty one.
  return !a.empty() && !b.empty() && (a.starts_with(b) || b.starts_with(a));
}

}  // namespace

std::string LXTextOfXMP(const Ref<LXImageMetadata>& xmp, std::string_view space, std::string_view name) {
  return textsOf(xmp->tags(), space, name)[0];
}

bool LXOldTexts::has(const LXImageMetadataTag& tag) const {
  return std::ranges::count(properties, std::pair<std::string_view, std::string_view>(tag.space(), tag.name())) > 0;
}

LXOldTexts LXFindOldTexts(const BWDictionary& properties, const LXTagBlock& tags) {
  LXOldTexts old;
  const auto record = as<LXFileRecord>(properties[kLXImagePropertyFileRecord]);
  // Without the record of the file there is nothing to compare with, so nothing counts as
  // outdated.
  if (!record) return old;
  const auto xmp = as<LXImageMetadata>(properties[kLXImagePropertyMetadata]);
  const auto press = LXPressRecordOf(record->resources);
  // Both states share the IPTC record and the PNG texts, as the properties can't change these.
  // Such places can be outdated, but never changed.
  const Told before{record->tags, record->xmp->tags(), press, record->texts},
      now{tags, xmp->tags(), press, record->texts};
  // In the order of In. The last three are false because the properties don't show these places.
  const bool isTold[] = {bool(properties[kLXImagePropertyTIFFDictionary]),
                         bool(properties[kLXImagePropertyExifDictionary]),
                         bool(xmp),
                         false,
                         false,
                         false};
  const auto isChanged = [&](const Place& p) { return isTold[p.in] && before.at(p) != now.at(p); };
  // An unchanged copy is outdated if it repeats the old text. If there was no text before, the new one replaces all
  // copies. A changed Dublin Core property also replaces different texts in places that the image's properties don't
  // show, because applications can't change them there.
  const auto isOld = [&](const Place& copy, const Place& changed) {
    const Texts were = before.at(changed), are = now.at(changed), here = before.at(copy);
    const auto isIn = [&](const Texts& texts) {
      return std::ranges::any_of(
          here, [&](auto& h) { return std::ranges::any_of(texts, [&](auto& t) { return repeats(copy, h, t); }); });
    };
    const bool replacesAll = were[0].empty() || (changed.space == kDublinCore && copy.in > XMP);
    // A copy that already has the new text stays. If a caption changes from Garden to Garden in
    // May, an IPTC field with Garden is old, as it repeats the former text and is too short to be
    // a cut form of the new one.
    return copy.isCode || (!isIn(are) && (replacesAll || isIn(were)));
  };
  for (const Place& changed : kPlaces) {
    if (!isChanged(changed)) continue;
    for (const Place& copy : kPlaces) {
      // A place that the application changed itself is never outdated, even if its text differs
      // from the other changed one. This also keeps `changed` from being compared with itself.
      if (copy.thing != changed.thing || isChanged(copy) || !isOld(copy, changed)) continue;
      // A place can be listed several times if more than one other place was changed, and even if
      // the file doesn't have it. The lists tell what to leave out, not what exists.
      if (copy.in == Main || copy.in == Windows) old.tags.push_back(copy.number);
      if (copy.in == XMP) old.properties.emplace_back(copy.space, copy.name);
      if (copy.in == Press) old.pressFields.push_back(static_cast<uint8_t>(copy.number));
      if (copy.in == Keyword) old.keywords.push_back(copy.name);
    }
  }
  // Only a removed keyword matters here, since it would live on in the albums; added ones leave
  // them alone. Album properties that were changed as well are kept.
  if (xmp && !std::ranges::includes(keywordsOf(now.xmp), keywordsOf(before.xmp)))
    for (const auto& [space, name] : kAlbums)
      if (textsOf(before.xmp, space, name) == textsOf(now.xmp, space, name)) old.properties.emplace_back(space, name);
  // Here any change or removal in XMP outdates the IPTC field, whatever its text was. The Dublin
  // Core properties are left out because kPlaces covers them.
  for (const auto& p : LXPressProperties())  // cities, headlines and so on
    if (xmp && p.space != kDublinCore &&
        textsOf(before.xmp, p.space, p.name)[0] != textsOf(now.xmp, p.space, p.name)[0])
      old.pressFields.push_back(p.field);
  return old;
}
