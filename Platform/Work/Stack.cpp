/*
 * Gives a function a stack of a chosen size, on a new thread or, if none starts, by switching this
 * thread to mapped memory. A Call takes the function there and brings its exception back, since
 * none may leave a thread's start routine. `own` holds the bounds of the stack in use; runHere()
 * replaces it during the switch, so that stackLeft() measures the right one.
 */
#include "Work/Stack.h"

#include <pthread.h>
#include <sys/mman.h>
#include <ucontext.h>

#include <cstdint>
#include <exception>
#include <new>
#include <utility>

namespace work {
namespace {

struct Call {
  const std::function<void()>& f;
  std::exception_ptr thrown = nullptr;
  ucontext_t before{}, during{};

  void run() {
    try {
      f();
    } catch (...) {
      thrown = std::current_exception();
    }
  }
};

struct Stack {
  // The lowest address, towards which the stack grows.
  uintptr_t end;
  size_t size;  // 0 until it is known
};

Stack stackOfThread() {
  pthread_attr_t attributes;
  void* end = nullptr;
  size_t size = 0;
  // With these bounds stackLeft() returns the frame's address itself, a huge number.
  if (pthread_getattr_np(pthread_self(), &attributes) != 0) return {0, SIZE_MAX};
  pthread_attr_getstack(&attributes, &end, &size);
  pthread_attr_destroy(&attributes);
  return {reinterpret_cast<uintptr_t>(end), size};
}

constinit thread_local Stack own{};
constinit thread_local Call* begun = nullptr;

bool runOnThread(size_t bytes, Call& call) {
  const auto run = [](void* call) -> void* {
    static_cast<Call*>(call)->run();
    return nullptr;
  };
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, bytes);
  pthread_t thread;
  const bool started = pthread_create(&thread, &attributes, run, &call) == 0;
  pthread_attr_destroy(&attributes);
  if (started) pthread_join(thread, nullptr);
  return started;
}

// Runs the call on this thread, but on another stack.
void runHere(size_t bytes, Call& call) {
  constexpr size_t kGuard = 64 << 10;  // guard pages, where an overflow crashes
  void* memory = mmap(nullptr, bytes + kGuard, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  uint8_t* const stack = static_cast<uint8_t*>(memory) + kGuard;
  // The lowest 64 KiB stay inaccessible: for 1 MiB of stack, 1088 KiB are mapped.
  if (mprotect(stack, bytes, PROT_READ | PROT_WRITE) == 0) {
    getcontext(&call.during);
    call.during.uc_stack.ss_sp = stack;
    call.during.uc_stack.ss_size = bytes;
    call.during.uc_link = &call.before;
    // makecontext() passes only int arguments portably, so the entry function finds its call
    // through `begun`. When it returns, `uc_link` leads back to the swapcontext() below.
    makecontext(&call.during, [] { begun->run(); }, 0);
    const Stack before = std::exchange(own, {reinterpret_cast<uintptr_t>(stack), bytes});
    begun = &call;
    swapcontext(&call.before, &call.during);
    own = before;
  } else {
    // Kept rather than thrown, so that the memory is unmapped first.
    call.thrown = std::make_exception_ptr(std::bad_alloc());
  }
  munmap(memory, bytes + kGuard);
}

}  // namespace

size_t stackLeft() {
  if (!own.size) own = stackOfThread();
  // The subtraction is unsigned: a frame below `end` wraps to a huge number, and one above the
  // stack gives more than its size. Both count as 0.
  const size_t left = reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - own.end;
  return left < own.size ? left : 0;
}

void callOnStack(size_t bytes, const std::function<void()>& f) {
  Call call{f};
  // A refused thread hasn't called the function, so it still runs only once.
  if (!runOnThread(bytes, call)) runHere(bytes, call);
  if (call.thrown) std::rethrow_exception(call.thrown);
}

void callWithStack(size_t bytes, const std::function<void()>& f) { stackLeft() < bytes ? callOnStack(bytes, f) : f(); }

}  // namespace work
