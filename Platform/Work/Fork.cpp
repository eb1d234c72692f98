#include "Work/Fork.h"

#include <pthread.h>

void work::heedForks() {
  [[maybe_unused]] static const int registered =
      pthread_atfork([] { settlePool(), holdEvents(), holdPool(); }, [] { releasePool(false), releaseEvents(false); },
                     [] { releasePool(true), releaseEvents(true); });
}
