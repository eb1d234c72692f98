// Limits what a hostile file can cost: a few kilobytes can name the same bytes a million times, or list more items than
// any real file has.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

namespace codexa {

// The bytes that a reader may go through, copy or unpack for one file, beside its pixels. A step of a search counts as
// a byte. Even a short file may cost `always`, because compressed metadata can be much longer than the file.
class Budget {
 public:
  explicit Budget(size_t fileSize, size_t always = 16 << 20) : left_(always + 4 * fileSize) {}

  // Call this before the work. False when it costs more than is left.
  bool spend(uint64_t cost) {
    if (cost > left_) return false;
    left_ -= cost;
    return true;
  }
  uint64_t left() const { return left_; }

 private:
  uint64_t left_;
};

// Guards against small files that claim to hold huge images: whether a file of this length can contain pixels that take
// `stored` bytes uncompressed, and `inMemory` bytes decoded. Most compressions reach at most 4096 : 1. Others shrink a
// blank image to almost nothing; those may have 600 MB in memory, enough for an A0 page at 600 dpi.
inline bool mayHold(std::span<const uint8_t> file, double stored, double inMemory, bool shrinksBlanks,
                    double largestRatio = 4096) {
  constexpr double kLargestBlank = 600 << 20;
  return stored <= largestRatio * static_cast<double>(file.size()) || (shrinksBlanks && inMemory <= kLargestBlank);
}

// Whether a library may unpack `all` bytes to decode an image of `pixelBytes`, and of these `atOnce` for a strip, tile
// or chunk. Libraries also unpack channels that aren't shown. These may be blank, where DEFLATE reaches 1032 : 1, and
// other compressions more: so formats for images in many `layers` get more room.
inline bool mayUnpack(size_t fileSize, size_t pixelBytes, size_t atOnce, double all, size_t layers = 1) {
  constexpr size_t kAlwaysAtOnce = 64 << 20, kMostAtOnce = 16;
  constexpr double kAlways = 256 << 20, kMost = 1032;
  return atOnce <= kAlwaysAtOnce * layers + 2 * pixelBytes + kMostAtOnce * fileSize &&
         all <= kAlways * static_cast<double>(layers) + 2 * static_cast<double>(pixelBytes) +
                    kMost * static_cast<double>(fileSize);
}

// Whether a file that shows `told` pixels may have `others`: around these, or in a preview or an auxiliary image.
// Applications judge by the told size whether to decode a stranger's file, so nothing else in it may cost much more.
// Where honest files have far more, as with a camera's digital zoom, their length shows it.
inline bool mayHoldBeside(size_t fileSize, size_t told, size_t others) {
  constexpr size_t kAlways = 4 << 20, kMostPixelsPerByte = 16;
  return others <= std::max({kAlways, 2 * told, kMostPixelsPerByte * fileSize});
}

}  // namespace codexa
