// For libraries that start threads by themselves, and end the process or wait for ever when they are refused one.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>

namespace work {

// Calls a function that starts up to so many threads, which end with it, and takes so much memory besides. False,
// without the call, when the system wouldn't give them. Callers wait for one another where there might not be enough
// for them together.
bool lendThreads(size_t count, const std::function<void()>&, uint64_t bytes = 0);

// The same for threads that stay with the caller's. False also when others might lack them then.
bool giveThreads(size_t count, const std::function<void()>&, uint64_t bytes = 0);

}  // namespace work
