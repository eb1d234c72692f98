// Many of LibRaw's loops go by counts from the file, so that a few kilobytes could keep one busy for hours. This class
// tells when a thread has worked for longer than an intact file of that size takes on any machine.
#pragma once
#include <pthread.h>

#include <cstddef>
#include <ctime>
#include <mutex>
#include <optional>

class TimeLimit {
 public:
  // Limits what this thread does while the object exists.
  class Scope {
   public:
    Scope(TimeLimit& limit, size_t bytes, size_t pixels) : limit_(limit) { limit_.start(bytes, pixels); }
    ~Scope() { limit_.stop(); }
    Scope(const Scope&) = delete;
    Scope& operator=(const Scope&) = delete;

   private:
    TimeLimit& limit_;
  };
  // Calls f if the time is over. Any thread may call this. The limited work goes on at least until f has returned.
  void whenOver(auto&& f) {
    const std::lock_guard guard(lock_);
    if (clock_ && secondsOf(*clock_) > end_) f();
  }

 private:
  void start(size_t bytes, size_t pixels) {
    // Seconds, of which cameras' files take a small part. Flat pictures have many pixels in a byte.
    constexpr double kLeast = 1, kForByte = 2e-6, kForPixel = 5e-7;
    const std::lock_guard guard(lock_);
    clockid_t clock;
    if (pthread_getcpuclockid(pthread_self(), &clock) != 0) return;
    clock_ = clock;
    end_ = secondsOf(clock) + kLeast + kForByte * static_cast<double>(bytes) + kForPixel * static_cast<double>(pixels);
  }
  void stop() {
    const std::lock_guard guard(lock_);
    clock_.reset();
  }
  // The thread's CPU time in seconds, which doesn't depend on how busy the machine is.
  static double secondsOf(clockid_t clock) {
    timespec t{};
    clock_gettime(clock, &t);
    return static_cast<double>(t.tv_sec) + 1e-9 * static_cast<double>(t.tv_nsec);
  }

  std::mutex lock_;
  std::optional<clockid_t> clock_;
  double end_ = 0;
};
