// The metadata that files of all formats get. Internal to Codexa.
#pragma once
#include "Codexa/Metadata/WrittenPicture.h"

// Whether the Exif tags say that an image is in Adobe RGB. Cameras say it nowhere else.
bool LXTagsTellAdobeRGB(const LXTagBlock&);

// The image's Exif tags, adapted to the file that is written; empty if there are none.
LXTagBlock LXTagsForFile(const LXWrittenPicture&);
// The image's XMP. Properties in `ofTheFile` replace others of the same name. Nil if there are
// none, or if they can't be written.
Ref<BWData> LXXMPForFile(const LXWrittenPicture&, const LXImageMetadataTag::Children& ofTheFile = {});
LXImageMetadataTag::Children LXXMPPropertiesForFile(const LXWrittenPicture&);
// XMP that couldn't be parsed, as the original file had it. Nil if the image or its tags were changed since,
// because this XMP may describe them.
Ref<BWData> LXUnreadXMPForFile(const LXWrittenPicture&);
void LXTellOfLostXMP();  // logs that XMP which couldn't be parsed is left out
// Image resource blocks (PhotoResources.h); empty if there are none.
std::vector<uint8_t> LXResourcesForFile(const LXWrittenPicture&);
LXFileTexts LXTextsForFile(const LXWrittenPicture&);
// Returns the texts of LXTextsForFile as XMP properties, for formats that can't store them otherwise. Texts that the
// Exif tags or `there` contain already are left out. JPEG files store comments themselves, so they pass false for
// `withComments`.
LXImageMetadataTag::Children LXTextPropertiesForFile(const LXWrittenPicture&, const LXImageMetadataTag::Children& there,
                                                     bool withComments = true);

// For formats that only have Exif and XMP: captions, keywords and comments become XMP.
struct LXTagsAndXMP {
  std::vector<uint8_t> tags;
  Ref<BWData> xmp;
};
LXTagsAndXMP LXTagsAndXMPForFile(const LXWrittenPicture&);
// The quality from 0 to 100; `fallback` if the properties have none.
int LXQualityForFile(const LXWrittenPicture&, int fallback);
