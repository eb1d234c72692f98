#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <stdexcept>
#include <thread>

#include "Work/Fork.h"

namespace {

std::atomic<int> attempts = 0;

int madeOnFirstUse() {
  static const int made = [] {
    if (!attempts++) throw std::runtime_error("not yet");
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return 7;
  }();
  return made;
}

}  // namespace

// The child doesn't have the thread that was at it.
TEST(Fork, WaitsForStaticObjectsThatAreBeingMade) {
  work::heedForks();
  EXPECT_THROW(madeOnFirstUse(), std::runtime_error);
  std::thread maker(madeOnFirstUse);
  while (attempts < 2) std::this_thread::yield();
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);
    _exit(madeOnFirstUse());
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 7) << status;
  maker.join();
}

// As long as a processor works for a render, however busy the machine is, and not when it waits, perhaps for this
// thread.
TEST(Fork, WaitsForRendersThatGoOn) {
  using Clock = std::chrono::steady_clock;
  const auto fork = [] {
    const pid_t child = ::fork();
    if (child == 0) _exit(0);
    waitpid(child, nullptr, 0);
  };
  std::atomic<bool> begins = false, ends = false, mayEnd = false;
  const auto start = [&](auto work) {
    begins = false;
    std::thread render([&, work] {
      const work::ForkPause pause;
      begins = true;
      work();
      ends = true;
    });
    while (!begins) std::this_thread::yield();
    return render;
  };
  std::thread render = start([] {
    for (const auto end = Clock::now() + std::chrono::milliseconds(2500); Clock::now() < end;) continue;
  });
  fork();
  EXPECT_TRUE(ends);
  render.join();
  render = start([&] { mayEnd.wait(false); });
  fork();
  mayEnd = true;
  mayEnd.notify_all();
  render.join();
}

TEST(Fork, WaitsForThreadsThatLibrariesHaveLeftAtWork) {
  std::atomic<bool> ends = false;
  work::delayForks();
  std::thread library([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    ends = true;
    work::allowForks();
  });
  const pid_t child = fork();
  if (child == 0) _exit(ends ? 7 : 1);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 7) << status;
  library.join();
}
