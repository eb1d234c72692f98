// The CPUs, memory and threads that this process may use. In a container, or under `taskset` or `ulimit`, these are
// less than the machine has.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>

namespace work {

size_t processorCount();  // CPUs: the least of the process's affinity and the control groups' quota, when first asked
uint64_t usableMemory();  // bytes: the least of the machine's memory, the control groups' and the process's limits
uint64_t idleMemory();    // bytes that may stay allocated for reuse: fresh memory costs more time than most filters
bool mayTakeMemory(uint64_t bytes);  // false for so much that a container would kill the process
size_t threadLimit();  // the least of `ulimit -u` and the control groups', which count other processes' threads as well
uint64_t addressSpaceLeft();  // bytes under `ulimit -v` and `ulimit -d`; UINT64_MAX without a limit
inline constexpr uint64_t kThreadHeap = 64 << 20;  // bytes of address space for the heap of each thread that allocates

// Reserves address space for a library that crashes or ends the process when an allocation fails. If there isn't
// enough for all callers at once, they wait for one another. Throws std::bad_alloc if there isn't enough for one.
// What running owners have allocated already is counted twice, which errs on the safe side.
class MemoryShare {
 public:
  explicit MemoryShare(uint64_t bytes);
  ~MemoryShare();
  MemoryShare(const MemoryShare&) = delete;
  MemoryShare& operator=(const MemoryShare&) = delete;

 private:
  const uint64_t bytes_;
};

// The strictest limits of this process's control groups, of either version, and of those above them.
struct GroupLimits {
  uint64_t memory = UINT64_MAX;
  size_t processors = SIZE_MAX, threads = SIZE_MAX;
  // Reads them from the file that lists the groups, and from the folder where they are mounted.
  static GroupLimits read(const std::string& list = "/proc/self/cgroup", const std::string& root = "/sys/fs/cgroup");
};

}  // namespace work
