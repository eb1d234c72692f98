// The keys of a bilateral grid's vertices, and the map that finds a vertex by its key. The bytes of a key are the cells
// in x, y, luma and the two chromas, and then the high bytes of x and y.
#pragma once
#include <cstdint>
#include <optional>
#include <vector>

inline constexpr uint64_t kNoGridKey = ~uint64_t{0};

constexpr uint64_t hash3(uint64_t x, uint64_t y, uint64_t luma) {
  return (x & 255) | (y & 255) << 8 | luma << 16 | (x >> 8) << 40 | (y >> 8) << 48;
}
constexpr uint64_t hash5(uint64_t x, uint64_t y, uint64_t luma, uint64_t firstChroma, uint64_t secondChroma) {
  return hash3(x, y, luma) | firstChroma << 24 | secondChroma << 32;
}

// The key of the cell that is `delta` cells further along a dimension, or kNoGridKey if there is none.
constexpr uint64_t hash_shift(uint64_t key, int dimension, int delta) {
  const int low = 8 * dimension, high = low + 40;
  const bool wide = dimension < 2;
  const int cell = static_cast<int>((key >> low & 255) | (wide ? (key >> high & 255) << 8 : 0)) + delta;
  if (key == kNoGridKey || cell < 0 || cell > (wide ? 65535 : 255)) return kNoGridKey;
  const auto withByte = [](uint64_t k, int at, int value) {
    return (k & ~(uint64_t{255} << at)) | static_cast<uint64_t>(value & 255) << at;
  };
  key = withByte(key, low, cell);
  return wide ? withByte(key, high, cell >> 8) : key;
}

// Numbers keys in the order in which they are added.
class BGHashMapContext {
 public:
  explicit BGHashMapContext(size_t buckets) : heads_(buckets ? buckets : 1, kEnd) {}

  void clear() {
    heads_.assign(heads_.size(), kEnd);
    entries_.clear();
  }
  std::optional<uint32_t> find(uint64_t key) const {
    for (uint32_t i = heads_[bucketOf(key)]; i != kEnd; i = entries_[i].next)
      if (entries_[i].key == key) return i;
    return std::nullopt;
  }
  // The key must not be in the map yet.
  uint32_t add(uint64_t key) {
    uint32_t& head = heads_[bucketOf(key)];
    entries_.push_back({key, head});
    return head = static_cast<uint32_t>(entries_.size() - 1);
  }

 private:
  static constexpr uint32_t kEnd = ~0u;
  size_t bucketOf(uint64_t key) const { return (key * 0x9e3779b97f4a7c15 >> 32) * heads_.size() >> 32; }

  struct Entry {
    uint64_t key;
    uint32_t next;
  };
  std::vector<uint32_t> heads_;
  std::vector<Entry> entries_;
};
