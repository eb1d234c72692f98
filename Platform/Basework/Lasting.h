// What the process makes on first need and keeps for good, such as a module's functions.
#pragma once
#include <atomic>
#include <mutex>
#include <utility>

// Only success is kept: what lacked memory or a free descriptor at one moment can be had at the next, so whoever comes
// after a failure tries again. A static object, which has no lock once the thing is there.
template <class T>
class BWLasting {
 public:
  // Null when it can't be made. `make` returns a pointer and runs for one caller at a time; `tell` follows the first
  // failure.
  T* get(auto&& make, auto&& tell) {
    if (T* made = made_.load(std::memory_order_acquire)) return made;
    const std::lock_guard guard(turn_);
    T* made = made_.load(std::memory_order_relaxed);
    if (!made) made = make();
    made_.store(made, std::memory_order_release);
    if (!made && !std::exchange(hasFailed_, true)) tell();
    return made;
  }
  T* get(auto&& make) {
    return get(make, [] {});
  }

 private:
  std::atomic<T*> made_ = nullptr;
  std::mutex turn_;
  bool hasFailed_ = false;
};

// An object that is kept in this way, one for each `make`. Nil when it can't be made.
template <class F>
const auto& bwLastingObject(F make) {
  using Object = decltype(make());
  static BWLasting<const Object> lasting;
  static const auto& none = *new Object;
  const Object* made = lasting.get([&] {
    const Object object = make();
    return object ? new Object(object) : nullptr;
  });
  return made ? *made : none;
}
