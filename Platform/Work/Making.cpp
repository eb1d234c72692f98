#include "Work/Making.h"

#include <chrono>
#include <ctime>
#include <mutex>
#include <utility>

namespace work {
namespace {

// Nothing here may need a static object that is made on first use.
constinit std::mutex lock;      // guards the count, and is held over a fork
constinit size_t underWay = 0;  // on all threads
constinit thread_local size_t own = 0;
constinit thread_local bool isStopped = false;  // by this thread, which may go on

void count(int more) {
  const auto guard = isStopped ? std::unique_lock<std::mutex>() : std::unique_lock(lock);
  underWay += static_cast<size_t>(more), own += static_cast<size_t>(more);
}

}  // namespace

void Making::begin() { count(1); }
void Making::end() { count(-1); }

bool isMaking() { return own != 0; }

// For a minute, as it may need something that this very thread holds.
void awaitMaking() {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (!stopMaking() && std::chrono::steady_clock::now() < end) {
    const timespec moment{0, 100'000};
    nanosleep(&moment, nullptr);
  }
  resumeMaking(false);
}

bool stopMaking(bool inAnyCase) {
  lock.lock();
  isStopped = inAnyCase || underWay == own;
  if (!isStopped) lock.unlock();
  return isStopped;
}

void resumeMaking(bool inChild) {
  if (inChild) underWay = own;
  if (std::exchange(isStopped, false)) lock.unlock();
}

}  // namespace work

// The linker hands these to the library in place of the compiler's own, which they call.
extern "C" {
int __real___cxa_guard_acquire(void*);
void __real___cxa_guard_release(void*);
void __real___cxa_guard_abort(void*);

int __wrap___cxa_guard_acquire(void* object) {
  work::Making::begin();
  const int isToBeMade = __real___cxa_guard_acquire(object);
  if (!isToBeMade) work::Making::end();
  return isToBeMade;
}
void __wrap___cxa_guard_release(void* object) {
  __real___cxa_guard_release(object);
  work::Making::end();
}
void __wrap___cxa_guard_abort(void* object) {
  __real___cxa_guard_abort(object);
  work::Making::end();
}
}
