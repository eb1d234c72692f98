/*
 * Lets a region walk jump over stacked ColorKernelImage layers that show nothing but their
 * background in the requested rectangle. A search needs the reader counts, as it passes only
 * layers with a single reader. The ways it stores then redirect requests in `union_roi`, where the
 * layers jumped over get no region unless another request reaches them.
 */
#include "image/shortcuts.h"

#include <algorithm>

#include "image/kernel-images.h"
#include "image/region-walk.h"

namespace VL {

Shortcuts::Readers Shortcuts::readers_below(const Image& root) {
  Readers readers;
  GraphObject::traverse_unique(&root, [&](const Image* image, int32_t) {
    // Counts uses, not readers: a child that one image reads twice gets 2. The root gets no entry.
    for (int32_t i = 0; i < image->child_count(); ++i)
      if (const Image* child = image->child(i)) ++readers[child->digest()];
  });
  return readers;
}

const Shortcuts::Way* Shortcuts::from(const Image& image, const LXRect& asked) const {
  const auto found = ways_.find(&image);
  return found != ways_.end() && LXRectContainsRect(found->second.rect, asked) ? &found->second : nullptr;
}

// With three qualifying layers A, B and C above a picture, a search from A ends at C, not at the
// picture, with `passed` 2. If A alone qualifies, `passed` stays 0 and no way is stored.
const Shortcuts::Way* Shortcuts::find(const Image& start, const LXRect& asked, const Shortcuts& larger,
                                      const Readers& readers) {
  Way way{&start, asked};
  const Image* image = &start;
  for (uint32_t passed = 0;; ++passed) {
    // A way for a larger rectangle also holds for its parts, so only its end is tested again: that
    // may show its background alone in the smaller one.
    if (const Way* known = larger.from(*image, asked)) {
      way.passed = passed += known->passed;
      way.end = image = known->end;
    }
    const auto* layer = object_cast<ColorKernelImage>(image);
    if (!layer || !layer->shows_background_alone(asked)) break;
    const auto read = readers.find(layer->digest());
    if (read == readers.end() || read->second != 1) break;
    way.end = layer;
    way.passed = passed;
    image = layer->background();
  }
  return way.passed ? &ways_.insert_or_assign(&start, way).first->second : nullptr;
}

RegionMap Shortcuts::union_roi(const Image& root, const LXRect& rect, std::vector<Taken>& taken) const {
  RegionMap regions;
  const auto enter = [&](const Image& image, const LXRect& asked) {
    const Way* way = from(image, asked);
    if (way) taken.push_back({&image, way->end});
    return way ? way->end : &image;
  };
  walk_regions(root, rect, regions, enter, [](const Image&, const LXRect&, int32_t) {});
  // Drop the shortcuts whose start was visited after all, because another reader requested more of it.
  std::erase_if(taken, [&](const Taken& t) { return regions.contains(t.start->digest()); });
  std::ranges::sort(taken, {}, [](const Taken& t) { return t.end->depth(); });
  return regions;
}

}  // namespace VL
