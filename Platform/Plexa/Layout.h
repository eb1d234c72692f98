// How the pixels of each format lie in memory. Formats are codes of four characters, or 24 and 32 for plain RGB and
// ARGB bytes; one that isn't known has no size.
#pragma once
#include <optional>

#include "Plexa/PixelLayout.h"

// The layout whose compressed form the code names; the code itself when it isn't compressed; 0 when there is none.
uint32_t equivalent_uncompressed_format(uint32_t code);

// The formats in a luma plane and a chroma plane of Cb and Cr in turn.
struct PlexaBiplanarFormat {
  uint32_t luma, chroma;  // the format of either plane by itself
  bool videoRange;
  uint32_t chromaDivX, chromaDivY;  // how many pixels share a chroma sample
  uint64_t chromaWidth(uint64_t width) const { return (width + chromaDivX - 1) / chromaDivX; }
  uint64_t chromaHeight(uint64_t height) const { return (height + chromaDivY - 1) / chromaDivY; }
};
std::optional<PlexaBiplanarFormat> biplanar_format(uint32_t code);  // of a compressed code too
bool is_biplanar(uint32_t code);

uint32_t format_for_plane(uint32_t code, size_t plane);
uint32_t bytes_per_element(uint32_t code);
uint32_t pixels_per_element(uint32_t code);
uint64_t min_bytes_per_row(uint32_t code, uint64_t width);
