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

// Whether a file that shows `told` pixels may have `others`: around these, or in a preview or an auxiliary image.
// Applications judge by the told size whether to decode a stranger's file, so nothing else in it may cost much more.
// Where honest files have far more, as with a camera's digital zoom, their length shows it.
inline bool mayHoldBeside(size_t fileSize, size_t told, size_t others) {
  constexpr size_t kAlways = 4 << 20, kMostPixelsPerByte = 16;
  return others <= std::max({kAlways, 2 * told, kMostPixelsPerByte * fileSize});
}

}  // namespace codexa
