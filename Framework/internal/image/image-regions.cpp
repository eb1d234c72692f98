// Computes the region of interest of each image in a recipe, and how many readers each image has.
#include "graph/nodes/between-pixels.h"
#include "graph/nodes/clamp-node.h"
#include "image/image.h"
#include "image/shortcuts.h"
#include "image/switch-image.h"

namespace VL {

// Bilinear sampling reads up to half a pixel beyond the region, so an edge that lies there has an influence.
LXRect Image::sampled_region_of_child(const LXRect& rect, int32_t i) const {
  constexpr double kHalfPixel = 0.499;
  const LXRect read = roi_of_child(rect, i);
  if (!reads_between_pixels(i)) return read;
  return region_within_edge(LXRectInset(read, -kHalfPixel, -kHalfPixel), child(i)->edge());
}

LXRect Image::region_of_child(const LXRect& rect, int32_t i) const {
  const Image* c = child(i);
  if (!c || LXRectIsEmpty(rect)) return LXRectNull;
  const LXRect r = sampled_region_of_child(rect, i);
  const LXRect extent = c->extent();
  if (const LXRect clamp = c->extent_unclamped(); LXRectIsInfinite(extent) && !LXRectIsInfinite(clamp))
    return LXRectIntegral(ClampNode::adjust_roi_for_clamp_rect(r, clamp));
  const LXRect read = LXRectIntersection(r, LXRectInset(extent, -1, -1));
  if (LXRectIsEmpty(read)) return LXRectNull;
  return pixels_around(read);
}

RegionMap Image::BuildMapToUnionRoi(const Image* root, const LXRect& rect) {
  std::vector<Shortcuts::Taken> none;
  return root ? Shortcuts().union_roi(*root, rect, none) : RegionMap();
}

UseCountMap Image::BuildMapToUseCount(const Image* root, Context& context) {
  UseCountMap uses;
  traverse_preorder_stoppable(root, [&](const Image* image, const Image* parent, int32_t, int32_t i) {
    if (const auto* choice = object_cast<SwitchImage>(parent); choice && choice->choice(context) != i) return true;
    return ++uses[image->digest()] > 1;
  });
  return uses;
}

}  // namespace VL
