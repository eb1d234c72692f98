#include "Work/Limits.h"

#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <fstream>
#include <new>
#include <thread>

namespace work {

namespace {

// The numbers that a file begins with; 0 for those that it doesn't have, as where it says "max".
std::pair<int64_t, int64_t> numbersIn(const std::string& path) {
  int64_t first = 0, second = 0;
  std::ifstream(path) >> first >> second;
  return {first, second};
}

void takeFrom(const std::string& group, GroupLimits& limits) {
  for (const char* file : {"/memory.max", "/memory.limit_in_bytes"})
    if (const int64_t bytes = numbersIn(group + file).first; bytes > 0)
      limits.memory = std::min(limits.memory, static_cast<uint64_t>(bytes));
  const std::pair older(numbersIn(group + "/cpu.cfs_quota_us").first, numbersIn(group + "/cpu.cfs_period_us").first);
  for (const auto& [quota, period] : {numbersIn(group + "/cpu.max"), older})
    if (quota > 0 && period > 0)
      limits.processors = std::min(limits.processors, static_cast<size_t>((quota - 1) / period + 1));
  if (const int64_t threads = numbersIn(group + "/pids.max").first; threads > 0)
    limits.threads = std::min(limits.threads, static_cast<size_t>(threads));
}

const GroupLimits& ownGroups() {
  // Never destroyed, as other threads may ask at exit.
  static const auto& limits = *new GroupLimits(GroupLimits::read());
  return limits;
}

size_t allowedProcessors() {
  cpu_set_t mask;  // affinity of the process, as this thread may be pinned to one CPU
  if (sched_getaffinity(getpid(), sizeof mask, &mask) != 0) return std::thread::hardware_concurrency();
  return static_cast<size_t>(CPU_COUNT(&mask));
}

}  // namespace

// Each line is "number:controllers:path". A container may see its own group as the root, whatever the path says.
GroupLimits GroupLimits::read(const std::string& list, const std::string& root) {
  GroupLimits limits;
  std::ifstream lines(list);
  for (std::string number, controllers, path;
       std::getline(lines, number, ':') && std::getline(lines, controllers, ':') && std::getline(lines, path);) {
    if (!controllers.empty() && controllers != "memory" && controllers != "pids" &&
        controllers.find("cpu") == controllers.npos)
      continue;
    for (size_t end = path.size(); end != path.npos; end = end ? path.rfind('/', end - 1) : path.npos)
      takeFrom(root + "/" + controllers + path.substr(0, end), limits);
  }
  return limits;
}

size_t processorCount() {
  static const size_t count = std::max<size_t>(std::min(allowedProcessors(), ownGroups().processors), 1);
  return count;
}

// UINT64_MAX if a sandbox hides it.
static uint64_t machineMemory() {
  const int64_t pages = sysconf(_SC_PHYS_PAGES);
  return pages > 0 ? static_cast<uint64_t>(pages) * static_cast<uint64_t>(getpagesize()) : UINT64_MAX;
}

static uint64_t limitOf(decltype(RLIMIT_AS) what) {
  rlimit limit{RLIM_INFINITY, RLIM_INFINITY};
  getrlimit(what, &limit);
  return limit.rlim_cur;
}

uint64_t usableMemory() {
  static const uint64_t lasting = std::min(machineMemory(), ownGroups().memory);
  return std::min({lasting, limitOf(RLIMIT_AS), limitOf(RLIMIT_DATA)});
}

// The intermediates of a chain of filters on 100 megapixels take 1.1 GB.
uint64_t idleMemory() { return std::min<uint64_t>(usableMemory() / 8, 1536 << 20); }

bool mayTakeMemory(uint64_t bytes) { return bytes <= usableMemory() / 4 * 3 && bytes <= addressSpaceLeft(); }

size_t threadLimit() { return std::min<size_t>(limitOf(RLIMIT_NPROC), ownGroups().threads); }

uint64_t addressSpaceLeft() {
  const uint64_t addresses = limitOf(RLIMIT_AS), data = limitOf(RLIMIT_DATA);
  if (addresses == RLIM_INFINITY && data == RLIM_INFINITY) return UINT64_MAX;
  if (access("/proc/self", F_OK) != 0) return std::min(addresses, data) / 2;  // a guess, where /proc is missing
  std::ifstream file("/proc/self/statm");
  uint64_t taken[6];  // in pages; the first number is the whole address space, the last one the data
  for (uint64_t& pages : taken)
    if (!(file >> pages)) return 0;
  const auto left = [](uint64_t limit, uint64_t pages) {
    return limit == RLIM_INFINITY ? UINT64_MAX : limit - std::min(limit, pages * static_cast<uint64_t>(getpagesize()));
  };
  return std::min(left(addresses, taken[0]), left(data, taken[5]));
}

static std::atomic<uint64_t> shared = 0;  // the bytes of all shares

MemoryShare::MemoryShare(uint64_t bytes) : bytes_(bytes) {
  for (uint64_t others = shared;;) {
    if (addressSpaceLeft() >= others + bytes) {
      if (shared.compare_exchange_weak(others, others + bytes)) return;
      continue;
    }
    if (!others) throw std::bad_alloc();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    others = shared;
  }
}

MemoryShare::~MemoryShare() { shared -= bytes_; }

}  // namespace work
