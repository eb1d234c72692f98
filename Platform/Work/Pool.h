// The library's one thread pool. It has as many threads as CPUs, and more while some of them wait. Work of a high
// priority comes first, of a low one last.
#pragma once
#include "Work/Item.h"

namespace work {

void submit(Item*);

// Runs the closure on a thread of the pool.
template <class F>
void async(F&& f) {
  submit(Item::of(std::forward<F>(f)));
}
template <class F>
void async(const Group& group, F&& f) {
  submit(Item::of(group, std::forward<F>(f)));
}

// Put this around work that an application's thread shares with the pool: fork() doesn't wait for that.
class PoolCallScope {
 public:
  PoolCallScope();
  ~PoolCallScope();
  PoolCallScope(const PoolCallScope&) = delete;
  PoolCallScope& operator=(const PoolCallScope&) = delete;
};

// Put this around a wait that may last, so that another thread of the pool runs meanwhile. This layer's own waits have
// it. Without it the pool notices after some milliseconds.
class BlockingScope {
 public:
  BlockingScope();
  ~BlockingScope();
  BlockingScope(const BlockingScope&) = delete;
  BlockingScope& operator=(const BlockingScope&) = delete;

 private:
  const Priority priority_;
  const PoolCallScope call_;
  const bool counted_;
};

}  // namespace work
