// Counts time and pixels of each kernel, for a report at the end of the process.
#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace VL {

// Used by one thread at a time. Objects that still exist when the process ends print their report, if "VL_PRINT_TIME"
// is negative or at least 2.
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
