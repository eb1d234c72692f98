#include "Codexa/StoredMetadata.h"

#include "Basework/Array.h"
#include "Codexa/FileInfo.h"
#include "Codexa/ImageProperties.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Metadata/FileRecord.h"

static constexpr const char *kTags = kLXImagePropertyFileRecord, *kXMP = kLXImagePropertyMetadata, *kTexts = "{Texts}";

// Those of a PNG file that XMP has no name for: each keyword, and its text. Their bytes are in any encoding.
static Ref<BWArray> ownTextsOf(const LXWrittenPicture& picture) {
  auto list = make<BWArray>();
  for (const LXFileText& t : LXTextsForFile(picture))
    if (LXPropertiesOfTexts({t}, {}).empty())
      for (const std::string* part : {&t.keyword, &t.text})
        list->push_back(BWData::withBytes(part->data(), part->size()));
  return list->count() ? list : nullptr;
}

static LXFileTexts restoredTexts(const BWArray& list) {
  LXFileTexts texts;
  const auto part = [&](size_t i) { return as<BWData>(list[i])->text(); };
  for (size_t i = 0; i + 1 < list.count(); i += 2) LXAddText(texts, part(i), part(i + 1));
  return texts;
}

Ref<BWDictionary> LXStoredMetadataOf(const Ref<BWDictionary>& properties, size_t width, size_t height,
                                     const Ref<LXColorSpace>& space) {
  auto stored = make<BWDictionary>();
  for (const auto& [key, value] : *properties)
    if (const auto metadata = as<LXImageMetadata>(value)) stored->set(key, LXImageMetadataCreateXMPData(metadata));
  if ((*properties)[kTags] || (*properties)[kXMP]) {
    const LXWrittenPicture picture{properties, width, height, space};
    const auto [tags, xmp] = LXTagsAndXMPForFile(picture);
    if (!tags.empty()) stored->set(kTags, BWData::withBytes(tags.data(), tags.size()));
    stored->set(kXMP, xmp);
    stored->set(kTexts, ownTextsOf(picture));
  }
  return stored;
}

// The plain properties are those of the picture as it lay in its file. Where it was cropped or made smaller since, the
// tags that tell of places and sizes in it are others, or none.
static void takePlaces(const BWDictionary& told, const BWDictionary& properties) {
  const auto exif = as<BWDictionary>(properties[kLXImagePropertyExifDictionary]);
  for (const char* key : {"SubjectArea", "SubjectLocation", "FocalPlaneXResolution", "FocalPlaneYResolution"})
    if ((*exif)[key]) exif->set(key, (*as<BWDictionary>(told[kLXImagePropertyExifDictionary]))[key]);
}

void LXRestoreMetadata(const BWDictionary& stored, size_t width, size_t height, BWDictionary& properties) {
  for (const auto& [key, value] : stored)
    if (const auto xmp = as<BWData>(value); xmp && key != kTags)
      properties.set(key, LXImageMetadataCreateFromXMPData(*xmp));
  const auto tags = as<BWData>(stored[kTags]), xmp = as<BWData>(stored[kXMP]);
  const auto texts = restoredTexts(*as<BWArray>(stored[kTexts]));
  if (!tags && !xmp && texts.empty()) return;
  // A photo's file and its tags may differ in the resolution. It was read as the file has it.
  const auto [across, down] = LXResolutionOf(properties);
  LXFileInfo info{.width = width, .height = height, .dotsPerInchX = across, .dotsPerInchY = down};
  if (tags) info.tags = LXReadTags(*tags);
  if (xmp) info.xmp = *xmp;
  info.texts = texts;
  const auto told = LXPropertiesOf(info);
  for (const char* key : {kTags, kXMP}) properties.set(key, (*told)[key]);
  if (tags) takePlaces(*told, properties);
}
