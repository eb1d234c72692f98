#include "render/parts.h"

#include <cmath>
#include <unordered_map>

#include "graph/tile-policy.h"
#include "image/kernel-images.h"
#include "image/processor-image.h"

namespace VL {

namespace {

double pixels_in(const LXRect& r) { return LXRectIsEmpty(r) || LXRectIsInfinite(r) ? 0 : r.width * r.height; }

// How many pixels are laid over others for a rectangle: those of each composite once for every picture that may show in
// it.
double pixels_laid(const Image& root, const LXRect& rect) {
  double sum = 0;
  std::unordered_map<ImageDigest, LXRect> regions;
  GraphObject::traverse_preorder_stoppable(&root, [&](const Image* image, const Image* parent, int32_t, int32_t i) {
    const LXRect above = parent ? regions[parent->digest()] : LXRectNull;
    const LXRect asked = parent ? parent->region_of_child(above, i) : rect;
    if (LXRectIsEmpty(asked)) return true;
    if (parent && parent->child_count() > 1) sum += pixels_in(above);
    const auto [entry, added] = regions.try_emplace(image->digest(), asked);
    if (added) return false;
    if (LXRectContainsRect(entry->second, asked)) return true;
    entry->second = LXRectUnion(entry->second, asked);
    return false;
  });
  return sum;
}

constexpr double kCostOfPart = 4e6;  // a graph of its own, in such pixels

// To make a graph, all of a recipe is walked.
double cost_of_part(const Image& image) { return std::max(kCostOfPart, 2000.0 * image.depth()); }

void cut(const Image& image, const LXRect& rect, double laid, LXRectArray& parts) {
  constexpr double kStep = 64;  // so that rows begin where any surface's may
  const double cost = cost_of_part(image);
  if (laid > cost) {
    const std::array<LXRect, 2> both = tile_policy::halves(rect, kStep);
    const double first = pixels_laid(image, both[0]), second = pixels_laid(image, both[1]);
    if (first > 0 && second > 0 && first + second + cost < laid) {
      cut(image, both[0], first, parts);
      return cut(image, both[1], second, parts);
    }
  }
  parts.push_back(rect);
}

}  // namespace

LXRectArray parts_by_content(const Image& image, const LXRect& rect) {
  constexpr uint32_t kFewest = 8;  // operations one above the other, as any sheet of some pictures has
  // Parts that show other numbers of pictures need programs of their own, which a small sheet must be worth.
  constexpr double kLarge = 1 << 20, kMuchWork = 1e8;
  const double pixels = pixels_in(rect);
  if (image.depth() < kFewest || (pixels < kLarge && pixels * image.depth() < kMuchWork)) return {rect};
  LXRectArray parts;
  cut(image, rect, pixels_laid(image, rect), parts);
  return parts;
}

LXSize largest_read(const Image& root, const LXRect& rect) {
  const RegionMap regions = Image::BuildMapToUnionRoi(&root, rect);
  LXSize most;
  GraphObject::traverse_unique(&root, [&](const Image* image, int32_t) {
    const LXRect read = LXRectIntersection(image->union_roi(regions), image->extent());
    if (LXRectIsEmpty(read) || LXRectIsInfinite(read)) return;
    most = {std::max(most.width, read.width), std::max(most.height, read.height)};
  });
  return most;
}

// How many pixels are read for one, there. Kernels that reach in both directions mostly look for a place, and read
// that.
static double reads_along_lines(const Image& image, const LXRect& made) {
  if (LXRectIsEmpty(made)) return 0;
  const LXRect one{std::floor(LXRectGetMidX(made)), std::floor(LXRectGetMidY(made)), 1, 1};
  double reads = 0;
  for (int32_t i = 0; i < image.child_count(); ++i) {
    const LXRect r = image.roi_of_child(one, i);
    if (!LXRectIsInfinite(r) && std::min(r.width, r.height) <= 1) reads += std::max(r.width, r.height);
  }
  return reads;
}

PixelsMade pixels_made(const Image& root, const LXRect& rect) {
  const RegionMap regions = Image::BuildMapToUnionRoi(&root, rect);
  PixelsMade made;
  GraphObject::traverse_unique(&root, [&](const Image* image, int32_t) {
    const bool isMade =
        dynamic_cast<const KernelImage*>(image) || image->is_warp() || object_cast<ProcessorImage>(image);
    if (!isMade) return;
    const LXRect rect = LXRectIntersection(image->union_roi(regions), image->extent());
    const double pixels = pixels_in(rect);
    made = {std::max(made.most, pixels), made.all + pixels, made.reads + pixels * reads_along_lines(*image, rect)};
  });
  return made;
}

uint64_t length_of_parts(uint64_t length, uint64_t most, uint64_t step) {
  const uint64_t count = (length + most - 1) / most * step;
  return (length + count - 1) / count * step;
}

}  // namespace VL
