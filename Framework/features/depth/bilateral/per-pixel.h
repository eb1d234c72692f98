#pragma once
#include <new>
#include <span>

#include "Basework/Data.h"

// A number for each pixel of a picture, zero at first. Unlike a vector's, their pages are first touched by those who
// fill them, which for a photo would take one core longer than the work takes all.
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
