#include "report.h"

#include <algorithm>
#include <cstdio>

namespace {

using Run = benchmark::BenchmarkReporter::Run;

void listFilters(std::vector<Run> runs) {
  std::erase_if(runs, [](const Run& r) { return r.run_type != Run::RT_Iteration || !r.counters.contains("first_ms"); });
  if (runs.size() < 2) return;
  std::ranges::sort(runs, std::greater(), &Run::GetAdjustedRealTime);
  std::printf("\n%-52s %8s %10s %9s\n", "The slowest first", "ms", "first, ms", "peak, MB");
  for (const Run& r : runs)
    std::printf("%-52s %8.1f %10.0f %9.0f\n", r.run_name.function_name.c_str(), r.GetAdjustedRealTime(),
                r.counters.at("first_ms").value, r.counters.at("peak_MB").value);
}

}  // namespace

void Report::ReportRuns(const std::vector<Run>& runs) {
  if (onConsole_) asked_.ReportRuns(runs);
  runs_.insert(runs_.end(), runs.begin(), runs.end());
}

// CSV has columns only for the counters of the first runs that it is given, so it is given all at once.
void Report::Finalize() {
  if (onConsole_)
    listFilters(runs_);
  else
    asked_.ReportRuns(runs_);
  asked_.Finalize();
}
