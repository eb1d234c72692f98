#pragma once
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <new>
#include <thread>
#include <utility>

#include "Work/Undisturbed.h"

// Like a lack of memory this is no fault of the data's, and whoever is ready for that is ready for this.
struct BWProcessEnds : std::bad_alloc {
  const char* what() const noexcept override { return "The process ends, and begins no more such work."; }
};

// With other threads that are to come to an end. A driver's compiler needs seconds of the processor's time, for which a
// busy machine takes many more. But where nobody computes for a while, they wait too, perhaps for this very thread.
class BWPatience {
  using Seconds = std::chrono::duration<double>;
  static constexpr Seconds kMostWorkOfEach{10}, kMostTime{60}, kWhile{5};

 public:
  bool isOver(int threads) {
    const Seconds time = timeOf(CLOCK_MONOTONIC) - begin_;
    if (time < whiles_ * kWhile) return false;
    const Seconds work = workOfOthers(), done = work - std::exchange(work_, work);
    ++whiles_, spent_ += std::min(done / threads, kWhile);
    return done < kWhile / 100 || spent_ >= kMostWorkOfEach || time >= kMostTime;
  }

 private:
  static Seconds timeOf(clockid_t clock) {
    timespec t{};
    clock_gettime(clock, &t);
    return std::chrono::seconds(t.tv_sec) + std::chrono::nanoseconds(t.tv_nsec);
  }
  static Seconds workOfOthers() { return timeOf(CLOCK_PROCESS_CPUTIME_ID) - timeOf(CLOCK_THREAD_CPUTIME_ID); }

  const Seconds begin_ = timeOf(CLOCK_MONOTONIC);
  Seconds work_ = workOfOthers(), spent_{0};
  int whiles_ = 1;
};

// Around all that uses a library with static objects; Library is any type that stands for it. These objects end with
// the process, which may end on any thread meanwhile. So an exit waits for those who use the library, and who comes
// later throws BWProcessEnds, or holds a use that is false. The thread that ends the process may use it as long as its
// objects are whole. Meanwhile the library computes as it does in other programs, and nobody cancels the thread within.
template <class Library>
class BWLibraryUse {
 public:
  BWLibraryUse() : BWLibraryUse(std::nothrow) {
    if (!isGranted_) throw BWProcessEnds();
  }
  explicit BWLibraryUse(std::nothrow_t) : isGranted_(begin()) {}
  explicit operator bool() const { return isGranted_; }
  ~BWLibraryUse() {
    if (!isGranted_) return;
    // Libraries make some of their static objects on first need, and what was made last ends first.
    if (std::has_single_bit(++uses)) std::atexit(refuseOthers);
    users--, own--;
  }
  BWLibraryUse(const BWLibraryUse&) = delete;
  BWLibraryUse& operator=(const BWLibraryUse&) = delete;

  // Comes right after the library was loaded.
  static bool heedExit() {
    return std::atexit([] { refuseOthers(), isEnding = false; }) == 0;
  }
  static void refuseOthers() {
    ends = isEnding = true;
    if (!hasGivenUp) hasGivenUp = !awaitOthers();
  }
  // False when patience is at an end.
  static bool awaitOthers() {
    BWPatience patience;
    while (const int others = std::max(users - own, 0)) {
      if (patience.isOver(others)) return false;
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
  }
  static bool isOver() { return ends && !isEnding; }  // for this thread

 private:
  static bool begin() {
    [[maybe_unused]] const int* const needed = &heedsForks;
    users++, own++;
    if (own > 1 || !isOver()) return true;
    users--, own--;
    return false;
  }

  const work::Undisturbed undisturbed_;
  const bool isGranted_;
  static inline std::atomic<int> users = 0;
  static inline std::atomic<uint64_t> uses = 0;
  static inline std::atomic<bool> ends = false, hasGivenUp = false;
  static inline thread_local int own = 0;  // a callback may end the process, or fork
  static inline thread_local bool isEnding = false;
  // When the code is loaded: some C libraries let nobody register while a fork waits for what this thread makes.
  static inline const int heedsForks = pthread_atfork(nullptr, nullptr, [] { users = own; });
};
