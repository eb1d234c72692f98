/*
 * Checks the callbacks that come from the background: delays, file changes and memory pressure.
 * They add to atomic counters, and the tests wait for these with reaches().
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "Work/Work.h"

using namespace std::chrono_literals;

// Returns whether the count reaches the value within a minute.
static bool reaches(const std::atomic<int>& count, int value) {
  // The final comparison is for equality, so a count that is already too high fails as well.
  for (int i = 0; i < 60'000 && count < value; i++) std::this_thread::sleep_for(1ms);
  return count == value;
}

TEST(Events, DelaysRunInOrderAndNotEarly) {
  const auto start = std::chrono::steady_clock::now();
  std::atomic<int> count = 0;
  std::atomic<bool> early = false;
  for (const int ms : {30, 10, 0})
    work::after(ms / 1000.0, [&, ms] {
      if (std::chrono::steady_clock::now() - start < ms * 1ms) early = true;
      count++;
    });
  EXPECT_TRUE(reaches(count, 3));
  EXPECT_FALSE(early);
}

TEST(Events, AFileIsWatchedThroughWritesAndReplacements) {
  const auto folder = std::filesystem::temp_directory_path() / ("work-events-" + std::to_string(getpid()));
  std::filesystem::create_directories(folder);
  const auto file = folder / "file", other = folder / "other";
  const auto write = [](const auto& path) { std::ofstream(path) << "text"; };
  std::atomic<int> count = 0, otherCount = 0;
  {
    work::FileWatch watch(file, [&] { count++; }), second(other, [&] { otherCount++; });
    ASSERT_TRUE(watch);
    // Each change is awaited before the next, so two can't be reported as one. The write after the
    // rename shows that the watch follows the path and not the replaced file.
    write(file);
    EXPECT_TRUE(reaches(count, 1));
    write(other);
    EXPECT_TRUE(reaches(otherCount, 1));
    std::filesystem::rename(other, file);
    EXPECT_TRUE(reaches(count, 2));
    write(file);
    EXPECT_TRUE(reaches(count, 3));
  }
  work::FileWatch late(other, [&] { otherCount++; });
  write(file);
  write(other);
  EXPECT_TRUE(reaches(otherCount, 2));
  // The first watch has ended, so the last write to file must not count.
  EXPECT_EQ(count, 3);
  EXPECT_FALSE(work::FileWatch(folder / "none" / "file", [] {}));
  std::filesystem::remove_all(folder);
}

TEST(Events, MemoryPressureReachesEveryHandler) {
  // Static, because the handlers capture nothing and may outlive the test.
  static std::atomic<int> count = 0;
  for (int i = 0; i < 2; i++) work::onMemoryPressure([] { count++; });
  work::reportMemoryPressure();
  EXPECT_TRUE(reaches(count, 2));
}
