// Which rectangles a render asks of each image of a recipe, and how many readers each has.
#include <utility>

#include "graph/nodes/clamp-node.h"
#include "image/image.h"
#include "image/switch-image.h"

namespace VL {

// One axis of what is read between pixels. At an edge of the picture the outermost ones are mixed with the clear ones
// beyond, over half a pixel on both sides.
static std::pair<double, double> with_fading_edge(double from, double to, double first, double last) {
  constexpr double kHalfPixel = 0.499;
  const auto margin = [&](double at) { return at < first + kHalfPixel || at > last - kHalfPixel ? kHalfPixel : 0; };
  return {from - margin(from), to + margin(to)};
}

LXRect Image::mixed_of_child(const LXRect& rect, int32_t i) const {
  const LXRect read = roi_of_child(rect, i), all = pixels_around(child(i)->extent());
  if (!reads_between_pixels(i) || LXRectIsNull(read) || LXRectIsInfinite(read) || LXRectIsInfinite(all)) return read;
  const auto [left, right] =
      with_fading_edge(LXRectGetMinX(read), LXRectGetMaxX(read), LXRectGetMinX(all), LXRectGetMaxX(all));
  const auto [bottom, top] =
      with_fading_edge(LXRectGetMinY(read), LXRectGetMaxY(read), LXRectGetMinY(all), LXRectGetMaxY(all));
  return {left, bottom, right - left, top - bottom};
}

LXRect Image::region_of_child(const LXRect& rect, int32_t i) const {
  const Image* c = child(i);
  if (!c || LXRectIsEmpty(rect)) return LXRectNull;
  const LXRect r = mixed_of_child(rect, i);
  const LXRect extent = c->extent();
  if (const LXRect clamp = c->extent_unclamped(); LXRectIsInfinite(extent) && !LXRectIsInfinite(clamp))
    return LXRectIntegral(ClampNode::adjust_roi_for_clamp_rect(r, clamp));
  const LXRect read = LXRectIntersection(r, LXRectInset(extent, -1, -1));
  if (LXRectIsEmpty(read)) return LXRectNull;
  return pixels_around(read);
}

RegionMap Image::BuildMapToUnionRoi(const Image* root, const LXRect& rect) {
  RegionMap regions;
  traverse_preorder_stoppable(root, [&](const Image* image, const Image* parent, int32_t, int32_t i) {
    const LXRect asked = parent ? parent->region_of_child(regions[parent->digest()], i) : rect;
    const auto [entry, added] = regions.try_emplace(image->digest(), asked);
    if (added) return false;
    if (LXRectContainsRect(entry->second, asked)) return true;
    entry->second = LXRectUnion(entry->second, asked);
    return false;
  });
  return regions;
}

UseCountMap Image::BuildMapToUseCount(const Image* root, const Context& context) {
  UseCountMap uses;
  traverse_preorder_stoppable(root, [&](const Image* image, const Image* parent, int32_t, int32_t i) {
    if (const auto* choice = object_cast<SwitchImage>(parent); choice && choice->callCallback(context) != i)
      return true;
    return ++uses[image->digest()] > 1;
  });
  return uses;
}

}  // namespace VL
