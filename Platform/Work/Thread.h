#pragma once
#include <functional>

namespace work {

// Starts a thread that ends by itself. It takes no signals: the host's stay on the host's threads. False when the
// system refuses.
bool startThread(const char* name, std::function<void()>);

// One step of a short busy wait.
inline void pause() {
#if defined(__x86_64__)
  __builtin_ia32_pause();
#elif defined(__aarch64__)
  asm volatile("yield");
#endif
}

}  // namespace work
