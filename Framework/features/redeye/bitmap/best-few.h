// The best few of many candidates, best first, without an allocation.
#pragma once
#include <algorithm>
#include <array>
#include <cstddef>

namespace VL::RedEye {

// `Before{}(a, b)` says whether a newcomer a goes before an entry b; it need not be a strict order.
template <class T, size_t Capacity, class Before>
class BestFew {
 public:
  // Inserts `entry` before the first entry that it beats, or else at the end. Entries beyond the capacity are dropped.
  void insert(const T& entry) {
    T* const place = std::find_if(begin(), end(), [&](const T& other) { return Before{}(entry, other); });
    if (place == begin() + Capacity) return;
    count_ = std::min(count_ + 1, Capacity);
    std::move_backward(place, end() - 1, end());
    *place = entry;
  }
  void erase(size_t index) {
    std::move(begin() + index + 1, end(), begin() + index);
    count_--;
  }
  void clear() { count_ = 0; }

  size_t size() const { return count_; }
  bool empty() const { return count_ == 0; }
  T& operator[](size_t i) { return entries_[i]; }
  const T& operator[](size_t i) const { return entries_[i]; }
  T* begin() { return entries_.data(); }
  T* end() { return begin() + count_; }
  const T* begin() const { return entries_.data(); }
  const T* end() const { return begin() + count_; }

 private:
  std::array<T, Capacity> entries_{};
  size_t count_ = 0;
};

// Orders by a member; of equals, the older stays first: BestFew<Spot, 4, Largest<&Spot::score>>.
template <auto member>
struct Largest {
  bool operator()(const auto& a, const auto& b) const { return a.*member > b.*member; }
};
template <auto member>
struct Smallest {
  bool operator()(const auto& a, const auto& b) const { return a.*member < b.*member; }
};

}  // namespace VL::RedEye
