// Reading an image file of any kind gives an image or an error.
#include <cstdlib>

#include "Codexa/ImageSource.h"
#include "Mediary/DepthData.h"

// Opens the bytes as an image source and reads at most three of its images: properties, full
// picture, two thumbnails and depth data.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Ref<BWError> error;
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(data, size), nullptr, &error);
  for (size_t i = 0; i < std::min<size_t>(LXImageSourceGetCount(source), 3); i++) {
    LXImageSourceCopyPropertiesAtIndex(source, i);
    error = nullptr;
    const auto image = LXImageSourceCreateImageAtIndex(source, i, nullptr, &error);
    // Exactly one of image and error must be set. The error was cleared before the call, so it
    // can't stem from an earlier image.
    if (!image == !error) std::abort();
    LXImageSourceCreateThumbnailAtIndex(source, i);
    LXImageSourceCreateThumbnailAtIndex(source, i, {{kLXImageSourceThumbnailMaxPixelSize, 8}});
    RQFDepthDataFromDictionary(LXImageSourceCopyAuxiliaryDataInfoAtIndex(source, i, kLXImageAuxiliaryDataTypeDepth));
  }
  return 0;
}
