#include "Work/Events.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <cstdio>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "Work/Fork.h"
#include "Work/Limits.h"
#include "Work/OutOfMemory.h"
#include "Work/Pool.h"
#include "Work/Thread.h"

namespace work {
namespace {

using Clock = std::chrono::steady_clock;
using Handler = std::function<void()>;

// Shows whether a file was written or replaced. All 0 if there is no file.
struct FileState {
  explicit FileState(const std::string& path) {
    struct stat s{};
    if (stat(path.c_str(), &s)) return;
    device = s.st_dev, number = s.st_ino, size = s.st_size;
    seconds = s.st_mtim.tv_sec, nanoseconds = s.st_mtim.tv_nsec;
  }
  bool operator==(const FileState&) const = default;

  dev_t device = 0;
  ino_t number = 0;
  off_t size = 0;
  time_t seconds = 0;
  long nanoseconds = 0;
};

// Detects that memory runs short.
class MemoryLook {
 public:
  static constexpr auto kInterval = std::chrono::seconds(2);

  // Tasks also stall on machines with plenty of memory, while the kernel compacts it or reads evicted parts of files
  // again. So little of it must be free, too, unless this process may only use a part: how much of that is free, the
  // kernel doesn't tell.
  bool findsShortage() {
    const auto waits = microsecondsOfWaits();
    if (!waits) return isShort(20);
    const bool stoodStill = *waits >= std::exchange(waitsBefore_, *waits).value_or(*waits) + 150'000;
    const auto machine = static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    return stoodStill && (usableMemory() < machine || isShort(8));
  }

 private:
  // How long tasks have stalled for lack of memory. Not every kernel tells that.
  static std::optional<uint64_t> microsecondsOfWaits() {
    unsigned long long total = 0;
    bool isTold = false;
    eachLine("/proc/pressure/memory",
             [&](const char* line) { isTold |= std::sscanf(line, "some %*s %*s %*s total=%llu", &total) == 1; });
    return isTold ? std::optional<uint64_t>(total) : std::nullopt;
  }
  // Whether less than 1 / `part` of the machine's memory is available.
  static bool isShort(unsigned part) {
    unsigned long long total = 0, available = ULLONG_MAX;
    eachLine("/proc/meminfo", [&](const char* line) {
      std::sscanf(line, "MemTotal: %llu", &total);
      std::sscanf(line, "MemAvailable: %llu", &available);
    });
    return available < total / part;
  }
  static void eachLine(const char* path, auto&& f) {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path, "re"), std::fclose);
    char line[128];
    while (file && std::fgets(line, sizeof line, file.get())) f(line);
  }

  std::optional<uint64_t> waitsBefore_;
};

// Timers, file watches and memory pressure. One thread serves them all, from the first use on. It polls and keeps no
// file descriptor open: an application that closes all descriptors but its own, as daemons do, would close ours, and
// get the same number for a file of its own.
class Events {
 public:
  static Events& shared() {
    static Events& events = *new Events;
    return events;
  }

  void after(double seconds, Handler handler) {
    // A century is as good as never, and the clock can count it.
    const std::chrono::duration<double> delay(std::clamp(seconds, 0.0, 3e9));
    const auto due = Clock::now() + std::chrono::duration_cast<Clock::duration>(delay);
    const std::lock_guard guard(lock_);
    timers_.emplace(due, std::move(handler));
    start();
  }

  int watch(const std::string& path, Handler handler) {
    const size_t slash = path.rfind('/');
    const std::string folder = slash == std::string::npos ? "." : path.substr(0, std::max<size_t>(slash, 1));
    if (access(folder.c_str(), X_OK)) return 0;
    const FileState now(path);
    const std::lock_guard guard(lock_);
    watches_.emplace(++lastWatch_, Watch{path, std::move(handler), now, now});
    nextFileLook_ = Clock::now();
    start();
    return lastWatch_;
  }
  void unwatch(int id) {
    const std::lock_guard guard(lock_);
    watches_.erase(id);
  }

  void onPressure(Handler handler) {
    const std::lock_guard guard(lock_);
    pressureHandlers_.push_back(std::move(handler));
    nextMemoryLook_ = std::min(nextMemoryLook_, Clock::now());
    start();
  }
  std::vector<Handler> pressureHandlers() {
    const std::lock_guard guard(lock_);
    return pressureHandlers_;
  }
  void reportPressure() {
    for (Handler& handler : pressureHandlers()) async(std::move(handler));
  }

  // Fork.cpp holds this lock during fork().
  std::mutex& lock() { return lock_; }
  void reset() {
    std::construct_at(&change_);  // the old one still counts the parent's thread as a waiter
    running_ = false;
  }

 private:
  struct Watch {
    std::string path;
    Handler handler;
    FileState told, seen;
  };

  Events() { installForkHandlers(); }
  void start() {
    if (!running_) running_ = startThread("work-events", [this] { serve(); });
    change_.notify_all();
  }
  [[noreturn]] void serve() {
    while (true) {
      tryAllocating([this] { startWhatIsDue(); });
      std::unique_lock guard(lock_);
      const auto next = std::min({timers_.empty() ? Clock::time_point::max() : timers_.begin()->first, nextMemoryLook_,
                                  watches_.empty() ? Clock::time_point::max() : nextFileLook_});
      if (next == Clock::time_point::max())
        change_.wait(guard);
      else
        change_.wait_until(guard, next);
    }
  }
  void startWhatIsDue() {
    std::unique_lock guard(lock_);
    const auto now = Clock::now();
    while (!timers_.empty() && timers_.begin()->first <= now)
      async(std::move(timers_.extract(timers_.begin()).mapped()));
    if (nextFileLook_ <= now) lookAtFiles(now);
    if (nextMemoryLook_ > now) return;
    nextMemoryLook_ = now + MemoryLook::kInterval;
    const bool isShort = memory_.findsShortage();
    guard.unlock();
    if (isShort) reportPressure();
  }
  // Writing a file takes time, so a change is reported when the file has looked the same twice.
  void lookAtFiles(Clock::time_point now) {
    nextFileLook_ = now + std::chrono::milliseconds(50);
    for (auto& [id, w] : watches_) {
      const FileState state(w.path);
      const bool stays = std::exchange(w.seen, state) == state;
      if (stays && std::exchange(w.told, state) != state && state.number) async(w.handler);
    }
  }

  MemoryLook memory_;  // only used by the thread that runs the events
  std::mutex lock_;    // guards what follows
  std::condition_variable change_;
  bool running_ = false;
  std::multimap<Clock::time_point, Handler> timers_;
  std::map<int, Watch> watches_;
  int lastWatch_ = 0;
  std::vector<Handler> pressureHandlers_;
  Clock::time_point nextFileLook_ = Clock::time_point::max(), nextMemoryLook_ = Clock::time_point::max();
};

}  // namespace

void after(double seconds, std::function<void()> handler) { Events::shared().after(seconds, std::move(handler)); }

std::mutex& eventsLock() { return Events::shared().lock(); }
void resetEvents() { Events::shared().reset(); }

FileWatch::FileWatch(const std::string& path, std::function<void()> handler)
    : id_(Events::shared().watch(path, std::move(handler))) {}

FileWatch::~FileWatch() {
  if (id_) Events::shared().unwatch(id_);
}

void onMemoryPressure(std::function<void()> handler) { Events::shared().onPressure(std::move(handler)); }

void reportMemoryPressure() { Events::shared().reportPressure(); }
void relieveMemoryPressure() {
  for (const Handler& handler : Events::shared().pressureHandlers()) handler();
}

}  // namespace work
