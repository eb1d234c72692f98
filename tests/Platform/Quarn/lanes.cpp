// The device runs several threads in the lanes of a vector. Whatever branches they take, each must get the same result
// as if it ran alone.
#include "device.h"

namespace {

// The same code runs on the device and in this test. `i` differs between threads. `n` and `table` don't, but the
// compiler doesn't know their values.
struct Case {
  const char* text;
  int (*want)(int i, int n, const int* table);
};
#define CASE(...)                                                           \
  {                                                                         \
    #__VA_ARGS__, [](int i, int n, const int* table) -> int { __VA_ARGS__ } \
  }

// clang-format off
const Case kCases[] = {
    // Branches, with reads and divisions that only some threads may do.
    CASE(if (i % 3 == 0) return 1; if (i < 16) return table[i]; return n > 2 ? table[n] : table[1 << 28];),
    CASE(int k = i < 16 ? i : 1 << 28; if (i + n < 16 + n && table[k] > 3) return 700 / table[k]; return -i;),
    CASE(return i % n ? 1000 / (i % n) : 5;),
    CASE(switch (i % 7) { case 0: return table[0]; case 2: case 3: i += table[n]; [[fallthrough]]; case 5: i *= 3; } return i;),
    // Loops that all threads leave together, that each leaves in a different round, and that only some enter.
    CASE(int s = 0; for (int k = 0; k < n; k++) s = s * 3 + table[k] * i; return s;),
    CASE(int k = 0; while (table[k] < i % 40) k++; return k;),
    CASE(int s = i; if (i & 4) for (int k = 0; k < n; k++) s += table[k]; return s;),
    CASE(int a = 1, b = i; for (int k = 0; k < i % 9; k++) { int t = a; a = b; b = t + table[k]; } return a * 1000 + b;),
    CASE(int s = 0; for (int k = 0; k < n; k++) { if (i >> k & 1) continue; if (table[k] > i) break; s += k + 1; } return s;),
    // Leaving two loops at once, and leaving an inner loop to enter it again.
    CASE(for (int a = 0; a < n; a++) for (int b = 0; b < a + i % 3; b++) if (table[a] * table[b] > i) return a * 16 + b; return -1;),
    CASE(for (int a = i, s = 0;; s += 100) for (;; s++) { if (table[++a & 15] % 3 == 0) break; if (a > 3 * n + i % 5 + i) return s; }),
    // Variables in memory, which each thread has for itself.
    CASE(int v[16] = {}; for (int k = 0; k < n; k++) v[(i + k * k) & 15] += table[k]; return v[i & 15] * 100 + v[n];),
    // These cases run one thread after the other: a jump into a loop, and large variables.
    CASE(int s = 0, k = 0; if (i & 1) goto in; for (; k < n; k++) { s += table[k]; in: s = s * 2 + table[k + 1]; } return s;),
    CASE(int v[20000]; for (int k = 0; k < 20000; k++) v[k] = k * n; return v[i * 77];),
};
// clang-format on

}  // namespace

TEST(Lanes, EachThreadGetsItsOwnResult) {
  const std::vector<int> table = {2, 3, 5, 7, 11, 13, 17, 19, 23, 29, 31, 37, 41, 43, 45, 53};
  constexpr int kThreads = 203, n = 7;
  for (const Case& c : kCases) {
    const auto program = pipeline(std::string("int result(int i, int n, const int* table) {") + c.text + R"(}
kernel void f(device int* out, constant int* table, constant int& n, uint i [[thread_position_in_grid]]) {
  out[i] = result(i, n, table);
})",
                                  "f");
    std::vector<int> want(kThreads + 40, -7);  // nothing is written beyond the last thread
    auto out = buffer(want);
    run([&](QRNComputeCommandEncoder& e) {
      e.setComputePipelineState(program);
      e.setBuffer(out, 0, 0);
      e.setBuffer(buffer(table), 0, 1);
      e.setBytes(&n, sizeof n, 2);
      e.dispatchThreads({kThreads, 1, 1}, {64, 1, 1});
    });
    for (int i = 0; i < kThreads; i++) want[i] = c.want(i, n, table.data());
    EXPECT_EQ(values<int>(out), want) << c.text;
  }
}

TEST(Lanes, OnlyActiveThreadsWrite) {
  constexpr uint32_t kWidth = 70;
  auto picture = texture(QRNPixelFormatR32Float, kWidth, 2);
  auto count = buffer(std::vector<uint32_t>{0});
  run([&](QRNComputeCommandEncoder& e) {
    e.setComputePipelineState(pipeline(R"(
kernel void f(texture2d<float, access::write> t, device atomic_uint* count, uint x [[thread_position_in_grid]]) {
  if (x % 3) return;
  t.write(float4(x + 1), uint2(x, 0));
  t.write(float4(x + 1), uint2(75 - x, 1));
  atomic_fetch_add_explicit(count, 1, memory_order_relaxed);
})",
                                       "f"));
    e.setTexture(picture, 0);
    e.setBuffer(count, 0, 0);
    e.dispatchThreads({kWidth - 10, 1, 1}, {32, 1, 1});
  });
  std::vector<float> want(2 * kWidth);
  for (uint32_t x = 0; x < kWidth - 10; x += 3) {
    want[x] = static_cast<float>(x + 1);
    if (75 - x < kWidth) want[kWidth + 75 - x] = want[x];
  }
  EXPECT_EQ(texels<float>(picture, 1), want);
  EXPECT_EQ(values<uint32_t>(count)[0], 20u);
}
