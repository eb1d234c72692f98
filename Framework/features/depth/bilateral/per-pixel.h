#pragma once
#include <new>
#include <span>

#include "Basework/Data.h"

// A number for each pixel of an image, initially zero. Unlike with std::vector, the threads that fill it are the first
// to touch its pages: for a photo, zeroing them on one core would take longer than the work itself on all cores.
template <class T>
class PerPixel : public std::span<T> {
 public:
  PerPixel() = default;
  explicit PerPixel(size_t count) {
    uint8_t* bytes = nullptr;
    memory_ = BWData::withLength(count * sizeof(T), &bytes);
    if (!memory_) throw std::bad_alloc();
    std::span<T>::operator=({reinterpret_cast<T*>(bytes), count});
  }

 private:
  Ref<BWData> memory_;
};
