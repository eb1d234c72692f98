// For functions that need more stack than an ordinary thread has.
#pragma once
#include <cstddef>
#include <functional>

namespace work {

// Calls the function with a stack of that many bytes, on a new thread if the system grants one, and returns when it is
// done. Exceptions of the function are thrown here. Throws std::bad_alloc if there is no memory for the stack.
void callOnStack(size_t bytes, const std::function<void()>&);

// Calls the function directly if this thread's stack has that many bytes left, otherwise like callOnStack(). Most
// threads have enough, but those of servers often have small stacks.
void callWithStack(size_t bytes, const std::function<void()>&);

// Returns how many bytes are left on this thread's stack: a huge number if the system doesn't tell, and 0 on a stack
// that isn't the thread's own, such as a fiber's, as those are mostly small.
size_t stackLeft();

}  // namespace work
