#pragma once
#include <sched.h>
#include <unistd.h>

namespace work {

// Gives this thread the CPU affinity of the process until the end of the scope. Use it where threads are started, which
// inherit the affinity: the application may have pinned this one to a single CPU.
class ProcessAffinity {
 public:
  ProcessAffinity() {
    cpu_set_t all, common;
    if (sched_getaffinity(0, sizeof own_, &own_) || sched_getaffinity(getpid(), sizeof all, &all)) return;
    CPU_AND(&common, &own_, &all);
    isChanged_ = CPU_EQUAL(&common, &own_) && !CPU_EQUAL(&own_, &all) && !sched_setaffinity(0, sizeof all, &all);
  }
  ~ProcessAffinity() {
    if (isChanged_) sched_setaffinity(0, sizeof own_, &own_);
  }
  ProcessAffinity(const ProcessAffinity&) = delete;
  ProcessAffinity& operator=(const ProcessAffinity&) = delete;

 private:
  cpu_set_t own_;
  bool isChanged_ = false;
};

}  // namespace work
