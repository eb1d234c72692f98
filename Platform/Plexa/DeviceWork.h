// Work that devices have been given and that touches surfaces. It takes effect in the order in which it was given,
// whichever queue runs it, and a lock waits for it: one for reading until the pixels are written, one for writing also
// until they have been read.
#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "Plexa/Plexa.h"

class PlexaDeviceWork {
 public:
  using List = std::vector<std::shared_ptr<const PlexaDeviceWork>>;

  // Runs the work on this thread, whose locks wait for nothing meanwhile, once what comes before it is done.
  void run(const List& before, const std::function<void()>&);
  bool isDone() const { return done_.load(std::memory_order_acquire); }
  void wait() const;

 private:
  std::atomic<bool> done_{false};
};

// Notes the work on the surface, and adds to the list what must be done before it.
void PlexaAddDeviceWork(const Ref<Plexa>&, bool writes, const std::shared_ptr<const PlexaDeviceWork>&,
                        PlexaDeviceWork::List& before);
// Waits as a lock with these options does.
void PlexaWaitForDevices(const Ref<Plexa>&, uint32_t options);
// For a new surface that shows memory of another: it keeps the other, and what is done to either is done to both.
void PlexaSetWhole(const Ref<Plexa>& part, const Ref<Plexa>& whole);
uint32_t PlexaGetIDOfWhole(const Ref<Plexa>&);  // its own ID, if it is no part
