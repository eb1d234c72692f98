#include "core/stack.h"

#include <pthread.h>

#include <cstdint>
#include <exception>
#include <new>

#include "core/held-turns.h"

namespace VL {

// The least address of this thread's stack; 0 when the system doesn't tell.
static uintptr_t stack_end() {
  pthread_attr_t attributes;
  void* end = nullptr;
  size_t size = 0;
  if (pthread_getattr_np(pthread_self(), &attributes) != 0) return 0;
  pthread_attr_getstack(&attributes, &end, &size);
  pthread_attr_destroy(&attributes);
  return reinterpret_cast<uintptr_t>(end);
}

bool stack_is_nearly_full() {
  constexpr uintptr_t kRoom = 256 << 10;  // for what the deepest level calls, a client's processor for one
  static thread_local const uintptr_t end = stack_end();
  // On a stack that isn't the thread's own, such as a coroutine's, the difference is huge.
  return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - end < kRoom;
}

void run_on_fresh_stack(const std::function<void()>& f) {
  constexpr size_t kSize = 16 << 20;
  struct Call {
    const std::function<void()>& f;
    const HeldTurn* turns;
    std::exception_ptr thrown;
  } call{f, HeldTurn::innermost(), nullptr};
  const auto run = [](void* argument) -> void* {
    Call& call = *static_cast<Call*>(argument);
    const HeldTurn turns(call.turns);
    try {
      call.f();
    } catch (...) {
      call.thrown = std::current_exception();
    }
    return nullptr;
  };
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kSize);
  pthread_t thread;
  const bool started = pthread_create(&thread, &attributes, run, &call) == 0;
  pthread_attr_destroy(&attributes);
  if (!started) throw std::bad_alloc();
  pthread_join(thread, nullptr);
  if (call.thrown) std::rethrow_exception(call.thrown);
}

}  // namespace VL
