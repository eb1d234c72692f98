// A surface's memory and whether its content may be lost.
#pragma once
#include <chrono>
#include <memory>
#include <mutex>

#include "Plexa/Pages.h"
#include "Plexa/Plexa.h"

// Pages that the kernel has had back, or only on offer, cost more to write again than most filters take. So those that
// may be needed again at once first rest for a moment, as long as they aren't too many.
class PlexaPurgeablePages : public std::enable_shared_from_this<PlexaPurgeablePages> {
 public:
  explicit PlexaPurgeablePages(uint64_t size);  // 0 for a client's memory, which is never taken
  ~PlexaPurgeablePages();
  char* base() const { return pages_.base(); }
  uint64_t size() const { return size_; }
  uint64_t capacity() const { return pages_.size(); }
  PlexaPurgeable exchange(uint32_t request);  // as PlexaSetPurgeable; answers the previous state

 private:
  bool beginRest();
  bool endRest();  // whether it was at rest
  double restSeconds() const;
  void wakeAfter(double seconds);
  void tellKernel();

  const uint64_t size_;
  std::mutex lock_;  // guards what follows
  PlexaPages pages_;
  PlexaPurgeable state_ = kPlexaNonVolatile;
  bool resting_ = false;  // the kernel doesn't know of the state
  bool timed_ = false;
  std::chrono::steady_clock::time_point since_;
};
