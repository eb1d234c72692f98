// For libraries that start threads by themselves, and end the process or wait for ever when they are refused one.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>

namespace work {

// Whether there are enough for any library, also when every processor has a caller that takes so much memory besides.
bool hasPlentyOfThreads(uint64_t bytes = 0);

// Calls a function that starts up to so many threads, all of which end or stay with it, and takes so much memory
// besides. False, without the call, when the system wouldn't give them. Unless there is plenty, callers take turns.
bool lendThreads(size_t count, const std::function<void()>&, uint64_t bytes = 0);

}  // namespace work
