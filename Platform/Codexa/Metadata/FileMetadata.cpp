#include "Codexa/Metadata/FileMetadata.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "Basework/Log.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/Notes.h"
#include "Codexa/Metadata/PhotoResources.h"
#include "Codexa/Metadata/PressProperties.h"

namespace {

using Tag = LXImageMetadataTag;

std::vector<uint8_t> resourcesForFile(const LXWrittenPicture& p, const LXOldTexts& outdated) {
  using enum LXDrawingsThatHold;
  auto resources = LXResourcesForFile(p.record()->resources, !p.isWholeAndUnturned() ? None
                                                             : p.hasItsFirstSize()   ? All
                                                                                     : InShares);
  const auto press = LXPressRecordOf(resources);
  auto old = outdated.pressFields;
  old.insert(old.end(), std::begin(kLXPressPreviewFields), std::end(kLXPressPreviewFields));
  const auto kept = LXPressRecordWithout(press, old);
  if (kept.size() == press.size()) return resources;
  auto changed = LXResourcesWithoutPressRecord(resources);
  if (const auto block = LXResourcesWithPressRecord(kept); !kept.empty())
    changed.insert(changed.end(), block.begin(), block.end());
  return changed;
}

// Moves the IPTC record to the XMP properties. Of those with the same name the last one stays, because a completed list
// of keywords replaces the shorter one.
void movePressRecord(LXFileMetadata& m) {
  std::ranges::move(LXPropertiesOfPressRecord(LXPressRecordOf(m.resources), m.properties),
                    std::back_inserter(m.properties));
  m.resources.clear();
  std::set<std::pair<std::string_view, std::string_view>> names;
  std::ranges::reverse(m.properties);
  std::erase_if(m.properties, [&](const auto& tag) { return !names.emplace(tag->space(), tag->name()).second; });
  std::ranges::reverse(m.properties);
}

// Moves texts that the format can't store to the XMP properties, unless the Exif tags or the XMP have them already.
void moveTexts(LXFileMetadata& m, LXStoredApart apart) {
  constexpr uint16_t kNote = 0x9286, kDate = 0x9003;
  // Programs take a comment in XMP for a copy of the one in the Exif tags, and some show it instead.
  const auto note = m.tags.exif.find(kNote);
  const bool hasNote = note != m.tags.exif.end() && LXTextOfNote(note->second.bytes, m.tags.bigEndian) != "";
  LXFileTexts others;
  std::erase_if(m.texts, [&](const LXFileText& t) {
    const bool isComment = t.keyword == kLXCommentKeyword;
    if (isComment ? apart.comments : apart.otherTexts) return false;
    if (!(isComment && hasNote) && !(t.keyword == kLXDateKeyword && m.tags.exif.contains(kDate))) others.push_back(t);
    return true;
  });
  std::ranges::move(LXPropertiesOfTexts(others, m.properties), std::back_inserter(m.properties));
}

// Returns the length of XMP that has only this property, or SIZE_MAX if XMP can't contain it.
size_t sizeInXMP(const Ref<Tag>& property) {
  const auto xmp = LXImageMetadataCreateXMPData(make<LXImageMetadata>(Tag::Children{property}));
  return xmp ? xmp->length() : SIZE_MAX;
}

// Calls f with the size and the name of each tag, property and text, and erases those for which it returns true.
template <class F>
void eraseParts(LXFileMetadata& m, F f) {
  for (LXTagDirectory* tags : {&m.tags.main, &m.tags.exif, &m.tags.gps, &m.tags.interoperability, &m.tags.maker})
    std::erase_if(*tags, [&](const auto& tag) { return f(tag.second.bytes.size(), bwFormat("tag %#x", tag.first)); });
  std::erase_if(m.properties, [&](const auto& property) { return f(sizeInXMP(property), property->name()); });
  std::erase_if(m.texts, [&](const LXFileText& text) { return f(text.text.size(), text.keyword); });
  if (f(m.resources.size(), "IPTC")) m.resources.clear();
  if (f(m.unreadXMP->length(), "XMP")) m.unreadXMP = nullptr;
}

// A file gets at most 4 MB of metadata, or twice the length of the file that the image was read from. If there is more,
// the largest parts are left out. Otherwise a small file with packed metadata could fill each file written from it.
void leaveOutLargest(LXFileMetadata& m, size_t lengthRead) {
  // Photos that were edited for years have 1 MB, but a diagram's PNG file may consist almost entirely of its document.
  const size_t most = std::max<size_t>(4 << 20, 2 * lengthRead);
  std::vector<size_t> sizes;
  eraseParts(m, [&](size_t size, const std::string&) { return sizes.push_back(size), false; });
  std::ranges::sort(sizes);
  size_t sum = 0;
  const auto tooLarge = std::ranges::find_if(sizes, [&](size_t size) { return size > most || (sum += size) > most; });
  if (tooLarge == sizes.end()) return;
  size_t count = 0;
  std::string name;
  eraseParts(m, [&](size_t size, const std::string& part) {
    if (size < *tooLarge) return false;
    count++;
    name = part;
    return true;
  });
  BWLog("codexa", "metadata")
      .log(BWLog::Error,
           "%zu parts of the metadata, such as \"%s\", are too large for a new file, or can't stand in XMP, and are "
           "left out.",
           count, name);
}

}  // namespace

LXFileMetadata LXMetadataForFile(const LXWrittenPicture& p, LXStoredApart apart) {
  const LXOldTexts old = LXFindOldTexts(*p.properties, LXTagsWithProperties(p.properties));
  LXFileMetadata m;
  m.tags = LXTagsForFile(p);
  m.properties = LXXMPPropertiesForFile(p, m.tags, old);
  const auto record = p.record();
  if (record) {
    m.unreadXMP = LXUnreadXMPForFile(p);
    m.resources = resourcesForFile(p, old);
    m.texts = record->texts;
    std::erase_if(m.texts, [&](const LXFileText& t) { return std::ranges::count(old.keywords, t.keyword); });
  }
  if (!apart.resources) movePressRecord(m);
  moveTexts(m, apart);
  leaveOutLargest(m, record ? record->fileLength : 0);
  return m;
}

Ref<BWData> LXFileMetadata::xmp() const {
  if (properties.empty()) return unreadXMP;
  if (unreadXMP) LXTellOfLostXMP();
  return LXImageMetadataCreateXMPData(make<LXImageMetadata>(properties));
}

int LXQualityForFile(const LXWrittenPicture& p, int fallback) {
  const auto given = (*p.properties)[kLXImageDestinationLossyCompressionQuality];
  if (!given) return fallback;
  const double quality = given->doubleValue();
  if (quality > 1)
    BWLog("codexa", "quality").log(BWLog::Error, "The quality of a file goes from 0 to 1; %g counts as 1.", quality);
  return static_cast<int>(std::lround(100 * std::clamp(quality, 0.0, 1.0)));
}
