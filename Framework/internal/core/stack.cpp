#include "core/stack.h"

#include "Work/Stack.h"
#include "core/held-turns.h"

namespace VL {

bool stack_is_nearly_full() {
  constexpr uintptr_t kRoom = 256 << 10;  // for what the deepest level calls, a client's processor for one
  // On a stack that isn't the thread's own, such as a coroutine's, the difference is huge.
  return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - work::stackEnd() < kRoom;
}

void run_on_fresh_stack(const std::function<void()>& f) {
  constexpr size_t kSize = 16 << 20;
  work::callOnStack(kSize, [&f, waiting = HeldTurn::innermost()] {
    const HeldTurn turns(waiting);
    f();
  });
}

}  // namespace VL
