#pragma once
#include <cstddef>

namespace work {

void forEach(size_t count, size_t mostThreads, void (*call)(const void* f, size_t i), const void* f);

// Calls f(0) … f(count - 1), each once, on up to `mostThreads` threads at a time, including this one. Each thread takes
// the next number when it is free, so slow calls don't hold up the rest. Returns when all are done, even if the pool is
// busy. After an exception no more calls begin, and the exception is thrown here.
template <class F>
void forEach(size_t count, size_t mostThreads, const F& f) {
  forEach(count, mostThreads, [](const void* f, size_t i) { (*static_cast<const F*>(f))(i); }, &f);
}

}  // namespace work
