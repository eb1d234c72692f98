#pragma once
#include <cstddef>

namespace vision {

inline constexpr size_t kLeastBudget = 256 << 20;  // bytes that any model may use

// Limits the memory of all matrices that this thread creates while the object exists. It is needed because a few
// bytes in a model's file can ask for any size. Allocations beyond the limit throw. Budgets can be nested; the
// innermost one counts.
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
