// A smart pointer for objects of C libraries, with the function that frees them. Header-only, so modules can use it.
#pragma once
#include <memory>

template <auto release>
struct BWReleaser {
  template <class T>
  void operator()(T* p) const {
    release(p);
  }
};
template <class T, auto release>
using BWOwned = std::unique_ptr<T, BWReleaser<release>>;
