#include "Codexa/PNG/PNGStrips.h"

#include <isa-l/igzip_lib.h>
#include <png.h>
#include <zlib.h>

#include <cstring>

#include "Codexa/PNG/Deflate.h"
#include "Codexa/PNG/PNGChunks.h"
#include "Codexa/Strips.h"

namespace {

using Bytes = std::vector<uint8_t>;

// The check sum of a piece of what is deflated.
struct Sum {
  uLong value;
  size_t length;
};

// Turns rows into what is deflated: the file's samples, less those to the left or those above. The other filters save
// a few hundredths of a photograph's file and take several times as long.
class RowFilter {
 public:
  RowFilter(size_t width, const LXPixelKind& kind)
      : width_(width),
        kind_(kind),
        pixel_(kind.packedBytes()),
        size_(width * pixel_),
        row_(kMargin + size_ + kMargin),
        above_(row_.size()) {}
  size_t filteredSize() const { return 1 + size_; }

  void filter(const uint8_t* pixels, uint8_t* __restrict out) {
    row_.swap(above_);
    uint8_t* row = &row_[kMargin];
    pack(pixels, row);
    const uint8_t *left = row - pixel_, *above = &above_[kMargin];
    const bool up = std::exchange(hasAbove_, true) && distance(row, above) < distance(row, left);
    *out++ = up ? PNG_FILTER_VALUE_UP : PNG_FILTER_VALUE_SUB;
    const uint8_t* other = up ? above : left;
    for (size_t i = 0, size = size_; i < size; i++) out[i] = static_cast<uint8_t>(row[i] - other[i]);
  }

 private:
  static constexpr size_t kMargin = 8;  // for the zeroes left of the first pixel, and the unused component of the last

  template <size_t Pixel>
  static void dropUnused(const uint8_t* from, size_t width, uint8_t* to) {
    for (size_t x = 0; x < width; x++) std::memcpy(to + x * (Pixel / 4 * 3), from + x * Pixel, Pixel);
  }
  void pack(const uint8_t* from, uint8_t* to) const {
    const bool deep = kind_.sampleBytes() == 2;
    if (pixel_ == kind_.bytes())
      std::memcpy(to, from, size_);
    else
      (deep ? dropUnused<8> : dropUnused<4>)(from, width_, to);
    auto* samples = reinterpret_cast<uint16_t*>(to);
    for (size_t i = 0, count = deep ? size_ / 2 : 0; i < count; i++) samples[i] = __builtin_bswap16(samples[i]);
  }
  // It only guides a choice, so a sum that overflows does no harm.
  uint32_t distance(const uint8_t* a, const uint8_t* b) const {
    uint32_t sum = 0;
    for (size_t i = 0; i < size_; i++) sum += std::min<uint8_t>(a[i] - b[i], b[i] - a[i]);
    return sum;
  }

  const size_t width_;
  const LXPixelKind kind_;
  const size_t pixel_, size_;
  Bytes row_, above_;
  bool hasAbove_ = false;
};

}  // namespace

std::vector<Bytes> LXEncodePNGPixels(const Ref<LXImage>& image, const LXPixelKind& kind) {
  const LXStrips strips(image, kind);
  std::vector<Bytes> chunks(1 + strips.count());
  std::vector<Sum> sums(strips.count());
  const bool done = strips.encode([&](LXStrip& strip) {
    RowFilter filter(image->width(), kind);
    const size_t size = strip.height * filter.filteredSize();
    const auto filtered = std::make_unique_for_overwrite<uint8_t[]>(size);
    for (size_t at = 0; at < size; at += filter.filteredSize()) {
      const uint8_t* row = strip.rows.next();
      if (!row) return false;
      filter.filter(row, &filtered[at]);
    }
    sums[strip.index] = {isal_adler32(1, filtered.get(), size), size};
    chunks[1 + strip.index] = LXPNGChunk("IDAT", LXDeflatePiece({filtered.get(), size}, kind.sampleBytes()));
    return true;
  });
  if (!done) return {};

  constexpr uint8_t kStreamHeader[] = {0x78, 0x01};
  chunks.front() = LXPNGChunk("IDAT", kStreamHeader);
  uLong all = 1;
  for (const Sum& sum : sums) all = adler32_combine(all, sum.value, static_cast<z_off_t>(sum.length));
  Bytes end{0x03, 0x00};  // a last block with nothing in it
  LXAppendBig(end, static_cast<uint32_t>(all));
  chunks.push_back(LXPNGChunk("IDAT", end));
  chunks.push_back(LXPNGChunk("IEND", {}));
  return chunks;
}
