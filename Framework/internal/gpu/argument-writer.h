#pragma once
#include <cstring>

#include "kernel/argument-bytes.h"

namespace VL {

// Writes arguments to their offsets in a program's buffer.
class ArgumentWriter {
 public:
  explicit ArgumentWriter(std::vector<uint8_t>& buffer) : buffer_(buffer) {}

  template <class T>
  void write(int64_t offset, const T* values, size_t count) {
    if (offset < 0 || !count) return;
    allFit_ &= static_cast<size_t>(offset) + count * sizeof(T) <= buffer_.size();
    if (allFit_) std::memcpy(buffer_.data() + offset, values, count * sizeof(T));
  }
  // A matrix by rows, each followed by a 0, and the four numbers behind it, if any.
  void write(int64_t offset, const Affine& m) {
    float rows[16];
    write(offset, rows, make<Vector>(m)->copy_to(rows));
  }
  void write(int64_t offset, const Affine& m, double x, double y, double z, double w) {
    const float more[] = {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z), static_cast<float>(w)};
    write(offset, m);
    write(offset + 48, more, 4);
  }
  void write(int64_t offset, const Vector& v, KernelArgumentType type) {
    uint8_t bytes[64];
    write(offset, bytes, copy_argument(v, type, bytes));
  }

  bool all_fit() const { return allFit_; }

 private:
  std::vector<uint8_t>& buffer_;
  bool allFit_ = true;
};

}  // namespace VL
