// Compute functions: threads, groups, shared memory.
#include <sys/resource.h>

#include <cmath>
#include <fstream>
#include <numeric>
#include <thread>

#include "Plexa/Plexa.h"
#include "device.h"

TEST(Compute, GroupsSumWithBarriers) {
  // Thread `lane` adds up the elements lane, lane + 64 and so on. Then the upper half of the parts
  // is added to the lower half, with d going from 32 down to 1, until part[0] holds the total. A
  // thread reads what another has written in the round before, so each round needs its barrier.
  auto sum = pipeline(R"(
kernel void sum(constant float* in [[buffer(0)]], device float* out [[buffer(1)]], constant uint& n [[buffer(2)]],
                uint lane [[thread_position_in_threadgroup]], uint group [[threadgroup_position_in_grid]]) {
  threadgroup float part[64] = {0.};  // the initialiser must not wipe what earlier threads stored
  float s = 0;
  for (uint k = lane; k < n; k += 64) s += in[group * n + k];
  part[lane] = s;
  threadgroup_barrier(mem_flags::mem_threadgroup);
  for (uint d = 32; d > 0; d >>= 1) {
    if (lane < d) part[lane] += part[lane + d];
    threadgroup_barrier(mem_flags::mem_threadgroup);
  }
  if (lane == 0) out[group] = part[0];
})",
                      "sum");
  // 1000 is no multiple of 64: the first 40 threads of a group add 16 values and the others 15.
  const uint32_t n = 1000, groups = 100;
  std::vector<float> in(n * groups), want(groups);
  // The assignment in the middle fills the input while the total is formed. The values are whole
  // numbers and small, so the sums are exact in any order and can be compared for equality.
  for (size_t i = 0; i < in.size(); i++) want[i / n] += in[i] = static_cast<float>(i % 17);
  auto out = buffer(std::vector<float>(groups));
  run([&](QRNComputeCommandEncoder& e) {
    e.setComputePipelineState(sum);
    e.setBuffer(buffer(in), 0, 0);
    e.setBuffer(out, 0, 1);
    e.setBytes(&n, 4, 2);
    e.dispatchThreadgroups({groups, 1, 1}, {64, 1, 1});
  });
  EXPECT_EQ(values<float>(out), want);
}

TEST(Compute, AtomicsExchangesAndPartialGroups) {
  // The last function packs four results into one number, each in decimal digits of its own, so
  // that a single comparison checks them all.
  auto functions = library(R"(
kernel void count(device atomic_uint* bins [[buffer(0)]], uint2 p [[thread_position_in_grid]], uint2 size [[threads_per_grid]]) {
  atomic_fetch_add_explicit(&bins[(p.x + p.y * size.x) % 7], 1u, memory_order_relaxed);
}
kernel void order(device atomic_float* sum [[buffer(0)]], uint i [[thread_position_in_grid]]) {
  atomic_fetch_add_explicit(sum, 1.0 / float(i + 1), memory_order_relaxed);
}
kernel void neighbours(device uint* out [[buffer(0)]], uint i [[thread_position_in_grid]],
                       ushort lane [[thread_index_in_simdgroup]], threadgroup uint* shared [[threadgroup(0)]]) {
  shared[i % 64] = i;
  uint below = simd_shuffle_down(i, 1), sum = simd_sum(uint(lane)), largest = simd_max(i);
  threadgroup_barrier(mem_flags::mem_threadgroup);
  out[i] = below + sum * 1000 + (shared[63 - i % 64] % 64) * 1000000 + (largest % 32) * 100000000;
})");
  // All three functions get 256 bytes of group memory, room for 64 numbers, although only
  // `neighbours` uses it.
  const auto dispatch = [&](const char* name, const Ref<QRNBuffer>& out, QRNSize threads, QRNSize group) {
    run([&](QRNComputeCommandEncoder& e) {
      e.setComputePipelineState(pipeline(functions->newFunctionWithName(name)));
      e.setBuffer(out, 0, 0);
      e.setThreadgroupMemoryLength(256, 0);
      e.dispatchThreads(threads, group);
    });
  };
  auto bins = buffer(std::vector<uint32_t>(7));
  dispatch("count", bins, {101, 53, 1}, {16, 16, 1});  // the last groups are cut off
  // 101 * 53 = 5353 threads are 764 for each of the 7 bins with 5 left over, so the first five
  // bins have one more. A thread run twice or left out at the cut-off groups would change a count.
  EXPECT_EQ(values<uint32_t>(bins), (std::vector<uint32_t>{765, 765, 765, 765, 765, 764, 764}));

  // Sums of floats depend on the order, which is always the same.
  std::vector<float> sums;
  float want = 0;
  // Adds in ascending order of the threads and in float, so equality holds only if the device adds
  // in the same order. Three runs would reveal an order that varies.
  for (int i = 0; i < 100000; i++) want += 1.f / static_cast<float>(i + 1);
  for (int i = 0; i < 3; i++) {
    auto sum = buffer(std::vector<float>(1));
    dispatch("order", sum, {100000, 1, 1}, {128, 1, 1});
    EXPECT_EQ(values<float>(sum)[0], want);
  }

  auto out = buffer(std::vector<uint32_t>(128));
  dispatch("neighbours", out, {128, 1, 1}, {64, 1, 1});
  const auto got = values<uint32_t>(out);
  // Groups of 32 lanes are expected. The last lane has no successor and keeps its own i; the lanes
  // 0 to 31 add up to 496, and the largest i in a group is 31 modulo 32. The whole stays below
  // 2^32, so no digit is lost.
  for (uint32_t i = 0; i < 128; i++)
    ASSERT_EQ(got[i], (i % 32 == 31 ? i : i + 1) + 496000 + (63 - i % 64) * 1000000 + 3100000000u) << i;
}

TEST(Compute, ThreadsOfWideGridsKnowTheirPositions) {
  const auto f = pipeline(R"(
kernel void f(device uint4* out [[buffer(0)]], uint2 p [[thread_position_in_grid]], uint2 size [[threads_per_grid]],
              uint2 own [[thread_position_in_threadgroup]], uint2 group [[threadgroup_position_in_grid]]) {
  out[p.y * size.x + p.x] = uint4(own, group);
})",
                          "f");
  // Neither side divides evenly: 2500 = 104 * 24 + 4 and 5 = 2 * 2 + 1, so groups are cut off on
  // the right and at the bottom.
  const uint32_t width = 2500, height = 5, columns = 24, rows = 2;
  // 99 can't be a position within a group of 24 by 2, so a thread that didn't run shows.
  const auto out = buffer(std::vector<uint32_t>(4 * width * height, 99));
  run([&](QRNComputeCommandEncoder& e) {
    e.setComputePipelineState(f);
    e.setBuffer(out, 0, 0);
    e.setReadsAcrossRows(true);
    e.dispatchThreads({width, height, 1}, {columns, rows, 1});
  });
  std::vector<uint32_t> want;
  for (uint32_t y = 0; y < height; y++)
    for (uint32_t x = 0; x < width; x++) want.insert(want.end(), {x % columns, y % rows, x / columns, y / rows});
  EXPECT_EQ(values<uint32_t>(out), want);
}

TEST(Compute, ArraysOfTexturesIndirectSizesAndUnboundTextures) {
  // Slices are read in reverse order. Texture 2 is left unbound on purpose, which adds 0.5 to
  // every result. The marks change only where p.z is 0, or each pixel would be raised once per
  // slice.
  auto f = pipeline(R"(
kernel void f(texture2d_array<float, access::read> in [[texture(0)]], texture2d_array<float, access::write> out [[texture(1)]],
              texture2d<float, access::read> none [[texture(2)]], texture2d<uint, access::read_write> marks [[texture(3)]],
              constant short& scale [[buffer(0)]], uint3 p [[thread_position_in_grid]]) {
  if (p.x >= in.get_width() || p.y >= in.get_height()) return;
  uint last = in.get_array_size() - 1;
  out.write(in.read(p.xy, last - p.z) * float(scale) + (is_null_texture(none) ? 0.5 : 0.0), p.xy, p.z);
  if (p.z == 0) marks.write(marks.read(p.xy) + 3000000000u, p.xy);
})",
                    "f");
  const uint32_t w = 19, h = 5, slices = 3;
  auto in = texture(QRNPixelFormatR32Float, w, h, slices), out = texture(QRNPixelFormatR32Float, w, h, slices);
  auto marks = texture(QRNPixelFormatR32Uint, w, h);
  for (uint32_t s = 0; s < slices; s++) fill(in, std::vector<float>(w * h, static_cast<float>(s + 1)), s);
  fill(marks, std::vector<uint32_t>(w * h, 7));
  // Negative, so that reading the two bytes as an unsigned number would be noticed.
  const int16_t scale = -2;
  run([&](QRNComputeCommandEncoder& e) {
    e.setComputePipelineState(f);
    e.setTexture(in, 0);
    e.setTexture(out, 1);
    e.setTexture(marks, 3);
    e.setBytes(&scale, 2, 0);
    // The offset of 4 bytes skips the 99 and leaves 3 by 2 by 3 groups. With 8 by 4 threads each
    // they cover 24 by 8 pixels, more than the 19 by 5 of the texture, which is why the function
    // returns early outside it.
    e.dispatchThreadgroups(buffer(std::vector<uint32_t>{99, 3, 2, 3}), 4, {8, 4, 1});
  });
  for (uint32_t s = 0; s < slices; s++)
    EXPECT_EQ(texels<float>(out, 1, s), std::vector<float>(w * h, -2 * static_cast<float>(slices - s) + 0.5f)) << s;
  // 3,000,000,007 exceeds a signed 32-bit number, so the sum has to stay unsigned.
  EXPECT_EQ(texels<uint32_t>(marks, 1), std::vector<uint32_t>(w * h, 3000000007u));

  // A view of one slice as a 2-D texture, and a copy of it in another slice.
  auto slice = out->newTextureViewWithPixelFormat(QRNPixelFormatR32Float, QRNTextureType2D, 1, 1);
  EXPECT_EQ(texels<float>(slice, 1)[0], -3.5f);
  auto commands = device()->newCommandQueue()->commandBuffer();
  auto blit = commands->blitCommandEncoder();
  // Copies 4 by 2 pixels to the left end of rows 1 and 2 in slice 0. Those turn from -5.5 into
  // -3.5, while the pixel just right of them and row 0 keep their value, as checked below.
  blit->copyFromTexture(slice, 0, {2, 0, 0}, {4, 2, 1}, out, 0, {0, 1, 0});
  blit->endEncoding();
  commands->commit();
  commands->waitUntilCompleted();
  const auto copied = texels<float>(out, 1, 0);
  EXPECT_EQ(copied[w], -3.5f);
  EXPECT_EQ(copied[w + 4], -5.5f);
  EXPECT_EQ(copied[0], -5.5f);
}

// Locking a surface waits for the commands that use it, except from within these commands. Running other commands in
// between must not change that.
TEST(Commands, DontDeadlockOnTheirOwnSurface) {
  const auto surface = PlexaCreate({.width = 1, .height = 1, .pixelFormat = 'L008', .bytesPerRow = 4});
  const auto own = device()->newCommandQueue()->commandBuffer();
  own->useSurface(surface, true);
  own->addHostCommand([&] {
    // Waits for another command buffer inside this one's host command. Afterwards the thread must
    // still count as working for `own`, or the lock below would wait for the very command that
    // calls it, and the test would hang.
    device()->newCommandQueue()->commandBuffer()->commitAndWait();
    PlexaLock(surface, 0);
    PlexaUnlock(surface, 0);
  });
  own->commitAndWait();
  EXPECT_EQ(own->status(), QRNCommandBufferStatusCompleted);
}

TEST(Commands, RunInOrderAndTellWhenTheyAreDone) {
  auto queue = device()->newCommandQueue();
  std::vector<int> order;
  std::vector<Ref<QRNCommandBuffer>> buffers;
  for (int i = 0; i < 20; i++) {
    auto b = queue->commandBuffer();
    // The list has no lock, because commands of one queue run one after the other.
    b->addHostCommand([&order, i] { order.push_back(i); });
    buffers.push_back(b);
  }
  // Reaches 11 once both handlers have run, 1 for the scheduled and 10 for the completed one. The
  // loop further down waits for that, since the handlers use local variables and must be done
  // before these go away.
  std::atomic<int> handled{0};
  buffers[19]->addScheduledHandler([&](QRNCommandBuffer&) { handled += 1; });
  buffers[19]->addCompletedHandler([&](QRNCommandBuffer& b) {
    EXPECT_EQ(b.status(), QRNCommandBufferStatusCompleted);
    buffers[0]->waitUntilCompleted();  // handlers may wait
    handled += 10;
    handled.notify_all();
  });
  buffers[19]->waitUntilCompleted();  // never committed: returns at once
  EXPECT_EQ(buffers[19]->status(), QRNCommandBufferStatusNotEnqueued);
  for (auto& b : buffers) b->commit();
  buffers[19]->waitUntilCompleted();
  EXPECT_EQ(order.size(), 20u);
  EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
  EXPECT_GE(buffers[19]->GPUEndTime(), buffers[0]->GPUStartTime());
  EXPECT_FALSE(buffers[0]->computeCommandEncoder());  // already committed
  while (handled != 11) handled.wait(handled.load());

  // `commitAndWait` runs after all commands that were committed before. If no other thread works on the queue, the
  // calling thread does.
  auto before = queue->commandBuffer(), own = queue->commandBuffer();
  before->addHostCommand([&] { order.push_back(20); });
  own->addHostCommand([&] { order.push_back(21); });
  // This handler must have run when commitAndWait returns: the 20 entries from above and these
  // three make the 23 expected below.
  own->addCompletedHandler([&](QRNCommandBuffer&) { order.push_back(22); });
  before->commit();
  own->commitAndWait();
  EXPECT_EQ(order.size(), 23u);
  EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));

  // A new queue has no other work and no thread busy with it, so the host command must run on the
  // calling thread.
  const auto idle = device()->newCommandQueue()->commandBuffer();
  std::thread::id worker;
  idle->addHostCommand([&] { worker = std::this_thread::get_id(); });
  idle->commitAndWait();
  EXPECT_EQ(worker, std::this_thread::get_id());
}

// At the barrier, the device stores the array of 400 KB for each thread.
TEST(Commands, FailWhereMemoryIsShortAndWorkAgainLater) {
  // With a step of 24,000 the highest index is 3 * 24,000 + 1023 = 73,023, within the array. After
  // the barrier, thread i adds its own 3 + i and another thread's 1023 - i, so every result is
  // 1026, but only if the whole array survived the barrier.
  const auto waiting = pipeline(R"(
kernel void later(device uint* out [[buffer(0)]], constant uint& step [[buffer(1)]], threadgroup uint* shared [[threadgroup(0)]],
                  uint i [[thread_position_in_grid]]) {
  uint own[100000];
  for (uint k = 0; k < 4; k++) own[k * step + i] = k + i;
  shared[i] = i;
  threadgroup_barrier(mem_flags::mem_threadgroup);
  out[i] = own[3 * step + i] + shared[1023 - i];
})",
                                "later");
  // 128 TiB, more than the process can get.
  constexpr uint64_t kTooMuch = uint64_t{1} << 47;
  const auto out = buffer(std::vector<uint32_t>(1024));
  const auto status = [&](uint64_t bytes, uint64_t groupMemory) {
    const uint32_t step = 24000;
    const auto commands = device()->newCommandQueue()->commandBuffer();
    const auto e = commands->computeCommandEncoder();
    e->setComputePipelineState(waiting);
    e->setBuffer(out, 0, 0);
    // `step` has only 4 bytes, so a request with the huge length must fail before anything is
    // copied from it.
    e->setBytes(&step, bytes, 1);
    e->setThreadgroupMemoryLength(groupMemory, 0);
    e->dispatchThreadgroups({1, 1, 1}, {1024, 1, 1});
    e->endEncoding();
    commands->commitAndWait();
    // An error object must be there exactly when the status says so.
    EXPECT_EQ(commands->status() == QRNCommandBufferStatusError, static_cast<bool>(commands->error()));
    return commands->status();
  };
  EXPECT_EQ(status(kTooMuch, 4096), QRNCommandBufferStatusError);
  EXPECT_EQ(status(4, kTooMuch), QRNCommandBufferStatusError);

  rlimit before{};
  getrlimit(RLIMIT_AS, &before);
  // The first number in this file is the size of the address space in pages.
  rlim_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  // Leaves 128 MiB to spare, while 1024 threads need about 400 MB for their arrays. Only the soft
  // limit changes; lowering the hard one could not be undone without privileges.
  const rlimit tight{pages * static_cast<rlim_t>(getpagesize()) + (128 << 20), before.rlim_max};
  setrlimit(RLIMIT_AS, &tight);
  EXPECT_EQ(status(4, 4096), QRNCommandBufferStatusError);
  // The limit applies to the whole process, so it is lifted before the runs that have to succeed.
  setrlimit(RLIMIT_AS, &before);

  for (int i = 0; i < 2; i++) {
    // Clears the results, so that those of the first run can't pass for the second.
    std::memset(out->contents(), 0, out->length());
    EXPECT_EQ(status(4, 4096), QRNCommandBufferStatusCompleted);
    EXPECT_EQ(values<uint32_t>(out), std::vector<uint32_t>(1024, 1026));
  }
}
