#include "Work/Fork.h"

#include <pthread.h>

#include <ctime>

namespace work {

// What the library does in the background, such as loading its compiler, would stay half done in the child for ever. It
// takes a fraction of a second, and no longer than two are spent on it.
static void prepare() {
  constexpr timespec kMoment{0, 200'000};
  constexpr int kMostMoments = 10'000;
  for (int moments = 0;; moments++) {
    eventsLock().lock(), poolLock().lock();
    if (poolRests() || moments == kMostMoments) return;
    poolLock().unlock(), eventsLock().unlock();
    nanosleep(&kMoment, nullptr);
  }
}

static void resume() { poolLock().unlock(), eventsLock().unlock(); }
static void beginAnew() { forgetPoolsThreads(), forgetEventsThread(), resume(); }

void heedForks() {
  [[maybe_unused]] static const int registered = pthread_atfork(prepare, resume, beginAnew);
}

}  // namespace work
