// Any number of lines, drawn in batches by a few kernels.
#include <bit>
#include <cmath>
#include <span>

#include "filters/generator/mesh.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

// For 1, 2, 4, … segments.
constexpr const VL::ColorKernel* kKernels[] = {&VL::_mesh1, &VL::_mesh2,  &VL::_mesh4,
                                               &VL::_mesh8, &VL::_mesh16, &VL::_mesh32};
constexpr size_t kLargestBatch = 32;
constexpr size_t kMostInOneProgram = 128;  // which measures each of its pixels against all of them

// Four numbers each, as the kernels want them. What is no vector is left out.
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

// Each over those before it. In pairs, so that the recipe stays shallow and neighbours keep their small extents. When
// they are kept `apart`, each is computed only within its extent, and no program joins more than eight.
Ref<VLImage> stacked(std::span<const Ref<VLImage>> images, bool apart, int depth = 0) {
  const size_t half = images.size() / 2;
  const auto stack = half ? stacked(images.subspan(half), apart, depth + 1)
                                ->imageByCompositingOverImage(stacked(images.first(half), apart, depth + 1))
                          : images[0];
  return apart && depth > 0 && (!half || depth % 3 == 0) ? stack->_imageByRenderingToIntermediate() : stack;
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
    const auto segments = segmentsOf(*inputMesh);
    if (!(asked >= 0.001) || alphaOf(inputColor.object()) < 0.00001 || segments.empty()) return VLImage::emptyImage();

    // Thin lines would break up between the pixels; they get paler instead.
    const double halfWidth = std::max(asked, 1.0f), opacity = std::min(asked, 1.0f);
    std::vector<Ref<VLImage>> batches;
    for (std::span left = segments; !left.empty();) {
      const auto batch = left.first(std::min(std::bit_floor(left.size()), kLargestBatch));
      Arguments arguments;
      arguments.assign(batch.begin(), batch.end());
      arguments.insert(arguments.end(), {2 * halfWidth, inputColor, opacity});
      batches.push_back(
          kernelImage(*kKernels[std::countr_zero(batch.size())], extentOfMesh(batch, halfWidth), arguments));
      left = left.subspan(batch.size());
    }
    return stacked(batches, segments.size() > kMostInOneProgram);
  }
};

}  // namespace
