// The threads that all queues share. There are as many as processors, and more while some of them wait. They take work
// of a high priority first, and of a low one last.
#pragma once
#include "Work/Item.h"

namespace work {

void submit(Item*);

// Runs the closure on a thread of the pool, beside whatever else runs there.
template <class F>
void async(F&& f) {
  submit(Item::of(std::forward<F>(f)));
}
template <class F>
void async(const Group& group, F&& f) {
  submit(Item::of(group, std::forward<F>(f)));
}

// Around a call of a host's thread in which the pool takes part. A fork doesn't wait for such work.
class HostsCall {
 public:
  HostsCall();
  ~HostsCall();
  HostsCall(const HostsCall&) = delete;
  HostsCall& operator=(const HostsCall&) = delete;
};

// Around a wait that may last: lets another thread of the pool run meanwhile. The waits of this layer have it. Without
// it the pool finds out by itself, some milliseconds later.
class BlockingScope {
 public:
  BlockingScope();
  ~BlockingScope();
  BlockingScope(const BlockingScope&) = delete;
  BlockingScope& operator=(const BlockingScope&) = delete;

 private:
  const Priority priority_;
  const HostsCall call_;
  const bool counted_;
};

}  // namespace work
