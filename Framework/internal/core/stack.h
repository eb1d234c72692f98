// Recursion over an image graph is as deep as the application's graph, which may be too deep for a thread's stack.
#pragma once
#include <functional>

namespace VL {

bool stack_is_nearly_full();
// Runs the function on a thread with a large stack, and waits for it. Exceptions are passed on.
void run_on_fresh_stack(const std::function<void()>&);

// Call each level of a recursion over an image graph with this: it runs the function on a new stack if the current one
// is nearly full.
template <class F>
void with_stack_room(F&& f) {
  if (stack_is_nearly_full()) [[unlikely]]
    run_on_fresh_stack(f);
  else
    f();
}

}  // namespace VL
