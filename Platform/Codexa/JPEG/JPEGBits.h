// The bits and the Huffman codes of a JPEG file's pixels. Internal to Codexa.
#pragma once
#include <array>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

inline bool LXHasByteOfOnes(uint64_t word) { return (~word - 0x0101010101010101) & word & 0x8080808080808080; }

// Reads entropy-coded data, without the zero that is stuffed after each 0xFF. At a marker or the end it returns zeroes.
class LXJPEGBitReader {
 public:
  explicit LXJPEGBitReader(std::span<const uint8_t> bytes) : at_(bytes.data()), end_(at_ + bytes.size()) {}

  // Reads ahead, so that 56 bits may be taken.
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

  const uint8_t* place() const { return at_; }  // the first byte that wasn't read yet
  // Unread bits before that position; negative if made-up zeroes were taken.
  int64_t ahead() const { return count_ - madeUp_; }

  // Goes on after a restart marker. Returns false if the marker doesn't follow the current byte.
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
  uint64_t bits_ = 0;  // the next bit is the highest
  int count_ = 0;
  int64_t madeUp_ = 0;
};

class LXJPEGBitWriter {
 public:
  std::vector<uint8_t> bytes;

  // Appends up to 32 bits.
  void put(uint32_t bits, int count) {
    bits_ = bits_ << count | bits;
    for (count_ += count; count_ >= 8; count_ -= 8) {
      bytes.push_back(static_cast<uint8_t>(bits_ >> (count_ - 8)));
      if (bytes.back() == 0xFF) bytes.push_back(0);
    }
  }
  // Appends all that the reader has up to `end`, and fills the last byte with ones.
  void endWith(LXJPEGBitReader, const uint8_t* end);

 private:
  uint64_t bits_ = 0;
  int count_ = 0;
};

// A Huffman table. The low 4 bits of a symbol are the size of the value that follows its code; the high 4 bits are the
// run of zero coefficients before that value.
class LXJPEGCodes {
 public:
  static constexpr int kBlock = 64;
  struct Code {
    uint16_t bits = 0;
    uint8_t length = 0;  // in bits; 0 if the table has no such code
    uint8_t symbol = 0;
    int valueBits() const { return symbol & 15; }
    // The number of coefficients that the symbol passes. EOB, the end of a block, passes all that are left.
    int advance() const { return valueBits() || symbol == 0xF0 ? (symbol >> 4) + 1 : kBlock; }
  };

  // Takes the number of codes of each length from 1 to 16, and their symbols, as a DHT segment has them.
  // libjpeg must have checked them.
  LXJPEGCodes(std::span<const uint8_t, 16> counts, const uint8_t* symbols);
  Code codeOf(int symbol) const;
  Code next(const LXJPEGBitReader& reader) const {
    const Code code = short_[reader.peek(kLookAhead)];
    return code.length ? code : beginning(reader.peek(16));
  }

  // Skips the AC coefficients of a block. Returns false at an invalid code.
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
  // Skips several codes with their values at once: all whose code lies within the next kLookAhead bits.
  struct alignas(4) Leap {
    uint8_t bits = 0, advance = 0;
    uint8_t beforeLast = kBlock;  // the advance without the last code, whose coefficient must still be in the block
  };
  Code beginning(uint32_t sixteenBits) const;

  std::vector<Code> all_;
  std::array<Code, 1 << kLookAhead> short_;
  std::array<Leap, 1 << kLookAhead> leaps_;
};
