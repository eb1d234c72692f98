// A child of fork() has only the thread that called it: the pool and the thread for events start anew there when they
// are needed. A fork waits for nobody's call. So the child may use the library if no other thread was in one.
#pragma once
#include <mutex>

namespace work {

void heedForks();  // for who starts such threads

// What these give for that.
bool poolRests();  // or nobody can tell what its work is for. While the lock is held
std::mutex& poolLock();
std::mutex& eventsLock();
void forgetPoolsThreads();
void forgetEventsThread();

}  // namespace work
