#pragma once
#include <cstddef>
#include <functional>

namespace work {

// Starts a thread that ends by itself. It takes no signals: the host's stay on the host's threads. False when the
// system refuses.
bool startThread(const char* name, std::function<void()>);

// Calls a function on a thread that ends with it, for libraries that keep something for each thread: OpenMP has a team
// of others, which a child of fork() would count on in vain. False, without the call, when the system refuses. Until
// the function returns, this thread calls `meanwhile`, if there is one, ten times a second.
bool callOnThread(const char* name, const std::function<void()>&, const std::function<void()>& meanwhile = nullptr);

// Whether the system would start so many threads now, for libraries that wait for ever when they are refused one. Only
// the system knows, and only by being asked.
bool canStartThreads(size_t count);

// One step of a short busy wait.
inline void pause() {
#if defined(__x86_64__)
  __builtin_ia32_pause();
#elif defined(__aarch64__)
  asm volatile("yield");
#endif
}

}  // namespace work
