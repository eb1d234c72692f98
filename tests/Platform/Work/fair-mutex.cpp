#include <gtest/gtest.h>

#include <chrono>
#include <thread>
#include <vector>

#include "Work/FairMutex.h"

namespace {

using namespace std::chrono_literals;

TEST(FairMutex, GoesToWaitingThreadsBeforeItsLastOwner) {
  work::FairMutex turn;
  std::vector<std::thread> others;
  int had = 0, returns = 0;  // how often other threads got the mutex, and how often this one got it back
  turn.lock();
  for (int i = 0; i < 4; i++)
    others.emplace_back([&] {
      const std::lock_guard guard(turn);
      had++;
    });
  for (; had < 4 && returns < 200; returns++) {
    std::this_thread::sleep_for(5ms);
    turn.unlock();
    turn.lock();
  }
  turn.unlock();
  EXPECT_LT(returns, 200);
  for (auto& other : others) other.join();
  EXPECT_TRUE(turn.try_lock());
  EXPECT_FALSE(turn.try_lock());
  turn.unlock();  // the thread sanitizer identifies mutexes by address, and another test may reuse this one
}

}  // namespace
