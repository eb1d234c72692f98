// Programs of the software renderer that tests build by hand, and bitmaps for them.
#pragma once
#include <random>
#include <vector>

#include "Lattix/ColorSpace.h"
#include "software/bitmap-sampler.h"
#include "software/dag-descriptor.h"

namespace VL {

using Input = SWRendererFunctionInputNode;

struct Pixels {
  Pixels(PixelFormat f, uint64_t width, uint64_t height)
      : rowBytes(format_bytes_per_row(f, width)),
        bytes(rowBytes * height),
        sampler(bytes.data(), width, height, rowBytes, f, nullptr) {}
  // The same seed gives the same pixels, since the standard fixes the numbers of this engine.
  // Colours are premultiplied: alpha lies between 0.5 and 0.995, and each channel is alpha times a
  // share of at most 1.
  void fill(uint32_t seed) {
    std::mt19937 random(seed);
    for (uint64_t y = 0; y < sampler.height; y++)
      for (uint64_t x = 0; x < sampler.width; x++) {
        const float a = 0.5f + float(random() % 100) / 200;
        sampler.write({int32_t(x), int32_t(y)}, {a * float(random() % 100) / 99, a * 0.25f, a * float(y % 7) / 7, a});
      }
  }
  // The order of these fields matters, because they are initialised as declared: the bytes need
  // the row size, and the sampler points into the bytes.
  size_t rowBytes;
  std::vector<uint8_t> bytes;
  BitmapSampler sampler;
};

// Builds a program from argument slots and nodes.
struct Program {
  // Slot 0 is set aside for the destination, and the first node computes the place of the pixel.
  // kPlace refers to that node by its index 0, so nothing may be added before it.
  Program() {
    arguments.resize(1);
    arguments[0].transform = {1, 0, 0, 0, 1, 0, 0, 0, 1, 2};
    dag.add_function(builtin::init_destcoord(), {{0, Input::kBuffer}});
  }
  template <class T>
  Input slot(const T& value, Input::Kind kind = Input::kBuffer) {
    arguments.emplace_back().set(value);
    return {arguments.size() - 1, kind};
  }
  // The slot keeps the address of the sampler, so the pixels must stay where they are until the
  // last run.
  Input texture(const Pixels& p) { return slot(static_cast<const PixelSampler*>(&p.sampler), Input::kTexture); }
  Input transform(const mat3& m) { return slot(m); }
  Input add(const SWFunction& f, SoftwareDAGDescriptor::Inputs inputs) {
    return {dag.add_function(f, std::move(inputs)), Input::kOutput};
  }
  // Uses two slots, one for the texture and one for its transform. The extent of the bitmap goes
  // into the transform's slot.
  Input sampler(const Pixels& p, const mat3& m) {
    const uint64_t t = texture(p).index, at = slot(m).index;
    arguments[at].extent = {0, 0, float(p.sampler.width), float(p.sampler.height)};
    return {dag.add_sampler_builder(t, at), Input::kBuilderOutput};
  }
  // Call this once, after all other nodes and before run: it adds the node that writes the colour,
  // then makes the pipeline.
  void finish(Input color) {
    add(builtin::write_pixel(), {{0, Input::kTexture}, color, {0, Input::kThreadPosition}});
    dag.create_pipeline();
  }
  void run(const IRect& r, const Pixels& to, bool byRows) const {
    dag.execute(arguments.data(), r, to.sampler, byRows);
  }

  std::vector<SWRendererFunctionArgument> arguments;
  SoftwareDAGDescriptor dag;
};

inline constexpr Input kPlace{0, Input::kOutput};
inline constexpr mat3 kSame{1, 0, 0, 0, 1, 0, 0, 0, 1, 2};

}  // namespace VL
