/*
 * Tests the shared surface cache: finding content again, filling it once for many threads, and
 * letting go of it. A SurfaceUse marks a surface as in use for as long as it lives, so many calls
 * drop theirs at the end of the statement on purpose. As all tests share one cache, the fixture
 * clears out unused surfaces before each of them.
 */
#include "render/surface-cache.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "Work/Events.h"
#include "core/settings.h"
#include "format/pixel-format-type.h"
#include "render/surface-cache-entry.h"
#include "surface/planes.h"

using namespace VL;

namespace {

SurfaceContent content(std::string identifier, IRect rect = {0, 0, 20, 10}) {
  return {.format = pixelFormatType("RGBA"), .rect = rect, .identifier = std::move(identifier)};
}

uint8_t firstByte(const SurfaceUse& use) { return *static_cast<uint8_t*>(PlexaGetBaseAddress(use.surface())); }

// A fill that writes the value everywhere, or fails.
SurfaceFillBlock writes(uint8_t value, std::atomic<int>* calls = nullptr, bool succeeds = true) {
  // Everything is copied into the block, but calls stays a pointer, so the counter has to outlive
  // the fill.
  return [=](const Ref<Plexa>& s) {
    if (calls) ++*calls;
    // Gives other threads time to ask for the same content while the fill is still running.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    SurfaceApplyPlaneBlock(s, [&](uint8_t* base, size_t, uint64_t, uint64_t height, uint64_t rowBytes) {
      std::fill_n(base, height * rowBytes, value);
    });
    return succeeds;
  };
}

// Handlers of memory pressure run on the pool: waits until an unused surface is gone. A second report might be handled
// in the middle of the test.
void dropUnused() {
  bool needsFill;
  // The use ends with this statement, which leaves the surface unused. The reference in marker
  // still keeps its address from being taken by another surface, so the comparison below stays
  // meaningful.
  const Ref<Plexa> marker =
      GetSurfaceFromCache(content("marker", {0, 0, 3, 3}), {1, 1}, kSurfaceVolatilityResident, needsFill).surface();
  SurfaceCache& cache = SurfaceCache::shared();
  const auto isKept = [&] { return std::ranges::any_of(cache.entries, [&](auto& e) { return e->surface == marker; }); };
  // The entries are only looked at on the queue of the cache. If the marker weren't there at
  // first, the loop below would end before any pressure was handled.
  ASSERT_TRUE(cache.queue->sync(isKept));
  work::reportMemoryPressure();
  while (cache.queue->sync(isKept)) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

class SurfaceCacheTest : public testing::Test {
 protected:
  void SetUp() override { dropUnused(); }
};

}  // namespace

TEST_F(SurfaceCacheTest, FindsContentAgainAndRoundsNewSurfacesUp) {
  bool needsFill = false;
  Ref<Plexa> first;
  {
    const SurfaceUse use = GetSurfaceFromCache(content("a"), {16, 16}, 6, needsFill);
    ASSERT_TRUE(use);
    EXPECT_TRUE(needsFill);
    // 20 by 10 is rounded up to multiples of 16, which gives 32 by 16.
    EXPECT_EQ(PlexaGetWidth(use.surface()), 32u);
    EXPECT_EQ(PlexaGetHeight(use.surface()), 16u);
    first = use.surface();
  }
  EXPECT_EQ(GetSurfaceFromCache(content("a"), {16, 16}, 6, needsFill).surface(), first);
  EXPECT_FALSE(needsFill);
  EXPECT_TRUE(GetValidSurfaceFromCache(content("a"), 6));
  // The rectangle is part of what identifies the content, even if only its origin differs.
  EXPECT_FALSE(GetValidSurfaceFromCache(content("a", {1, 0, 20, 10}), 6));

  // The surface itself lives on in first; only its content can't be found any more.
  ForgetSurfaceContent(first);
  EXPECT_FALSE(GetValidSurfaceFromCache(content("a"), 6));
  EXPECT_FALSE(GetSurfaceFromCache(content(""), {1, 1}, 6, needsFill)) << "nothing to find it by";
}

TEST_F(SurfaceCacheTest, WhatIsInFlightIsGoneWhenItIsGivenBack) {
  bool needsFill = false;
  const Ref<Plexa> surface =
      GetSurfaceFromCache(content("flight"), {1, 1}, kSurfaceVolatilityInFlight, needsFill).surface();
  EXPECT_FALSE(GetValidSurfaceFromCache(content("flight"), 1));
  // The next content of that size takes its place.
  EXPECT_EQ(GetSurfaceFromCache(content("next"), {1, 1}, 1, needsFill).surface(), surface);
}

TEST_F(SurfaceCacheTest, FillsOnceForAllWhoAsk) {
  const Queue queue = work::Queue::create("fill");
  std::atomic<int> calls{0};
  std::vector<std::thread> threads;
  // A thread that comes during the fill waits for it, and one that comes later finds the content,
  // so the count is 1 either way.
  for (int i = 0; i < 8; i++)
    threads.emplace_back(
        [&] { EXPECT_EQ(firstByte(GetSurfaceFromCacheAndFill(content("fill"), queue, writes(7, &calls))), 7); });
  for (auto& t : threads) t.join();
  EXPECT_EQ(calls, 1);
}

TEST_F(SurfaceCacheTest, AFailedFillReachesAllWhoWait) {
  const Queue queue = work::Queue::create("fill");
  std::atomic<int> got{0};
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; i++)
    threads.emplace_back(
        [&] { got += bool(GetSurfaceFromCacheAndFill(content("bad"), queue, writes(1, nullptr, false))); });
  for (auto& t : threads) t.join();
  EXPECT_EQ(got, 0);
  EXPECT_EQ(firstByte(GetSurfaceFromCacheAndFill(content("bad"), queue, writes(2))), 2) << "the next one tries again";
}

TEST_F(SurfaceCacheTest, StaysWithinItsCapacity) {
  const SettingOverride capacity("VL_SURFACE_CACHE_CAPACITY", "5000");
  bool needsFill = false;
  const SurfaceUse held = GetSurfaceFromCache(content("held"), {1, 1}, 1, needsFill);
  // At 4 bytes a pixel, the seven surfaces take at least 7 * 800 = 5600, more than the capacity.
  // The first of these is the oldest that isn't in use, so it has to go.
  for (int i = 0; i < 6; i++) GetSurfaceFromCache(content("c" + std::to_string(i)), {1, 1}, 1, needsFill);
  EXPECT_TRUE(GetValidSurfaceFromCache(content("held"), 1)) << "what is in use stays";
  EXPECT_FALSE(GetValidSurfaceFromCache(content("c0"), 1));
}

TEST_F(SurfaceCacheTest, LetsGoOfAnImageAndOfEverythingUnused) {
  const Queue queue = work::Queue::create("released");
  std::atomic<int> released{0};
  AddReleaseSurfaceBlock(queue, [&](const Ref<Plexa>&) { released++; });
  bool needsFill = false;
  SurfaceContent ofImage = content("image");
  ofImage.imageIndex = 5;
  GetSurfaceFromCache(ofImage, {1, 1}, 1, needsFill);
  EXPECT_TRUE(GetValidSurfaceFromCache(ofImage, 1));
  PurgeCacheEntriesForImage(5);
  EXPECT_FALSE(GetValidSurfaceFromCache(ofImage, 1));

  // Both surfaces are resident, but only this one is still in use when the pressure comes.
  const SurfaceUse held = GetSurfaceFromCache(content("kept"), {1, 1}, kSurfaceVolatilityResident, needsFill);
  GetSurfaceFromCache(content("resident", {0, 0, 30, 30}), {1, 1}, kSurfaceVolatilityResident, needsFill);
  dropUnused();
  EXPECT_TRUE(GetValidSurfaceFromCache(content("kept"), 1));
  EXPECT_FALSE(GetValidSurfaceFromCache(content("resident", {0, 0, 30, 30}), 1));
  // The block refers to the local counter. It is removed first, and the empty task then waits for
  // calls already on the queue, so that none comes after the count is read or the counter is gone.
  RemoveReleaseSurfaceBlock(queue);
  queue->sync([] {});
  EXPECT_GE(released, 1);
}
