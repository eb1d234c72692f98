// What is written beside the pixels of every kind of file. For this layer.
#pragma once
#include "Codexa/Metadata/WrittenPicture.h"

// Cameras that take pictures in Adobe RGB say so in these tags only.
bool LXTagsTellAdobeRGB(const LXTagBlock&);

// The picture's camera tags with what holds for the file that is written; empty when there is nothing to tell.
LXTagBlock LXTagsForFile(const LXWrittenPicture&);
// The picture's XMP, with the file's own properties in place of any of the same names; nil when there is none, or it
// can't be written.
Ref<BWData> LXXMPForFile(const LXWrittenPicture&, const LXImageMetadataTag::Children& ofTheFile = {});
LXImageMetadataTag::Children LXXMPPropertiesForFile(const LXWrittenPicture&);
// What couldn't be read of it, as it stood in the photo's file; nil when somebody changed what it may tell.
Ref<BWData> LXUnreadXMPForFile(const LXWrittenPicture&);
void LXTellOfLostXMP();  // in the log
// As PhotoResources.h has them; empty when there are none.
std::vector<uint8_t> LXResourcesForFile(const LXWrittenPicture&);
LXFileTexts LXTextsForFile(const LXWrittenPicture&);
// The same as XMP, for files that have no place for them: those that neither it nor the camera's tags tell already.
// JPEG files have one for comments.
LXImageMetadataTag::Children LXTextPropertiesForFile(const LXWrittenPicture&, const LXImageMetadataTag::Children& there,
                                                     bool withComments = true);

// For what has a place for nothing else: captions, keywords and comments are among the XMP then.
struct LXTagsAndXMP {
  std::vector<uint8_t> tags;
  Ref<BWData> xmp;
};
LXTagsAndXMP LXTagsAndXMPForFile(const LXWrittenPicture&);
// From 0 to 100; the fallback when none was asked for.
int LXQualityForFile(const LXWrittenPicture&, int fallback);
