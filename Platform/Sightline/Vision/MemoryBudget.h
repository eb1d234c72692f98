#pragma once
#include <cstddef>

namespace vision {

inline constexpr size_t kLeastBudget = 256 << 20;  // bytes: what any model may have

// What the matrices that this thread makes may take in all while it lives: a few bytes of a model's file can ask for
// any size, and OpenCV would fill it. What doesn't fit throws. An inner budget holds for its own time.
class MemoryBudget {
 public:
  explicit MemoryBudget(size_t bytes);
  ~MemoryBudget();
  MemoryBudget(const MemoryBudget&) = delete;
  MemoryBudget& operator=(const MemoryBudget&) = delete;

  void take(size_t bytes);

 private:
  size_t left_;
  MemoryBudget* const outer_;
};

}  // namespace vision
