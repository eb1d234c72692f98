#pragma once
#include <limits.h>
#include <pthread.h>

#include <utility>

// Returns this thread's T, created on first use: one for each type. Unlike a thread_local object it still exists while
// the application's thread_local and static objects are destroyed, and its atexit() handlers run.
template <class T>
T& bwThreadLocal() {
  static constinit thread_local T* own = nullptr;
  if (own) [[likely]]
    return *own;
  static const pthread_key_t atEnd = [] {
    pthread_key_t key = PTHREAD_KEYS_MAX;  // the application may have taken all keys; then T leaks
    pthread_key_create(&key, [](void*) { delete std::exchange(own, nullptr); });
    return key;
  }();
  own = new T;
  pthread_setspecific(atEnd, own);
  return *own;
}
