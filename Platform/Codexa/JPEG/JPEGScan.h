// Where the pixels of a sequential JPEG file with Huffman codes stand. For this layer.
#pragma once
#include <cstdint>
#include <optional>
#include <span>

// Places in the file.
struct LXJPEGScan {
  size_t frame = 0;  // the segment that tells the picture's size
  size_t data = 0;   // the first byte behind the segments of the first scan

  void setHeight(std::span<uint8_t> file, size_t height) const;
};

// Nothing for other kinds of files.
std::optional<LXJPEGScan> LXFindJPEGScan(std::span<const uint8_t> file);
