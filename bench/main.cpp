/*
 * Runs the benchmarks that the command line selects and shows their results through Report.
 */
#include "measuring.h"
#include "report.h"

int main(int count, char** words) {
  benchmark::Initialize(&count, words);
  if (benchmark::ReportUnrecognizedArguments(count, words)) return 1;
  registerFilters();
  Report report;
  benchmark::RunSpecifiedBenchmarks(&report);
}
