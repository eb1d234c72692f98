#include "core/stack.h"

#include "Work/Stack.h"
#include "core/held-turns.h"

namespace VL {

bool stack_is_nearly_full() {
  constexpr size_t kRoom = 256 << 10;  // bytes left for calls of the deepest level, such as an application's processor
  return work::stackLeft() < kRoom;
}

void run_on_fresh_stack(const std::function<void()>& f) {
  constexpr size_t kSize = 16 << 20;
  work::callOnStack(kSize, [&f, waiting = HeldTurn::innermost()] {
    const HeldTurn turns(waiting);
    f();
  });
}

}  // namespace VL
