// Avoids deadlocks between the library's queues and an application's locks.
#pragma once
#include <functional>
#include <memory>

namespace work {

// Calls an application's callback, such as the one that releases its memory. If this thread is in a queue, a thread of
// the pool calls it instead: the callback may lock a mutex whose owner waits for that queue.
void callOutsideQueues(std::function<void()>);

// Moves an application's object into a shared_ptr that destroys it outside of queues, as above.
template <class T>
std::shared_ptr<const T> destroyedOutsideQueues(T object) {
  return {new T(std::move(object)), [](const T* own) { callOutsideQueues([own] { delete own; }); }};
}

}  // namespace work
