// A program of the software renderer: function nodes in the order in which they run. Node 0 returns the destination
// coordinate; each other node calls a CPU function with the results of earlier ones.
#pragma once
#include <cstdio>
#include <string_view>
#include <vector>

#include "software/pixel-sampler.h"
#include "software/software-dag.h"

namespace VL {

// The functions that programs use besides kernels, with the inputs of their nodes.
namespace builtin {
SWFunction init_destcoord();   // input: the vertex transform
SWFunction read_pixel();       // inputs: texture, transform, coordinate
SWFunction read_pixel_420();   // inputs: luma texture, transform, chroma texture, chroma scale, coordinate
SWFunction srgb_to_linear();   // input: a colour
SWFunction linear_to_srgb();   // input: a colour
SWFunction write_pixel();      // inputs: texture 0, colour, position
SWFunction sampler_builder();  // inputs: a texture, its transform and extent
}  // namespace builtin

// Add the nodes, then call create_pipeline(). After that any number of threads may run it.
class SoftwareDAGDescriptor {
 public:
  using Inputs = std::vector<SWRendererFunctionInputNode>;

  // Adds a node and returns its number. A kernel's last input is its destination coordinate.
  // `owner` keeps the function alive, unless that is part of the library.
  uint64_t add_function(const SWFunction&, Inputs, Ref<const Object> owner = nullptr);
  uint64_t add_sampler_builder(uint64_t textureSlot, uint64_t transformSlot);
  void create_pipeline();
  bool has_compiled_kernels() const;  // compiled kernels sample images as the device does

  // Computes the pixels of the rectangle row by row. Without `byRows` it calls the functions for each pixel, with
  // the same result.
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
  // Index of the memory for each node's result in a row. Memory is reused when a result is no longer needed.
  std::vector<uint32_t> places_;
  uint32_t placeCount_ = 0;
};

}  // namespace VL
