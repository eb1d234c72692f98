/*
 * Forks while other threads are at work and checks that the child can finish: after background
 * work is done, and without waiting for a running forEach.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "Work/Work.h"

namespace {

using namespace std::chrono_literals;

int resultOfChild(int (*f)()) {
  const pid_t child = fork();
  if (child == 0) {
    // A child that hangs is ended by the alarm. It then hasn't exited normally, and the result is
    // -1.
    alarm(60);
    _exit(f());
  }
  int status = -1;
  waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

int madeOnFirstUse() {
  // The sleep keeps the initialization going long enough for the fork to fall into it.
  static const int made = (std::this_thread::sleep_for(50ms), 7);
  return made;
}

}  // namespace

// The child doesn't have the background thread. It would wait forever for a static object that this thread initializes.
TEST(Fork, WaitsForBackgroundWork) {
  work::async(madeOnFirstUse);
  EXPECT_EQ(resultOfChild(madeOnFirstUse), 7);
}

TEST(Fork, DoesntWaitForRenders) {
  static std::atomic<bool> begins = false, ends = false;
  std::thread caller([] {
    work::forEach(2, 2, [](size_t) {
      begins = true;
      ends.wait(false);
    });
  });
  while (!begins) std::this_thread::yield();
  const auto start = std::chrono::steady_clock::now();
  // The loop is blocked until ends is set below, so a fork that waited for it would never return.
  EXPECT_EQ(resultOfChild([] { return 7; }), 7);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 1s);
  ends = true;
  ends.notify_all();
  caller.join();
}
