#include "Plexa/Purgeable.h"

#include <atomic>

#include "Work/Events.h"
#include "Work/Limits.h"
#include "Work/OutOfMemory.h"

static std::atomic<uint64_t> bytesResting = 0;

PlexaPurgeablePages::PlexaPurgeablePages(uint64_t size) : size_(size), pages_(size ? PlexaPages(size) : PlexaPages()) {}
PlexaPurgeablePages::~PlexaPurgeablePages() { endRest(); }

PlexaPurgeable PlexaPurgeablePages::exchange(uint32_t request) {
  const auto wanted = static_cast<PlexaPurgeable>(request & 3);
  const bool mayRest = request & kPlexaMayBeReusedSoon;
  const std::lock_guard guard(lock_);
  const bool offered = state_ == kPlexaVolatile && base() && !resting_;
  const bool pixelsMatter = wanted != kPlexaNonVolatile || !(request & kPlexaForNewPixels);
  if (offered && pixelsMatter && !(wanted == kPlexaNonVolatile ? pages_.reclaim() : pages_.isWhole()))
    state_ = kPlexaEmpty;
  const PlexaPurgeable previous = state_;
  if (wanted == kPlexaKeepCurrent || wanted == state_) return previous;
  if (wanted == kPlexaVolatile && state_ == kPlexaEmpty) return previous;  // nothing is left to offer
  state_ = wanted;
  const bool rested = endRest();
  if (wanted == kPlexaNonVolatile) {
    if (!rested) pages_.allowHugePages();
  } else if (base() && !(mayRest && !offered && beginRest())) {
    tellKernel();
  }
  return previous;
}

void PlexaPurgeablePages::tellKernel() { state_ == kPlexaVolatile ? pages_.offer() : pages_.discard(); }

bool PlexaPurgeablePages::beginRest() {
  resting_ = true;
  if ((bytesResting += size_) > work::idleMemory()) return endRest(), false;
  since_ = std::chrono::steady_clock::now();
  if (!timed_) wakeAfter(restSeconds());
  return true;
}
bool PlexaPurgeablePages::endRest() {
  const bool rested = std::exchange(resting_, false);
  if (rested) bytesResting -= size_;
  return rested;
}

// How long unneeded memory is kept before the kernel may take it. Longer for small surfaces: there may be hundreds, as
// in a sheet of photos, and telling the kernel of each takes more time than it saves.
double PlexaPurgeablePages::restSeconds() const { return size_ <= 256 << 10 ? 2 : 0.5; }

// Starts the timer after which the kernel may take the memory. There is only one: if the memory was used meanwhile, the
// timer starts again for the remaining time.
void PlexaPurgeablePages::wakeAfter(double seconds) {
  const auto wake = [weak = weak_from_this()] {
    const auto self = weak.lock();
    if (!self) return;
    const std::lock_guard guard(self->lock_);
    self->timed_ = false;
    if (!self->resting_) return;
    const std::chrono::duration<double> rested = std::chrono::steady_clock::now() - self->since_;
    if (rested.count() < self->restSeconds()) return self->wakeAfter(self->restSeconds() - rested.count());
    self->endRest();
    self->tellKernel();
  };
  timed_ = work::tryAllocating([&] { work::after(seconds, wake); });
}
