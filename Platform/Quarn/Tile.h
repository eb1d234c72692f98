// How the kernel bank reads and writes pictures: as planes of numbers, one for each component, a tile at a time.
#pragma once
#include <functional>
#include <vector>

#include "Quarn/BankFunctions.h"
#include "Quarn/KernelBank.h"
#include "Quarn/TextureFunctions.h"

namespace quarn {

const QuarnBankFunctions& bankFunctions();  // those of this processor

// A rectangle of a picture and what lies around it. Rows have room for 64 more numbers, which hold nothing of use.
struct Tile {
  int64_t x = 0, y = 0;  // of the first pixel, in the picture
  uint32_t width = 0, height = 0;
  uint32_t row = 0;  // numbers from one row to the next
  size_t plane() const { return size_t{1} * height * row; }
  float* at(int component, uint32_t y) { return first + component * plane() + size_t{1} * y * row; }
  void resize(int64_t x, int64_t y, uint32_t width, uint32_t height);
  // Beyond the picture's edges stand zeroes, or what the edge has.
  void read(const qrn_texture&, QKBImageEdgeMode);

 private:
  std::vector<float> values;
  float* first = nullptr;  // where a line of the cache begins
};

// Which pixels of the destination are written, and where the first of them is in the source.
struct Area {
  uint32_t x, y, width, height;
  int64_t sourceX, sourceY;
};

Area covered(const qrn_texture&, const QRNRegion&);  // the part of a texture that the region has

// Calls f for tiles of the area, on all cores: `in` holds the tile's pixels with the margins around them, and the
// result goes to `out`, which is as large as the tile.
struct Margins {
  uint32_t left, top, right, bottom;
};
Margins marginsFor(uint32_t width, uint32_t height);  // of what lies around a pixel, itself included
void eachTile(const qrn_texture& source, const qrn_texture& destination, const Area&, Margins, QKBImageEdgeMode,
              const std::function<void(Tile& in, Tile& out)>&);

}  // namespace quarn

struct QKBUnaryImageKernel::Job {
  const qrn_texture& source;
  const qrn_texture& destination;
  quarn::Area area;
  QKBImageEdgeMode edgeMode;
};
