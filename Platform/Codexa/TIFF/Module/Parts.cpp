#include "Parts.h"

#include <algorithm>
#include <charconv>
#include <string>
#include <string_view>

#include "Basework/Formats/BigEndian.h"
#include "Codexa/Budget.h"

namespace {

codexa::File partOf(TIFF* t, codexa::File file, uint32_t index) {
  const uint64_t place = TIFFGetStrileOffset(t, index), length = TIFFGetStrileByteCount(t, index);
  return place < file.size() ? file.subspan(place, std::min<uint64_t>(length, file.size() - place)) : codexa::File();
}

// Whether a part has LERC's old format, which TIFF files don't use. Its decoder reads beyond the end of the data, and
// may divide by zero or allocate a huge image. If the part is also compressed by DEFLATE or Zstandard, its first bytes
// are decompressed as the strip of a small TIFF file.
bool isOldLERC(TIFF* t, codexa::File part, uint16_t fillOrder) {
  constexpr std::string_view kOld = "CntZImage";
  int packed = LERC_ADD_COMPRESSION_NONE;
  TIFFGetField(t, TIFFTAG_LERC_ADD_COMPRESSION, &packed);
  std::vector<uint8_t> file;
  Stream output{.output = &file};
  if (const TIFFFile strip = openStream(output)) {
    const auto set = [&](uint32_t tag, auto value) { TIFFSetField(strip.get(), tag, value); };
    set(TIFFTAG_IMAGEWIDTH, static_cast<uint32_t>(kOld.size()));
    set(TIFFTAG_IMAGELENGTH, 1);
    set(TIFFTAG_BITSPERSAMPLE, 8);
    set(TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
    set(TIFFTAG_FILLORDER, fillOrder);
    set(TIFFTAG_COMPRESSION, packed == LERC_ADD_COMPRESSION_DEFLATE ? COMPRESSION_ADOBE_DEFLATE
                             : packed == LERC_ADD_COMPRESSION_ZSTD  ? COMPRESSION_ZSTD
                                                                    : COMPRESSION_NONE);
    TIFFWriteRawStrip(strip.get(), 0, const_cast<uint8_t*>(part.data()), static_cast<tmsize_t>(part.size()));
  }
  std::string beginning(kOld.size(), 0);
  Stream input{file};
  const TIFFFile strip = openStream(input);
  return !strip || TIFFReadEncodedStrip(strip.get(), 0, beginning.data(), std::ssize(beginning)) < 0 ||
         beginning == kOld;
}

// Checks a part's JBIG header: its size, and that it has one plane, because libtiff would only show the first.
bool fits(TIFF* t, codexa::File part, uint16_t fillOrder, uint32_t width, uint32_t height) {
  constexpr size_t kPlanes = 2, kWidth = 4, kHeight = 8, kSize = 20;
  if (part.size() < kSize) return false;
  std::array<uint8_t, kSize> head;
  std::ranges::copy(part.first(kSize), head.begin());
  if (TIFFIsMSB2LSB(t) == (fillOrder == FILLORDER_MSB2LSB)) TIFFReverseBits(head.data(), kSize);
  return head[kPlanes] == 1 && BWBigNumber(head, kWidth) <= width && BWBigNumber(head, kHeight) <= height;
}

// Whether a JPEG part has Huffman codes. Arithmetic ones take a hundred times as long, and need no data.
bool isUsualJPEG(codexa::File part) {
  size_t at = 2;
  while (at + 4 <= part.size() && part[at] == 0xFF) {
    const uint8_t kind = part[at + 1];
    if (kind >= 0xC0 && kind <= 0xC2) return true;
    if (kind < 0xC0 || (kind > 0xC4 && kind < 0xDB)) return false;  // also markers without a length
    at += kind == 0xFF ? 1 : 2 + BWBigNumber(part.subspan(at + 2, 2), 0, 2);
  }
  return part.empty();
}

}  // namespace

std::optional<double> blankOfPartLeftOut(TIFF* t, uint32_t index) {
  if (TIFFGetStrileOffset(t, index) != 0 || TIFFGetStrileByteCount(t, index) != 0) return {};
  constexpr uint32_t kNoValue = 42113, kLongest = 64;  // GDAL_NODATA: a number as text
  uint32_t length = 0;
  const char* text = nullptr;
  double value = 0;
  if (TIFFGetField(t, kNoValue, &length, &text) && text)
    std::from_chars(text, text + std::min(length, kLongest), value);
  return value;
}

bool arePartsSound(TIFF* t, codexa::File file, uint32_t width, uint32_t height) {
  uint16_t compression = COMPRESSION_NONE, fillOrder = FILLORDER_MSB2LSB;
  TIFFGetFieldDefaulted(t, TIFFTAG_COMPRESSION, &compression);
  TIFFGetFieldDefaulted(t, TIFFTAG_FILLORDER, &fillOrder);
  const bool isLERC = compression == COMPRESSION_LERC, isJBIG = compression == COMPRESSION_JBIG;
  const uint32_t count = TIFFIsTiled(t) ? TIFFNumberOfTiles(t) : TIFFNumberOfStrips(t);
  uint16_t planar = PLANARCONFIG_CONTIG;
  TIFFGetFieldDefaulted(t, TIFFTAG_PLANARCONFIG, &planar);
  // libtiff would decode all strips before each one again.
  if (compression == COMPRESSION_OJPEG && planar == PLANARCONFIG_SEPARATE) return false;
  uint32_t leftOut = 0;
  while (leftOut < count && blankOfPartLeftOut(t, leftOut)) leftOut++;
  if (leftOut == count) return false;  // without any strip or tile, the file was never finished
  if (fillOrder == FILLORDER_MSB2LSB && compression == COMPRESSION_NONE) return true;
  // Parts are read from end to end, and thousands may refer to the same bytes. Compressed ones get a smaller budget,
  // because unpacking a byte of xz or WebP can take a microsecond.
  constexpr size_t kLook = 256;  // reading the header of a LERC part costs as much as so many bytes
  codexa::Budget budget(file.size(), compression == COMPRESSION_NONE ? 16 << 20 : 1 << 20);
  for (uint32_t i = 0; i < count; i++) {
    const codexa::File part = partOf(t, file, i);
    if (!budget.spend(part.size() + (isLERC ? kLook : 0)) || (compression == COMPRESSION_JPEG && !isUsualJPEG(part)) ||
        (isLERC && !part.empty() && isOldLERC(t, part, fillOrder)) ||
        (isJBIG && !fits(t, part, fillOrder, width, height)))
      return false;
  }
  return true;
}
