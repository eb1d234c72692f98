/*
 * Runs twenty tasks on a pool of two queues and checks, by the peak of an atomic counter, that at
 * most two overlap.
 */
#include "core/queue.h"

#include <gtest/gtest.h>

#include <thread>

#include "Work/Work.h"

TEST(QueuePool, AtMostItsSizeRunAtOnce) {
  VL::QueuePool<2> pool("pool");
  work::Group group;
  std::atomic<int> now = 0, most = 0;
  for (int i = 0; i < 20; i++)
    pool.get()->async(group, [&] {
      const int running = ++now;
      if (running > most) most = running;
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      now--;
    });
  group.wait();
  EXPECT_LE(most, 2);
  EXPECT_EQ(pool.get()->label(), "pool-0");
}
