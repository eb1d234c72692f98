// Ghost list: digests of surfaces that the cache has evicted. A hit here means that one was evicted too early.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace VL {

// Direct-mapped by digest: a later one overwrites an earlier one in the same slot.
class LostContent {
 public:
  void add(uint64_t digest, uint64_t usedAt) { traces_[digest % kCount] = {digest, usedAt}; }
  // Takes a digest off the list. Returns when its content was last used, on the cache's clock, or 0 if it isn't listed.
  uint64_t take(uint64_t digest) {
    Trace& trace = traces_[digest % kCount];
    return trace.digest == digest ? std::exchange(trace, {}).usedAt : 0;
  }

 private:
  static constexpr size_t kCount = 8192;
  struct Trace {
    uint64_t digest = 0, usedAt = 0;
  };
  std::array<Trace, kCount> traces_;
};

}  // namespace VL
