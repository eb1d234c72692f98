/*
 * Puts the device work on a surface's memory in order. Adding work collects the unfinished work
 * that it conflicts with, in a list meant for run(), which waits for it before the body starts.
 * Parts of a surface use the lists of the surface that owns the memory.
 */
#include "Plexa/DeviceWork.h"

#include "Plexa/Contents.h"
#include "Work/Pool.h"

static thread_local bool insideDeviceWork = false;

void PlexaDeviceWork::run(const List& before, const std::function<void()>& body) {
  for (const auto& earlier : before)
    if (earlier.get() != this) earlier->wait();
  // True if this work runs inside other work: a thread that waits for a queue runs the queue's items meanwhile.
  const bool isInsideOther = std::exchange(insideDeviceWork, true);
  body();
  insideDeviceWork = isInsideOther;
  // Whoever sees this flag set also sees what the body wrote, since isDone() and wait() read it
  // with acquire.
  done_.store(true, std::memory_order_release);
  done_.notify_all();
}

void PlexaDeviceWork::wait() const {
  if (isDone()) return;
  const work::BlockingScope blocking;
  done_.wait(false, std::memory_order_acquire);
}

// Appends the work on a surface that isn't done yet. `c.lock` must be held.
static void listUnfinished(Plexa::Contents& c, bool readersToo, PlexaDeviceWork::List& list) {
  if (c.writer && !c.writer->isDone()) list.push_back(c.writer);
  std::erase_if(c.readers, [](const auto& reader) { return reader->isDone(); });
  if (readersToo) list.insert(list.end(), c.readers.begin(), c.readers.end());
}

void PlexaAddDeviceWork(const Ref<Plexa>& s, bool writes, const std::shared_ptr<const PlexaDeviceWork>& work,
                        PlexaDeviceWork::List& before) {
  if (!s) return;
  Plexa::Contents& c = s->contents->ofMemory();
  const std::lock_guard guard(c.lock);
  listUnfinished(c, writes, before);
  if (!writes) return c.readers.push_back(work);
  c.writer = work;
  // Later work needn't know these readers: it waits for the new writer, which waits for them
  // through `before`.
  c.readers.clear();
  c.seed++;
}

void PlexaWaitForDevices(const Ref<Plexa>& s, uint32_t options) {
  // Work that locks its own surface would otherwise wait for itself.
  if (!s || options & kPlexaLockAvoidSync || insideDeviceWork) return;
  PlexaDeviceWork::List unfinished;
  {
    Plexa::Contents& c = s->contents->ofMemory();
    const std::lock_guard guard(c.lock);
    listUnfinished(c, !(options & kPlexaLockReadOnly), unfinished);
  }
  // The lock is released by now, so others can add work during the wait.
  for (const auto& work : unfinished) work->wait();
}

void PlexaSetWhole(const Ref<Plexa>& part, const Ref<Plexa>& whole) {
  if (part) part->contents->owner = whole;
}

uint32_t PlexaGetIDOfWhole(const Ref<Plexa>& s) { return s->contents->ofMemory().id; }
