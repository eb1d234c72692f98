// A process may end at any time, on any thread, also while programs are being compiled for it.
#include <thread>

#include "device.h"

namespace {

void endWhileCompiling(std::chrono::milliseconds after) {
  std::atexit(
      [] { std::this_thread::sleep_for(std::chrono::milliseconds(100)); });  // when static objects are destroyed
  for (int t = 0; t < 4; t++)
    std::thread([=] {
      for (int i = 0;; i++) {
        const auto source = bwFormat("kernel void f(device int* out) { *out = %d; }", i * 4 + t);
        if (const auto made = device()->newLibraryWithSource(source, {}, nullptr))
          device()->newComputePipelineStateWithFunction(made->newFunctionWithName("f"));
      }
    }).detach();
  std::this_thread::sleep_for(after);
  std::exit(0);
}

}  // namespace

TEST(Compiler, IsNotDestroyedWhileItRuns) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (const auto after : {80, 160, 320}) {
    const std::chrono::milliseconds time(after);
    EXPECT_EXIT(endWhileCompiling(time), testing::ExitedWithCode(0), "") << after << " ms";
    EXPECT_EXIT((std::thread(endWhileCompiling, time).join()), testing::ExitedWithCode(0), "") << after << " ms";
  }
}
