// For functions that need more stack than an ordinary thread has.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>

namespace work {

// Calls the function with a stack of so many bytes, on a thread of its own where one can be had, and returns once it is
// done. What it throws is thrown here. std::bad_alloc when there is no memory for the stack.
void callOnStack(size_t bytes, const std::function<void()>&);

uintptr_t stackEnd();  // the least address of the stack that this runs on; 0 when the system doesn't tell

}  // namespace work
