// Propagates a region of interest from an image to all images below it.
#pragma once
#include "image/image.h"

namespace VL {

// `enter` gets an image and the region that one reader requests. It returns the image to go on with: the same, or one
// further down that has the same pixels there. `visit` gets that image, the union of all requests so far, and the
// number of children that it reads. When the union grows, the image is visited again.
template <class Regions, class Enter, class Visit>
void walk_regions(const Image& root, const LXRect& rect, Regions& regions, Enter&& enter, Visit&& visit) {
  struct Step {
    const Image* image;
    LXRect asked;
  };
  std::vector<Step> stack{{&root, rect}};
  while (!stack.empty()) {
    const LXRect asked = stack.back().asked;
    const Image& image = *enter(*stack.back().image, asked);
    stack.pop_back();
    if (LXRectIsEmpty(asked)) continue;
    const auto [entry, added] = regions.try_emplace(image.digest(), asked);
    if (!added) {
      if (LXRectContainsRect(entry->second, asked)) continue;
      entry->second = LXRectUnion(entry->second, asked);
    }
    const LXRect region = entry->second;
    int32_t read = 0;
    for (int32_t i = image.child_count(); i-- > 0;) {
      const LXRect below = image.region_of_child(region, i);
      if (LXRectIsEmpty(below)) continue;  // nothing below it is read either: most layers of a large sheet end here
      stack.push_back({image.child(i), below});
      ++read;
    }
    visit(image, region, read);
  }
}

}  // namespace VL
