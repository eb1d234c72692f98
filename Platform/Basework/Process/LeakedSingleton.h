#pragma once
#include <atomic>
#include <mutex>
#include <utility>

// An object that is created on first use and never destroyed, such as a module's table of functions. A failure isn't
// kept: the next caller tries again, because memory or file descriptors may be free by then. Declare it static. Any
// thread may call get(), which takes no lock once the object exists.
template <class T>
class BWLeakedSingleton {
 public:
  // `create` returns a pointer, or null on failure, and runs on one thread at a time. get() then returns null too, and
  // calls `report` after the first failure only.
  T* get(auto&& create, auto&& report) {
    if (T* object = object_.load(std::memory_order_acquire)) return object;
    const std::lock_guard guard(lock_);
    T* object = object_.load(std::memory_order_relaxed);
    if (!object) object = create();
    object_.store(object, std::memory_order_release);
    if (!object && !std::exchange(hasFailed_, true)) report();
    return object;
  }
  T* get(auto&& create) {
    return get(create, [] {});
  }

 private:
  std::atomic<T*> object_ = nullptr;
  std::mutex lock_;
  bool hasFailed_ = false;
};

// Calls `create`, a lambda, until it doesn't return nil, and returns that first object from then on. Each lambda in the
// source has an object of its own.
template <class F>
const auto& bwLeakedSingleton(F create) {
  using Object = decltype(create());
  static BWLeakedSingleton<const Object> singleton;
  static const auto& none = *new Object;
  const Object* object = singleton.get([&] {
    const Object made = create();
    return made ? new Object(made) : nullptr;
  });
  return object ? *object : none;
}
