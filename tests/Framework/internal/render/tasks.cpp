/*
 * Checks that a failed render task answers its callers at once and takes over no work from other
 * tasks, and that the area of overlapping rectangles is counted without duplicates.
 */
#include <gtest/gtest.h>

#include "render/printing/overdraw.h"
#include "render/render-task.h"

namespace VL {

TEST(RenderTask, WithoutTilesHasNothingToWaitFor) {
  const auto failed = RenderTask::failed("no %s", "device");
  EXPECT_EQ(failed->error(), "no device");
  failed->waitUntilScheduled();
  EXPECT_FALSE(failed->waitUntilCompleted());
  EXPECT_EQ(failed->completionTime(), 0);
}

// A failed task has no context that could compile them.
TEST(RenderTask, ThatHasFailedTakesOverNoPrograms) {
  const auto failed = RenderTask::failed("aborted"), measurement = RenderTask::failed("");
  // One entry is enough to show whether add() would copy the list.
  measurement->prepared.emplace_back();
  failed->add(*measurement);
  EXPECT_TRUE(failed->prepared.empty());
}

// Rectangles are x, y, width and height. In the fifth case the last square overlaps the other two
// in 5x5 pixels each: 300 - 25 - 25 = 250.
TEST(Overdraw, CountsOverlappingPixelsOnce) {
  const struct {
    LXRectArray rects;
    uint64_t covered;
  } cases[] = {
      {{}, 0},
      {{{0, 0, 10, 10}}, 100},
      {{{0, 0, 10, 10}, {0, 0, 10, 10}}, 100},
      {{{0, 0, 20, 10}, {10, 0, 20, 10}}, 300},
      {{{0, 0, 10, 10}, {0, 10, 10, 10}, {5, 5, 10, 10}}, 250},
      {{{0, 0, 1, 100}, {50, 0, 1, 100}}, 200},
  };
  for (auto& c : cases) EXPECT_EQ(unionArea(c.rects), c.covered);
}

}  // namespace VL
