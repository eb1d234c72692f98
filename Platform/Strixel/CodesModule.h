// What this layer and the module that reads codes say to each other: plain data and a function, so that the module
// links with nothing of the library. Positions count in pixels from the top left corner of the picture.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

namespace codes {

struct Pixels {
  const uint8_t* gray;
  int width, height;
  size_t rowBytes;
};

struct Point {
  float x, y;
};

// The levels of error correction, by the numbers that symbols have for them.
inline constexpr std::string_view kLevels = "MLHQ";

inline constexpr int modulesAcross(int version) { return 17 + 4 * version; }

struct QRSymbol {
  std::array<Point, 4> corners;  // its own top left, bottom left, bottom right and top right, however it lies
  int version, level, mask;
  std::vector<uint8_t> payload;  // the data code words, corrected
};

// Any thread may call this. It throws a std::exception when memory runs out.
struct Module {
  std::vector<QRSymbol> (*qrSymbols)(const Pixels&);
};

inline constexpr const char* kModuleSymbol = "strixel_module";

}  // namespace codes
