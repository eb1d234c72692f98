#pragma once
#include <sched.h>
#include <unistd.h>

namespace work {

// Meanwhile this thread may run on all processors that the process has, which those that it starts take over. A host
// may have bound it to one, for work of its own, and they often outlive that.
class Unbound {
 public:
  Unbound() {
    cpu_set_t all, common;
    if (sched_getaffinity(0, sizeof own_, &own_) || sched_getaffinity(getpid(), sizeof all, &all)) return;
    CPU_AND(&common, &own_, &all);
    wasBound_ = CPU_EQUAL(&common, &own_) && !CPU_EQUAL(&own_, &all) && !sched_setaffinity(0, sizeof all, &all);
  }
  ~Unbound() {
    if (wasBound_) sched_setaffinity(0, sizeof own_, &own_);
  }
  Unbound(const Unbound&) = delete;
  Unbound& operator=(const Unbound&) = delete;

 private:
  cpu_set_t own_;
  bool wasBound_ = false;
};

}  // namespace work
