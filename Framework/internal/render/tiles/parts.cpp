#include "render/tiles/parts.h"

#include <cmath>
#include <unordered_map>

#include "graph/tile-policy.h"
#include "image/kernel-images.h"
#include "image/processor-image.h"
#include "image/region-walk.h"

namespace VL {

namespace {

double pixels_in(const LXRect& r) { return LXRectIsEmpty(r) || LXRectIsInfinite(r) ? 0 : r.width * r.height; }

// How much compositing a rectangle needs.
struct Laid {
  double pictures = 0;    // the pixels of all composites, each multiplied by the number of layers that may show there
  double composites = 0;  // the pixels of all composites
  double over() const { return pictures - composites; }
};
Laid pixels_laid(const Image& root, Part& part, const Shortcuts& larger, const Shortcuts::Readers& readers) {
  Laid laid;
  std::unordered_map<ImageDigest, LXRect> regions;
  const auto enter = [&](const Image& image, const LXRect& asked) {
    const Shortcuts::Way* way = part.shortcuts.find(image, asked, larger, readers);
    if (!way) return &image;
    // Skipped layers count as well, because the saving is compared with the work for all layers.
    laid.composites += way->passed * pixels_in(asked);
    laid.pictures += way->passed * pixels_in(asked);
    return way->end;
  };
  walk_regions(root, part.rect, regions, enter, [&](const Image& image, const LXRect& region, int32_t read) {
    if (image.child_count() < 2) return;
    laid.composites += pixels_in(region);
    laid.pictures += read * pixels_in(region);
  });
  return laid;
}

constexpr double kCostOfPart = 4e6;  // the cost of another render graph, as a number of composited pixels

void cut(const Image& image, Part part, const Laid& laid, const Shortcuts::Readers& readers, std::vector<Part>& parts) {
  // Parts begin at multiples of this within the rectangle, so that their rows may lie in the memory of any surface.
  constexpr double kStep = 64;
  // Half of a sheet shows half of its images. The large layers of a document show in most parts, which would need
  // programs of their own and save hardly anything.
  constexpr double kLeastSaved = 0.25;
  if (laid.pictures > kCostOfPart) {
    const std::array<LXRect, 2> both = tile_policy::halves(part.rect, kStep);
    Part one{both[0]}, other{both[1]};
    const Laid first = pixels_laid(image, one, part.shortcuts, readers);
    const Laid second = pixels_laid(image, other, part.shortcuts, readers);
    const double saved = laid.pictures - first.pictures - second.pictures;
    if (first.pictures > 0 && second.pictures > 0 && saved > std::max(kCostOfPart, kLeastSaved * laid.over())) {
      part.shortcuts = {};
      cut(image, std::move(one), first, readers, parts);
      return cut(image, std::move(other), second, readers, parts);
    }
  }
  parts.push_back(std::move(part));
}

}  // namespace

std::vector<Part> parts_by_content(const Image& image, const LXRect& rect) {
  constexpr uint32_t kFewest = 8;  // the least depth of a recipe to be cut; any sheet of some images is deeper
  // Parts that show other numbers of images need programs of their own, which only pays for large sheets.
  constexpr double kLarge = 1 << 20, kMuchWork = 1e8;
  const double pixels = pixels_in(rect);
  Part whole{rect};
  if (image.depth() < kFewest || (pixels < kLarge && pixels * image.depth() < kMuchWork)) return {whole};
  const Shortcuts::Readers readers = Shortcuts::readers_below(image);
  const Laid laid = pixels_laid(image, whole, {}, readers);
  std::vector<Part> parts;
  cut(image, std::move(whole), laid, readers, parts);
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

// How many pixels are read for one output pixel, along a row or column. Kernels that request more in both directions
// usually read only one position in that region, so they don't count.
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
