// The interface between Strixel and its module for codes: plain data and functions, so that the module needn't link
// with the library. Positions count in pixels from the top left corner of the image.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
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

// The error correction levels, in the order of their numbers in symbols.
inline constexpr std::string_view kLevels = "MLHQ";

inline constexpr int modulesAcross(int version) { return 17 + 4 * version; }

struct QRSymbol {
  std::array<Point, 4> corners;  // top left, bottom left, bottom right and top right of the upright symbol
  int version, level, mask;
  std::vector<uint8_t> payload;  // the data codewords after error correction
};

// A message for a new symbol. The encoder chooses all values that are 0.
struct Message {
  enum Kind { QR, Aztec, PDF417, CompactPDF417, Code128 } kind;
  std::string_view bytes;
  bool isText = true;  // true for UTF-8, false for binary data
  // How much error correction. QR: 1 to 4 for L, M, Q and H. Aztec: 1 to 4 for 10, 23, 36 and 50 percent. PDF417: the
  // levels from 0 on, counted from 1.
  int correction = 0;
  // Aztec: the number of layers of a compact symbol, or 4 more than that of a full one. PDF417: the number of data
  // columns.
  int size = 0;
  int rows = 0;  // only for PDF417
};

// A symbol without margins, the top row first.
struct Modules {
  int width = 0, height = 0;
  std::vector<uint8_t> dark;  // 1 or 0
  std::string problem;        // why there is no symbol
};

// Any thread may call these. They throw a std::exception when memory runs out.
struct Module {
  std::vector<QRSymbol> (*qrSymbols)(const Pixels&);
  Modules (*write)(const Message&);
  Modules (*drawQR)(const QRSymbol&);  // draws a symbol that was read before; ignores its corners
};

inline constexpr const char* kModuleSymbol = "strixel_module";

}  // namespace codes
