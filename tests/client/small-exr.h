// OpenEXR files as other programs write them, uncompressed or with run lengths.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <functional>
#include <string>

template <class T>
std::string exrBytes(T value) {
  return std::string(reinterpret_cast<const char*>(&value), sizeof value);
}

struct EXRFile {
  uint32_t width, height;
  std::string channels;  // a letter for each, in the order of the alphabet: half floats, but 32-bit floats for Z
  uint32_t tile = 0;     // side of the tiles; 0 for chunks of a single row
  bool hasRuns = false;

  // `dataOf` returns the data of the chunk that begins at (x, y): for each row, the values of one channel after
  // another.
  std::string with(const std::function<std::string(uint32_t x, uint32_t y, uint32_t width, uint32_t height)>& dataOf) {
    using namespace std::string_literals;
    std::string file = "\x76\x2f\x31\x01\2"s + (tile ? "\2\0\0"s : "\0\0\0"s), list;
    const auto attribute = [&](const std::string& name, const std::string& type, const std::string& value) {
      file += name + '\0' + type + '\0' + exrBytes(static_cast<uint32_t>(value.size())) + value;
    };
    for (const char c : channels)
      list += c + "\0"s + exrBytes(c == 'Z' ? 2 : 1) + exrBytes(0) + exrBytes(1) + exrBytes(1);
    const std::string window = exrBytes(0) + exrBytes(0) + exrBytes(width - 1) + exrBytes(height - 1);
    attribute("channels", "chlist", list + '\0');
    attribute("compression", "compression", std::string(1, hasRuns));
    attribute("dataWindow", "box2i", window);
    attribute("displayWindow", "box2i", window);
    attribute("lineOrder", "lineOrder", "\0"s);
    attribute("pixelAspectRatio", "float", exrBytes(1.0f));
    attribute("screenWindowCenter", "v2f", exrBytes(0.0f) + exrBytes(0.0f));
    attribute("screenWindowWidth", "float", exrBytes(1.0f));
    if (tile) attribute("tiles", "tiledesc", exrBytes(tile) + exrBytes(tile) + '\0');
    file += '\0';

    const uint32_t across = tile ? tile : width, down = tile ? tile : 1;
    const size_t count = size_t{(width + across - 1) / across} * ((height + down - 1) / down);
    std::string places, chunks;
    for (uint32_t y = 0; y < height; y += down)
      for (uint32_t x = 0; x < width; x += across) {
        const std::string data = dataOf(x, y, std::min(across, width - x), std::min(down, height - y));
        places += exrBytes(uint64_t{file.size() + 8 * count + chunks.size()});
        chunks += tile ? exrBytes(x / tile) + exrBytes(y / tile) + exrBytes(0) + exrBytes(0) : exrBytes(y);
        chunks += exrBytes(static_cast<uint32_t>(data.size())) + data;
      }
    return file + places + chunks;
  }
};
