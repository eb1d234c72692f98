// Limits what a hostile file can cost: a few kilobytes can name the same bytes a million times, or list more items than
// any real file has.
#pragma once
#include <cstddef>
#include <cstdint>

namespace codexa {

// The bytes that a reader may go through, copy or unpack for one file, beside its pixels. A step of a search counts as
// a byte.
class Budget {
 public:
  explicit Budget(size_t fileSize) : left_((size_t{16} << 20) + 4 * fileSize) {}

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

}  // namespace codexa
