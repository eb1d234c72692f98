// The codes of deflated streams: the more often a symbol comes, the fewer bits it takes. For this layer.
#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

struct LXDeflateCode {
  uint16_t bits = 0;
  uint8_t length = 0;  // 0 for a symbol that never comes
};

std::vector<LXDeflateCode> LXDeflateCodesFor(std::span<const uint32_t> counts, int longest);
// As their lengths tell them.
std::vector<LXDeflateCode> LXDeflateCodesOf(std::span<const uint8_t> lengths);

// Appends bits to memory that has room for 8 bytes more than they take. After each call of `flush` 56 more fit.
class LXDeflateBits {
 public:
  explicit LXDeflateBits(uint8_t* to) : to_(to) {}
  void put(uint64_t bits, int count) {
    waiting_ |= bits << count_;
    count_ += count;
  }
  void put(LXDeflateCode code) { put(code.bits, code.length); }
  void flush() {
    std::memcpy(to_, &waiting_, sizeof waiting_);
    to_ += count_ / 8;
    waiting_ >>= count_ & ~7;
    count_ %= 8;
  }
  // The place behind the last bit, from the next whole byte on.
  uint8_t* end() {
    flush();
    return to_ + (count_ > 0);
  }

 private:
  uint8_t* to_;
  uint64_t waiting_ = 0;
  int count_ = 0;
};
