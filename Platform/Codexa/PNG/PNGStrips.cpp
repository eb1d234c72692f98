#include "Codexa/PNG/PNGStrips.h"

#include <isa-l/crc.h>
#include <isa-l/igzip_lib.h>
#include <png.h>

#include <cstring>

#include "Codexa/Strips.h"

namespace {

using Bytes = std::vector<uint8_t>;

void append(Bytes& to, uint32_t number) {
  for (int shift = 24; shift >= 0; shift -= 8) to.push_back(static_cast<uint8_t>(number >> shift));
}

Bytes chunk(std::string_view type, std::span<const uint8_t> content) {
  Bytes bytes;
  bytes.reserve(content.size() + 12);
  append(bytes, static_cast<uint32_t>(content.size()));
  bytes.insert(bytes.end(), type.begin(), type.end());
  bytes.insert(bytes.end(), content.begin(), content.end());
  append(bytes, crc32_gzip_refl(0, &bytes[4], bytes.size() - 4));
  return bytes;
}

// The check sum of what is deflated (Adler-32), in a form that pieces can be added to.
struct Sum {
  uint32_t value = 1;
  size_t length = 0;
  void add(const Sum& next) {
    constexpr uint64_t kPrime = 65521;
    const uint64_t low = (value & 0xffff) + kPrime - 1;
    const uint64_t high = (value >> 16) + (next.value >> 16) + next.length % kPrime * low;
    value = static_cast<uint32_t>(high % kPrime << 16 | (low + (next.value & 0xffff)) % kPrime);
    length += next.length;
  }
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

// Blocks that end on a whole byte and leave the stream open, so that those of the next strip can follow.
Bytes deflatedChunk(std::span<uint8_t> bytes) {
  const size_t most = bytes.size() + bytes.size() / 1024 + 1024;
  const auto out = std::make_unique_for_overwrite<uint8_t[]>(most);
  const auto tables = std::make_unique_for_overwrite<uint8_t[]>(ISAL_DEF_LVL1_DEFAULT);
  const auto stream = std::make_unique_for_overwrite<isal_zstream>();
  isal_deflate_stateless_init(stream.get());
  stream->level = 1;
  stream->level_buf = tables.get();
  stream->level_buf_size = ISAL_DEF_LVL1_DEFAULT;
  stream->flush = FULL_FLUSH;
  stream->next_in = bytes.data();
  stream->avail_in = static_cast<uint32_t>(bytes.size());
  stream->next_out = out.get();
  stream->avail_out = static_cast<uint32_t>(most);
  if (isal_deflate_stateless(stream.get()) != COMP_OK) return {};
  return chunk("IDAT", {out.get(), stream->total_out});
}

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
    chunks[1 + strip.index] = deflatedChunk({filtered.get(), size});
    return !chunks[1 + strip.index].empty();
  });
  if (!done) return {};

  constexpr uint8_t kStreamHeader[] = {0x78, 0x01};
  chunks.front() = chunk("IDAT", kStreamHeader);
  Sum all;
  for (const Sum& sum : sums) all.add(sum);
  Bytes end{0x03, 0x00};  // a last block with nothing in it
  append(end, all.value);
  chunks.push_back(chunk("IDAT", end));
  chunks.push_back(chunk("IEND", {}));
  return chunks;
}
