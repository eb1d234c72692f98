#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "Work/Item.h"

namespace work {

// A serial queue: runs closures one at a time, in the order in which they were submitted. Queues whose targets lead to
// the same queue exclude one another. A queue stays alive while it has work.
//
// An item may run on any thread, also on one that waits in sync(). If it changes the thread's state, it must restore
// it.
class Queue : public std::enable_shared_from_this<Queue> {
  struct Private {};

 public:
  static std::shared_ptr<Queue> create(std::string label, std::shared_ptr<Queue> target = nullptr) {
    return std::make_shared<Queue>(Private(), std::move(label), std::move(target));
  }
  Queue(Private, std::string label, std::shared_ptr<Queue> target);
  const std::string& label() const { return label_; }

  template <class F>
  void async(F&& f) {
    submit(Item::of(std::forward<F>(f)));
  }
  template <class F>
  void async(const Group& group, F&& f) {
    submit(Item::of(group, std::forward<F>(f)));
  }
  // Queues the closure without waking a thread. It runs with the next sync() or async().
  template <class F>
  void later(F&& f) {
    std::lock_guard guard(lock_);
    items_.push(Item::of(std::forward<F>(f)));
  }
  // Runs the closure on this thread after everything queued before, and returns its result. From inside the queue, or
  // one that excludes it, this would deadlock: the process stops with a message instead.
  template <class F>
  decltype(auto) sync(F&& f) {
    enter();
    Turn turn(*this);
    return f();
  }
  // Runs the closure at once on this thread if the queue is idle, otherwise as async(). For tiny updates that don't
  // wait.
  template <class F>
  void soon(F&& f) {
    if (!enterIfIdle()) return async(std::forward<F>(f));
    Turn turn(*this);
    f();
  }

  static Queue* current();  // null outside all queues
  bool isCurrent() const;   // whether the caller runs in this queue, or in one that leads to it

 private:
  // The queues whose items the thread is inside, the innermost first.
  struct Frame {
    explicit Frame(Queue& q) : queue(q), outer(innermost) { innermost = this; }
    ~Frame() { innermost = outer; }
    Frame(const Frame&) = delete;
    Frame& operator=(const Frame&) = delete;
    Queue& queue;
    Frame* const outer;
    static thread_local Frame* innermost;
  };
  struct Turn {
    explicit Turn(Queue& q) : frame(q) {}
    ~Turn() { frame.queue.root_.unlock(); }
    Frame frame;
  };

  void submit(Item*);
  void schedule();
  void serve();
  bool claim();
  void enter();
  bool enterIfIdle();
  void unlock();
  Item* takeAll();
  bool excludesCaller() const;

  const std::string label_;
  const std::shared_ptr<Queue> target_;
  Queue& root_;  // the last target; its lock covers every queue that ends there

  // Only used in root queues.
  std::mutex running_;                // held while any of its queues runs
  std::atomic<bool> owed_{false};     // a turn was refused while it was locked: unlock() schedules another
  std::atomic<uint32_t> waiting_{0};  // number of threads that wait in sync()

  mutable std::mutex lock_;  // guards what follows
  ItemList items_;
  bool scheduled_ = false;  // a turn is under way
};

}  // namespace work
