// The bits and the Huffman codes of a JPEG file's pixels. For this layer.
#pragma once
#include <array>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

inline bool LXHasByteOfOnes(uint64_t word) { return (~word - 0x0101010101010101) & word & 0x8080808080808080; }

// Takes out the zero that follows each byte of ones. From a marker on, or the end, it reads zeroes.
class LXJPEGBitReader {
 public:
  explicit LXJPEGBitReader(std::span<const uint8_t> bytes) : at_(bytes.data()), end_(at_ + bytes.size()) {}

  // After this, 56 bits may be taken.
  void fill() {
    uint64_t word = ~uint64_t{0};
    if (end_ - at_ >= 8) std::memcpy(&word, at_, 8);
    if (LXHasByteOfOnes(word)) [[unlikely]] {
      while (count_ < 56) fillByte();
      return;
    }
    bits_ |= __builtin_bswap64(word) >> count_;
    at_ += (63 - count_) / 8;
    count_ |= 56;
  }
  uint32_t peek(int count) const { return static_cast<uint32_t>(bits_ >> 32 >> (32 - count)); }
  void skip(int count) { bits_ <<= count, count_ -= count; }
  uint32_t take(int count) {
    const uint32_t bits = peek(count);
    return skip(count), bits;
  }

  const uint8_t* place() const { return at_; }        // of the first byte that wasn't looked at
  int64_t ahead() const { return count_ - madeUp_; }  // bits before that place; below 0 when zeroes were taken

  // False unless only the rest of a byte lies before that marker.
  bool passMarker(uint8_t marker) {
    fill();
    if (ahead() < 0 || ahead() > 7 || end_ - at_ < 2 || at_[0] != 0xFF || at_[1] != marker) return false;
    *this = LXJPEGBitReader({at_ + 2, end_});
    return true;
  }

 private:
  void fillByte() {
    if (at_ < end_ && (*at_ != 0xFF || (end_ - at_ > 1 && at_[1] == 0))) {
      bits_ |= uint64_t{*at_} << (56 - count_);
      at_ += *at_ == 0xFF ? 2 : 1;
    } else {
      madeUp_ += 8;
    }
    count_ += 8;
  }

  const uint8_t *at_, *end_;
  uint64_t bits_ = 0;  // the next is the highest
  int count_ = 0;
  int64_t madeUp_ = 0;
};

class LXJPEGBitWriter {
 public:
  std::vector<uint8_t> bytes;

  // At most 32.
  void put(uint32_t bits, int count) {
    bits_ = bits_ << count | bits;
    for (count_ += count; count_ >= 8; count_ -= 8) {
      bytes.push_back(static_cast<uint8_t>(bits_ >> (count_ - 8)));
      if (bytes.back() == 0xFF) bytes.push_back(0);
    }
  }
  // All that the reader has before that place, and ones to the end of the byte.
  void endWith(LXJPEGBitReader, const uint8_t* end);

 private:
  uint64_t bits_ = 0;
  int count_ = 0;
};

// A symbol's low half tells how many bits of a value follow its code; the high half, how many zeroes stand before that
// value in the block.
class LXJPEGCodes {
 public:
  static constexpr int kBlock = 64;
  struct Code {
    uint16_t bits = 0;
    uint8_t length = 0;  // 0 for none
    uint8_t symbol = 0;
    int valueBits() const { return symbol & 15; }
    // In coefficients. The code for the end of a block passes them all.
    int advance() const { return valueBits() || symbol == 0xF0 ? (symbol >> 4) + 1 : kBlock; }
  };

  // How many codes there are of each length from 1 on, and their symbols; as libjpeg has checked them.
  LXJPEGCodes(std::span<const uint8_t, 16> counts, const uint8_t* symbols);
  Code codeOf(int symbol) const;
  Code next(const LXJPEGBitReader& reader) const {
    const Code code = short_[reader.peek(kLookAhead)];
    return code.length ? code : beginning(reader.peek(16));
  }

  // Passes a block's coefficients after the first. False at bits that are no code.
  bool skipCoefficients(LXJPEGBitReader& reader) const {
    for (int k = 1; k < kBlock;) {
      reader.fill();
      Leap leap = leaps_[reader.peek(kLookAhead)];
      if (k + leap.beforeLast >= kBlock) [[unlikely]] {
        const Code code = next(reader);
        if (!code.length) return false;
        leap = {static_cast<uint8_t>(code.length + code.valueBits()), static_cast<uint8_t>(code.advance())};
      }
      reader.skip(leap.bits);
      k += leap.advance;
    }
    return true;
  }

 private:
  static constexpr int kLookAhead = 12;
  // Over all codes that lie within the bits looked at, with their values.
  struct alignas(4) Leap {
    uint8_t bits = 0, advance = 0;
    uint8_t beforeLast = kBlock;  // the advance without the last of them, which must still be in the block
  };
  Code beginning(uint32_t sixteenBits) const;

  std::vector<Code> all_;
  std::array<Code, 1 << kLookAhead> short_;
  std::array<Leap, 1 << kLookAhead> leaps_;
};
