// Coverage-guided search for image files that break a reader:
//   cmake --preset asan -DVELORIN_FUZZ=ON && ninja -C build/asan fuzz-image-files
//   build/asan/bin/fuzz-image-files -max_total_time=300 -rss_limit_mb=4096 <folder of files>
#include <cstdlib>

#include "Codexa/HEIFBoxes.h"
#include "Codexa/ImageSource.h"
#include "Codexa/JPEGSegments.h"

static void checkOwnReaders(std::span<const uint8_t> bytes) {
  const LXTagBlock tags = LXReadTags(bytes);
  // What is written must mean the same.
  if (!tags.isEmpty()) {
    const LXTagBlock again = LXReadTags(LXWriteTags(tags));
    if (again.main.size() != tags.main.size() || again.gps.size() != tags.gps.size()) std::abort();
  }
  LXJPEGSegments segments;
  LXReadJPEGSegments(bytes, segments);
  LXDescribeHEIFItem(bytes, 0);
  std::vector<uint8_t> copy(bytes.begin(), bytes.end());
  LXRemoveHEIFOrientations(copy);
  const LXHEIFLink link{1, 2, "urn:x"};
  LXCompleteHEIFFile(copy, 1, 5, {&link, 1});
  if (const auto metadata = LXImageMetadataCreateFromXMPData(bytes)) LXImageMetadataCreateXMPData(metadata);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  checkOwnReaders({data, size});
  Ref<BWError> error;
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(data, size), nullptr, &error);
  for (size_t i = 0; i < std::min<size_t>(LXImageSourceGetCount(source), 3); i++) {
    LXImageSourceCopyPropertiesAtIndex(source, i);
    error = nullptr;
    const auto image = LXImageSourceCreateImageAtIndex(source, i, nullptr, &error);
    if (!image == !error) std::abort();
    LXImageSourceCreateThumbnailAtIndex(source, i);
    LXImageSourceCopyAuxiliaryDataInfoAtIndex(source, i, kLXImageAuxiliaryDataTypeDepth);
  }
  return 0;
}
