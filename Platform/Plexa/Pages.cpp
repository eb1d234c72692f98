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

// Large memory is aligned to huge pages, since filling these takes a fraction of the page faults.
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
  // The pixels are about to be written. Mapping many pages at once costs half as much as a page fault for each.
  constexpr uint64_t kMany = 64 << 10;
  if (!huge) {
    // offer() forbids huge pages. Small memory does so from the start, because the kernel only merges neighbouring
    // mappings with the same settings, and limits the number of mappings.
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

// Huge pages are forbidden during an offer. Otherwise the kernel might join small pages to a huge one, with zeros for
// those that it had taken, and these would no longer be missed.
void PlexaPages::offer() {
  if (!isWhole()) madvise(base_, size_, MADV_POPULATE_WRITE);  // from now on, missing pages are those that were taken
  madvise(base_, size_, MADV_NOHUGEPAGE);
  madvise(base_, size_, MADV_FREE);
}

// Only writing to a page takes it off the offer. If that causes a page fault, the kernel had taken the page.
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
