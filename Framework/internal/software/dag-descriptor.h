// A program of the software renderer: function nodes in the order of their work. Node 0 gives the destination
// coordinate; every other one calls a CPU function on the results of those before it.
#pragma once
#include <cstdio>
#include <string_view>
#include <vector>

#include "software/pixel-sampler.h"
#include "software/software-dag.h"

namespace VL {

// The functions that programs have besides kernels, with their nodes' inputs.
namespace builtin {
SWFunction init_destcoord();   // the vertex transform
SWFunction read_pixel();       // texture, transform, coordinate
SWFunction read_pixel_420();   // luma texture, transform, chroma texture, chroma scale, coordinate
SWFunction srgb_to_linear();   // colour
SWFunction linear_to_srgb();   // colour
SWFunction write_pixel();      // texture 0, colour, position
SWFunction sampler_builder();  // texture, its transform and extent
}  // namespace builtin

// Filled once, frozen by create_pipeline, and then run on any number of bands at once.
class SoftwareDAGDescriptor {
 public:
  using Inputs = std::vector<SWRendererFunctionInputNode>;

  // Adds a node and returns its number. A kernel's last input is its destination coordinate.
  // The owner keeps the function, unless that is part of the library.
  uint64_t add_function(const SWFunction&, Inputs, Ref<const Object> owner = nullptr);
  uint64_t add_sampler_builder(uint64_t textureSlot, uint64_t transformSlot);
  void create_pipeline();
  bool has_compiled_kernels() const;  // which read images as the device does

  // Computes the pixels of the rectangle, by rows. Does the same pixel by pixel where `byRows` is off.
  void execute(const SWRendererFunctionArgument*, const IRect&, const PixelSampler& destination,
               bool byRows = true) const;

  void print(FILE*) const;

 private:
  class Band;
  struct SamplerBuilder {
    uint64_t texture, transform;
  };

  std::vector<SWRendererFunctionNode> functions_;
  std::vector<SamplerBuilder> samplerBuilders_;
  // Where each node's result lies in a row; results that are no longer needed give their place away.
  std::vector<uint32_t> places_;
  uint32_t placeCount_ = 0;
};

}  // namespace VL
