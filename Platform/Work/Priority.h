// Priorities of work, for when more threads want to run than there are CPUs.
#pragma once
#include <cstdint>

namespace work {

// None is for threads outside of all scopes: they are treated as Usual, but no work gives way to them.
enum class Priority : int8_t { High, Usual, Low, None };

// Until the end of the scope, this thread's work has that priority, and so has what it submits to the pool. Inside
// another scope the higher one of both priorities applies, because the outer work waits for the inner.
class PriorityScope {
 public:
  explicit PriorityScope(Priority);
  explicit PriorityScope(int priority)  // below 0 is Low, 0 is Usual, above 0 is High
      : PriorityScope(priority > 0   ? Priority::High
                      : priority < 0 ? Priority::Low
                                     : Priority::Usual) {}
  ~PriorityScope();
  PriorityScope(const PriorityScope&) = delete;
  PriorityScope& operator=(const PriorityScope&) = delete;

 private:
  const Priority outer_;
};

// Call this between two pieces of work. While there are too few CPUs for all, it waits for work of a higher priority,
// but for 100 ms at most, since that work may be waiting for this.
void giveWay();

}  // namespace work
