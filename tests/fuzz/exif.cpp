// Blocks of Exif tags, alone or in the segments of a JPEG file. Tags that were read can be written, and read again.
#include <cstdlib>

#include "Codexa/JPEG/JPEGSegments.h"
#include "Codexa/Metadata/ExifProperties.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  LXJPEGSegments segments;
  LXReadJPEGSegments({data, size}, segments);
  LXPicturesBehindJPEG({data, size}, segments.pictureIndex);
  LXReadTags({data, size}, 2);

  LXFileInfo info;
  info.tags = LXReadTags({data, size});
  const LXTagBlock kept = LXTagsWithProperties(LXPropertiesOf(info, 0));
  const std::vector<uint8_t> written = LXWriteTags(kept);
  const LXTagBlock again = LXReadTags(written);
  if (again.main.size() != kept.main.size() || again.gps.size() != kept.gps.size() ||
      again.maker.size() < kept.maker.size())
    std::abort();
  return 0;
}
