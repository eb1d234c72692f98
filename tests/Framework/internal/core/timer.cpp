/*
 * Checks the text that timers print to stderr and the summaries made from collected times. Real
 * timers run inside timed, which returns what they printed. The reports are given fixed numbers
 * instead, so their text can be compared exactly.
 */
#include "core/timer.h"

#include <gtest/gtest.h>

#include <thread>

#include "Work/Queue.h"
#include "core/kernel-stats.h"

using namespace std::chrono_literals;

template <class F>
static std::string timed(const char* depth, F&& f) {
  const VL::SettingOverride setting("VL_PRINT_TIME", depth);
  // Reads the setting before the capture starts, so that text printed while reading it stays out
  // of the result. Depth "0" must give an empty string.
  VL_PRINT_TIME();
  testing::internal::CaptureStderr();
  f();
  return testing::internal::GetCapturedStderr();
}

TEST(Timer, PrintsDownToItsDepth) {
  const auto work = [] {
    // The last number of outer and the 2 of inner are their depths. A timer prints if its depth is
    // below the setting, so "2" shows outer alone and "3" shows both.
    const VL::TimerBase outer(3, 0, "outer", 1);
    const VL::VerboseSignpostTimer inner(vl_signpost_log_render(), 3, 4, "inner", 2, "%d", 5);
    std::this_thread::sleep_for(1ms);
  };
  const std::string shallow = timed("2", work);
  EXPECT_NE(shallow.find("ms  . outer(c:3)"), shallow.npos) << shallow;
  EXPECT_EQ(shallow.find("inner"), shallow.npos) << shallow;
  const std::string deep = timed("3", [&] { work::Queue::create("VL::test")->sync(work); });
  EXPECT_NE(deep.find("inner(c:3, n:4)  VL::test"), deep.npos) << deep;
  EXPECT_EQ(timed("0", work), "");
}

TEST(Timer, ReportsUnaccountedTime) {
  // Of 2 s, 1.5 s are accounted for, which leaves 500 ms or 25%.
  VL::TimerReport report{.name = "render", .elapsed = 2, .inside = 1.5};
  EXPECT_EQ(report.text(),
            "VL_PRINT_TIME   500.000ms  . . unaccounted(25.0%) \n"
            "VL_PRINT_TIME     2.000s   . render  \n");
  // No extra line appears if nothing was measured inside, nor if the inside part is as small as
  // 0.1 s or the remainder is.
  for (double inside : {0.0, 0.1, 1.9}) {
    report.inside = inside;
    EXPECT_EQ(report.text(), "VL_PRINT_TIME     2.000s   . render  \n");
  }
}

TEST(KernelStats, ReportsSharesAndTheSlowest) {
  VL::KernelStats stats;
  // Pixels are width times height: two blurs of 100 x 10 make 2000, as many as the single invert.
  // Both take 4e-6 s in total, hence the shares of 50% and 2 ns per pixel.
  stats.addTime("blur", 100, 10, 3e-6);
  stats.addTime("blur", 100, 10, 1e-6);
  stats.addTime("invert", 2000, 1, 4e-6);
  const std::string report = stats.report();
  for (const char* part :
       {"2 renders Pixels processed by blur = 2000 (50% of total), time = 4e-06 (50% of total time), "
        "overall rate = 2 ns/pixel\n",
        "2 kernels, 3 renders, # pixels processed = 4000"})
    EXPECT_NE(report.find(part), report.npos) << report;
}
