// Limits what a hostile file can cost: a few kilobytes can name the same bytes a million times, or list more items than
// any real file has.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace codexa {

// The bytes that a reader may go through, copy or unpack for one file, beside its pixels. A step of a search counts as
// a byte. `always` is for what is compressed or searched, which even a short file may have much of.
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

// Whether a library may unpack so much to decode `pixelBytes`: the bytes `atOnce` for a strip, tile or chunk, and `all`
// together. Libraries also unpack samples and channels that aren't shown, which may be blank, where DEFLATE reaches
// 1032 : 1.
inline bool mayUnpack(size_t fileSize, size_t pixelBytes, size_t atOnce, double all) {
  constexpr size_t kAlwaysAtOnce = 64 << 20, kMostAtOnce = 16;
  constexpr double kAlways = 256 << 20, kMost = 1032;
  return atOnce <= kAlwaysAtOnce + 2 * pixelBytes + kMostAtOnce * fileSize &&
         all <= kAlways + 2 * static_cast<double>(pixelBytes) + kMost * static_cast<double>(fileSize);
}

// Whether a file that shows `told` pixels may have `others`: around these, or in a preview or an auxiliary image.
// Applications judge by the told size whether to decode a stranger's file, so nothing else in it may cost much more.
// Where honest files have far more, as with a camera's digital zoom, their length shows it.
inline bool mayHoldBeside(size_t fileSize, size_t told, size_t others) {
  constexpr size_t kAlways = 4 << 20, kMostPixelsPerByte = 16;
  return others <= std::max({kAlways, 2 * told, kMostPixelsPerByte * fileSize});
}

}  // namespace codexa
