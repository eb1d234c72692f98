// Ghost list: digests of surfaces that the cache has evicted. A hit here means that one was evicted too early.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace VL {

// Contents are known by their digests. Each has one place, where a later one may take over.
class LostContent {
 public:
  void add(uint64_t digest, uint64_t usedAt) { traces_[digest % kCount] = {digest, usedAt}; }
  // When the content was last used, on the cache's clock; 0 for what isn't known. It is not lost any more.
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
