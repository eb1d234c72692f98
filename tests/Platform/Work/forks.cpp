#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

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
