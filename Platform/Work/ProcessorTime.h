// What a thread has had of the processors, for others to ask as long as it lives.
#pragma once
#include <pthread.h>

#include <cstdint>
#include <ctime>

namespace work {

inline clockid_t clockOfThisThread() {
  clockid_t clock{};
  pthread_getcpuclockid(pthread_self(), &clock);
  return clock;
}

inline uint64_t nanosecondsOf(clockid_t clock) {
  timespec t{};
  clock_gettime(clock, &t);
  return static_cast<uint64_t>(t.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(t.tv_nsec);
}

}  // namespace work
