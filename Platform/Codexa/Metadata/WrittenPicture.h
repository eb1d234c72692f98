// A picture that is written to a file, beside the one that it was in its own. For this layer.
#pragma once
#include "Codexa/ImageDestination.h"
#include "Codexa/Metadata/FileRecord.h"

struct LXWrittenPicture {
  Ref<BWDictionary> properties;
  size_t width = 0, height = 0;
  Ref<LXColorSpace> colorSpace;

  Ref<LXFileRecord> record() const;  // what its file told; nil when it comes from none
  bool hasItsFirstSize() const;
  // How it was turned since it lay as in its file, as an orientation: the one that it had there, if it has none now.
  int turn() const;
  bool isCropped() const;
  // What was cropped may have been enlarged again.
  bool isWholeAndUnturned() const { return turn() == 1 && !isCropped(); }
  bool liesAsInItsFile() const { return hasItsFirstSize() && isWholeAndUnturned(); }
};

LXWrittenPicture LXPictureOf(const LXImageDestination&);
// The properties with the file's resolutions exchanged, if the picture was turned on its side since.
Ref<BWDictionary> LXPropertiesAsItLies(const LXWrittenPicture&);
