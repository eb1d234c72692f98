// For functions that need more stack than an ordinary thread has.
#pragma once
#include <cstddef>
#include <functional>

namespace work {

// Calls the function with a stack of so many bytes, on a thread of its own where one can be had, and returns once it is
// done. What it throws is thrown here. std::bad_alloc when there is no memory for the stack.
void callOnStack(size_t bytes, const std::function<void()>&);

// Calls it here where so much of the stack is left, as on most threads. Servers give their own little.
void callWithStack(size_t bytes, const std::function<void()>&);

// A huge number where the system doesn't tell; 0 on a stack that isn't the thread's own, such as a fiber's, as those
// are mostly small.
size_t stackLeft();

}  // namespace work
