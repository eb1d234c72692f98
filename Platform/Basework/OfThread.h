#pragma once
#include <limits.h>
#include <pthread.h>

#include <utility>

// A thread's own T, one for each type, made on first need. It is also there for what runs last on a thread: the host's
// thread_local objects, its exit handlers and its static objects, which thread_local ones of ours would end before.
template <class T>
T& bwOfThread() {
  static constinit thread_local T* own = nullptr;
  if (own) [[likely]]
    return *own;
  static const pthread_key_t atEnd = [] {
    pthread_key_t key = PTHREAD_KEYS_MAX;  // the host may have taken all, and then the objects stay
    pthread_key_create(&key, [](void*) { delete std::exchange(own, nullptr); });
    return key;
  }();
  own = new T;
  pthread_setspecific(atEnd, own);
  return *own;
}
