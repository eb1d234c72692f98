/*
 * Exercises surfaces through the public Plexa functions: which properties are refused, where
 * planes lie, how locks move the seed, and what becomes of pixels while a surface is volatile. The
 * tests build on plain(), which gives a valid surface without planes that they use as it is or
 * alter. Those about volatile memory take Linux as the witness: they count the mappings of the
 * process and have the kernel take pages away with madvise.
 */
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>

#include "Basework/Basework.h"
#include "Plexa/Plexa.h"
#include "support/log-capture.h"

// Rows are packed without padding at 8 bytes per pixel, so plain(8, 8) has rows of 64 bytes and
// needs 512 bytes in all. The limits in the cases below rest on these numbers.
static PlexaProperties plain(uint64_t width, uint64_t height) {
  return {.width = width, .height = height, .pixelFormat = 'RGhA', .bytesPerRow = width * 8, .bytesPerElement = 8};
}

TEST(Plexa, RefusesImpossibleProperties) {
  using P = PlexaProperties;
  // Each case spoils one thing in the valid 8 by 8 surface. "Plane outside" ends at 64 + 512 =
  // 576, beyond 512 bytes; "plane too short" has 400 bytes for 8 rows of 64. In "offset wraps",
  // UINT64_MAX + 64 overflows to 63, which a plain sum would take for a place inside the surface.
  const struct {
    const char* what;
    void (*change)(P&);
  } cases[] = {
      {"no width", [](P& p) { p.width = 0; }},
      {"no height", [](P& p) { p.height = 0; }},
      {"no format", [](P& p) { p.pixelFormat = 0; }},
      {"no rows beside planes",
       [](P& p) { p.bytesPerRow = 0, p.planes = {{.width = 8, .height = 8, .bytesPerRow = 64, .size = 512}}; }},
      {"too wide", [](P& p) { p.width = kPlexaMaximumWidth + 1; }},
      {"too high", [](P& p) { p.height = UINT64_MAX; }},
      {"rows too long", [](P& p) { p.bytesPerRow = kPlexaMaximumBytesPerRow + 8; }},
      {"memory too small", [](P& p) { p.allocSize = 7 * p.bytesPerRow; }},
      {"protected", [](P& p) { p.protectionOptions = 1; }},
      {"compressed", [](P& p) { p.pixelFormat = '&BGA'; }},
      {"plane outside",
       [](P& p) { p.planes = {{.width = 8, .height = 8, .bytesPerRow = 64, .offset = 64, .size = 512}}; }},
      {"plane too short", [](P& p) { p.planes = {{.width = 8, .height = 8, .bytesPerRow = 64, .size = 400}}; }},
      {"offset wraps", [](P& p) { p.planes = {{.width = 8, .height = 8, .offset = UINT64_MAX, .size = 64}}; }},
  };
  // The unchanged surface must be accepted, or the refusals below would prove nothing about the
  // changes.
  EXPECT_TRUE(PlexaCreate(plain(8, 8)));
  for (auto& c : cases) {
    // A new capture for each case keeps the message of an earlier refusal from satisfying this
    // one.
    const LogCapture log;
    PlexaProperties p = plain(8, 8);
    c.change(p);
    EXPECT_FALSE(PlexaCreate(p)) << c.what;
    EXPECT_TRUE(log.has("There can't be such a surface: ")) << c.what;
  }
}

TEST(Plexa, PlanesHaveTheRequestedOffsets) {
  // The planes fill the memory exactly: 3 rows of 32 bytes are 96, 2 rows of 32 are 64, together
  // 160. The second plane has half the side of 3, rounded up to 2.
  PlexaProperties p = {.width = 3, .height = 3, .pixelFormat = '420v', .bytesPerRow = 53, .allocSize = 160};
  p.planes = {{.width = 3, .height = 3, .bytesPerRow = 32, .size = 96, .bytesPerElement = 1},
              {.width = 2, .height = 2, .bytesPerRow = 32, .offset = 96, .size = 64, .bytesPerElement = 2}};
  const auto s = PlexaCreate(p);
  EXPECT_EQ(PlexaGetPlaneCount(s), 2u);
  EXPECT_EQ(static_cast<char*>(PlexaGetBaseAddressOfPlane(s, 1)) - static_cast<char*>(PlexaGetBaseAddress(s)), 96);
  EXPECT_EQ(PlexaGetPlane(s, 1).width, 2u);
  // An index just past the last plane gives null, not an address behind the memory.
  EXPECT_EQ(PlexaGetBaseAddressOfPlane(s, 2), nullptr);
  // A surface without planes counts none, yet plane 0 still describes the whole surface: 5 pixels
  // of 8 bytes make rows of 40.
  const auto together = PlexaCreate(plain(5, 4));
  EXPECT_EQ(PlexaGetPlaneCount(together), 0u);
  EXPECT_EQ(PlexaGetPlane(together, 0).bytesPerRow, 40u);
  EXPECT_EQ(PlexaGetWidth(nullptr), 0u);
}

TEST(Plexa, OnlyWritesChangeTheSeed) {
  const auto s = PlexaCreate(plain(8, 8));
  EXPECT_NE(PlexaGetID(s), PlexaGetID(PlexaCreate(plain(8, 8))));
  uint32_t before, after;
  // The locks nest: a read-only pair lies within a writing one. The inner unlock must leave the
  // seed alone although a writer still holds the surface; only the outer unlock adds 1.
  EXPECT_EQ(PlexaLock(s, 0, &before), kPlexaSuccess);
  EXPECT_EQ(PlexaLock(s, kPlexaLockReadOnly), kPlexaSuccess);
  EXPECT_EQ(PlexaUnlock(s, kPlexaLockReadOnly, &after), kPlexaSuccess);
  EXPECT_EQ(after, before);
  EXPECT_EQ(PlexaUnlock(s, 0, &after), kPlexaSuccess);
  EXPECT_EQ(after, before + 1);
  // Both locks are released by now, so one more unlock has no partner and is an error.
  EXPECT_EQ(PlexaUnlock(s, 0), kPlexaError);
  EXPECT_EQ(PlexaLock(nullptr, 0), kPlexaBadArgument);
}

static constexpr int kCollapse = 25;  // MADV_COLLAPSE, which older headers lack: makes small pages huge ones

// Linux allows a process 65,530 memory mappings. After that, it gets neither memory nor threads.
TEST(Plexa, SmallVolatileSurfacesNeedNoMappingsOfTheirOwn) {
  // The kernel lists one mapping per line in this file, so counting line ends counts mappings.
  const auto mappings = [] {
    std::ifstream maps("/proc/self/maps");
    return std::count(std::istreambuf_iterator<char>(maps), {}, '\n');
  };
  const auto before = mappings();
  // Keeps all surfaces alive until the count is taken; otherwise their memory could already be
  // gone.
  std::vector<Ref<Plexa>> surfaces;
  for (int i = 0; i < 1000; i++) {
    surfaces.push_back(PlexaCreate(plain(32, 32)));
    // Every second surface becomes volatile, so volatile and nonvolatile ones alternate. An
    // implementation that gave volatile memory a mapping with attributes of its own would split
    // the address space at each of them and exceed the limit of 100 for 1000 surfaces.
    if (i % 2) PlexaSetPurgeable(surfaces.back(), kPlexaVolatile, nullptr);
  }
  EXPECT_LT(mappings(), before + 100);
}

// Small and large surfaces use pages of different sizes.
TEST(Plexa, TellsWhetherVolatilePixelsWereLost) {
  // At 8 bytes per pixel these sides need 2,048, 2,880,000 and 32,000,000 bytes.
  for (const uint64_t side : {16, 600, 2000}) {
    const auto s = PlexaCreate(plain(side, side));
    auto* const pixels = static_cast<unsigned char*>(PlexaGetBaseAddress(s));
    const uint64_t size = PlexaGetAllocSize(s);
    const auto hold = [&](unsigned char value) {
      return std::all_of(pixels, pixels + size, [=](auto p) { return p == value; });
    };
    // Sets a state and returns the one before it, so each expectation below speaks of what the
    // preceding steps left behind.
    const auto request = [&](uint32_t state) {
      PlexaPurgeable previous;
      EXPECT_EQ(PlexaSetPurgeable(s, state, &previous), kPlexaSuccess);
      return previous;
    };
    // Asks the kernel to reclaim these pages at once, which stands for a shortage of memory
    // without having to cause one.
    const auto pressure = [&] { madvise(pixels, size, MADV_PAGEOUT); };

    EXPECT_TRUE(hold(0));
    std::memset(pixels, 0x5A, size);
    // The bits above the state must not leak into it: the next request reports plain
    // kPlexaVolatile. That request, with kPlexaKeepCurrent, only asks, so the one after it still
    // finds the surface volatile.
    EXPECT_EQ(request(3 << 8 | kPlexaVolatile), kPlexaNonVolatile);
    EXPECT_EQ(request(kPlexaKeepCurrent), kPlexaVolatile);
    EXPECT_EQ(request(kPlexaNonVolatile), kPlexaVolatile);
    pressure();
    EXPECT_TRUE(hold(0x5A)) << "nonvolatile pixels are kept";

    request(kPlexaVolatile);
    pressure();
    // Asking about the loss must not use it up: the request that makes the surface nonvolatile has
    // to report it again.
    EXPECT_EQ(request(kPlexaKeepCurrent), kPlexaEmpty);
    EXPECT_EQ(request(kPlexaNonVolatile), kPlexaEmpty);

    std::memset(pixels, 0x5A, size);
    request(kPlexaVolatile);
    pressure();
    EXPECT_EQ(request(kPlexaNonVolatile), kPlexaEmpty) << side;

    std::memset(pixels, 0x5A, size);
    request(kPlexaVolatile);
    // Only the first 128 KiB are taken away, then the kernel is asked to merge the pages into huge
    // ones. That mixes lost and kept pixels in one page, and the loss must still show. The results
    // of madvise are ignored, so a kernel that can't merge still runs the rest.
    madvise(pixels, std::min<uint64_t>(size, 128 << 10), MADV_PAGEOUT);
    madvise(pixels, size, kCollapse);
    EXPECT_EQ(request(kPlexaNonVolatile), kPlexaEmpty) << "a loss is noticed in huge pages too, " << side;

    std::memset(pixels, 0x5A, size);
    request(kPlexaEmpty);
    // Turning an emptied surface volatile must not hide that its pixels are gone, so both requests
    // report kPlexaEmpty.
    EXPECT_EQ(request(kPlexaVolatile), kPlexaEmpty);
    EXPECT_EQ(request(kPlexaNonVolatile), kPlexaEmpty);
    EXPECT_TRUE(hold(0));

    std::memset(pixels, 0x5A, size);
    request(kPlexaEmpty | kPlexaMayBeReusedSoon);
    EXPECT_EQ(request(kPlexaNonVolatile), kPlexaEmpty);
    std::memset(pixels, 0x5B, size);
    // Long enough for a postponed release to strike, had the reuse above not called it off.
    usleep(600'000);
    EXPECT_TRUE(hold(0x5B)) << "memory that is in use again is not given up later";
    request(kPlexaEmpty | kPlexaMayBeReusedSoon);
    // The release may come late, so this polls for at most 1000 times 10 ms, about 10 seconds,
    // before the check below decides.
    for (int i = 0; i < 1000 && !hold(0); i++) usleep(10'000);
    EXPECT_TRUE(hold(0));
  }
}

TEST(Plexa, NeverDiscardsTheApplicationsMemory) {
  // The 64 numbers of 8 bytes are exactly the 512 bytes of an 8 by 8 surface. Both vectors are
  // declared outside the inner scope because the surface uses them until it ends there.
  std::vector<uint64_t> memory(64, 7);
  std::vector<int> order;
  {
    PlexaProperties p = plain(8, 8);
    p.clientAddress = memory.data();
    const auto s = PlexaCreate(p);
    PlexaAddReleaseBlock(s, [&] { order.push_back(1); });
    EXPECT_EQ(PlexaGetBaseAddress(s), memory.data());
    PlexaPurgeable previous;
    PlexaSetPurgeable(s, kPlexaVolatile, nullptr);
    PlexaSetPurgeable(s, kPlexaNonVolatile, &previous);
    // The previous state is volatile, not empty, since memory of the application is not given up.
    EXPECT_EQ(previous, kPlexaVolatile);
    PlexaSetValue(s, kPlexaAlphaIsOpaque, true);
    EXPECT_TRUE(PlexaCopyValue(s, kPlexaAlphaIsOpaque)->boolValue());
    EXPECT_TRUE(order.empty());
  }
  // The block ran once, and not before the last reference to the surface was gone; within the
  // scope the list was still empty.
  EXPECT_EQ(order, std::vector<int>{1});
  EXPECT_EQ(memory, std::vector<uint64_t>(64, 7));
}
