// Skips layers that don't show in a region. A sheet of thousands of layers is rendered in parts, each of which shows
// few. Walking through all others for each part would take too long.
#pragma once
#include <unordered_map>

#include "image/image.h"

namespace VL {

class Shortcuts {
 public:
  struct Way {
    const Image* end;     // the lowest of the layers: its node stands for all that are skipped
    LXRect rect;          // the region for which the shortcut holds
    uint32_t passed = 0;  // how many layers are skipped above the lowest
  };
  // By an image's digest: how many images of the whole recipe read it. A layer with several readers is stored, so it
  // can't be skipped.
  using Readers = std::unordered_map<ImageDigest, uint32_t>;
  static Readers readers_below(const Image& root);

  // Returns the shortcut from an image; null if none holds for the requested region.
  const Way* from(const Image&, const LXRect& asked) const;
  // Finds a shortcut and keeps it. The shortcuts of a larger part of the output make this faster.
  const Way* find(const Image&, const LXRect& asked, const Shortcuts& larger, const Readers&);

  // The regions of interest of all images below, and the shortcuts that were taken, the lowest first.
  struct Taken {
    const Image *start, *end;
  };
  RegionMap union_roi(const Image& root, const LXRect&, std::vector<Taken>&) const;

 private:
  std::unordered_map<const Image*, Way> ways_;
};

}  // namespace VL
