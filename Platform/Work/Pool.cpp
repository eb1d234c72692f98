#include "Work/Pool.h"

#include <execinfo.h>
#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <mutex>
#include <thread>
#include <vector>

#include "Work/Fork.h"
#include "Work/Limits.h"
#include "Work/PriorityCounts.h"
#include "Work/Thread.h"

namespace work {
namespace {

// A worker's sleep. Waking costs a system call only once the sleeper has stopped spinning.
class Sleep {
 public:
  void prepare() { state_.store(kSpinning, std::memory_order_relaxed); }
  void sleep() {
    for (int i = 0; i < 1000 && state_.load(std::memory_order_acquire) == kSpinning; i++) pause();
    int expected = kSpinning;
    if (!state_.compare_exchange_strong(expected, kAsleep)) return;
    while (state_.load(std::memory_order_acquire) == kAsleep) state_.wait(kAsleep, std::memory_order_acquire);
  }
  void wake() {
    if (state_.exchange(kAwake, std::memory_order_release) == kAsleep) state_.notify_one();
  }

 private:
  enum : int { kAwake, kSpinning, kAsleep };
  std::atomic<int> state_{kAwake};
};

struct Worker {
  const pid_t thread = gettid();
  const pthread_t handle = pthread_self();
  uint64_t seen = 0;      // CPU time at the watcher's last look
  bool parked = false;    // has nothing to do
  bool blocking = false;  // inside a BlockingScope
  bool stalled = false;   // found asleep by the watcher
  Sleep sleep;

  uint64_t cpuTime() const {
    clockid_t clock{};
    timespec time{};
    pthread_getcpuclockid(handle, &clock);
    clock_gettime(clock, &time);
    return static_cast<uint64_t>(time.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(time.tv_nsec);
  }
  // Whether the thread is blocked, and doesn't just wait for a CPU.
  bool asleep() const {
    char path[64], text[512];
    std::snprintf(path, sizeof path, "/proc/self/task/%d/stat", thread);
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    if (file < 0) return true;
    const ssize_t length = read(file, text, sizeof text - 1);
    close(file);
    if (length <= 0) return true;
    text[length] = 0;
    const char* afterName = std::strrchr(text, ')');
    return afterName && afterName[1] && afterName[2] != 'R';
  }
};

// The queued items, those of the highest priority first.
class Waiting {
 public:
  bool empty() const {
    return std::ranges::all_of(lists_, [](const ItemList& l) { return l.empty(); });
  }
  void push(Item* i) {
    lists_[static_cast<size_t>(i->priority == Priority::None ? Priority::Usual : i->priority)].push(i);
  }
  Item* pop() {
    return std::ranges::find_if(lists_, [](const ItemList& l) { return !l.empty(); })->pop();
  }

 private:
  ItemList lists_[3];
};

void runQueued(Item* i) {
  const Priority own = i->priority, before = exchangePriority(own);
  countQueued(own, -1);
  Item::runAll(i);
  exchangePriority(before);
}

constinit std::atomic<int> callers = 0;  // number of an application's threads in a PoolCallScope

class Pool {
 public:
  // Never destroyed: its threads outlive static destructors.
  static Pool& shared() {
    static Pool& pool = *new Pool;
    return pool;
  }

  static bool isOwn() { return self; }

  void push(Item* i) {
    countQueued(i->priority = currentPriority(), 1);
    std::unique_lock guard(lock_);
    items_.push(i);
    engage(guard);
  }
  // Stops counting this worker as running, so that another can start. False if the caller is no worker, or isn't
  // counted any more.
  bool beginBlocking() {
    if (!self) standIn();
    if (!self || self->blocking) return false;
    std::unique_lock guard(lock_);
    self->blocking = true;
    if (!std::exchange(self->stalled, false)) running_--;
    if (!items_.empty()) engage(guard);
    return true;
  }
  void endBlocking() {
    std::lock_guard guard(lock_);
    self->blocking = false;
    running_++;
  }

  // Fork.cpp holds this lock during fork().
  std::mutex& lock() { return lock_; }
  bool isIdle() const { return self || callers || (items_.empty() && parked_.size() == total_); }
  void reset() {
    workers_.clear();
    parked_.clear();
    total_ = running_ = 0;
    watched_ = watching_ = false;
    std::construct_at(&watch_);  // the old one still counts the parent's watcher as a waiter
    self = nullptr;
  }

 private:
  static thread_local Worker* self;

  // Reserves room for all workers, so that a thread that has started can always be listed.
  Pool() {
    workers_.reserve(mostWorkers_);
    parked_.reserve(mostWorkers_);
    installForkHandlers();
    // The C library opens its unwinder when an exception first passes std::call_once, and ends the process if there is
    // no memory for that by then. This opens it.
    void* frame = nullptr;
    backtrace(&frame, 1);
  }

  // If the system refuses the pool every thread, a thread that is about to wait runs the queued items itself.
  void standIn() {
    std::unique_lock guard(lock_);
    while (!total_ && !items_.empty()) {
      Item* i = items_.pop();
      guard.unlock();
      runQueued(i);
      guard.lock();
    }
  }

  // For when items are queued: wakes or starts one more thread if fewer run than there are CPUs, otherwise the watcher.
  void engage(std::unique_lock<std::mutex>& guard) {
    if (running_ < processors_ && !parked_.empty()) {
      Worker* w = parked_.back();
      parked_.pop_back();
      w->parked = false;
      running_++;
      guard.unlock();
      w->sleep.wake();
    } else if (running_ < processors_ && total_ < allowed_ && startThread("work-pool", [this] { serve(); })) {
      running_++;
      total_++;
    } else if (!watching_) {
      if (watched_)
        watch_.notify_one();
      else
        watched_ = startThread("work-watch", [this] { watch(); });
      watching_ = watched_;
    }
  }

  void serve() {
    Worker me;
    self = &me;
    std::unique_lock guard(lock_);
    workers_.push_back(&me);
    for (;;) {
      if (std::exchange(me.stalled, false)) running_++;
      if (!items_.empty() && running_ <= processors_) {
        Item* i = items_.pop();
        progress_++;
        guard.unlock();
        runQueued(i);
        guard.lock();
        continue;
      }
      running_--;
      if (parked_.size() >= 2 * processors_) {
        std::erase(workers_, &me);
        total_--;
        return;
      }
      me.parked = true;
      me.sleep.prepare();
      parked_.push_back(&me);
      guard.unlock();
      me.sleep.sleep();
      guard.lock();
    }
  }

  // Runs while items are queued although enough threads work. Workers that are asleep must wait for something that the
  // pool doesn't know of: the watcher stops counting them as running, so that others can start.
  void watch() {
    std::unique_lock guard(lock_);
    int idle = 0;  // number of looks in a row at which no item had begun
    for (;;) {
      while (items_.empty()) {
        watching_ = false;
        allowed_ = usualWorkers_;
        idle = 0;
        watch_.wait(guard);
      }
      const uint64_t progress = progress_;
      for (Worker* w : workers_) w->seen = w->cpuTime();
      guard.unlock();
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
      guard.lock();
      idle = progress_ == progress ? idle + 1 : 0;
      if (items_.empty() || idle == 0) continue;
      if (idle == kPatience) allowed_ = mostWorkers_;
      for (Worker* w : workers_)
        if (!w->stalled && !w->blocking && !w->parked && w->cpuTime() == w->seen && w->asleep()) {
          w->stalled = true;
          running_--;
        }
      while (running_ < processors_ && total_ < allowed_) {
        const size_t before = running_;
        engage(guard);
        if (!guard.owns_lock()) guard.lock();
        if (running_ <= before) break;
      }
    }
  }

  const size_t processors_ = std::max<size_t>(2, processorCount());
  // If threads are limited, the application and other libraries need some, too.
  const size_t mostWorkers_ = std::clamp<size_t>(threadLimit() / 3, 1, 512);
  // If address space is limited, the heaps of the threads may take a quarter of it, as images need the rest. More
  // threads only start if no work makes progress.
  const size_t usualWorkers_ =
      std::min<size_t>(mostWorkers_, std::max<size_t>(processors_, addressSpaceLeft() / 4 / kThreadHeap));
  // Looks without progress, two milliseconds each: a program may take half a second to compile.
  static constexpr int kPatience = 500;
  std::mutex lock_;  // guards the members below
  Waiting items_;
  uint64_t progress_ = 0;  // number of items that have begun
  size_t total_ = 0;       // number of threads
  size_t allowed_ = usualWorkers_;
  size_t running_ = 0;  // number of threads that neither wait nor are parked
  std::vector<Worker*> workers_, parked_;
  bool watched_ = false;   // the watcher exists
  bool watching_ = false;  // the watcher is awake
  std::condition_variable watch_;
};

constinit thread_local Worker* Pool::self = nullptr;

}  // namespace

void submit(Item* i) { Pool::shared().push(i); }

std::mutex& poolLock() { return Pool::shared().lock(); }
bool isPoolIdle() { return Pool::shared().isIdle(); }
void resetPool() { Pool::shared().reset(), resetPriorityCounts(), callers = 0; }

PoolCallScope::PoolCallScope() { callers += !Pool::isOwn(); }
PoolCallScope::~PoolCallScope() { callers -= !Pool::isOwn(); }

BlockingScope::BlockingScope()
    : priority_(exchangePriority(Priority::None)), counted_(Pool::shared().beginBlocking()) {}

BlockingScope::~BlockingScope() {
  if (counted_) Pool::shared().endBlocking();
  exchangePriority(priority_);
}

}  // namespace work
