// An image that is written to a file, compared to how it was in the file that it comes from. Internal to Codexa.
#pragma once
#include "Codexa/ImageDestination.h"
#include "Codexa/Metadata/FileRecord.h"

struct LXWrittenPicture {
  Ref<BWDictionary> properties;
  size_t width = 0, height = 0;
  Ref<LXColorSpace> colorSpace;

  Ref<LXFileRecord> record() const;  // the metadata of its file; nil if it comes from none
  bool hasItsFirstSize() const;
  // How the image was rotated or mirrored since its file was read, as an Exif orientation. If the properties don't
  // tell, that is the file's orientation if the image has none any more.
  int turn() const;
  bool isCropped() const;
  // The size alone doesn't tell: a cropped image may have been enlarged again.
  bool isWholeAndUnturned() const { return turn() == 1 && !isCropped(); }
  bool liesAsInItsFile() const { return hasItsFirstSize() && isWholeAndUnturned(); }
};

LXWrittenPicture LXPictureOf(const LXImageDestination&);
// The properties, with the two resolutions exchanged if the image was rotated by 90° since its file was read.
Ref<BWDictionary> LXPropertiesAsItLies(const LXWrittenPicture&);
