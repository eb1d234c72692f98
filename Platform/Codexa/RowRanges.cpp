#include "Codexa/RowRanges.h"

#include <atomic>

#include "Work/ForEach.h"
#include "Work/Limits.h"

static size_t threadsFor(size_t bytes, size_t buffers) {
  constexpr size_t kLeastBytes = 1 << 20;          // for each thread, or its start isn't worth it
  constexpr size_t kMostBuffers = 1 << 30;         // of all threads
  constexpr size_t kHeap = 2 * work::kThreadHeap;  // until it is aligned, a thread's heap takes twice its size
  const size_t all = work::processorCount();
  if (work::addressSpaceLeft() / (buffers + kHeap) < all) return 1;
  return std::clamp<size_t>(std::min(bytes / kLeastBytes, kMostBuffers / std::max<size_t>(buffers, 1)), 1, all);
}

bool LXRowRanges::forEach(const codexa::DecodeRows& decode) const {
  if (step == 0) return false;
  const size_t steps = (height + step - 1) / step, count = std::min(steps, threadsFor(bytes, buffers));
  const work::MemoryShare share(count * buffers);  // OpenEXR crashes if an allocation fails
  std::atomic<bool> good = true;
  work::forEach(count, count, [&](size_t i) {
    const auto begin = [&](size_t range) { return std::min(steps * range / count * step, height); };
    if (!decode({begin(i), begin(i + 1)})) good = false;
  });
  return good;
}
