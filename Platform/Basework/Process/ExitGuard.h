#pragma once
#include <atomic>
#include <bit>
#include <chrono>
#include <cstdlib>
#include <thread>

// Construct one for each use of a library that destroys its static objects at exit. exit() then waits for the uses
// under way, except for the first one, and for ten seconds at most. If the guard is false, the process is exiting:
// don't call the library, and don't release its objects. `Library` is any type that stands for the library.
template <class Library>
class BWExitGuard {
 public:
  BWExitGuard() { users_++; }
  ~BWExitGuard() {
    // exit() calls the latest handler first, and the library registers more as it is used. So this registers again
    // whenever the number of uses has doubled.
    if (std::has_single_bit(++uses_)) std::atexit(wait);
    users_--;
  }
  BWExitGuard(const BWExitGuard&) = delete;
  BWExitGuard& operator=(const BWExitGuard&) = delete;
  explicit operator bool() const { return !isOver_; }

 private:
  static void wait() {
    if (isOver_.exchange(true)) return;
    for (int i = 0; i < 10'000 && users_; i++) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }

  static inline std::atomic<uint64_t> uses_ = 0;  // number of uses that have ended
  static inline std::atomic<int> users_ = 0;
  static inline std::atomic<bool> isOver_ = false;
};
