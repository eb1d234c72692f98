// Time and pixels of every run of a kernel, by the kernel's name, for the report at the end of the process.
#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace VL {

// Filled by one thread at a time. Those that live when the process ends report themselves if "VL_PRINT_TIME" is 2 or
// more, or negative.
class KernelStats {
 public:
  KernelStats();
  ~KernelStats();
  KernelStats(const KernelStats&) = delete;
  KernelStats& operator=(const KernelStats&) = delete;
  void addTime(const std::string& kernel, uint64_t width, uint64_t height, double seconds);
  std::string report() const;

 private:
  struct Entry {
    uint64_t pixels;
    double seconds;
  };
  std::map<std::string, std::vector<Entry>> kernels_;
};

}  // namespace VL
