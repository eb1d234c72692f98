// Lets a child of fork() use the library. The child has only the thread that called fork(), so the pool and the events
// start their threads again there. For this layer.
#pragma once
#include <mutex>

namespace work {

void installForkHandlers();  // call this before starting a thread that lasts

std::mutex& poolLock();
std::mutex& eventsLock();
// The caller of the functions below must hold both locks.
bool isPoolIdle();  // true as well while an application's thread waits for the pool: fork() doesn't wait for renders
void resetPool();   // for a child of fork(), which has none of the pool's threads
void resetEvents();

}  // namespace work
