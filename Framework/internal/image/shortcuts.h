// Ways past layers that don't show. A sheet of thousands is rendered in parts that show few of them each, and none
// could afford to walk down all the others.
#pragma once
#include <unordered_map>

#include "image/image.h"

namespace VL {

class Shortcuts {
 public:
  struct Way {
    const Image* end;     // the lowest of the layers: its node serves for all that are passed
    LXRect rect;          // all that may be asked of them
    uint32_t passed = 0;  // layers above the lowest
  };
  // By how many images each is read in the whole recipe. What several read is stored, so it can't be passed.
  using Readers = std::unordered_map<ImageDigest, uint32_t>;
  static Readers readers_below(const Image& root);

  // The way from an image; null if there is none for all that is asked.
  const Way* from(const Image&, const LXRect& asked) const;
  // Finds it, and keeps it. The ways of a larger part of the picture lead there faster.
  const Way* find(const Image&, const LXRect& asked, const Shortcuts& larger, const Readers&);

  // What a rectangle asks of each image, and the ways that it took, those further down first.
  struct Taken {
    const Image *start, *end;
  };
  RegionMap union_roi(const Image& root, const LXRect&, std::vector<Taken>&) const;

 private:
  std::unordered_map<const Image*, Way> ways_;
};

}  // namespace VL
