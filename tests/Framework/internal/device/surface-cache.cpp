/*
 * Checks the surface cache, which hands out surfaces by their content and reuses the memory of
 * those no longer needed. A caller describes a surface with a SurfaceContent and gets a
 * SurfaceUse, which keeps the surface in use for as long as it lives; needsFill tells whether the
 * pixels must still be written. The cache is shared by the whole process, so tests first drop what
 * is unused. The first tests cover lookup, reuse and filling by several threads, and those of
 * SurfaceCacheMemory cover limits on bytes and address space.
 */
#include "device/surface-cache.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "Work/Events.h"
#include "core/settings.h"
#include "device/surface-cache-entry.h"
#include "format/pixel-format-type.h"
#include "surface/planes.h"
#include "surface/surface.h"

using namespace VL;

namespace {

// The default rectangle needs 20 x 10 x 4 = 800 bytes of pixels, which the capacity test relies
// on.
SurfaceContent content(std::string identifier, IRect rect = {0, 0, 20, 10}) {
  return {.format = pixelFormatType("RGBA"), .rect = rect, .identifier = std::move(identifier)};
}

// The use must hold a surface. The byte is copied out, so a temporary use can be passed: it lives
// until the whole expression has been evaluated.
uint8_t firstByte(const SurfaceUse& use) { return *static_cast<uint8_t*>(PlexaGetBaseAddress(use.surface())); }

// A fill that writes the value everywhere, or fails.
SurfaceFillBlock writes(uint8_t value, std::atomic<int>* calls = nullptr, bool succeeds = true) {
  // Captures by value, because the block runs after writes has returned. The counter is captured
  // as a pointer and must outlive the fill.
  return [=](const Ref<Plexa>& s) {
    if (calls) ++*calls;
    // Keeps the fill running long enough for other threads to ask for the same content meanwhile.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    SurfaceApplyPlaneBlock(s, [&](uint8_t* base, size_t, uint64_t, uint64_t height, uint64_t rowBytes) {
      std::fill_n(base, height * rowBytes, value);
    });
    return succeeds;
  };
}

void dropUnused() { work::relieveMemoryPressure(); }

class SurfaceCacheTest : public testing::Test {
 protected:
  void SetUp() override {
    // Surfaces left by an earlier test could be found again or reused, which would change the
    // results and counts of the next one.
    dropUnused();
    ResetCacheStatistics();
  }
};

}  // namespace

TEST_F(SurfaceCacheTest, FindsContentAgainAndRoundsNewSurfacesUp) {
  bool needsFill = false;
  Ref<Plexa> first;
  {
    // Sizes are rounded up to multiples of 16 here, so 20 x 10 becomes 32 x 16.
    const SurfaceUse use = GetSurfaceFromCache(content("a"), {16, 16}, 6, needsFill);
    ASSERT_TRUE(use);
    EXPECT_TRUE(needsFill);
    EXPECT_EQ(PlexaGetWidth(use.surface()), 32u);
    EXPECT_EQ(PlexaGetHeight(use.surface()), 16u);
    first = use.surface();
  }
  EXPECT_EQ(GetSurfaceFromCache(content("a"), {16, 16}, 6, needsFill).surface(), first);
  EXPECT_FALSE(needsFill);
  EXPECT_TRUE(GetValidSurfaceFromCache(content("a"), 6));
  // The rectangle is part of what identifies content: moved by one pixel, the same name finds
  // nothing.
  EXPECT_FALSE(GetValidSurfaceFromCache(content("a", {1, 0, 20, 10}), 6));

  // Only the link between the surface and its content is cut. The test still holds a reference to
  // the surface itself.
  ForgetSurfaceContent(first);
  EXPECT_FALSE(GetValidSurfaceFromCache(content("a"), 6));
  EXPECT_FALSE(GetSurfaceFromCache(content(""), {1, 1}, 6, needsFill)) << "nothing to find it by";
}

TEST_F(SurfaceCacheTest, InFlightSurfacesAreReusedOnceTheyAreReleased) {
  bool needsFill = false;
  // The temporary SurfaceUse ends with this statement, which releases the surface. The reference
  // that remains only serves to compare it later.
  const Ref<Plexa> surface =
      GetSurfaceFromCache(content("flight"), {1, 1}, kSurfaceVolatilityInFlight, needsFill).surface();
  EXPECT_FALSE(GetValidSurfaceFromCache(content("flight"), 1));
  // The next content of that size takes its place.
  EXPECT_EQ(GetSurfaceFromCache(content("next"), {1, 1}, 1, needsFill).surface(), surface);
}

TEST_F(SurfaceCacheTest, IdleSurfacesOfAContextAreReused) {
  const auto of = [](uint32_t context, const char* name) {
    SurfaceContent c = content(name);
    c.contextIndex = context;
    return c;
  };
  bool needsFill = false;
  const Ref<Plexa> idle = GetSurfaceFromCache(of(7, "idle"), {1, 1}, 1, needsFill).surface();
  GetSurfaceFromCache(of(7, "again"), {1, 1}, 1, needsFill);
  GetSurfaceFromCache(of(8, "another's"), {1, 1}, 1, needsFill);
  ForgetIdleEntriesForContext(7);
  EXPECT_TRUE(GetValidSurfaceFromCache(of(7, "again"), 1));
  // Between the two calls, "again" was looked up and "idle" was not. So "again" stays, while the
  // surface of "idle" goes to the next content. Context 8 isn't affected by either call.
  ForgetIdleEntriesForContext(7);
  EXPECT_TRUE(GetValidSurfaceFromCache(of(7, "again"), 1));
  EXPECT_TRUE(GetValidSurfaceFromCache(of(8, "another's"), 1));
  EXPECT_EQ(GetSurfaceFromCache(of(7, "next"), {1, 1}, 1, needsFill).surface(), idle);
}

// Adds intermediates of 1 MB to the cache, as renders of a context do.
class Intermediates {
 public:
  explicit Intermediates(uint32_t context, uint64_t limit = 0) : context_(context), limit_(limit) {}
  // Returns whether the cache had dropped the intermediate. Pixels that the system has reclaimed don't count.
  bool render(const std::string& name, uint64_t width = 512) const {
    SurfaceContent c = content(name, {0, 0, width, 512});
    c.contextIndex = context_;
    c.contextLimit = limit_;
    const uint64_t before = missed();
    bool needsFill = false;
    // needsFill is ignored, since it would also be set for reclaimed pixels. The change in the
    // count of misses gives the result instead.
    EXPECT_TRUE(GetSurfaceFromCache(c, {1, 1}, 1, needsFill));
    return missed() != before;
  }

 private:
  static uint64_t missed() {
    SurfaceCache& cache = SurfaceCache::shared();
    // The statistics are read on the cache's own queue, so that they don't change during the read.
    return cache.queue->sync([&] { return cache.statistics.missed; });
  }

  const uint32_t context_;
  const uint64_t limit_;
};

TEST_F(SurfaceCacheTest, NewFramesTakeTheMemoryOfThoseBefore) {
  const Intermediates frames(9);
  for (int i = 0; i < 40; i++) frames.render("frame " + std::to_string(i));
  const uint64_t before = GetSurfaceCacheCountAllocated();
  EXPECT_LT(before, 20u);
  // Widths run from 500 to 511, near the 512 of the first frames. These 360 frames must make do
  // with the surfaces that exist already.
  for (int i = 40; i < 400; i++) frames.render("frame " + std::to_string(i), 500 + static_cast<uint64_t>(i % 12));
  EXPECT_EQ(GetSurfaceCacheCountAllocated(), before) << "of slightly other sizes too";
  // The last frame was 399 % 12 = 3 pixels wider than 500, and the name is only found with that
  // same width.
  EXPECT_FALSE(frames.render("frame 399", 500 + 399 % 12));
}

TEST_F(SurfaceCacheTest, KeepsIntermediatesThatAreReused) {
  const Intermediates slider(9);
  int made = 0;
  for (int move = 0; move < 20; move++) {
    made += slider.render("before the slider");
    // The names never repeat, as k stays below 100. One intermediate is thus asked for 20 times,
    // among 600 that are needed once.
    for (int k = 0; k < 30; k++) slider.render("after it " + std::to_string(100 * move + k));
  }
  EXPECT_LE(made, 4) << "it learns what it should have kept; a machine short of memory may empty it once or twice";
  EXPECT_LT(GetSurfaceCacheCountAllocated(), 100u) << "and little of the rest";
}

TEST_F(SurfaceCacheTest, KeepsSomeOfTheImagesThatExceedItsCapacity) {
  // The 30 pictures take 30 x 1,048,576 bytes, about 31 MB, so at most 19 of them fit. Dropping
  // the least recently used one would miss all 300 times, since that is the one needed next.
  const SettingOverride capacity("VL_SURFACE_CACHE_CAPACITY", "20000000");
  const Intermediates pictures(9);
  int made = 0;
  for (int round = 0; round < 10; round++)
    for (int i = 0; i < 30; i++) made += pictures.render("picture " + std::to_string(i));
  EXPECT_LT(made, 240) << "it must not always drop the image that is needed next";
}

// A sheet of a thousand small photos, each with an intermediate of its own, is 20 MB.
TEST_F(SurfaceCacheTest, KeepsAnyNumberOfSmallSurfaces) {
  int made = 0;
  for (int frame = 0; frame < 6; frame++) {
    if (frame == 3) made = 0;  // by now, the cache knows that the surfaces are reused
    for (int i = 0; i < 1000; i++) {
      SurfaceContent c = content("photo " + std::to_string(i), {0, 0, 70, 70});
      c.contextIndex = 9;
      bool needsFill = false;
      GetSurfaceFromCache(c, {1, 1}, 1, needsFill);
      // Counts from the fourth frame on, where none of the 3000 requests may need a fill.
      made += needsFill;
    }
  }
  EXPECT_EQ(made, 0);
}

// Drawn texts are shared by equal images. Each frame of a video draws the same title, which must stay cached, and a new
// clock, which is never needed again.
TEST_F(SurfaceCacheTest, KeepsSharedContentForItsImageOrIfItIsReused) {
  constexpr ImageIndex kImages = 40;
  const auto draw = [](const std::string& name, ImageIndex image) {
    SurfaceContent c = content(name, {0, 0, 512, 512});
    c.holder = image;
    bool needsFill = false;
    EXPECT_TRUE(GetSurfaceFromCache(c, {1, 1}, 1, needsFill));
    return needsFill;
  };
  int titles = 0;
  for (ImageIndex i = 1; i <= kImages; i++) {
    draw("clock " + std::to_string(i), i);
    // The title is drawn for images 41 to 80, so purging the image of a clock is never what
    // releases the title.
    titles += draw("title", kImages + i);
    PurgeCacheEntriesForImage(i);
    PurgeCacheEntriesForImage(kImages + i);
  }
  EXPECT_LE(GetSurfaceCacheCountAllocated(), 10u);
  // Every image that held the title was purged, yet only the first draw had to fill it, because
  // later frames asked for it again.
  EXPECT_EQ(titles, 1);

  // Each badge is read by its own image and then with the index 0. None of these images is purged
  // afterwards, so all 40 badges must still be there below.
  for (ImageIndex i = 1; i <= kImages; i++)
    for (const ImageIndex reader : {i, ImageIndex{0}}) draw("badge " + std::to_string(i), reader);
  for (ImageIndex i = 1; i <= kImages; i++) EXPECT_FALSE(draw("badge " + std::to_string(i), i)) << i;
}

TEST_F(SurfaceCacheTest, FillsOnceForAllThreads) {
  const Queue queue = work::Queue::create("fill");
  std::atomic<int> calls{0};
  std::vector<std::thread> threads;
  // One thread runs the fill and the others wait for it, so all eight read the 7 that was written
  // once.
  for (int i = 0; i < 8; i++)
    threads.emplace_back(
        [&] { EXPECT_EQ(firstByte(GetSurfaceFromCacheAndFill(content("fill"), queue, writes(7, &calls))), 7); });
  // All threads must have ended before the counter is checked and the locals they refer to go
  // away.
  for (auto& t : threads) t.join();
  EXPECT_EQ(calls, 1);
}

TEST_F(SurfaceCacheTest, AFailedFillIsReportedToAllWaitingThreads) {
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
  // Together with the six below, this makes seven surfaces of at least 800 bytes, or 5600, which
  // exceeds the capacity of 5000. The oldest one not in use, c0, has to go.
  const SurfaceUse held = GetSurfaceFromCache(content("held"), {1, 1}, 1, needsFill);
  for (int i = 0; i < 6; i++) GetSurfaceFromCache(content("c" + std::to_string(i)), {1, 1}, 1, needsFill);
  EXPECT_TRUE(GetValidSurfaceFromCache(content("held"), 1)) << "what is in use stays";
  EXPECT_FALSE(GetValidSurfaceFromCache(content("c0"), 1));
}

TEST_F(SurfaceCacheTest, DropsSurfacesOfAnImageAndUnusedOnes) {
  const Queue queue = work::Queue::create("released");
  std::atomic<int> released{0};
  // The block counts in a local variable, so it must be removed before the test returns.
  AddReleaseSurfaceBlock(queue, [&](const Ref<Plexa>&) { released++; });
  bool needsFill = false;
  SurfaceContent ofImage = content("image");
  ofImage.imageIndex = 5;
  GetSurfaceFromCache(ofImage, {1, 1}, 1, needsFill);
  EXPECT_TRUE(GetValidSurfaceFromCache(ofImage, 1));
  PurgeCacheEntriesForImage(5);
  EXPECT_FALSE(GetValidSurfaceFromCache(ofImage, 1));

  const SurfaceUse held = GetSurfaceFromCache(content("kept"), {1, 1}, kSurfaceVolatilityResident, needsFill);
  // Its use ends at once, so even a resident surface is dropped under memory pressure. The one
  // held above is not.
  GetSurfaceFromCache(content("resident", {0, 0, 30, 30}), {1, 1}, kSurfaceVolatilityResident, needsFill);
  dropUnused();
  EXPECT_TRUE(GetValidSurfaceFromCache(content("kept"), 1));
  EXPECT_FALSE(GetValidSurfaceFromCache(content("resident", {0, 0, 30, 30}), 1));
  RemoveReleaseSurfaceBlock(queue);
  // The empty block waits its turn behind the release blocks already queued, so the count is up to
  // date for the check below.
  queue->sync([] {});
  EXPECT_GE(released, 1);
}

uint64_t cachedBytes() {
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&] { return cache.sums().bytes; });
}

// Limits how much more address space the process can use while this object exists.
class AddressLimit {
 public:
  explicit AddressLimit(uint64_t more) {
    uint64_t pages = 0;
    // The first number in statm is the size of the whole address space in pages, which the page
    // size turns into bytes.
    std::ifstream("/proc/self/statm") >> pages;
    getrlimit(RLIMIT_AS, &before_);
    // Only the soft limit changes. The hard limit stays, because the destructor could not raise
    // the soft limit again beyond it. The sum is also stored in bytes for the tests to compare
    // with.
    const rlimit limit{bytes = pages * static_cast<uint64_t>(getpagesize()) + more, before_.rlim_max};
    setrlimit(RLIMIT_AS, &limit);
  }
  ~AddressLimit() { setrlimit(RLIMIT_AS, &before_); }
  uint64_t bytes;

 private:
  rlimit before_;
};

// Returns a surface of 32 MB, which is never written to. No other frame has the same size.
SurfaceUse frame(uint64_t number) {
  bool needsFill;
  // All frames share one name, and their height tells them apart: 2048 x 4000 x 4 is about 32 MB,
  // plus 8 KB for each further row.
  return GetSurfaceFromCache(content("frame", {0, 0, 2048, 4000 + number}), {1, 1}, kSurfaceVolatilityResident,
                             needsFill);
}

TEST(SurfaceCacheMemory, UnusedSurfacesUseASmallPartOfTheAddressSpace) {
  // These tests don't use the fixture, so they empty the cache themselves.
  dropUnused();
  const AddressLimit limit(2000 << 20);
  // All 48 frames would take about 1.6 GB and fit into the limit. The cache has to drop old ones
  // by itself, well before an allocation fails.
  for (uint64_t i = 0; i < 48; ++i) EXPECT_TRUE(frame(i));
  EXPECT_LE(cachedBytes(), limit.bytes / 8);
  const uint64_t allocated = GetSurfaceCacheCountAllocated();
  EXPECT_TRUE(frame(47));
  EXPECT_EQ(GetSurfaceCacheCountAllocated(), allocated) << "the newest stay";
  dropUnused();
}

// Tiles of a large image are released all at once, when the device has finished them.
TEST(SurfaceCacheMemory, IsReusedForTheNextTilesOfALargeRender) {
  dropUnused();
  uint64_t first = 0;
  for (int round = 0; round < 4; round++) {
    // Holds the 24 pieces of 16 MB until the end of the round, when all are released together.
    // Names differ between rounds, so only the memory can be reused, not the content.
    std::vector<SurfaceUse> pieces;
    for (int i = 0; i < 24; i++) {
      SurfaceContent c = content("piece " + std::to_string(24 * round + i), {0, 0, 2048, 2048});
      c.contextIndex = 9;
      bool needsFill = false;
      pieces.push_back(GetSurfaceFromCache(c, {1, 1}, 1, needsFill));
      GetSurfaceFromCache(content("small"), {1, 1}, 1, needsFill);
    }
    if (!round) first = GetSurfaceCacheCountAllocated();
  }
  // The later rounds may add only a few surfaces to those of the first, not another 24 each.
  EXPECT_LE(GetSurfaceCacheCountAllocated(), first + 4);
  dropUnused();
}

TEST(SurfaceCacheMemory, StaysWithinTheLimitOfAContext) {
  dropUnused();
  constexpr uint64_t kLimit = 5 << 20;  // all frames together need 9 MB
  const Intermediates limited(9, kLimit);
  // Six widths from 256 to 1256 take turns, 4536 pixels in all. With 512 rows of 4 bytes that
  // makes 9.3 MB, nearly twice the limit.
  for (uint64_t i = 0; i < 30; i++) limited.render("frame " + std::to_string(i % 6), 256 + 200 * (i % 6));
  EXPECT_LE(cachedBytes(), kLimit);
}

TEST(SurfaceCacheMemory, IsFreedWhenAnAllocationWouldFail) {
  dropUnused();
  // A capacity this large never forces anything out, so surfaces are only dropped because address
  // space runs short.
  const SettingOverride capacity("VL_SURFACE_CACHE_CAPACITY", "4000000000");
  const AddressLimit limit(400 << 20);  // of which threads that start meanwhile need some
  // 16 frames take about 524 MB, more than the 400 MB allowed. Later ones succeed only if earlier
  // ones are freed.
  for (uint64_t i = 0; i < 16; ++i) EXPECT_TRUE(frame(i));
  // This surface of 256 MB isn't requested from the cache, but creating it must free cached
  // surfaces just the same.
  EXPECT_TRUE(CreateSurface(8192, 8192, 0, pixelFormatType("RGBA"), false));
  dropUnused();
}

TEST(SurfaceCacheMemory, IsFreedWithItsContext) {
  dropUnused();
  const uint64_t before = cachedBytes();
  const auto of = [](const char* name) {
    SurfaceContent c = content(name);
    c.contextIndex = 4711;
    bool needsFill;
    return GetSurfaceFromCache(c, {1, 1}, 1, needsFill);
  };
  SurfaceUse held = of("still read");
  of("unused");
  PurgeCacheEntriesForContext(4711);
  // The purge can't free a surface that is still in use. Its bytes go once the last use ends, so
  // the check must come after this line.
  held = {};
  EXPECT_EQ(cachedBytes(), before);
}
