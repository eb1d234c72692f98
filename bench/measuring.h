// What the benchmarks of whole renders share.
#pragma once
#include <benchmark/benchmark.h>

#include <chrono>

#include "Lattix/Geometry.h"

inline constexpr size_t kWidth = 4000, kHeight = 3000;
inline constexpr LXRect kWhole{0, 0, kWidth, kHeight};

template <class F>
double secondsOf(F f) {
  const auto start = std::chrono::steady_clock::now();
  f();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline benchmark::internal::Benchmark* onAllCores(benchmark::internal::Benchmark* b) {
  return b->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
}

// Not before main(), when the classes of filters have made themselves known.
void registerFilters();
