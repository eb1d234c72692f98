// The chunks of a PNG file. What stands beside the pixels is read and written here: libpng would unpack texts that
// nobody wants, and refuses sound profiles. For this layer.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "Codexa/LightLevel.h"
#include "Codexa/Metadata/FileTexts.h"

inline constexpr double kLXPNGLightSteps = 10000;  // of 1 cd/m²

struct LXPNGChunks {
  std::vector<std::span<const uint8_t>> pixels;  // with their types and check sums
  std::span<const uint8_t> color;                // "cICP"
  LXLightLevel light;
  std::vector<uint8_t> profile;
  // These may also stand behind the pixels. Some programs write them as texts.
  std::vector<uint8_t> exif, xmp, resources;
  LXFileTexts texts;  // those for people
};

// Nothing when there are no pixels, or the file is shorter than its chunks say up to the last of them.
std::optional<LXPNGChunks> LXReadPNGChunks(std::span<const uint8_t> file);

std::vector<uint8_t> LXPNGChunk(std::string_view type, std::span<const uint8_t> content);
// A text that holds bytes, as other programs write and read them.
std::vector<uint8_t> LXPNGProfileChunk(std::string_view name, std::span<const uint8_t> bytes);
