// Finds the entropy-coded data of a sequential JPEG file with Huffman codes. Internal to Codexa.
#pragma once
#include <cstdint>
#include <optional>
#include <span>

// Offsets in the file.
struct LXJPEGScan {
  size_t frame = 0;  // the SOF segment, which has the image's size
  size_t data = 0;   // the first byte after the header of the first scan

  void setHeight(std::span<uint8_t> file, size_t height) const;
};

// Returns nullopt for other kinds of JPEG files.
std::optional<LXJPEGScan> LXFindJPEGScan(std::span<const uint8_t> file);
