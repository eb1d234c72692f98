// Whose work goes first where more threads want to work than there are processors.
#pragma once
#include <cstdint>

namespace work {

enum class Priority : int8_t { High, Usual, Low, None };  // None: outside of all scopes, as Usual, but nobody gives way

// What this thread does until the end of the scope has that priority, and so has what it hands to the pool. Inside
// another scope the higher one of the two holds, since that work waits for this.
class PriorityScope {
 public:
  explicit PriorityScope(Priority);
  explicit PriorityScope(int priority)  // below, at or above 0
      : PriorityScope(priority > 0   ? Priority::High
                      : priority < 0 ? Priority::Low
                                     : Priority::Usual) {}
  ~PriorityScope();
  PriorityScope(const PriorityScope&) = delete;
  PriorityScope& operator=(const PriorityScope&) = delete;

 private:
  const Priority outer_;
};

// Between two pieces of work: leaves the processors to work of a higher priority where there are too few for both. Not
// for ever, since that work may be waiting for this.
void giveWay();

}  // namespace work
