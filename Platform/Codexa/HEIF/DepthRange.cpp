#include "Codexa/HEIF/DepthRange.h"

#include <cmath>

namespace {

class Bits {
 public:
  void put(uint32_t value, int count) {
    while (count-- > 0) {
      if (used_ % 8 == 0) bytes_.push_back(0);
      bytes_.back() |= static_cast<uint8_t>((value >> count & 1) << (7 - used_++ % 8));
    }
  }
  // Writes a sign, an exponent, and the mantissa without its leading 1. The mantissa takes as few bits as possible, so
  // that no run of zeroes looks like a start code.
  void put(double value) {
    constexpr int kBias = 31, kMostDigits = 15;
    int exponent = 0;
    const double part = std::frexp(std::fabs(value), &exponent);
    const bool small = part == 0 || exponent - 1 + kBias < 1;
    auto digits =
        small ? 0 : static_cast<uint32_t>(std::fmin((2 * part - 1) * (1 << kMostDigits), (1 << kMostDigits) - 1));
    int count = kMostDigits;
    for (; count > 1 && digits % 2 == 0; count--) digits /= 2;
    put(value < 0, 1);
    put(small ? 0 : static_cast<uint32_t>(std::min(exponent - 1 + kBias, 126)), 7);
    put(static_cast<uint32_t>(count - 1), 5);
    put(digits, count);
  }
  std::vector<uint8_t> ended() {
    put(1, 1);
    return bytes_;
  }

 private:
  std::vector<uint8_t> bytes_;
  int used_ = 0;
};

}  // namespace

std::vector<uint8_t> LXWriteDepthRange(const codexa::DepthRange& range) {
  Bits bits;
  if (range.inMetres) {
    bits.put(0b1100, 4);  // z_near_flag and z_far_flag
    bits.put(0b011, 3);   // ue(2): uniform steps of distance
  } else {
    bits.put(0b0011, 4);
    bits.put(0b010, 3);  // ue(1): uniform steps of disparity
    bits.put(1, 1);      // disparity_ref_view_id 0
  }
  bits.put(range.darkest);
  bits.put(range.brightest);
  const std::vector<uint8_t> content = bits.ended();
  // The message is preceded by the length of all NAL units, the length of this one, its NAL header, and the type and
  // size of the SEI payload.
  const auto size = static_cast<uint8_t>(content.size());
  std::vector<uint8_t> bytes{0, 0,   0,   static_cast<uint8_t>(size + 8), 0, 0, 0, static_cast<uint8_t>(size + 4), 0x4E,
                             1, 177, size};
  bytes.insert(bytes.end(), content.begin(), content.end());
  return bytes;
}
