// LZ77: finds byte sequences that occurred before. Internal to Codexa.
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <utility>
#include <vector>

// How hard to search for matches. In photographs, whose bytes are mostly noise, only long matches are worth their bits.
struct LXDeflateEffort {
  int shortest;    // least length of a match in bytes, up to 8
  int tries;       // how many earlier positions with the same hash are compared, the nearest first
  size_t content;  // the search stops at a match of this length
};

class LXDeflateMatches {
 public:
  struct Match {
    uint16_t length = 0, distance = 0;
  };
  static constexpr size_t kAhead = 8;  // bytes that are read from each position on

  LXDeflateMatches(std::span<const uint8_t> bytes, LXDeflateEffort effort)
      : bytes_(bytes.data()), effort_(effort), latest_(1 << kHashBits), before_(kWindow) {}

  // Returns the longest match at a position, or none if it isn't longer than `longerThan`. Positions must be ascending.
  Match find(size_t at, size_t most, size_t longerThan = 0) {
    const uint64_t here = load(at);
    size_t longest = std::max<size_t>(longerThan, effort_.shortest - 1), distance = 0;
    uint32_t next = enter(at, here);
    for (int i = 0; i < effort_.tries && next && at + 1 - next < kWindow; i++) {
      const size_t from = next - 1;
      next = before_[from % kWindow];
      if ((load(from) ^ here) << ignored()) continue;
      const size_t length = equal(at, from, std::min(most, kLongest));
      if (length > longest) longest = length, distance = at - from;
      if (length >= effort_.content) break;
    }
    return distance ? Match{static_cast<uint16_t>(longest), static_cast<uint16_t>(distance)} : Match{};
  }
  void enter(size_t at) { enter(at, load(at)); }

 private:
  static constexpr size_t kWindow = 1 << 15, kLongest = 258;
  static constexpr int kHashBits = 13;

  // Adds the position to its hash chain. Returns the previous position there plus 1, or 0 if there is none.
  uint32_t enter(size_t at, uint64_t here) {
    uint32_t& latest = latest_[(here << ignored()) * 0x9E3779B97F4A7C15 >> (64 - kHashBits)];
    before_[at % kWindow] = latest;
    return std::exchange(latest, static_cast<uint32_t>(at + 1));
  }
  int ignored() const { return 64 - 8 * effort_.shortest; }
  uint64_t load(size_t at) const {
    uint64_t bytes;
    std::memcpy(&bytes, bytes_ + at, sizeof bytes);
    return bytes;
  }
  size_t equal(size_t a, size_t b, size_t most) const {
    size_t length = 0;
    for (; length + 8 <= most; length += 8)
      if (const uint64_t other = load(a + length) ^ load(b + length)) return length + std::countr_zero(other) / 8;
    while (length < most && bytes_[a + length] == bytes_[b + length]) length++;
    return length;
  }

  const uint8_t* const bytes_;
  const LXDeflateEffort effort_;
  std::vector<uint32_t> latest_, before_;
};
