#include "Work/Priority.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "Work/Limits.h"
#include "Work/Pool.h"
#include "Work/Precedence.h"

namespace work {
namespace {

constinit std::atomic<int> working[3];  // by priority: threads, and what waits for one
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

void countHandedOver(Priority p) { count(p, 1); }
HandedOverScope::HandedOverScope(Priority p) : outer_(exchangePriority(p)) { count(p, -1); }
HandedOverScope::~HandedOverScope() { exchangePriority(outer_); }

void forgetOtherThreads() {
  for (auto& w : working) w = 0;
  count(current, 1);
}

void giveWay() {
  using namespace std::chrono;
  constexpr microseconds kLongest(10'000), kBetweenLooks(200);
  const int own = static_cast<int>(current == Priority::None ? Priority::Usual : current);
  // Besides this thread.
  const auto isCrowded = [own] {
    int before = 0;
    for (int p = 0; p < own; p++) before += working[p].load(std::memory_order_relaxed);
    const int beside = working[own].load(std::memory_order_relaxed) - (current != Priority::None);
    return before > 0 && before + beside >= static_cast<int>(processorCount());
  };
  if (!isCrowded()) return;
  const BlockingScope blocking;
  const auto end = steady_clock::now() + kLongest;
  do std::this_thread::sleep_for(kBetweenLooks);
  while (isCrowded() && steady_clock::now() < end);
}

}  // namespace work
