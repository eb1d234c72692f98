#include "Work/Priority.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "Work/Limits.h"
#include "Work/Pool.h"
#include "Work/PriorityCounts.h"

namespace work {
namespace {

constinit std::atomic<int> working[3];  // number of working threads and queued items at each priority
constinit thread_local Priority current = Priority::None;

void count(Priority p, int change) {
  if (p != Priority::None) working[static_cast<int>(p)].fetch_add(change, std::memory_order_relaxed);
}

}  // namespace

Priority currentPriority() { return current; }
Priority exchangePriority(Priority p) {
  count(p, 1);
  count(current, -1);
  return std::exchange(current, p);
}

PriorityScope::PriorityScope(Priority p) : outer_(exchangePriority(std::min(p, current))) {}
PriorityScope::~PriorityScope() { exchangePriority(outer_); }

void countQueued(Priority p, int change) { count(p, change); }

void resetPriorityCounts() {
  for (auto& w : working) w = 0;
  count(current, 1);
}

// The wait ends after a while in any case, so that the work still gets a small part of the time.
void giveWay() {
  using namespace std::chrono;
  constexpr int kPartOfTime = 20, kFreeLooks = 6;
  constexpr steady_clock::duration kShortest = milliseconds(5), kLongest = milliseconds(100),
                                   kBetweenLooks = microseconds(200);
  static thread_local steady_clock::time_point resumed;
  const int own = static_cast<int>(current == Priority::None ? Priority::Usual : current);
  // Whether all CPUs are taken by others, and some of these have a higher priority.
  const auto isCrowded = [own] {
    int before = 0;
    for (int p = 0; p < own; p++) before += working[p].load(std::memory_order_relaxed);
    const int beside = working[own].load(std::memory_order_relaxed) - (current != Priority::None);
    return before > 0 && before + beside >= static_cast<int>(processorCount());
  };
  if (!isCrowded()) return;
  const BlockingScope blocking;
  const auto now = steady_clock::now();
  const auto end = now + std::clamp(kPartOfTime * (now - resumed), kShortest, kLongest);
  // Renders leave a CPU free for moments between their passes, so a single free look isn't enough.
  for (int freeLooks = 0; freeLooks < kFreeLooks && steady_clock::now() < end;) {
    std::this_thread::sleep_for(kBetweenLooks);
    freeLooks = isCrowded() ? 0 : freeLooks + 1;
  }
  resumed = steady_clock::now();
}

}  // namespace work
