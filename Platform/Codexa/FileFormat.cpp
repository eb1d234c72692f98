/*
 * Lists the supported formats with their functions to detect, open and write, and wraps byte
 * vectors as data.
 */
#include "Codexa/FileFormat.h"

std::span<const LXFileFormat> LXFileFormats() {
  static constexpr LXFileFormat formats[] = {
      {kLXImageTypePNG, &LXIsPNG, &LXOpenPNG, &LXWritePNG},
      {kLXImageTypeJPEG, &LXIsJPEG, &LXOpenJPEG, &LXWriteJPEG},
      {kLXImageTypeTIFF, &LXIsTIFF, &LXOpenTIFF, &LXWriteTIFF},
      {kLXImageTypeHEIC, &LXIsHEIF, &LXOpenHEIF, &LXWriteHEIF},
      {kLXImageTypeOpenEXR, &LXIsEXR, &LXOpenEXR, &LXWriteEXR},
  };
  return formats;
}

// The callback holds the shared pointer, so the vector lives as long as the callback does.
Ref<BWData> LXDataWithVector(std::vector<uint8_t> bytes) {
  const auto kept = std::make_shared<const std::vector<uint8_t>>(std::move(bytes));
  return BWData::withBytesNoCopy(kept->data(), kept->size(), [kept] {});
}
