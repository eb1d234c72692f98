#pragma once
#include <chrono>
#include <cstdlib>
#include <new>
#include <shared_mutex>
#include <utility>

// Around each use of a library with static objects: an exit waits for those under way, ten seconds at most, and lets no
// other begin. Library is any type that stands for it.
template <class Library>
class BWExitTurn {
 public:
  BWExitTurn() {
    [[maybe_unused]] static const int afterLoading = std::atexit(end);
    if (!lock().try_lock_shared()) throw std::bad_alloc();
  }
  ~BWExitTurn() {
    [[maybe_unused]] static const int afterFirstUse = std::atexit(end);  // which makes more such objects
    lock().unlock_shared();
  }
  BWExitTurn(const BWExitTurn&) = delete;
  BWExitTurn& operator=(const BWExitTurn&) = delete;

 private:
  static void end() {
    static constinit bool isOver = false;
    if (!std::exchange(isOver, true)) lock().try_lock_for(std::chrono::seconds(10));
  }
  static std::shared_timed_mutex& lock() {
    static auto& lock = *new std::shared_timed_mutex;
    return lock;
  }
};
