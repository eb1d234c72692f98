/*
 * Moves pixels between surfaces and the dictionaries of auxiliary pictures, and turns pictures
 * upright. RQPixelBufferWithInfo checks the sizes that a dictionary claims against the data it
 * holds, then fills a new buffer row by row. RQInfoWithPixelBuffer goes the other way and
 * describes the surface under the same keys, so that its result can be read back.
 */
#include "Mediary/PicturePixels.h"

#include <algorithm>
#include <cstring>

#include "Basework/Data.h"
#include "Codexa/AuxiliaryData.h"

static constexpr const char *kWidth = "Width", *kHeight = "Height", *kBytesPerRow = "BytesPerRow",
                            *kPixelFormat = "PixelFormat";

Ref<DQPixelBuffer> RQPixelBufferWithInfo(const Ref<BWDictionary>& info, std::initializer_list<uint32_t> formats) {
  const auto data = as<BWData>((*info)[kLXImageAuxiliaryDataInfoData]);
  const auto description = as<BWDictionary>((*info)[kLXImageAuxiliaryDataInfoDataDescription]);
  // Negative numbers become 0, which the check below refuses as a size, instead of turning into
  // huge unsigned ones.
  const auto number = [&](const char* key) {
    return static_cast<uint64_t>(std::max((*description)[key]->integerValue(), int64_t{0}));
  };
  const uint64_t width = number(kWidth), height = number(kHeight), rowBytes = number(kBytesPerRow);
  const auto format = static_cast<uint32_t>(number(kPixelFormat));
  // Dividing the length avoids the product of height and rowBytes, which could overflow. With 1000
  // bytes in rows of 64, 15 whole rows fit, so a height of 16 is refused. The last row must be
  // there with its padding.
  if (!width || !height || !rowBytes || height > data->length() / rowBytes ||
      std::find(formats.begin(), formats.end(), format) == formats.end())
    return nullptr;
  // Check the width before memory is allocated for it: a pixel takes at least one byte.
  const auto buffer = width <= rowBytes ? DQPixelBufferCreate(width, height, format) : nullptr;
  if (!buffer) return nullptr;
  const auto& surface = buffer->plexa();
  const uint64_t row = width * PlexaGetBytesPerElement(surface);
  // The exact check has to wait for the surface, which knows the size of an element: 100 pixels of
  // 4 bytes need rows of at least 400 bytes. With shorter ones, the last memcpy would read past
  // the data.
  if (row > rowBytes) return nullptr;
  PlexaLock(surface, 0);
  auto* to = static_cast<uint8_t*>(PlexaGetBaseAddress(surface));
  // Row by row, because the two sides may pad their rows differently.
  for (uint64_t y = 0; y < height; ++y)
    std::memcpy(to + y * PlexaGetBytesPerRow(surface), data->bytes() + y * rowBytes, row);
  PlexaUnlock(surface, 0);
  return buffer;
}

Ref<DQPixelBuffer> RQPixelBufferMadeUpright(const Ref<DQPixelBuffer>& buffer, int orientation) {
  if (!buffer || orientation < 2 || orientation > 8) return buffer;
  const auto& from = buffer->plexa();
  uint64_t width = PlexaGetWidth(from), height = PlexaGetHeight(from);
  // Taken before width and height are swapped, since they index the source.
  const uint64_t lastColumn = width - 1, lastRow = height - 1, element = PlexaGetBytesPerElement(from);
  const bool liesOnItsSide = orientation >= 5;
  if (liesOnItsSide) std::swap(width, height);
  auto upright = DQPixelBufferCreate(width, height, PlexaGetPixelFormat(from));
  if (!upright || PlexaLock(from, kPlexaLockReadOnly) != kPlexaSuccess) return nullptr;
  // These tell whether the source is read backwards along an axis. Orientation 6 lies on its side
  // and is read from the bottom: 4 by 3 pixels become 3 by 4, and the top left one comes from
  // column 0, row 2 of the source.
  const bool fromRight = orientation == 2 || orientation == 3 || orientation == 7 || orientation == 8,
             fromBottom = orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7;
  const auto& to = upright->plexa();
  PlexaLock(to, 0);
  const auto* in = static_cast<const uint8_t*>(PlexaGetBaseAddress(from));
  auto* out = static_cast<uint8_t*>(PlexaGetBaseAddress(to));
  for (uint64_t y = 0; y < height; ++y)
    for (uint64_t x = 0; x < width; ++x) {
      const uint64_t column = liesOnItsSide ? y : x, row = liesOnItsSide ? x : y;
      std::memcpy(out + y * PlexaGetBytesPerRow(to) + x * element,
                  in + (fromBottom ? lastRow - row : row) * PlexaGetBytesPerRow(from) +
                      (fromRight ? lastColumn - column : column) * element,
                  element);
    }
  PlexaUnlock(to, 0);
  PlexaUnlock(from, kPlexaLockReadOnly);
  return upright;
}

Ref<BWDictionary> RQInfoWithPixelBuffer(const Ref<DQPixelBuffer>& buffer, const Ref<BWObject>& metadata) {
  const auto& surface = buffer->plexa();
  if (!surface || PlexaLock(surface, kPlexaLockReadOnly) != kPlexaSuccess) return nullptr;
  const uint64_t rowBytes = PlexaGetBytesPerRow(surface), height = PlexaGetHeight(surface);
  // The padding of the rows goes in too, so the description must give the surface's own bytes per
  // row.
  const auto data = BWData::withBytes(PlexaGetBaseAddress(surface), rowBytes * height);
  PlexaUnlock(surface, kPlexaLockReadOnly);
  return BWDictionary::of(
      {{kLXImageAuxiliaryDataInfoData, data},
       {kLXImageAuxiliaryDataInfoDataDescription, BWDictionary::of({{kWidth, PlexaGetWidth(surface)},
                                                                    {kHeight, height},
                                                                    {kBytesPerRow, rowBytes},
                                                                    {kPixelFormat, PlexaGetPixelFormat(surface)}})},
       {kLXImageAuxiliaryDataInfoMetadata, metadata}});
}
