// What this process may use of the machine: in a container, or under `taskset` or `ulimit`, less than there is.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>

namespace work {

size_t processorCount();  // the least of the affinity mask and the control groups' quota, when first asked
uint64_t usableMemory();  // bytes: the least of the machine's memory, the control groups' and the process's limits
// Of those, what may lie about unused for a while, since memory that the system has had back costs more to write than
// most filters take.
uint64_t idleMemory();
// Whether the process may use so many bytes at all. Taking more would end it without a word, in a container.
bool mayTakeMemory(uint64_t bytes);
size_t threadLimit();  // the least of `ulimit -u` and the control groups', which others' threads count for as well
uint64_t addressesLeft();                          // bytes, for data; UINT64_MAX without a limit
inline constexpr uint64_t kThreadHeap = 64 << 20;  // the addresses of a thread's heap, which it has once it allocates

// The strictest of a process's control groups, of either version, and of those above them.
struct GroupLimits {
  uint64_t memory = UINT64_MAX;
  size_t processors = SIZE_MAX, threads = SIZE_MAX;
  // From the file that lists the groups, and the folder in which they are mounted.
  static GroupLimits read(const std::string& list = "/proc/self/cgroup", const std::string& root = "/sys/fs/cgroup");
};

}  // namespace work
