// For what belongs to clients and comes to its end when the library lets go of it.
#pragma once
#include <functional>
#include <memory>

namespace work {

// Such a function may take locks of the client's, and those who hold them may wait for the queue that this thread is
// in. Then another thread calls it.
void callOutsideQueues(std::function<void()>);

// A client's object whose destructor may do so.
template <class T>
std::shared_ptr<const T> ofClient(T object) {
  return {new T(std::move(object)), [](const T* own) { callOutsideQueues([own] { delete own; }); }};
}

}  // namespace work
