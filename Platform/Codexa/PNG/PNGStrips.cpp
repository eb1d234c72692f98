/*
 * Compresses an image into the IDAT chunks of a PNG file, followed by IEND. Each strip is
 * filtered, summed and deflated without data from the others, and its results are stored under its
 * index. Several strips then become one zlib stream, with a header before them and a final block
 * and the combined checksum behind them, while a single strip is compressed as a whole stream. If
 * a row cannot be had, the list is empty.
 */
#include "Codexa/PNG/PNGStrips.h"

#include <isa-l/igzip_lib.h>
#include <png.h>
#include <zlib.h>

#include <cstring>

#include "Basework/Formats/BigEndian.h"
#include "Codexa/PNG/Deflate.h"
#include "Codexa/PNG/PNGChunks.h"
#include "Codexa/Strips.h"

namespace {

using Bytes = std::vector<uint8_t>;

// The Adler-32 checksum of a strip before compression, and its length.
struct Sum {
  uLong value;
  size_t length;
};

// Filters rows before compression: stores each sample as the difference from a prediction by its neighbours.
class RowFilter {
 public:
  RowFilter(size_t width, const LXPixelKind& kind)
      : width_(width),
        kind_(kind),
        pixel_(kind.packedBytes()),
        size_(width * pixel_),
        row_(kMargin + size_ + kMargin),
        above_(row_.size()),
        tried_(size_) {}
  size_t filteredSize() const { return 1 + size_; }

  // Chooses the filter type that leaves the smallest differences.
  void filter(const uint8_t* pixels, uint8_t* out) {
    // The previous row becomes the one above, so a strip's rows must be passed in order.
    row_.swap(above_);
    pack(pixels, &row_[kMargin]);
    std::memcpy(out + 1, &row_[kMargin], size_);
    *out = PNG_FILTER_VALUE_NONE;
    uint32_t least = sizeOf(out + 1);
    const auto attempt = [&](uint8_t filter, auto expected) {
      const uint32_t size = subtract(expected);
      // On a tie the earlier filter stays, so a flat choice falls to the simpler type.
      if (size >= least) return;
      least = size;
      *out = filter;
      std::memcpy(out + 1, tried_.data(), size_);
    };
    attempt(PNG_FILTER_VALUE_SUB, [](int left, int, int) { return left; });
    if (!std::exchange(hasAbove_, true)) return;  // the row above a strip's first one belongs to another strip
    attempt(PNG_FILTER_VALUE_UP, [](int, int above, int) { return above; });
    attempt(PNG_FILTER_VALUE_AVG, [](int left, int above, int) { return (left + above) >> 1; });
    attempt(PNG_FILTER_VALUE_PAETH, [](int left, int above, int corner) {
      const int toLeft = std::abs(above - corner), toAbove = std::abs(left - corner),
                toCorner = std::abs(left + above - 2 * corner);
      return toLeft <= toAbove && toLeft <= toCorner ? left : toAbove <= toCorner ? above : corner;
    });
  }

 private:
  // The margins are for the zeroes left of the first pixel, and for the unused component of the last.
  static constexpr size_t kMargin = 8;

  template <size_t Pixel>
  static void dropUnused(const uint8_t* from, size_t width, uint8_t* to) {
    // Copies whole pixels but advances by three quarters, so each copy overwrites the unused
    // component of the one before. This needs the order from left to right, and the last copy
    // spills into the margin.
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
  // The sum of a row's differences. It only guides a choice, so an overflow does no harm.
  uint32_t sizeOf(const uint8_t* bytes) const {
    uint32_t sum = 0;
    // Counts a byte by its distance from zero modulo 256: 3 counts as 3, and 255, which stands for
    // -1, as 1.
    for (size_t i = 0, size = size_; i < size; i++) sum += std::min<uint8_t>(bytes[i], -bytes[i]);
    return sum;
  }
  template <class Expected>
  uint32_t subtract(Expected expected) {
    // For the first pixel, left and corner point into the left margin, which stays zero because
    // pack() writes only behind it.
    const uint8_t *row = &row_[kMargin], *above = &above_[kMargin], *left = row - pixel_, *corner = above - pixel_;
    uint8_t* __restrict out = tried_.data();
    for (size_t i = 0, size = size_; i < size; i++)
      out[i] = static_cast<uint8_t>(row[i] - expected(left[i], above[i], corner[i]));
    return sizeOf(out);
  }

  const size_t width_;
  const LXPixelKind kind_;
  const size_t pixel_, size_;
  Bytes row_, above_, tried_;
  bool hasAbove_ = false;
};

}  // namespace

std::vector<Bytes> LXEncodePNGPixels(const Ref<LXImage>& image, const LXPixelKind& kind) {
  const LXStrips strips(image, kind);
  // Slot 0 is kept for the stream header, so strip 0 goes to slot 1. A single strip leaves it
  // unused.
  std::vector<Bytes> chunks(1 + strips.count());
  std::vector<Sum> sums(strips.count());
  const bool isWhole = strips.count() == 1;
  const bool done = strips.encode([&](LXStrip& strip) {
    RowFilter filter(image->width(), kind);
    const size_t size = strip.height * filter.filteredSize();
    const auto filtered = std::make_unique_for_overwrite<uint8_t[]>(size);
    for (size_t at = 0; at < size; at += filter.filteredSize()) {
      const uint8_t* row = strip.rows.next();
      if (!row) return false;
      filter.filter(row, &filtered[at]);
    }
    const std::span<const uint8_t> bytes{filtered.get(), size};
    // The checksum covers the filtered rows with their type bytes, since that is what a decoder
    // gets when it inflates the stream.
    sums[strip.index] = {isal_adler32(1, filtered.get(), size), size};
    chunks[1 + strip.index] = LXPNGChunk("IDAT", isWhole ? LXDeflate(bytes) : LXDeflatePiece(bytes));
    return true;
  });
  if (!done) return {};
  if (isWhole) return {std::move(chunks[1]), LXPNGChunk("IEND", {})};

  // Decoders read the contents of all IDAT chunks as one stream, so the header can have a chunk to
  // itself.
  constexpr uint8_t kStreamHeader[] = {0x78, 0x01};
  chunks.front() = LXPNGChunk("IDAT", kStreamHeader);
  uLong all = 1;
  // Combining gives the checksum of all strips without reading their bytes again. It starts at 1,
  // the Adler-32 of no data, and must follow the order of the strips.
  for (const Sum& sum : sums) all = adler32_combine(all, sum.value, static_cast<z_off_t>(sum.length));
  Bytes end{0x03, 0x00};  // an empty final block
  BWAppendBig(end, static_cast<uint32_t>(all));
  chunks.push_back(LXPNGChunk("IDAT", end));
  chunks.push_back(LXPNGChunk("IEND", {}));
  return chunks;
}
