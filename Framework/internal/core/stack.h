// Recursion over a graph goes as deep as a client's recipe, which no thread's stack is made for.
#pragma once
#include <functional>

namespace VL {

bool stack_is_nearly_full();
// On a thread of its own, for which this one waits. What the function throws is thrown here.
void run_on_fresh_stack(const std::function<void()>&);

// For each level of such a recursion: calls the function, where there is room for it.
template <class F>
void with_stack_room(F&& f) {
  if (stack_is_nearly_full()) [[unlikely]]
    run_on_fresh_stack(f);
  else
    f();
}

}  // namespace VL
