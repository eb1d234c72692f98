/*
 * Decodes the compressed rows of a PNG with ISA-L and writes finished pixels. The inflater reads
 * the chunks as one zlib stream and hands out bands of filtered rows, which the unfilter turns
 * into pixels from top to bottom. Two buffers change places, so that the next band can be inflated
 * while the current one is unfiltered. A failure ends the loop and returns false, perhaps after
 * some rows were stored.
 */
#include "Codexa/PNG/PNGRows.h"

#include <isa-l/crc.h>
#include <isa-l/igzip_lib.h>
#include <png.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "Work/ForEach.h"
#include "Work/Limits.h"

namespace {

class Inflater {
 public:
  explicit Inflater(std::span<const std::span<const uint8_t>> chunks) : chunks_(chunks) {
    isal_inflate_init(state_.get());
    state_->crc_flag = ISAL_ZLIB;
  }

  // Decompresses `count` bytes. If they are the `last`, the stream must end after them.
  bool read(uint8_t* to, size_t count, bool last) {
    state_->next_out = to;
    state_->avail_out = static_cast<uint32_t>(count);
    for (;;) {
      if (isal_inflate(state_.get()) != ISAL_DECOMP_OK) return false;
      // A stream that ends before the last band, or leaves output unfilled, has too few rows.
      if (state_->block_state == ISAL_BLOCK_FINISH) return last && !state_->avail_out;
      if (!last && !state_->avail_out) return true;
      // Input left over here means more data than the rows need. The next chunk may only be opened
      // when this one is used up, as that replaces next_in.
      if (state_->avail_in) return false;
      // Only the checksum at the end is missing, which is tolerated.
      if (chunks_.empty()) return last && !state_->avail_out && state_->block_state == ISAL_CHECKSUM_CHECK;
      if (!openChunk()) return false;
    }
  }

 private:
  // With 10 bytes of data, a chunk has 18: the CRC covers the first 14, type included, and the 10
  // after the type are inflated.
  bool openChunk() {
    const auto chunk = chunks_.front(), summed = chunk.first(chunk.size() - 4);
    chunks_ = chunks_.subspan(1);
    state_->next_in = const_cast<uint8_t*>(summed.data()) + 4;
    state_->avail_in = static_cast<uint32_t>(summed.size() - 4);
    return crc32_gzip_refl(0, summed.data(), summed.size()) == png_get_uint_32(&chunk[summed.size()]);
  }

  std::span<const std::span<const uint8_t>> chunks_;
  const std::unique_ptr<inflate_state> state_ = std::make_unique<inflate_state>();
};

// Vectors with the samples of one pixel, and whatever follows them.
using Bytes = uint8_t __attribute__((vector_size(8)));
using Lanes = int16_t __attribute__((vector_size(16)));
constexpr size_t kSlack = sizeof(Bytes);  // unused bytes after rows, as pixels are loaded 8 bytes at a time

// Widens to 16 bits, so that sums such as 200 + 100 do not wrap. It reads 8 bytes even for a pixel
// of 3.
Lanes load(const uint8_t* from) {
  Bytes bytes;
  std::memcpy(&bytes, from, sizeof bytes);
  return __builtin_convertvector(bytes, Lanes);
}

// Chooses for each lane by itself; ties go to left, then above. With left 10, above 20 and corner
// 12, the distances are 8, 2 and 6, so above is taken.
Lanes paeth(Lanes left, Lanes above, Lanes corner) {
  const auto magnitude = [](Lanes v) { return v < 0 ? -v : v; };
  const Lanes toLeft = magnitude(above - corner), toAbove = magnitude(left - corner),
              toCorner = magnitude(left + above - corner - corner);
  return ((toLeft <= toAbove) & (toLeft <= toCorner)) ? left : toAbove <= toCorner ? above : corner;
}

// Undoes the filter of each row, and stores the pixels.
class Unfilter {
 public:
  explicit Unfilter(const LXDecodedPixels& pixels)
      : pixels_(pixels),
        pixel_(pixels.kind().packedBytes()),
        size_(pixels.width() * pixel_),
        row_(size_ + kSlack),
        above_(row_) {}
  size_t filteredSize() const { return 1 + size_; }

  // Rows must come in order from the top, because the swap makes the previous call's row the one
  // above. Zeroes stand above the first row.
  bool add(const uint8_t* filtered, size_t y) {
    row_.swap(above_);
    switch (*filtered++) {
      case PNG_FILTER_VALUE_NONE: std::memcpy(row_.data(), filtered, size_); break;
      case PNG_FILTER_VALUE_UP:
        std::transform(filtered, filtered + size_, above_.data(), row_.data(), std::plus());
        break;
      case PNG_FILTER_VALUE_SUB: undo(filtered, [](Lanes left, Lanes, Lanes) { return left; }); break;
      case PNG_FILTER_VALUE_AVG:
        undo(filtered, [](Lanes left, Lanes above, Lanes) { return (left + above) >> 1; });
        break;
      case PNG_FILTER_VALUE_PAETH: undo(filtered, [](auto... around) { return paeth(around...); }); break;
      default: return false;
    }
    store(pixels_.row(y));
    return true;
  }

 private:
  // Goes pixel by pixel, since a prediction needs the finished pixel to its left. What a store
  // writes beyond its pixel is overwritten by the next one, or lands in the slack.
  template <class Predict>
  void undo(const uint8_t* filtered, Predict predict) {
    const uint8_t* aboveRow = above_.data();
    uint8_t* row = row_.data();
    Lanes left{}, corner{};
    for (size_t at = 0, size = size_, step = pixel_; at < size; at += step) {
      const Lanes above = load(aboveRow + at);
      // Sums wrap at 256, so 200 + 100 becomes 44, and the next pixel sees that as its left.
      left = (load(filtered + at) + predict(left, above, corner)) & 0xff;
      corner = above;
      const Bytes bytes = __builtin_convertvector(left, Bytes);
      std::memcpy(row + at, &bytes, sizeof bytes);
    }
  }

  template <class Pixel>
  void addUnused(uint8_t* to) const {
    const uint8_t* from = row_.data();
    for (size_t x = 0, width = pixels_.width(); x < width; x++) {
      Pixel pixel;
      std::memcpy(&pixel, from + x * (sizeof pixel / 4 * 3), sizeof pixel);
      // Fills the fourth component with ones: in little-endian order, the shift by 24 or 48 bits
      // leaves only the last one or two bytes set.
      pixel |= ~Pixel{0} << 6 * sizeof pixel;
      std::memcpy(to + x * sizeof pixel, &pixel, sizeof pixel);
    }
  }
  void store(uint8_t* to) const {
    const LXPixelKind& kind = pixels_.kind();
    const bool deep = kind.sampleBytes() == 2;
    if (pixel_ == kind.bytes())
      std::memcpy(to, row_.data(), size_);
    else
      deep ? addUnused<uint64_t>(to) : addUnused<uint32_t>(to);
    auto* samples = reinterpret_cast<uint16_t*>(to);
    // Only the copy is swapped. row_ keeps the big-endian bytes that the next row's filter refers
    // to.
    for (size_t i = 0, count = deep ? pixels_.width() * kind.components() : 0; i < count; i++)
      samples[i] = __builtin_bswap16(samples[i]);
  }

  const LXDecodedPixels& pixels_;
  const size_t pixel_, size_;
  std::vector<uint8_t> row_, above_;
};

}  // namespace

// One core inflates a band of rows while another unfilters the band before.
bool LXDecodePNGRows(std::span<const std::span<const uint8_t>> chunks, const LXDecodedPixels& pixels) {
  constexpr size_t kBandBytes = 1 << 20, kLongestRow = 16 << 20;
  if (pixels.rowBytes() > kLongestRow) return false;
  Inflater inflater(chunks);
  Unfilter unfilter(pixels);
  const size_t size = unfilter.filteredSize(), height = pixels.height();
  // Rows of 3001 filtered bytes make bands of 349; a row longer than kBandBytes is a band by
  // itself.
  const size_t rows = std::clamp<size_t>(kBandBytes / size, 1, height);
  const auto band = [&] { return std::make_unique_for_overwrite<uint8_t[]>(rows * size + kSlack); };
  auto coming = band(), ready = rows < height ? band() : nullptr;
  bool inflated = inflater.read(coming.get(), rows * size, rows == height), unfiltered = true;
  for (size_t top = 0; top < height && inflated && unfiltered; top += rows) {
    coming.swap(ready);
    const size_t end = std::min(top + rows, height), nextEnd = std::min(end + rows, height);
    // The last band has one task, so task 0 unfilters it. Otherwise the two tasks use different
    // buffers, and each sets only its own flag.
    work::forEach(end < height ? 2 : 1, work::processorCount(), [&](size_t task) {
      if (task == 0 && end < height)
        inflated = inflater.read(coming.get(), (nextEnd - end) * size, nextEnd == height);
      else
        for (size_t y = top; y < end && unfiltered; y++) unfiltered = unfilter.add(&ready[(y - top) * size], y);
    });
  }
  return inflated && unfiltered;
}
