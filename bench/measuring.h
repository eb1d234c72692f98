// What the benchmarks of whole renders share.
#pragma once
#include <benchmark/benchmark.h>

#include <chrono>
#include <fstream>
#include <string>

#include "Lattix/Geometry.h"

inline constexpr size_t kWidth = 4000, kHeight = 3000;
inline constexpr LXRect kWhole{0, 0, kWidth, kHeight};

template <class F>
double secondsOf(F f) {
  const auto start = std::chrono::steady_clock::now();
  f();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// How much more memory than at its making the process has had at most.
class PeakMemory {
 public:
  PeakMemory() : before_(read("VmRSS:")) {
    std::ofstream("/proc/self/clear_refs") << "5";  // the peak starts anew
  }
  double megabytes() const { return read("VmHWM:") - before_; }

 private:
  static double read(const std::string& field) {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
      if (line.starts_with(field)) return std::stod(line.substr(field.size())) / 1024;
    return 0;
  }
  const double before_;
};

inline benchmark::internal::Benchmark* onAllCores(benchmark::internal::Benchmark* b) {
  return b->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
}

// Not before main(), when the classes of filters have made themselves known.
void registerFilters();
