/*
 * Turns what a format's reader has gathered in LXFileInfo into the properties an application sees,
 * and into the form of the decoded picture. LXPropertiesOf writes the plain properties first, then
 * adds a file record that keeps tags, XMP, texts and other blocks together with the size, length
 * and resolution they belong to. The resolution and the XMP are settled once and used for both the
 * record and the properties.
 */
#include "Codexa/FileInfo.h"

#include <algorithm>
#include <cmath>

#include "Basework/Log.h"
#include "Codexa/ConvertedPixels.h"
#include "Codexa/DecodedPixels.h"
#include "Codexa/ImageProperties.h"
#include "Codexa/JPEG/LongXMP.h"
#include "Codexa/Metadata.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/Metadata/Regions.h"

// The resolution from the format's own fields. That of the TIFF tags is used if there is no other, or if the
// other is only a rounded copy of it.
static LXResolution resolutionOf(const LXFileInfo& info) {
  // If the tags tell 72.2 and the format's field 72, the field is a rounded copy and 72.2 is used.
  // If the field tells 300 instead, it wins.
  const LXResolution told = LXResolutionOfTags(info.tags.main);
  // JFIF has whole numbers only.
  const bool isRounded = std::round(told.across) == info.dotsPerInchX && std::round(told.down) == info.dotsPerInchY;
  return info.dotsPerInchX > 0 && !isRounded ? LXResolution{info.dotsPerInchX, info.dotsPerInchY} : told;
}

// The stored colours decide first, because `kind` describes the decoded pixels, which may differ
// from those in the file.
static const char* colorModel(const LXFileInfo& info) {
  if (info.colors != LXStoredColors::GrayOrRGB) return info.colors == LXStoredColors::Inks ? "CMYK" : "Lab";
  return info.kind.gray ? kLXImagePropertyColorModelGray : kLXImagePropertyColorModelRGB;
}

// Parses the XMP. If a part can't be parsed, the record keeps its bytes in `unreadXMP`.
static void readXMP(const LXFileInfo& info, LXFileRecord& record) {
  if (info.xmp.empty()) return;
  record.xmp = LXImageMetadataCreateFromXMPData(info.xmp);
  if (!record.xmp) {
    // Empty XMP stands for the unread one: if an application removes it from the properties, `unreadXMP` isn't written.
    record.xmp = make<LXImageMetadata>();
    // Keeps the main part only; `moreXMP` isn't looked at, as it merely continues what couldn't be
    // parsed.
    record.unreadXMP.assign(info.xmp.begin(), info.xmp.end());
  } else if (!info.moreXMP.empty()) {
    const auto more = LXImageMetadataCreateFromXMPData(info.moreXMP);
    record.xmp = LXMetadataWithContinuation(record.xmp, more);
    // The main part has been parsed here, so only the continuation is kept as unread.
    if (!more) record.unreadXMP = info.moreXMP;
  }
  if (!record.unreadXMP.empty())
    BWLog("codexa", "xmp").log(BWLog::Default, "XMP is damaged, or too large, and isn't read.");
}

// A gray picture gets the default gray space even if its tags tell Adobe RGB, which is a space for
// three components.
Ref<LXColorSpace> LXColorSpaceByTags(const LXTagBlock& tags, bool gray) {
  return !gray && LXTagsTellAdobeRGB(tags) ? LXColorSpaceCreateWithName(kLXColorSpaceAdobeRGB1998)
                                           : LXUntaggedColorSpace(gray);
}

Ref<BWDictionary> LXPropertiesOf(const LXFileInfo& info, size_t fileLength) {
  const Ref<BWDictionary> properties = {{kLXImagePropertyPixelWidth, info.width},
                                        {kLXImagePropertyPixelHeight, info.height},
                                        {kLXImagePropertyDepth, info.depth},
                                        {kLXImagePropertyColorModel, colorModel(info)}};
  // These two are set only if true, so a missing property means no.
  if (info.kind.alpha != LXAlpha::None) properties->set(kLXImagePropertyHasAlpha, true);
  if (info.kind.isFloat()) properties->set(kLXImagePropertyIsFloat, true);
  if (const auto name = LXColorSpaceCopyICCProfileDescription(info.colorSpace); !name.empty())
    properties->set(kLXImagePropertyProfileName, name);
  LXAddTagProperties(info.tags, *properties);
  const auto [across, down] = resolutionOf(info);
  if (across > 0) {
    properties->set(kLXImagePropertyDPIWidth, across);
    properties->set(kLXImagePropertyDPIHeight, down);
  }
  // Without any of these there is nothing to carry over to another file, and the properties get no
  // record.
  if (!info.tags.isEmpty() || !info.resources.empty() || !info.xmp.empty() || !info.texts.empty() ||
      !info.scene.empty()) {
    const auto record = make<LXFileRecord>();
    record->tags = LXTagsWithoutForm(info.tags);
    record->resources = info.resources;
    record->texts = info.texts;
    // Sets `record->xmp`, which the metadata and the regions below are taken from.
    readXMP(info, *record);
    record->scene = info.scene;
    record->width = info.width;
    record->height = info.height;
    record->fileLength = fileLength;
    // The resolution chosen above, which may come from the tags, not the format's own fields.
    record->dotsPerInchX = across;
    record->dotsPerInchY = down;
    properties->set(kLXImagePropertyFileRecord, record);
    if (record->xmp) properties->set(kLXImagePropertyMetadata, record->xmp);
    if (const auto regions = LXRegionsOfMetadata(record->xmp))
      properties->set(kLXImagePropertyExifAuxDictionary, BWDictionary::of({{"Regions", regions}}));
  }
  return properties;
}

LXPictureForm LXFormOf(const LXFileInfo& info) {
  return {info.width, info.height, info.kind, LXSpaceOfDecodedPixels(info)};
}
