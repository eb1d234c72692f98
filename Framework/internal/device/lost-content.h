// What the surface cache has given up lately. Content that is asked for afterwards was worth keeping.
#pragma once
#include <array>
#include <cstdint>

namespace VL {

struct SurfaceContent;

class LostContent {
 public:
  void add(const SurfaceContent&, uint64_t usedAt);
  // When the content was last used, on the cache's clock; 0 for what isn't known. It is not lost any more.
  uint64_t take(const SurfaceContent&);

 private:
  struct Trace {
    uint64_t digest = 0, usedAt = 0;
  };
  std::array<Trace, 512> traces_;
  size_t next_ = 0;  // the oldest
};

}  // namespace VL
