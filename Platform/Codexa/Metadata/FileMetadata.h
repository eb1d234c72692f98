// The metadata that files of all formats get. Internal to Codexa.
#pragma once
#include "Codexa/Metadata/SharedTexts.h"
#include "Codexa/Metadata/WrittenPicture.h"

// Whether the Exif tags say that an image is in Adobe RGB. Cameras say it nowhere else.
bool LXTagsTellAdobeRGB(const LXTagBlock&);

// What a format can store beside Exif tags and XMP.
struct LXStoredApart {
  bool resources = false, comments = false, otherTexts = false;
};

// An image's metadata, adapted to the file that is written. What the format can't store apart is among the XMP
// properties.
struct LXFileMetadata {
  LXTagBlock tags;
  LXImageMetadataTag::Children properties;
  // XMP that couldn't be parsed, as the original file had it. Nil if the image or its tags were changed since, because
  // this XMP may describe them.
  Ref<BWData> unreadXMP;
  std::vector<uint8_t> resources;  // image resource blocks: see PhotoResources.h
  LXFileTexts texts;

  Ref<BWData> xmp() const;  // the properties, or else the unread XMP; nil if there are none
};
LXFileMetadata LXMetadataForFile(const LXWrittenPicture&, LXStoredApart = {});
void LXTellOfLostXMP();  // logs that XMP which couldn't be parsed is left out

// The quality from 0 to 100; `fallback` if the properties have none.
int LXQualityForFile(const LXWrittenPicture&, int fallback);

// Parts of LXMetadataForFile.
LXTagBlock LXTagsForFile(const LXWrittenPicture&);
LXImageMetadataTag::Children LXXMPPropertiesForFile(const LXWrittenPicture&, const LXTagBlock& tagsForFile,
                                                    const LXOldTexts&);
Ref<BWData> LXUnreadXMPForFile(const LXWrittenPicture&);
