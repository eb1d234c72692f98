#pragma once
#include <benchmark/benchmark.h>

// Reports in the format that was asked for. On the console it ends with the filters in the order of their times.
class Report final : public benchmark::BenchmarkReporter {
 public:
  bool ReportContext(const Context& context) override { return asked_.ReportContext(context); }
  void ReportRuns(const std::vector<Run>&) override;
  void Finalize() override;

 private:
  benchmark::BenchmarkReporter& asked_ = *benchmark::CreateDefaultDisplayReporter();
  const bool onConsole_ = dynamic_cast<benchmark::ConsoleReporter*>(&asked_);
  std::vector<Run> runs_;
};
