#include "Work/Events.h"

#include <fcntl.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdio>
#include <cstring>
#include <map>
#include <mutex>
#include <vector>

#include "Work/Fork.h"
#include "Work/Limits.h"
#include "Work/Pool.h"
#include "Work/Shortage.h"
#include "Work/Thread.h"

namespace work {
namespace {

using Clock = std::chrono::steady_clock;
using Handler = std::function<void()>;

// One thread waits for all of them; it starts with the first.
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
    std::lock_guard guard(lock_);
    start();
    timers_.emplace(due, std::move(handler));
    wake();
  }

  int watch(const std::string& path, Handler handler) {
    const size_t slash = path.rfind('/');
    const std::string folder = slash == std::string::npos ? "." : path.substr(0, std::max<size_t>(slash, 1));
    std::lock_guard guard(lock_);
    start();
    const int descriptor = inotify_add_watch(files_, folder.c_str(), IN_CLOSE_WRITE | IN_MOVED_TO);
    if (descriptor < 0) return 0;
    watches_[++lastWatch_] = {descriptor, path.substr(slash + 1), std::move(handler)};
    return lastWatch_;
  }
  void unwatch(int id) {
    std::lock_guard guard(lock_);
    const auto found = watches_.find(id);
    if (found == watches_.end()) return;
    const int descriptor = found->second.descriptor;
    watches_.erase(found);
    // Watches of one folder share a descriptor.
    if (std::none_of(watches_.begin(), watches_.end(), [&](auto& w) { return w.second.descriptor == descriptor; }))
      inotify_rm_watch(files_, descriptor);
  }

  void onPressure(Handler handler) {
    std::lock_guard guard(lock_);
    pressureHandlers_.push_back(std::move(handler));
    start();
  }
  void reportPressure() {
    std::lock_guard guard(lock_);
    for (auto& handler : pressureHandlers_) async(handler);
  }
  std::vector<Handler> pressureHandlers() {
    std::lock_guard guard(lock_);
    return pressureHandlers_;
  }

  std::mutex& lock() { return lock_; }
  // A child's descriptors would tell of its parent's events, and take them away.
  void release(bool inChild) {
    const std::lock_guard guard(lock_, std::adopt_lock);
    if (!inChild) return;
    for (int* file : {&poll_, &wake_, &files_, &pressure_})
      if (*file >= 0) close(std::exchange(*file, -1));
    for (auto& [id, w] : watches_) w.descriptor = -1;
    running_ = heedsPressure_ = false;
  }

 private:
  Events() { heedForks(); }
  // Whatever isn't there yet.
  void start() {
    if (poll_ < 0) {
      poll_ = epoll_create1(EPOLL_CLOEXEC);
      listen(wake_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK), EPOLLIN);
      listen(files_ = inotify_init1(IN_CLOEXEC | IN_NONBLOCK), EPOLLIN);
    }
    if (!pressureHandlers_.empty() && !std::exchange(heedsPressure_, true)) openPressure();
    if (running_ || poll_ < 0) return;
    running_ = startThread("work-events", [this] {
      for (;;) hadMemoryFor([this] { handleNext(); });
    });
  }
  void listen(int file, uint32_t events) const {
    epoll_event e{};
    e.events = events;
    e.data.fd = file;
    epoll_ctl(poll_, EPOLL_CTL_ADD, file, &e);
  }
  void wake() const { eventfd_write(wake_, 1); }

  // The kernel tells when tasks stood still for want of memory for 150 ms within 2 s. Where it won't, the thread looks
  // at the free memory itself.
  void openPressure() {
    const char trigger[] = "some 150000 2000000";
    pressure_ = open("/proc/pressure/memory", O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (pressure_ >= 0 && write(pressure_, trigger, sizeof trigger) == sizeof trigger)
      return listen(pressure_, EPOLLPRI);
    if (pressure_ >= 0) close(pressure_);
    pressure_ = -1;
    nextLook_ = Clock::now();
    wake();
  }
  // Whether less than this part of it is free, or could be at once.
  static bool memoryIsShort(unsigned part) {
    FILE* info = std::fopen("/proc/meminfo", "re");
    if (!info) return false;
    char line[128];
    unsigned long long total = 0, available = ULLONG_MAX;
    while (std::fgets(line, sizeof line, info)) {
      std::sscanf(line, "MemTotal: %llu", &total);
      std::sscanf(line, "MemAvailable: %llu", &available);
    }
    std::fclose(info);
    return available < total / part;
  }

  // Starts what is due and returns the milliseconds until more is, -1 for never.
  int runTimers() {
    std::unique_lock guard(lock_);
    const auto now = Clock::now();
    while (!timers_.empty() && timers_.begin()->first <= now)
      async(std::move(timers_.extract(timers_.begin()).mapped()));
    auto next = timers_.empty() ? Clock::time_point::max() : timers_.begin()->first;
    if (nextLook_ <= now) {
      nextLook_ = now + std::chrono::seconds(2);
      guard.unlock();
      if (memoryIsShort(20)) reportPressure();
      guard.lock();
    }
    next = std::min(next, nextLook_);
    if (next == Clock::time_point::max()) return -1;
    const auto wait = std::chrono::ceil<std::chrono::milliseconds>(next - now).count();
    return static_cast<int>(std::min<int64_t>(wait, INT_MAX));
  }

  void readFileEvents() {
    alignas(inotify_event) char buffer[4096];
    for (ssize_t length; (length = read(files_, buffer, sizeof buffer)) > 0;) {
      std::lock_guard guard(lock_);
      for (const char* p = buffer; p < buffer + length;) {
        auto* event = reinterpret_cast<const inotify_event*>(p);
        p += sizeof *event + event->len;
        for (auto& [id, w] : watches_)
          if (w.descriptor == event->wd && event->len && w.name == event->name) async(w.handler);
      }
    }
  }

  void handleNext() {
    epoll_event events[4];
    const int count = epoll_wait(poll_, events, 4, runTimers());
    for (int i = 0; i < count; i++) {
      eventfd_t ignored;
      if (events[i].data.fd == wake_)
        eventfd_read(wake_, &ignored);
      else if (events[i].data.fd == files_)
        readFileEvents();
      else if (standsStillForMemory())
        reportPressure();
    }
  }
  // Tasks also stand still while the kernel moves pages to join free ones, or reads files again that others have pushed
  // out, on machines with plenty of memory. Whether it is short for who may use less than all, the kernel doesn't say.
  static bool standsStillForMemory() {
    const auto machine = static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    return usableMemory() < machine || memoryIsShort(8);
  }

  struct Watch {
    int descriptor;
    std::string name;
    Handler handler;
  };
  int poll_ = -1, wake_ = -1, files_ = -1;  // fixed while the thread runs
  std::mutex lock_;                         // guards what follows
  bool running_ = false, heedsPressure_ = false;
  std::multimap<Clock::time_point, Handler> timers_;
  std::map<int, Watch> watches_;
  int lastWatch_ = 0;
  std::vector<Handler> pressureHandlers_;
  int pressure_ = -1;
  Clock::time_point nextLook_ = Clock::time_point::max();
};

}  // namespace

void after(double seconds, std::function<void()> handler) { Events::shared().after(seconds, std::move(handler)); }

std::mutex& eventsLock() { return Events::shared().lock(); }
void releaseEvents(bool inChild) { Events::shared().release(inChild); }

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
