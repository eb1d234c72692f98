// The memory layout of pixel formats. A format is a code of four characters, or else 24 for RGB bytes or 32 for ARGB
// bytes. Unknown formats have a size of 0.
#pragma once
#include <optional>

#include "Plexa/PixelLayout.h"

// For a compressed format, returns the format that it has when uncompressed, or 0 if there is none. Other codes are
// returned unchanged.
uint32_t equivalent_uncompressed_format(uint32_t code);

// A format with two planes: one for luma, and one in which Cb and Cr alternate.
struct PlexaBiplanarFormat {
  uint32_t luma, chroma;  // the format of each plane by itself
  bool videoRange;
  uint32_t chromaDivX, chromaDivY;  // the number of pixels in each direction that share a chroma sample
  uint64_t chromaWidth(uint64_t width) const { return (width + chromaDivX - 1) / chromaDivX; }
  uint64_t chromaHeight(uint64_t height) const { return (height + chromaDivY - 1) / chromaDivY; }
};
std::optional<PlexaBiplanarFormat> biplanar_format(uint32_t code);  // also takes compressed formats
bool is_biplanar(uint32_t code);

uint32_t format_for_plane(uint32_t code, size_t plane);
uint32_t bytes_per_element(uint32_t code);
uint32_t pixels_per_element(uint32_t code);
uint64_t min_bytes_per_row(uint32_t code, uint64_t width);
