#pragma once
#include <pthread.h>

#include <atomic>
#include <bit>
#include <chrono>
#include <cstdlib>
#include <new>
#include <thread>

// Like a lack of memory this is no fault of the data's, and whoever is ready for that is ready for this.
struct BWProcessEnds : std::bad_alloc {
  const char* what() const noexcept override { return "The process ends, and begins no more such work."; }
};

// Around all that uses a library with static objects; Library is any type that stands for it. These objects end with
// the process, which may end on any thread meanwhile. So an exit waits for those who use the library, and who comes
// later throws BWProcessEnds, or holds a use that is false. The thread that ends the process may use it as long as its
// objects are whole.
template <class Library>
class BWLibraryUse {
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::seconds kMostPatience{10};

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
    static const auto last = Clock::now() + kMostPatience;  // for all of them
    awaitOthers(last);
  }
  static void awaitOthers(Clock::time_point last = Clock::now() + kMostPatience) {
    while (users > own && Clock::now() < last) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  static bool isOver() { return ends && !isEnding; }  // for this thread

 private:
  static bool begin() {
    [[maybe_unused]] static const int heedsForks = pthread_atfork(nullptr, nullptr, [] { users = own; });
    users++, own++;
    if (own > 1 || !isOver()) return true;
    users--, own--;
    return false;
  }

  const bool isGranted_;
  static inline std::atomic<int> users = 0;
  static inline std::atomic<uint64_t> uses = 0;
  static inline std::atomic<bool> ends = false;
  static inline thread_local int own = 0;  // a callback may end the process, or fork
  static inline thread_local bool isEnding = false;
};
