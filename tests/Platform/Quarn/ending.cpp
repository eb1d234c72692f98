// A process may end at any time, also while programs are being compiled for it.
#include <latch>
#include <thread>

#include "device.h"

namespace {

void endWhileCompiling() {
  constexpr int kThreads = 4;
  auto* const busy = new std::latch(kThreads);
  for (int t = 0; t < kThreads; t++)
    std::thread([=] {
      for (int i = 0;; i++) {
        const auto source = bwFormat("kernel void f(device int* out) { *out = %d; }", i * kThreads + t);
        if (const auto made = device()->newLibraryWithSource(source, {}, nullptr))
          device()->newComputePipelineStateWithFunction(made->newFunctionWithName("f"));
        if (i == 0) busy->count_down();
      }
    }).detach();
  busy->wait();
  std::exit(0);
}

}  // namespace

TEST(Compiler, IsNotDestroyedWhileItRuns) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto lingering = [] {
    std::atexit([] { std::this_thread::sleep_for(std::chrono::milliseconds(100)); });  // after the compiler's end
    endWhileCompiling();
  };
  EXPECT_EXIT(lingering(), testing::ExitedWithCode(0), "");
}
