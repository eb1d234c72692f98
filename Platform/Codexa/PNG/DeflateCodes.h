// Huffman codes for DEFLATE. Internal to Codexa.
#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

struct LXDeflateCode {
  uint16_t bits = 0;
  uint8_t length = 0;  // 0 for a symbol that isn't used
};

std::vector<LXDeflateCode> LXDeflateCodesFor(std::span<const uint32_t> counts, int longest);
// The canonical codes of these lengths (RFC 1951, 3.2.2).
std::vector<LXDeflateCode> LXDeflateCodesOf(std::span<const uint8_t> lengths);

// Writes bits into memory, which must have 8 bytes more than they take. Call `flush` after 56 bits at the latest.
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
  // Writes the remaining bits. Returns the address of the byte after them.
  uint8_t* end() {
    flush();
    return to_ + (count_ > 0);
  }

 private:
  uint8_t* to_;
  uint64_t waiting_ = 0;
  int count_ = 0;
};
