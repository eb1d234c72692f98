#pragma once
#include <atomic>
#include <cstdlib>

// A library's static objects end with the process, before the host's that were made earlier and may still hold what the
// library gave. From then on that stays as it is, and renders fail. Library is any type that stands for it.
template <class Library>
class BWLibraryEnd {
 public:
  // Comes after all that makes such objects, as loading the library does, and having it compile.
  static void heed() {
    std::atexit([] { isOver_ = true; });
  }
  static bool isOver() { return isOver_; }

 private:
  static inline std::atomic<bool> isOver_ = false;
};
