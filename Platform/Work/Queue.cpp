/*
 * Runs the items of serial queues, in turns on the pool or on a thread that calls sync(). Each
 * queue keeps its own list under `lock_`, while the root's `running_` decides which thread may run
 * items of the queues that end there. submit() schedules one turn for an idle queue, and serve()
 * then empties the list batch by batch. Frames record on each thread which queues it is inside, so
 * that a sync() that would deadlock is noticed.
 */
#include "Work/Queue.h"

#include <cstdio>
#include <cstdlib>

#include "Work/OutOfMemory.h"
#include "Work/Pool.h"
#include "Work/Thread.h"

namespace work {

constinit thread_local Queue::Frame* Queue::Frame::innermost = nullptr;

Queue::Queue(Private, std::string label, std::shared_ptr<Queue> target)
    : label_(std::move(label)), target_(std::move(target)), root_(target_ ? target_->root_ : *this) {}

void Queue::submit(Item* i) {
  bool idle;
  {
    std::lock_guard guard(lock_);
    items_.push(i);
    idle = !std::exchange(scheduled_, true);
  }
  if (idle) schedule();
}

// Schedules serve(): on the pool for a root queue, otherwise as an item of the root.
void Queue::schedule() {
  Item* turn;
  // `scheduled_` is already set, so a turn that was never made would leave the queue stuck. The
  // closure's pointer keeps the queue alive until the turn is over.
  retryAllocating([&] { turn = Item::of([self = shared_from_this()] { self->serve(); }); });
  if (&root_ == this)
    work::submit(turn);
  else
    root_.submit(turn);
}

void Queue::serve() {
  const bool isRoot = &root_ == this;
  // Other queues are served as items of their root, whose lock the running thread holds already.
  if (isRoot && !claim()) return;
  bool done;
  {
    Frame frame(*this);
    do {
      Item* items;
      {
        std::lock_guard guard(lock_);
        items = items_.takeAll();
        done = !items;
        // Cleared under the same lock that found the list empty, so an item pushed later starts a
        // new turn. One pushed earlier is taken by the next pass.
        if (done) scheduled_ = false;
      }
      Item::runAll(items);
    } while (!done && !root_.waiting_.load(std::memory_order_relaxed));
  }
  if (isRoot) unlock();
  if (!done) schedule();  // callers of sync() go first, then the remaining items
}

// Locks a root queue. If another thread holds the lock, false is returned, and that thread schedules another turn.
bool Queue::claim() {
  if (running_.try_lock()) return true;
  owed_.store(true);
  // Pairs with the fence in unlock(): either this thread gets the lock on its second try, or the
  // holder sees `owed_`.
  std::atomic_thread_fence(std::memory_order_seq_cst);
  if (!running_.try_lock()) return false;
  if (owed_.exchange(false)) return true;
  unlock();  // the holder has seen `owed_` and scheduled another turn
  return false;
}

void Queue::unlock() {
  running_.unlock();
  std::atomic_thread_fence(std::memory_order_seq_cst);
  if (owed_.load(std::memory_order_relaxed) && owed_.exchange(false)) schedule();
}

void Queue::enter() {
  if (excludesCaller()) {
    std::fprintf(stderr, "sync on queue \"%s\" from inside \"%s\" would never return\n", label_.c_str(),
                 Frame::innermost->queue.label_.c_str());
    std::abort();
  }
  bool locked = root_.running_.try_lock();
  for (int i = 0; i < 100 && !locked; i++) {
    pause();
    locked = root_.running_.try_lock();
  }
  if (!locked) {
    // Makes serve() stop after its present batch and release the lock.
    root_.waiting_.fetch_add(1);
    {
      BlockingScope blocking;
      root_.running_.lock();
    }
    root_.waiting_.fetch_sub(1);
  }
  Frame frame(*this);
  Item::runAll(takeAll());
}

bool Queue::enterIfIdle() {
  if (excludesCaller() || !root_.running_.try_lock()) return false;
  {
    std::lock_guard guard(lock_);
    // Returns with the lock held, for Turn to release. Queued items must not be overtaken.
    if (items_.empty()) return true;
  }
  root_.unlock();
  return false;
}

Item* Queue::takeAll() {
  std::lock_guard guard(lock_);
  return items_.takeAll();
}

bool Queue::excludesCaller() const {
  // Outer frames matter too: inside A, then B, a sync() on A would wait for itself.
  for (const Frame* f = Frame::innermost; f; f = f->outer)
    if (&f->queue.root_ == &root_) return true;
  return false;
}

Queue* Queue::current() { return Frame::innermost ? &Frame::innermost->queue : nullptr; }

bool Queue::isCurrent() const {
  for (const Frame* f = Frame::innermost; f; f = f->outer)
    for (const Queue* q = &f->queue; q; q = q->target_.get())
      if (q == this) return true;
  return false;
}

}  // namespace work
