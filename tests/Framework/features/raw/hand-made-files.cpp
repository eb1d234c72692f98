/*
 * Builds small TIFF-based test pictures of 64 × 48 pixels in memory. The tag table first describes
 * one uncompressed strip. For tiles, each one is coded as lossless JPEG, the strip tags give way
 * to tile tags, and tiffFile joins table and pixels. The value function is called again for
 * neighbours, so it must return the same value for the same place.
 */
#include "hand-made-files.h"

#include <bit>

Tags pictureTags(double subfile, double photometric, double samples, double bits, size_t at, const Tags& more) {
  Tags tags = {{254, {Long, {subfile}}},    {256, {Long, {64}}},
               {257, {Long, {48}}},         {258, {Short, std::vector<double>(size_t(samples), bits)}},
               {259, {Short, {1}}},         {262, {Short, {photometric}}},
               {273, {Long, {double(at)}}}, {277, {Short, {samples}}},
               {278, {Long, {48}}},         {279, {Long, {64 * 48 * samples * bits / 8}}}};
  for (const auto& [number, tag] : more) tags[number] = tag;
  return tags;
}

// The range ends one past the last character, so the terminating zero is stored too.
Tag text(const std::string& s) { return {Text, std::vector<double>(s.c_str(), s.c_str() + s.size() + 1)}; }

std::vector<uint8_t> losslessJPEG(int width, int height, int together,
                                  const std::function<int(int x, int y)>& valueAt) {
  std::vector<bool> bits;
  const auto add = [&](int value, int count) {
    while (count-- > 0) bits.push_back(value >> count & 1);
  };
  for (int y = 0; y < height; y++)
    for (int x = 0; x < width; x++) {
      // Predicts from the same component one pixel to the left, in the first column from above,
      // and at the very start from 32768, half of the 16-bit range.
      const int before = x >= together ? valueAt(x - together, y) : y > 0 ? valueAt(x, y - 1) : 1 << 15;
      const int difference = valueAt(x, y) - before, length = int(std::bit_width(unsigned(std::abs(difference))));
      add(length, 5);
      // Negative differences are shifted to start with a zero bit: -3 has length 2 and becomes 00,
      // while 3 becomes 11.
      add(difference < 0 ? difference + (1 << length) - 1 : difference, length);
    }
  while (bits.size() % 8) bits.push_back(true);

  // The Huffman table has 17 codes of five bits for the lengths 0 to 16, so each code equals its
  // length. Its segment size is 2 + 1 + 16 + 17 = 36.
  std::vector<uint8_t> file{0xFF, 0xD8, 0xFF, 0xC4, 0, 36, 0, 0, 0, 0, 0, 17, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  for (uint8_t length = 0; length < 17; length++) file.push_back(length);
  const auto count = uint8_t(together);
  // Height and columns each get one byte here, so both must stay below 256.
  file.insert(file.end(),
              {0xFF, 0xC3, 0, uint8_t(8 + 3 * count), 16, 0, uint8_t(height), 0, uint8_t(width / together), count});
  for (uint8_t i = 1; i <= count; i++) file.insert(file.end(), {i, 0x11, 0});
  file.insert(file.end(), {0xFF, 0xDA, 0, uint8_t(6 + 2 * count), count});
  for (uint8_t i = 1; i <= count; i++) file.insert(file.end(), {i, 0});
  file.insert(file.end(), {1, 0, 0});
  for (size_t i = 0; i < bits.size(); i += 8) {
    uint8_t byte = 0;
    for (size_t k = 0; k < 8; k++) byte = uint8_t(byte << 1 | bits[i + k]);
    file.push_back(byte);
    // A zero must follow 0xFF in the data, or a decoder would read a marker.
    if (byte == 0xFF) file.push_back(0);
  }
  file.insert(file.end(), {0xFF, 0xD9});
  return file;
}

Ref<BWData> inTiles(Tags tags, int samples, int width, int height, const std::function<int(int x, int y)>& valueAt,
                    std::optional<size_t> damaged) {
  std::vector<uint8_t> pixels;
  std::vector<double> places, sizes;
  for (int y = 0; y < 48; y += height)
    for (int x = 0; x < 64; x += width) {
      // Single samples are coded in pairs, as half as many columns with two components, so such
      // tiles need an even width.
      auto tile = losslessJPEG(samples * width, height, std::max(samples, 2),
                               [&](int i, int j) { return valueAt(samples * x + i, y + j); });
      // Only the start is overwritten, so the size and the places of later tiles stay valid. An
      // empty `damaged` matches no tile.
      if (places.size() == damaged) std::fill_n(tile.begin(), 16, uint8_t{0});
      places.push_back(double(kPixels + pixels.size()));
      sizes.push_back(double(tile.size()));
      pixels.insert(pixels.end(), tile.begin(), tile.end());
    }
  for (const uint16_t tag : {273, 278, 279}) tags.erase(tag);
  tags[259] = {Short, {7}};
  tags[322] = {Long, {double(width)}};
  tags[323] = {Long, {double(height)}};
  tags[324] = {Long, places};
  tags[325] = {Long, sizes};
  return tiffFile(tags, {}, pixels);
}
