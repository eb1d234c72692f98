// The chunks of a PNG file. What stands beside the pixels is read and written here: libpng would unpack texts that
// nobody wants, and refuses some valid profiles. Internal to Codexa.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "Codexa/LightLevel.h"
#include "Codexa/Metadata/FileTexts.h"

inline constexpr double kLXPNGLightSteps = 10000;  // units of "cLLI" in 1 cd/m²

struct LXPNGChunks {
  std::vector<std::span<const uint8_t>> pixels;  // with their types and check sums
  std::span<const uint8_t> color;                // "cICP"
  LXLightLevel light;
  std::vector<uint8_t> profile;
  // Exif, XMP and image resources. Their chunks may also follow the pixels, and some programs write them as texts.
  std::vector<uint8_t> exif, xmp, resources;
  LXFileTexts texts;  // texts for people, such as comments
};

// Returns nullopt if the file has no complete "IDAT" chunk.
std::optional<LXPNGChunks> LXReadPNGChunks(std::span<const uint8_t> file);

std::vector<uint8_t> LXPNGChunk(std::string_view type, std::span<const uint8_t> content);
// A compressed text of hexadecimal digits, under the keyword "Raw profile type …" that other programs use as well.
std::vector<uint8_t> LXPNGProfileChunk(std::string_view name, std::span<const uint8_t> bytes);
