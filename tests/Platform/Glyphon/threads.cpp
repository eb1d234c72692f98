/*
 * Loads the text module at run time and checks that its two callbacks count as many ended threads
 * as begun ones.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "Basework/Module.h"
#include "Glyphon/DrawModule.h"

static std::atomic<int> begun = 0, ended = 0;

// Forks wait for them, or a child finds locks taken that nobody gives back there.
TEST(Text, TellsOfEachThreadThatLooksUpFonts) {
  std::string problem;
  const auto* module =
      static_cast<const glyphon::DrawModule*>(bwOpenModule(glyphon::kDrawModule, glyphon::kModuleSymbol, problem));
  ASSERT_TRUE(module) << problem;
  module->begin([] { begun++; }, [] { ended++; });
  std::thread([&] {
    glyphon::Measure measure;
    EXPECT_TRUE(module->measure({{{.text = "Velorin", .font = "Sans"}}}, measure));
    EXPECT_GT(begun, 0);
  }).join();
  EXPECT_GT(begun, 1) << "and of this one's end";
  // Threads may still be ending after join(), so the counts get up to 10,000 sleeps of 1 ms to
  // become equal.
  for (int i = 0; i < 10'000 && ended != begun; i++) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_EQ(ended, begun);
}
