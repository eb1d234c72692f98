#include "Plexa/Pages.h"

#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>

#include "Work/Events.h"

static constexpr uint64_t kHugePage = 2 << 20;

static uint64_t roundedUp(uint64_t value, uint64_t unit) { return (value + unit - 1) / unit * unit; }
static uint64_t pageSize() {
  static const uint64_t size = static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
  return size;
}

// Large memory starts on a huge page: filling it takes a fraction of the page faults.
PlexaPages::PlexaPages(uint64_t size) {
  const bool huge = size >= kHugePage;
  size = roundedUp(size, size >= 4 * kHugePage ? kHugePage : pageSize());
  const uint64_t span = huge ? size + kHugePage : size;
  const auto map = [span] { return mmap(nullptr, span, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0); };
  void* mapped = map();
  if (mapped == MAP_FAILED) {
    work::relieveMemoryPressure();
    mapped = map();
  }
  if (mapped == MAP_FAILED) return;
  base_ = static_cast<char*>(mapped);
  size_ = size;
  // Pixels will be written, and all at once pages cost half of what they take one by one.
  constexpr uint64_t kMany = 64 << 10;
  if (!huge) {
    // The same for all small ones, as offer() wants it: the kernel joins neighbours that are alike, and it maps only so
    // many apart.
    madvise(base_, size, MADV_NOHUGEPAGE);
    if (size >= kMany) madvise(base_, size, MADV_POPULATE_WRITE);
    return;
  }
  const uint64_t before =
      roundedUp(reinterpret_cast<uintptr_t>(mapped), kHugePage) - reinterpret_cast<uintptr_t>(mapped);
  base_ += before;
  if (before) munmap(mapped, before);
  if (before < kHugePage) munmap(base_ + size, kHugePage - before);
  allowHugePages();
}

void PlexaPages::allowHugePages() {
  if (size_ >= kHugePage) madvise(base_, size_, MADV_HUGEPAGE);
}

PlexaPages::~PlexaPages() {
  if (base_) munmap(base_, size_);
}

bool PlexaPages::isWhole() const {
  unsigned char present[4096];
  const uint64_t step = sizeof present * pageSize();
  for (uint64_t at = 0; at < size_; at += step) {
    const uint64_t length = std::min(size_ - at, step);
    if (mincore(base_ + at, length, present)) return false;
    if (!std::all_of(present, present + length / pageSize(), [](unsigned char p) { return p & 1; })) return false;
  }
  return true;
}

// Where the kernel joins small pages to a huge one, it puts zeros for those that it has taken, and they would no longer
// be absent. So it must not while they are on offer.
void PlexaPages::offer() {
  if (!isWhole()) madvise(base_, size_, MADV_POPULATE_WRITE);  // from here on an absent page is one that was taken
  madvise(base_, size_, MADV_NOHUGEPAGE);
  madvise(base_, size_, MADV_FREE);
}

// Only a write keeps a page that was on offer. One that has to be faulted in for it was taken.
bool PlexaPages::reclaim() {
  const auto faults = [] {
    rusage use{};
    getrusage(RUSAGE_THREAD, &use);
    return use.ru_minflt + use.ru_majflt;
  };
  const long before = faults();
  return !madvise(base_, size_, MADV_POPULATE_WRITE) && faults() == before;
}

void PlexaPages::discard() { madvise(base_, size_, MADV_DONTNEED); }
