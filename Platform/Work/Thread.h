#pragma once
#include <cstddef>
#include <functional>

namespace work {

// Starts a detached thread that receives no signals. Returns false if the system refuses it.
bool startThread(const char* name, std::function<void()>);

// Calls f on a new thread and waits for its end. Use this for libraries that start helper threads for each thread that
// calls them, as OpenMP does: these end with the new thread, and no child of fork() waits for them for ever. Returns
// false without calling f if the system refuses the thread. Until f returns, this thread calls `meanwhile`, if given,
// ten times a second.
bool callOnThread(const char* name, const std::function<void()>& f, const std::function<void()>& meanwhile = nullptr);

// Whether the system would start so many threads now. Ask before you call a library that hangs when it is refused one.
// Starts and ends that many threads, since nothing else tells.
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
