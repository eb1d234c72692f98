// The parts of a software program: function nodes, which call CPU functions by adapters for each pixel, or by row
// functions for up to kRowLength pixels at a time. Both give the same bits.
#pragma once
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "core/geometry.h"
#include "core/object.h"
#include "core/vec.h"
#include "kernel/software-function.h"

namespace VL {
class PixelSampler;
}

// What a CPU function gets for a `sampler` argument. It exists for one band, and must not outlive the band's arguments.
struct SamplerObj {
  const VL::PixelSampler* sampler = nullptr;
  mat3 transform;  // from working coordinates to those of the sampler
  vec4 extent{};   // x, y, width, height
};

VL_INLINE vec2 mapped(const mat3& m, vec2 p) {
  return {m.m0 * p.x + m.m1 * p.y + m.m2, m.m3 * p.x + m.m4 * p.y + m.m5};
}

namespace VL {

// The destination coordinate of the pixel that this thread computes.
inline thread_local constinit vec2 currentDestCoord{};
inline void setDC(const vec2& p) { currentDestCoord = p; }
inline const vec2* getDC() { return &currentDestCoord; }

struct SWRendererFunctionInputNode {
  enum Kind : uint32_t {
    kTexture = 0,         // a slot that holds a PixelSampler
    kSampler = 3,         // an entry of the sampler objects
    kBuffer = 4,          // an argument slot
    kOutput = 5,          // the result of an earlier function node
    kBuilderOutput = 6,   // the sampler object that a sampler-builder node fills
    kThreadPosition = 7,  // the position of the pixel
  };
  uint64_t index = 0;
  Kind kind = kTexture;

  std::string description() const;
};

struct SWRendererFunctionNode {
  std::vector<SWRendererFunctionInputNode> inputs;
  SWFunction function;
  Ref<const Object> owner;     // keeps the function alive, unless that is part of the library
  bool setsDestCoord = false;  // the adapter stores the destination coordinate before the call
};

// One argument of the program.
struct alignas(16) SWRendererFunctionArgument {
  union {
    unsigned char bytes[64] = {};
    struct {
      mat3 transform;
      unsigned char padding[8];
      vec4 extent;
    };
  };
  SWRendererFunctionArgument() { transform.type = 1; }

  template <class T>
  VL_INLINE T as() const {
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
  }
  template <class T>
  void set(const T& value) {
    std::memcpy(bytes, &value, sizeof value);
  }
};
static_assert(sizeof(SWRendererFunctionArgument) == 64);

struct SWRendererFunctionOutput {
  vec4 value{};
};

// The largest number of pixels that a row function computes at a time.
inline constexpr int kRowLength = 128;

// One value for each pixel of a run; each component has a plane of its own.
struct RowPlanes {
  float* component[4] = {};
};

// The inputs and the output of one function node for a run of pixels.
struct SWRow {
  struct Input {
    RowPlanes planes;            // the result of an earlier node, otherwise null
    const void* slot = nullptr;  // an argument of the program, otherwise null
    SamplerObj* sampler = nullptr;
  };
  const Input* inputs;
  RowPlanes output;
  const float* x;  // destination coordinates
  const float* y;
  int count;
  const PixelSampler* destination = nullptr;
  IPoint position = {};            // of the run's first pixel in `destination`
  const void* function = nullptr;  // `function` of the node's SWFunction
};

// Adapters call a function for one pixel. A parameter code tells how an argument is passed and where it comes from. An
// adapter's name lists its codes: f4_s_f calls vec4 f(vec4 sample, float).
namespace adapter {

template <class T>
VL_INLINE T fetch(const SWRendererFunctionInputNode& in, const SWRendererFunctionArgument* arguments,
                  const SWRendererFunctionOutput* outputs) {
  T value;
  const void* from = in.kind == SWRendererFunctionInputNode::kOutput ? static_cast<const void*>(&outputs[in.index])
                                                                     : &arguments[in.index];
  std::memcpy(&value, from, sizeof value);
  return value;
}

// The parameter codes. In the row form, those based on Uniform read an argument slot, and S reads planes.
struct Value {};
template <class T>
struct Uniform : Value {
  using type = T;
};
struct F : Uniform<float> {};
struct F2 : Uniform<vec2> {};
struct F3 : Uniform<vec3> {};
struct F4 : Uniform<vec4> {};
struct CLR : Uniform<vec4> {};
struct S : Value {
  using type = vec4;
};
struct SR {
  using type = const SamplerObj*;
};
struct SR2D {
  using type = const PixelSampler*;
};
struct F3X3 {
  using type = const mat3&;
};
struct GID {
  using type = IPoint;
};

template <class Code>
VL_INLINE typename Code::type argument(const SWRendererFunctionInputNode& in,
                                       const SWRendererFunctionArgument* arguments,
                                       const SWRendererFunctionOutput* outputs, SamplerObj* samplers, const IPoint& p) {
  if constexpr (std::is_same_v<Code, SR>)
    return samplers + in.index;
  else if constexpr (std::is_same_v<Code, SR2D>)
    return arguments[in.index].template as<const PixelSampler*>();
  else if constexpr (std::is_same_v<Code, F3X3>)
    return arguments[in.index].transform;
  else if constexpr (std::is_same_v<Code, GID>)
    return p;
  else
    return fetch<typename Code::type>(in, arguments, outputs);
}

}  // namespace adapter

template <class Result, class... Codes>
void adapt(const SWRendererFunctionNode& node, const SWRendererFunctionArgument* arguments,
           SWRendererFunctionOutput* outputs, SamplerObj* samplers, void*, const IPoint& p, unsigned long index) {
  const SWRendererFunctionInputNode* in = node.inputs.data();
  if (node.setsDestCoord) setDC(adapter::fetch<vec2>(node.inputs.back(), arguments, outputs));
  [&]<size_t... K>(std::index_sequence<K...>) {
    auto function = reinterpret_cast<Result (*)(typename Codes::type...)>(node.function.function);
    const Result result = function(adapter::argument<Codes>(in[K], arguments, outputs, samplers, p)...);
    std::memcpy(&outputs[index], &result, sizeof result);
  }(std::index_sequence_for<Codes...>());
}

}  // namespace VL
