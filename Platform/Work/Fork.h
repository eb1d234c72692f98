// A child of fork() has only the thread that called it. This layer's threads start anew there when they are needed;
// what other threads were doing must not be missed either.
#pragma once
#include <atomic>
#include <mutex>

namespace work {

// Around work of a host's thread that takes locks and waits for the pool, such as a render: a fork waits for its end,
// and what has not begun waits for the fork. On one thread they nest.
class ForkPause {
 public:
  ForkPause();
  ~ForkPause();
  ForkPause(const ForkPause&) = delete;
  ForkPause& operator=(const ForkPause&) = delete;
};

// From the first to the second, which any thread may call, a fork waits however long it takes: for what waits for
// nobody else, such as a thread that a library has started.
void delayForks();
void allowForks();

// Around such work on one thread.
class ForkDelay {
 public:
  ForkDelay() { delayForks(); }
  ~ForkDelay() { allowForks(); }
  ForkDelay(const ForkDelay&) = delete;
  ForkDelay& operator=(const ForkDelay&) = delete;

 private:
  const ForkPause pause_;
};

// For the life of the process: a fork takes the lock for a moment, so that the child finds it free.
void takeAtForks(std::mutex&);
class LastingMutex : public std::mutex {
 public:
  LastingMutex() { takeAtForks(*this); }
};

// For this layer. From here on a fork lets the pool's work end first, so that the child finds no queue half served.
void heedForks();

// The steps of that, in their order.
bool settlePool(bool inAnyCase);  // false while it works, and then it goes on unless told otherwise
std::mutex& eventsLock();         // both are held over the fork
std::mutex& poolLock();
bool isOnPool();      // whether this thread is one of the pool's
uint64_t poolTime();  // what its threads have had of the processors, in nanoseconds
void releasePool(bool inChild);
void releaseEvents(bool inChild);

}  // namespace work
