#pragma once
#include <cstddef>

namespace work {

void forEach(size_t count, size_t mostThreads, void (*call)(const void* f, size_t i), const void* f);

// Calls f(0) … f(count - 1), each once and in any order, on up to `mostThreads` threads at a time, including this one.
// Each CPU begins with neighbouring numbers, the same ones in each loop of that length, and then takes those that
// others haven't begun. Returns when all are done, even if the pool is busy. After an exception no more calls begin,
// and the exception is thrown here.
template <class F>
void forEach(size_t count, size_t mostThreads, const F& f) {
  forEach(count, mostThreads, [](const void* f, size_t i) { (*static_cast<const F*>(f))(i); }, &f);
}

}  // namespace work
