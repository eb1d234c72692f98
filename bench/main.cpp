#include "measuring.h"

int main(int count, char** words) {
  benchmark::Initialize(&count, words);
  if (benchmark::ReportUnrecognizedArguments(count, words)) return 1;
  registerFilters();
  benchmark::RunSpecifiedBenchmarks();
}
