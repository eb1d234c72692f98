#include "Codexa/Metadata/FileMetadata.h"

#include <algorithm>
#include <cmath>

#include "Basework/Log.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/Notes.h"
#include "Codexa/Metadata/PhotoResources.h"
#include "Codexa/Metadata/PressProperties.h"
#include "Codexa/Metadata/SharedTexts.h"

static LXOldTexts oldTextsOf(const LXWrittenPicture& p) {
  return LXFindOldTexts(*p.properties, LXTagsWithProperties(p.properties));
}

std::vector<uint8_t> LXResourcesForFile(const LXWrittenPicture& p) {
  const auto record = p.record();
  if (!record) return {};
  using enum LXDrawingsThatHold;
  auto resources = LXResourcesForFile(record->resources, !p.isWholeAndUnturned() ? None
                                                         : p.hasItsFirstSize()   ? All
                                                                                 : InShares);
  const auto press = LXPressRecordOf(resources);
  auto old = oldTextsOf(p).pressFields;
  old.insert(old.end(), std::begin(kLXPressPreviewFields), std::end(kLXPressPreviewFields));
  const auto kept = LXPressRecordWithout(press, old);
  if (kept.size() == press.size()) return resources;
  auto changed = LXResourcesWithoutPressRecord(resources);
  if (const auto block = LXResourcesWithPressRecord(kept); !kept.empty())
    changed.insert(changed.end(), block.begin(), block.end());
  return changed;
}

LXFileTexts LXTextsForFile(const LXWrittenPicture& p) {
  const auto record = p.record();
  if (!record) return {};
  LXFileTexts texts = record->texts;
  const auto old = oldTextsOf(p).keywords;
  std::erase_if(texts, [&](const LXFileText& t) { return std::ranges::count(old, t.keyword); });
  return texts;
}

LXImageMetadataTag::Children LXTextPropertiesForFile(const LXWrittenPicture& p,
                                                     const LXImageMetadataTag::Children& there, bool withComments) {
  constexpr uint16_t kNote = 0x9286, kDate = 0x9003;
  LXFileTexts texts = LXTextsForFile(p);
  if (texts.empty()) return {};
  // Programs take a comment in XMP for a copy of the one in the Exif tags, and some show it instead.
  const LXTagBlock tags = LXTagsForFile(p);
  const auto note = tags.exif.find(kNote);
  withComments &= note == tags.exif.end() || LXTextOfNote(note->second.bytes, tags.bigEndian) == "";
  std::erase_if(texts, [&](const LXFileText& t) {
    return (t.keyword == kLXCommentKeyword && !withComments) ||
           (t.keyword == kLXDateKeyword && tags.exif.contains(kDate));
  });
  return LXPropertiesOfTexts(texts, there);
}

LXTagsAndXMP LXTagsAndXMPForFile(const LXWrittenPicture& p) {
  LXTagsAndXMP all;
  if (const LXTagBlock tags = LXTagsForFile(p); !tags.isEmpty()) all.tags = LXWriteTags(tags);
  auto properties = LXXMPPropertiesForFile(p);
  std::ranges::move(LXPropertiesOfPressRecord(LXPressRecordOf(LXResourcesForFile(p)), properties),
                    std::back_inserter(properties));
  std::ranges::move(LXTextPropertiesForFile(p, properties), std::back_inserter(properties));
  all.xmp = LXXMPForFile(p, properties);
  return all;
}

int LXQualityForFile(const LXWrittenPicture& p, int fallback) {
  const auto given = (*p.properties)[kLXImageDestinationLossyCompressionQuality];
  if (!given) return fallback;
  const double quality = given->doubleValue();
  if (quality > 1)
    BWLog("codexa", "quality").log(BWLog::Error, "The quality of a file goes from 0 to 1; %g counts as 1.", quality);
  return static_cast<int>(std::lround(100 * std::clamp(quality, 0.0, 1.0)));
}
