/*
 * Runs a function over an area of a texture, tile by tile, with the pixels unpacked to planes of
 * floats. eachTile() fills an input tile that is larger than the output tile by the margins, calls
 * the function and stores the output rows. resize() must come before read(), because it sets the
 * position, the row length and the start of the planes.
 */
#include "Quarn/Tile.h"

#include <algorithm>
#include <cstring>
#include <thread>

#include "Work/ForEach.h"

namespace quarn {

const QuarnBankFunctions& bankFunctions() {
  return quarnProcessorLevel() == 4 ? kQuarnBankFunctionsV4 : kQuarnBankFunctionsV3;
}

// Clamping the origin first keeps the subtractions from wrapping. In a texture 100 wide, origin 90
// and size 20 give a width of 10, and origin 150 gives x = 100 and a width of 0.
Area covered(const qrn_texture& t, const QRNRegion& r) {
  const uint64_t x = std::min<uint64_t>(r.origin.x, t.width), y = std::min<uint64_t>(r.origin.y, t.height);
  return {static_cast<uint32_t>(x),
          static_cast<uint32_t>(y),
          static_cast<uint32_t>(std::min(r.size.width, t.width - x)),
          static_cast<uint32_t>(std::min(r.size.height, t.height - y)),
          0,
          0};
}

// The two sides add up to the size less one: 5 gives 2 and 2, while 4 gives 2 and 1. A size of 0
// would wrap.
Margins marginsFor(uint32_t width, uint32_t height) {
  return {width / 2, height / 2, width - 1 - width / 2, height - 1 - height / 2};
}

void Tile::resize(int64_t left, int64_t top, uint32_t w, uint32_t h) {
  x = left, y = top, width = w, height = h;
  row = ((w + 15) & ~15u) + 64;
  // Memory only grows, and old numbers stay in it. The 16 extra floats leave room to move the
  // start to a multiple of 64 bytes: an address 16 past one moves on by 12 floats.
  if (values.size() < 4 * plane() + 16) values.resize(4 * plane() + 16);
  first = values.data() + (64 - reinterpret_cast<uintptr_t>(values.data()) % 64) / 4 % 16;
}

void Tile::read(const qrn_texture& t, QKBImageEdgeMode mode) {
  const auto& functions = quarnTextureFunctions();
  const bool clamp = mode == QKBImageEdgeModeClamp;
  // The part of each row that the picture has.
  const int64_t begin = std::clamp<int64_t>(-x, 0, width), last = std::clamp<int64_t>(t.width - x, begin, width);
  for (uint32_t j = 0; j < height; j++) {
    const int64_t from = std::clamp<int64_t>(y + j, 0, t.height - 1);
    const bool inside = from == y + j;
    if (!inside && !clamp) {
      for (int k = 0; k < 4; k++) std::fill_n(at(k, j), width, 0.f);
      continue;
    }
    // For x = -3 and width 10 in a picture 100 wide, begin is 3 and last is 10. A tile wholly
    // beside the picture has last == begin and loads nothing.
    if (last > begin)
      functions.loadRow(t, 0, static_cast<uint32_t>(x + begin), static_cast<uint32_t>(from),
                        static_cast<uint32_t>(last - begin), at(0, j) + begin, static_cast<long>(plane()));
    if (begin == 0 && last == width) continue;
    float left[4] = {}, right[4] = {};
    if (clamp) {
      functions.load(t, 0, 0, static_cast<uint32_t>(from), left);
      functions.load(t, 0, t.width - 1, static_cast<uint32_t>(from), right);
    }
    for (int k = 0; k < 4; k++) {
      std::fill_n(at(k, j), begin, left[k]);
      std::fill(at(k, j) + last, at(k, j) + width, right[k]);
    }
  }
}

void eachTile(const qrn_texture& source, const qrn_texture& destination, const Area& area, Margins m,
              QKBImageEdgeMode mode, const std::function<void(Tile&, Tile&)>& f) {
  constexpr uint32_t kWidth = 2 * QRN_RUN, kHeight = 64;
  const uint32_t columns = (area.width + kWidth - 1) / kWidth, rows = (area.height + kHeight - 1) / kHeight;
  work::forEach(size_t{1} * columns * rows, std::thread::hardware_concurrency(), [&](size_t i) {
    // Each thread reuses its own pair, so f must fill all of `out`, which may hold an earlier
    // tile, and must not keep references to either.
    static thread_local Tile in, out;  // their memory stays
    const uint32_t x = static_cast<uint32_t>(i % columns) * kWidth, y = static_cast<uint32_t>(i / columns) * kHeight;
    const uint32_t w = std::min(kWidth, area.width - x), h = std::min(kHeight, area.height - y);
    in.resize(area.sourceX + x - m.left, area.sourceY + y - m.top, w + m.left + m.right, h + m.top + m.bottom);
    in.read(source, mode);
    out.resize(area.x + x, area.y + y, w, h);
    f(in, out);
    for (uint32_t j = 0; j < h; j++)
      quarnTextureFunctions().storeRow(destination, 0, area.x + x, area.y + y + j, w, out.at(0, j),
                                       static_cast<long>(out.plane()));
  });
}

}  // namespace quarn
