/*
 * Provides the built-in steps of a program: reading a texture, converting between sRGB and linear
 * colour, and writing to the destination. A step can have an adapter, which computes one pixel
 * from the numbered outputs of earlier nodes, and a row function, which works on planes of up to
 * kRowLength floats. Both find their arguments by position, so the order in which a node's inputs
 * are listed has to match the indices used here.
 */
#include "software/dag-descriptor.h"
#include "software/kernel-runtime.h"
#include "software/srgb.vlkl.h"

namespace vlkernel {

vec4 _vl_read_pixel(const VL::PixelSampler* texture, const mat3& transform, vec2 p) {
  return texture->read(mapped(transform, p));
}
vec4 _vl_read_pixel_420(const VL::PixelSampler* luma, const mat3& transform, const VL::PixelSampler* chroma, vec2 scale,
                        vec2 p) {
  const vec2 at = mapped(transform, p);
  const vec4 c = chroma->read(at * scale);
  return {luma->read(at).x, c.x, c.y, 1};
}

}  // namespace vlkernel

namespace VL {
namespace {

using Node = SWRendererFunctionNode;
using Argument = SWRendererFunctionArgument;
using Output = SWRendererFunctionOutput;

// Mapped coordinates get a buffer of their own, because row.x and row.y are the output of a node
// that later functions may still read.
struct Places {
  float x[kRowLength], y[kRowLength];
};
VL_INLINE void mapRow(const mat3& m, const float* x, const float* y, Places& to, int count) {
  VL_ROW_LOOP
  for (int i = 0; i < count; i++) {
    const vec2 p = mapped(m, {x[i], y[i]});
    to.x[i] = p.x, to.y[i] = p.y;
  }
}
VL_INLINE void scaleRow(vec2 scale, Places& at, int count) {
  for (int i = 0; i < count; i++) at.x[i] *= scale.x, at.y[i] *= scale.y;
}

template <class T>
T slotOf(const SWRow& row, int input) {
  // The input must be bound to an argument slot; inputs that carry planes or a sampler have none.
  return static_cast<const Argument*>(row.inputs[input].slot)->as<T>();
}

bool readRow(const SWRow& row) {
  Places at;
  in_best_form<mapRow>(slotOf<mat3>(row, 1), row.x, row.y, at, row.count);
  slotOf<const PixelSampler*>(row, 0)->read(at.x, at.y, row.output, row.count);
  return true;
}

bool readRow420(const SWRow& row) {
  Places at;
  const auto [y, cb, cr, alpha] = row.output.component;
  in_best_form<mapRow>(slotOf<mat3>(row, 1), row.x, row.y, at, row.count);
  // Fills four planes, of which only the first, luma, is kept. It has to come before scaleRow,
  // which changes the coordinates in place.
  slotOf<const PixelSampler*>(row, 0)->read(at.x, at.y, row.output, row.count);
  in_best_form<scaleRow>(slotOf<vec2>(row, 3), at, row.count);
  // The chroma read also delivers four planes; the last two go to scratch memory.
  float unused[2][kRowLength];
  slotOf<const PixelSampler*>(row, 2)->read(at.x, at.y, {{cb, cr, unused[0], unused[1]}}, row.count);
  std::fill_n(alpha, row.count, 1.0f);
  return true;
}

bool writeRow(const SWRow& row) {
  // Input 1 is the colour. Input 0 stands for the destination, which the row carries itself.
  row.destination->write(row.position, row.inputs[1].planes, row.count);
  return true;
}
void writePixel(const Node& node, const Argument*, Output* outputs, SamplerObj*, void* destination, const IPoint& p,
                unsigned long index) {
  outputs[index] = outputs[node.inputs[1].index];
  static_cast<const PixelSampler*>(destination)->write(p, outputs[index].value);
}

// Adapter for functions whose only input is a colour. They need no destination coordinate.
void f4(const Node& node, const Argument*, Output* outputs, SamplerObj*, void*, const IPoint&, unsigned long index) {
  auto function = reinterpret_cast<vec4 (*)(vec4)>(node.function.function);
  outputs[index].value = function(outputs[node.inputs[0].index].value);
}

template <class F>
void* address(F* function) {
  return reinterpret_cast<void*>(function);
}

}  // namespace

namespace builtin {

using namespace adapter;
SWFunction init_destcoord() { return {nullptr, nullptr, "_vl_init_destcoord"}; }
SWFunction read_pixel() {
  return {address(vlkernel::_vl_read_pixel), adapt<vec4, SR2D, F3X3, F2>, "_vl_read_pixel", readRow};
}
SWFunction read_pixel_420() {
  return {address(vlkernel::_vl_read_pixel_420), adapt<vec4, SR2D, F3X3, SR2D, F2, F2>, "_vl_read_pixel_420",
          readRow420};
}
SWFunction srgb_to_linear() {
  // The kernel's function and row form are reused, but f4 replaces its adapter, since this node
  // lists a colour and no coordinate.
  const SWFunction& kernel = _vl_srgb_to_linear.software();
  return {kernel.function, f4, kernel.name, kernel.row};
}
SWFunction linear_to_srgb() {
  const SWFunction& kernel = _vl_linear_to_srgb.software();
  return {kernel.function, f4, kernel.name, kernel.row};
}
SWFunction write_pixel() { return {nullptr, writePixel, "_vl_write_pixel", writeRow}; }
SWFunction sampler_builder() { return {nullptr, nullptr, "_vl_sampler_builder"}; }

}  // namespace builtin
}  // namespace VL
