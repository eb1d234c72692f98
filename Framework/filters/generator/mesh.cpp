// Draws any number of lines, in batches, with a few kernels.
#include <algorithm>
#include <bit>
#include <cmath>
#include <compare>
#include <span>

#include "filters/generator/mesh.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

// The kernels that draw 1, 2, 4, … segments.
constexpr const VL::ColorKernel* kKernels[] = {&VL::_mesh1, &VL::_mesh2,  &VL::_mesh4,
                                               &VL::_mesh8, &VL::_mesh16, &VL::_mesh32};
constexpr size_t kLargestBatch = 32;
constexpr size_t kMostInOneProgram = 128;  // limits the time, since each pixel is compared with all segments

// Returns the vectors as segments of four numbers, as the kernels expect them. Other objects are left out.
std::vector<Ref<VLVector>> segmentsOf(const BWArray& mesh) {
  std::vector<Ref<VLVector>> segments;
  for (const auto& element : mesh)
    if (const auto v = as<VLVector>(element)) segments.push_back(vec(v->X(), v->Y(), v->Z(), v->W()));
  return segments;
}

LXRect extentOfMesh(std::span<const Ref<VLVector>> segments, double halfWidth) {
  LXRect all = LXRectNull;
  for (const auto& s : segments)
    for (const LXPoint end : {LXPoint{s->X(), s->Y()}, LXPoint{s->Z(), s->W()}})
      if (std::isfinite(end.x) && std::isfinite(end.y)) all = LXRectUnion(all, squareAround(end, halfWidth));
  return all;
}

// Puts neighbours into the same batch, and the batches in the order in which they are joined.
void sortByPlace(std::span<Ref<VLVector>> segments) {
  const size_t half = segments.size() / kLargestBatch / 2 * kLargestBatch;
  if (half == 0) return;
  const LXRect all = extentOfMesh(segments, 0);
  const auto middle = [wide = all.width > all.height](const Ref<VLVector>& s) {
    return wide ? s->X() + s->Z() : s->Y() + s->W();
  };
  std::ranges::nth_element(segments, segments.begin() + half, [&](const auto& a, const auto& b) {
    return std::strong_order(middle(a), middle(b)) < 0;  // a strong order also sorts NaN
  });
  sortByPlace(segments.first(half));
  sortByPlace(segments.subspan(half));
}

double areaOfBatches(std::span<const Ref<VLVector>> segments) {
  double area = 0;
  for (; !segments.empty(); segments = segments.subspan(std::min(segments.size(), kLargestBatch))) {
    const LXRect e = extentOfMesh(segments.first(std::min(segments.size(), kLargestBatch)), 1);
    area += e.width * e.height;
  }
  return area;
}

// Returns the segments in an order whose batches cover small areas. If the given order is nearly as good, as that of a
// growing chart, it is kept: then contexts can reuse earlier batches.
std::vector<Ref<VLVector>> inGoodOrder(const std::vector<Ref<VLVector>>& segments) {
  auto sorted = segments;
  sortByPlace(sorted);
  return areaOfBatches(segments) > 2 * areaOfBatches(sorted) ? sorted : segments;
}

// Joins all batches into one image. They are joined in pairs, so that the recipe stays shallow and neighbours keep
// their small extents. With `apart`, each is computed only within its extent, and no program joins more than eight.
Ref<VLImage> joined(std::span<const Ref<VLImage>> batches, double alpha, bool apart, int depth = 0) {
  if (batches.size() == 1) return apart && depth > 0 ? batches[0]->_imageByRenderingToIntermediate() : batches[0];
  const size_t half = batches.size() / 2;
  const auto a = joined(batches.first(half), alpha, apart, depth + 1);
  const auto b = joined(batches.subspan(half), alpha, apart, depth + 1);
  const auto both = kernelImage(VL::_meshJoin, LXRectUnion(a->extent(), b->extent()), {a, b, alpha});
  return apart && depth > 0 && depth % 3 == 0 ? both->_imageByRenderingToIntermediate() : both;
}

class VLMeshGenerator final : public VLFilter {
  VL_FILTER(VLMeshGenerator, VLFilter, "12", "10.14", {Generator, Video, StillImage, HighDynamicRange, BuiltIn},
            "Draws straight lines of one width and colour.")
  VL_INPUT(BWArray, inputMesh, .about = "The lines, each a vector of x and y of its start and x and y of its end.");
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 1.5, .min = 0, .sliderMin = 1, .sliderMax = 10,
           .about = "Up to the ends of the soft edges, in pixels; below 2 the lines get paler, not thinner.");
  VL_INPUT(VLColor, inputColor, .def = {1, 1, 1});

  Ref<VLImage> output() override {
    const float asked = inputWidth->floatValue() / 2;
    const double alpha = alphaOf(inputColor.object());
    auto segments = segmentsOf(*inputMesh);
    if (!(asked >= 0.001) || alpha < 0.00001 || segments.empty()) return VLImage::emptyImage();

    // Opaque lines look the same in any order, but with half-transparent ones it shows where batches overlap.
    const bool apart = segments.size() > kMostInOneProgram;
    if (apart && alpha >= 1) segments = inGoodOrder(segments);

    // Lines thinner than this would be interrupted between pixels. They are drawn paler instead.
    const double halfWidth = std::max(asked, 1.0f), opacity = std::min(asked, 1.0f);
    std::vector<Ref<VLImage>> batches;
    const auto draw = [&](std::span<const Ref<VLVector>> lines, double strength) {
      Arguments arguments;
      arguments.assign(lines.begin(), lines.end());
      arguments.insert(arguments.end(), {2 * halfWidth, inputColor, strength});
      batches.push_back(
          kernelImage(*kKernels[std::countr_zero(lines.size())], extentOfMesh(lines, halfWidth), arguments));
    };
    std::span<const Ref<VLVector>> left = segments;
    const size_t largest = std::min(std::bit_floor(left.size()), kLargestBatch);
    for (; left.size() >= largest; left = left.subspan(largest)) draw(left.first(largest), opacity);
    // The rest is drawn in one batch of each smaller size, if necessary with invisible lines. So a mesh that grows line
    // by line, as a live chart does, seldom needs a new program.
    for (size_t size = left.empty() ? 0 : largest / 2; size > 0; size /= 2) {
      const bool shows = left.size() >= size;
      draw(shows ? left.first(size) : std::vector(size, segments.back()), shows ? opacity : 0);
      if (shows) left = left.subspan(size);
    }
    return joined(batches, std::min(alpha, 1.0), apart);
  }
};

}  // namespace
