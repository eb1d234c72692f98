// For code whose callers can't catch std::bad_alloc, such as work on the pool's threads.
#pragma once
#include <cerrno>
#include <chrono>
#include <new>
#include <thread>

namespace work {

// Calls f. Returns false if it threw std::bad_alloc.
template <class F>
bool tryAllocating(F&& f) {
  try {
    f();
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

// Calls f until it doesn't throw std::bad_alloc, for about a second; after that the exception is thrown here. For small
// steps that other threads wait for. f must change nothing when it throws.
template <class F>
void retryAllocating(F&& f) {
  for (int tries = 0; tries < 1000; tries++) {
    if (tryAllocating(f)) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  f();
}

// Throws std::bad_alloc if `error`, an errno, means that memory or file descriptors ran out. For callers that keep a
// failure, because this one passes.
inline void throwIfOutOfResources(int error) {
  if (error == ENOMEM || error == EMFILE || error == ENFILE) throw std::bad_alloc();
}

}  // namespace work
