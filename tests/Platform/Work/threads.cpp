#include <gtest/gtest.h>
#include <pthread.h>
#include <sched.h>

#include <thread>

#include "Work/Thread.h"

static int coresOfThisThread() {
  cpu_set_t own;
  return pthread_getaffinity_np(pthread_self(), sizeof own, &own) ? 0 : CPU_COUNT(&own);
}

// Servers may bind each thread to a core. The library's threads use all cores, even if such a thread starts them.
TEST(Threads, DontInheritTheAffinityOfTheThreadThatStartsThem) {
  const int all = coresOfThisThread();
  std::thread([=] {
    cpu_set_t own, first;
    pthread_getaffinity_np(pthread_self(), sizeof own, &own);
    CPU_ZERO(&first);
    for (int i = 0; CPU_COUNT(&first) == 0; i++)
      if (CPU_ISSET(i, &own)) CPU_SET(i, &first);
    ASSERT_EQ(pthread_setaffinity_np(pthread_self(), sizeof first, &first), 0);
    int ofOurs = 0;
    EXPECT_TRUE(work::callOnThread("ours", [&] { ofOurs = coresOfThisThread(); }));
    EXPECT_EQ(ofOurs, all);
    EXPECT_EQ(coresOfThisThread(), 1);
  }).join();
}

// The first thread that uses the library may have a low priority, such as for thumbnails, or a high one for sound. The
// library's threads must not inherit it.
TEST(Threads, HaveThePriorityOfTheProcess) {
  std::thread([usual = sched_getscheduler(0)] {
    const int own = usual == SCHED_BATCH ? SCHED_OTHER : SCHED_BATCH;  // needs no rights
    const sched_param none{};
    ASSERT_EQ(sched_setscheduler(0, own, &none), 0);
    int ofOurs = -1;
    EXPECT_TRUE(work::callOnThread("ours", [&] { ofOurs = sched_getscheduler(0); }));
    EXPECT_EQ(ofOurs, usual);
    EXPECT_EQ(sched_getscheduler(0), own);
  }).join();
}
