// Runs OpenCV's loops on the library's thread pool. The pool works with fewer threads if the system allows no more, and
// restarts after fork(); OpenCV's own threads would abort the process or deadlock.
#include <algorithm>
#include <atomic>
#include <opencv2/core/parallel/parallel_backend.hpp>
#include <utility>

#include "Sightline/Vision/Engines.h"

namespace vision {
namespace {

constinit thread_local int runner = 0;

class Loops final : public cv::parallel::ParallelForAPI {
 public:
  Loops(int threads, ForEach forEach) : most_(threads), threads_(threads), forEach_(forEach) {}

  void parallel_for(int count, FN_parallel_for_body_cb_t body, void* data) override {
    constexpr int kPartsForEach = 4;  // so that fast threads take over from slow ones
    const int runners = std::min<int>(threads_, count), parts = std::min(kPartsForEach * runners, count);
    std::atomic<int> next = 0;
    const auto run = [&](size_t number) {
      const int before = std::exchange(runner, static_cast<int>(number));
      const auto end = [&](int part) { return static_cast<int>(int64_t{count} * part / parts); };
      for (int part; (part = next++) < parts;) body(end(part), end(part + 1), data);
      runner = before;
    };
    if (runners < 2) return run(0);
    forEach_(
        static_cast<size_t>(runners), [](const void* f, size_t i) { (*static_cast<const decltype(run)*>(f))(i); },
        &run);
  }
  int getThreadNum() const override { return runner; }
  int getNumThreads() const override { return threads_; }
  // OpenCV passes a negative number for the default.
  int setNumThreads(int threads) override {
    return threads_.exchange(threads < 0 ? most_ : std::clamp(threads, 1, most_));
  }
  const char* getName() const override { return "velorin"; }

 private:
  const int most_;
  std::atomic<int> threads_;
  const ForEach forEach_;
};

}  // namespace

void setLoops(size_t threads, ForEach forEach) {
  cv::parallel::setParallelForBackend(std::make_shared<Loops>(static_cast<int>(threads), forEach));
}

}  // namespace vision
