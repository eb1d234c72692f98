// Work that devices do on surfaces. It is done in the order in which it was added, whichever queue runs it, and locks
// wait for it: a lock for reading waits for work that writes, and a lock for writing also for work that reads.
#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "Plexa/Plexa.h"

class PlexaDeviceWork {
 public:
  using List = std::vector<std::shared_ptr<const PlexaDeviceWork>>;

  // Waits for the work in the list, then runs this work on the calling thread. Locks taken by that thread meanwhile
  // don't wait for devices.
  void run(const List& before, const std::function<void()>&);
  bool isDone() const { return done_.load(std::memory_order_acquire); }
  void wait() const;

 private:
  std::atomic<bool> done_{false};
};

// Adds work to the surface, and appends to `before` the work that must be done first.
void PlexaAddDeviceWork(const Ref<Plexa>&, bool writes, const std::shared_ptr<const PlexaDeviceWork>&,
                        PlexaDeviceWork::List& before);
// Waits as PlexaLock() does with these options.
void PlexaWaitForDevices(const Ref<Plexa>&, uint32_t options);
// Makes a new surface a part of another one, whose memory it shares. The part keeps the other surface alive, and both
// have the same device work and seed.
void PlexaSetWhole(const Ref<Plexa>& part, const Ref<Plexa>& whole);
uint32_t PlexaGetIDOfWhole(const Ref<Plexa>&);  // ID of the surface that this one is a part of, or else its own
