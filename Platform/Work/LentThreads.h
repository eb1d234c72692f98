// For libraries that start threads by themselves, and end the process or wait for ever when they are refused one.
#pragma once
#include <cstddef>
#include <functional>

namespace work {

bool hasPlentyOfThreads();  // for any library

// Calls a function that starts up to so many threads, all of which end or stay with it. False, without the call, when
// the system wouldn't give them.
bool lendThreads(size_t count, const std::function<void()>&);

}  // namespace work
