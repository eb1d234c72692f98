// The memory of a surface, which the kernel may get back while its pixels aren't needed.
#pragma once
#include <chrono>
#include <memory>
#include <mutex>

#include "Plexa/Pages.h"
#include "Plexa/Plexa.h"

// Writing to pages again that the kernel has taken, or been offered, costs more than most filters do. So memory that
// may be needed again soon rests for a moment before the kernel is told, unless too much memory is resting already.
class PlexaPurgeablePages : public std::enable_shared_from_this<PlexaPurgeablePages> {
 public:
  explicit PlexaPurgeablePages(uint64_t size);  // 0 if a client owns the memory, which is never given back
  ~PlexaPurgeablePages();
  char* base() const { return pages_.base(); }
  uint64_t size() const { return size_; }
  uint64_t capacity() const { return pages_.size(); }
  PlexaPurgeable exchange(uint32_t request);  // as PlexaSetPurgeable(), but returns the previous state

 private:
  bool beginRest();
  bool endRest();  // returns whether the memory was resting
  double restSeconds() const;
  void wakeAfter(double seconds);
  void tellKernel();

  const uint64_t size_;
  std::mutex lock_;  // guards the members below
  PlexaPages pages_;
  PlexaPurgeable state_ = kPlexaNonVolatile;
  bool resting_ = false;  // the kernel hasn't been told of the state yet
  bool timed_ = false;
  std::chrono::steady_clock::time_point since_;
};
