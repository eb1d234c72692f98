// HEIF files with many copies of a small image.
#pragma once
#include "client.h"

// Returns a file with this many copies, which share a colour profile. With `levels`, the file's main image is a grid of
// 2 × 2 tiles, which are such grids themselves, down to the copies.
inline Ref<BWData> heifOfCopies(uint32_t copies, uint32_t levels, size_t profileBytes) {
  using namespace std::string_literals;
  // The last three are positions in the list of properties, which count from 1. The size for a
  // level is at kSizes + level.
  constexpr uint32_t kSide = 64, kHEVC = 1, kProfile = 2, kSizes = 3;
  // Writes the lowest `size` bytes, highest first, and drops the rest. So levels above 9 don't
  // fit: 64 << 10 needs more than the two bytes of a grid's side.
  const auto number = [](size_t value, size_t size) {
    std::string bytes;
    while (size-- > 0) bytes += static_cast<char>(value >> 8 * size);
    return bytes;
  };
  // The length of a box includes its own header of 8 bytes.
  const auto box = [&](const char* type, const std::string& content) {
    return number(content.size() + 8, 4) + type + content;
  };
  const std::string version0 = number(0, 4), version1 = number(1 << 24, 4);

  const auto square = VLImage::imageWithColor(VLColor::redColor())->imageByCroppingToRect({0, 0, kSide, kSide});
  const std::string coded(
      VLContext::context()->HEIFRepresentationOfImage(square, kVLFormatRGBA8, sRGB(), nullptr)->text());
  const auto numberAt = [&](size_t at) {
    size_t value = 0;
    for (size_t i = 0; i < 4; i++) value = value << 8 | static_cast<uint8_t>(coded[at + i]);
    return value;
  };
  // A box begins with its length, 4 bytes before its type. The second position relies on how the
  // library's encoder lays out its table of places, with the length 10 bytes after the offset.
  const size_t decoder = coded.find("hvcC") - 4, firstPlace = coded.find("iloc") + 16;
  const std::string pixels = coded.substr(numberAt(firstPlace), numberAt(firstPlace + 10));

  std::string properties =
      coded.substr(decoder, numberAt(decoder)) + box("colr", "prof" + std::string(profileBytes, 0));
  std::string infos, owners, places, links, grids;
  const std::string start = box("ftyp", "heic"s + number(0, 4) + "mif1heic") + box("mdat", pixels);
  // The copies come first, then one grid for each level. With 5 copies and 2 levels, items 6 and 7
  // are grids, and 7 is the main image.
  const uint32_t items = copies + levels;
  for (uint32_t level = 0; level <= levels; level++)
    properties += box("ispe", version0 + number(kSide << level, 4) + number(kSide << level, 4));
  for (uint32_t item = 1; item <= items; item++) {
    const uint32_t level = item > copies ? item - copies : 0;
    const bool hidden = levels && item < items;
    infos +=
        box("infe", number(2 << 24 | hidden, 4) + number(item, 2) + number(0, 2) + (level ? "grid" : "hvc1") + '\0');
    owners += number(item, 2) + (level ? number(1, 1) : number(3, 1) + number(kHEVC, 1) + number(kProfile, 1)) +
              number(kSizes + level, 1);
    // All copies point to the same bytes at the end of `start`, counted from the beginning of the
    // file. Grids are counted from the beginning of "idat" instead, which the second field below
    // tells readers.
    const size_t place = level ? grids.size() : start.size() - pixels.size(), length = level ? 8 : pixels.size();
    places +=
        number(item, 2) + number(level > 0, 2) + number(0, 2) + number(1, 2) + number(place, 4) + number(length, 4);
    if (!level) continue;
    // The low bytes are the numbers of rows and columns minus one, so 1 and 1 mean 2 × 2 tiles.
    grids += number(0x0101, 4) + number(kSide << level, 2) + number(kSide << level, 2);
    std::string tiles;
    // The four tiles are the same item, the one before. For the first grid, that's the last copy.
    for (int i = 0; i < 4; i++) tiles += number(item - 1, 2);
    links += box("dimg", number(item, 2) + number(4, 2) + tiles);
  }
  const std::string file =
      start + box("meta", version0 + box("hdlr", number(0, 8) + "pict" + std::string(13, 0)) +
                              box("pitm", version0 + number(levels ? items : 1, 2)) +
                              box("iloc", version1 + number(0x4400, 2) + number(items, 2) + places) +
                              box("iinf", version0 + number(items, 2) + infos) +
                              (levels ? box("iref", version0 + links) + box("idat", grids) : "") +
                              box("iprp", box("ipco", properties) + box("ipma", version0 + number(items, 4) + owners)));
  return BWData::withBytes(file.data(), file.size());
}
