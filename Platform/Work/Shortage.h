// For work that has no caller to throw to when it is refused memory.
#pragma once
#include <cerrno>
#include <chrono>
#include <new>
#include <thread>

namespace work {

// Calls the function; false when it ended for want of memory.
template <class F>
bool hadMemoryFor(F&& f) {
  try {
    f();
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

// For a small step that others wait for, and that changes nothing when it fails: it is tried for about a second, in
// which whoever took the last memory fails too and gives it back.
template <class F>
void insistOn(F&& f) {
  for (int tries = 0; tries < 1000; tries++) {
    if (hadMemoryFor(f)) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  f();
}

// For what remembers its failures: a lack of memory or of file descriptors passes. The number is the system's.
inline void throwShortage(int error) {
  if (error == ENOMEM || error == EMFILE || error == ENFILE) throw std::bad_alloc();
}

}  // namespace work
