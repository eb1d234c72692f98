#include <gtest/gtest.h>
#include <unistd.h>

#include "Basework/Process/ExitGuard.h"

// The handler that is registered first runs last, like the destructors of another library's static objects.
TEST(ExitGuardDeathTest, MakesExitWaitForUsesUnderWayAndRefusesLaterOnes) {
  using Guard = BWExitGuard<class Library>;
  static std::atomic<bool> hasBegun = false, hasEnded = false;
  const auto end = [] {
    std::atexit([] { _exit(hasEnded && !Guard() ? 0 : 1); });
    {
      const Guard first;
    }
    std::thread([] {
      const Guard guard;
      hasBegun = true;
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      hasEnded = true;
    }).detach();
    while (!hasBegun) std::this_thread::yield();
    std::exit(2);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}
