/*
 * Adds up time and pixels of kernel runs, by kernel within an object and over all objects in one
 * process-wide sum. Objects register on construction and leave on destruction, and an exit handler
 * set up with the shared state prints a report for those still registered. One lock guards the
 * registry, the sum and the entries that the handler reads.
 */
#include "core/kernel-stats.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <set>

#include "core/log.h"
#include "core/settings.h"

namespace VL {

namespace {

struct Sum {
  double seconds = 0;
  uint64_t pixels = 0;
  // For example, 0.002 s for 1,000,000 pixels is 2 ns per pixel. No pixels give 0 instead of a
  // division by zero.
  double rate() const { return pixels ? seconds * 1e9 / static_cast<double>(pixels) : 0; }  // in nanoseconds per pixel
  void add(uint64_t p, double s) {
    pixels += p;
    seconds += s;
  }
};

struct Process {
  std::mutex lock;
  std::set<const KernelStats*> live;
  Sum total;
};

void reportAll();

Process& process() {
  // Never deleted, so that the exit handler and destructors of static objects can still use the
  // lock and the set, whatever their order.
  static auto& p = *[] {
    std::atexit(reportAll);
    return new Process;
  }();
  return p;
}

void reportAll() {
  if (VL_PRINT_TIME() >= 0 && VL_PRINT_TIME() < 2) return;
  std::lock_guard guard(process().lock);
  // Calls report() with the lock held, so report() must not take this non-recursive mutex itself.
  for (auto* stats : process().live) x_log_text(stats->report());
}

double percent(double part, double whole) { return whole > 0 ? 100 * part / whole : 0; }

}  // namespace

KernelStats::KernelStats() {
  std::lock_guard guard(process().lock);
  process().live.insert(this);
}

KernelStats::~KernelStats() {
  std::lock_guard guard(process().lock);
  // Waits for a report in progress, so that the entries aren't freed while they are read.
  process().live.erase(this);
}

void KernelStats::addTime(const std::string& kernel, uint64_t width, uint64_t height, double seconds) {
  const uint64_t pixels = width * height;
  Sum total;
  {
    std::lock_guard guard(process().lock);
    process().total.add(pixels, seconds);
    // Copied so that the printing below happens outside the lock.
    total = process().total;
    // Inside the lock, since the report at the end of the process reads them on another thread.
    kernels_[kernel].push_back({pixels, seconds});
  }
  if (VL_PRINT_TIME() >= 3)
    x_log(
        "VL_PRINT_TIME(%s) %zux%zu = %g (%g ns/pixel) total time so far = %g, pixelsProcessed = %llu cummulative rate "
        "= "
        "%g ns/pixel\n",
        kernel, width, height, seconds, Sum{seconds, pixels}.rate(), total.seconds, total.pixels, total.rate());
}

std::string KernelStats::report() const {
  struct Row {
    const std::string* name;
    const std::vector<Entry>* entries;
    Sum sum;
  };
  std::vector<Row> rows;
  Sum all;
  size_t renders = 0;
  for (auto& [name, entries] : kernels_) {
    Row row{&name, &entries, {}};
    for (auto& e : entries) row.sum.add(e.pixels, e.seconds);
    all.add(row.sum.pixels, row.sum.seconds);
    renders += entries.size();
    rows.push_back(row);
  }

  std::string out;
  // Ascending, so the kernel that took longest ends up last, next to the totals.
  std::sort(rows.begin(), rows.end(), [](auto& a, auto& b) { return a.sum.seconds < b.sum.seconds; });
  for (auto& [name, entries, sum] : rows) {
    if (VL_PRINT_TIME() >= 3) {
      out += *name + "\n";
      for (size_t i = 0; i < entries->size(); i++) {
        const Entry& e = (*entries)[i];
        out += bwFormat("\t[%u] pixel count = %ld, rate = %g ns/pixel, time = %g\n", i, e.pixels,
                        Sum{e.seconds, e.pixels}.rate(), e.seconds);
      }
    }
    out += bwFormat(
        "%lu renders Pixels processed by %s = %llu (%g%% of total), time = %g (%g%% of total time), overall rate "
        "= %g ns/pixel\n",
        entries->size(), *name, sum.pixels, percent(static_cast<double>(sum.pixels), static_cast<double>(all.pixels)),
        sum.seconds, percent(sum.seconds, all.seconds), sum.rate());
  }
  out += bwFormat(
      "\n\n%lu kernels, %u renders, # pixels processed = %llu, total run time = %g, overall rate for all kernels "
      "= %g ns/pixel",
      rows.size(), renders, all.pixels, all.seconds, all.rate());
  constexpr size_t kShown = 10;
  out += bwFormat("\n\nShowing top %d kernel processing rates now: \n", kShown);
  // Now the slowest per pixel come first: 0.001 s for 100,000 pixels (10 ns) ranks above 0.002 s
  // for 1,000,000 (2 ns).
  std::sort(rows.begin(), rows.end(), [](auto& a, auto& b) { return a.sum.rate() > b.sum.rate(); });
  for (size_t i = 0; i < std::min(rows.size(), kShown); i++)
    out += bwFormat("%g ns/pixel \t%s\n", rows[i].sum.rate(), *rows[i].name);
  return out;
}

}  // namespace VL
