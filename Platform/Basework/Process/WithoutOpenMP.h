// For modules that use libraries with OpenMP.
#pragma once
#include <dlfcn.h>

// While an object of this class exists, OpenMP loops that this thread starts run on this thread alone. The setting is
// made in whichever OpenMP runtime is loaded, if any.
class WithoutOpenMP {
 public:
  WithoutOpenMP() : before_(get() ? get()() : 0) {
    if (set()) set()(0);
  }
  ~WithoutOpenMP() {
    if (set()) set()(before_);
  }

 private:
  template <class F>
  static F* named(const char* name) {
    return reinterpret_cast<F*>(dlsym(RTLD_DEFAULT, name));
  }
  static auto get() -> int (*)() { return named<int()>("omp_get_max_active_levels"); }
  static auto set() -> void (*)(int) { return named<void(int)>("omp_set_max_active_levels"); }
  const int before_;
};
