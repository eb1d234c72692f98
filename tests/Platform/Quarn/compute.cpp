// Compute functions: threads, groups, shared memory.
#include <cmath>
#include <numeric>

#include "device.h"

TEST(Compute, GroupsSumWithBarriers) {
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
  const uint32_t n = 1000, groups = 100;
  std::vector<float> in(n * groups), want(groups);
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
