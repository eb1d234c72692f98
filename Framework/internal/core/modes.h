// Small enumerations that travel with images, nodes and samplers.
#pragma once
#include <cstdint>
#include <type_traits>

namespace VL {

// How an image's pixels store alpha. Render destinations have another enumeration.
enum class AlphaMode : int32_t {
  Ignored = -1,  // treated as opaque
  Premultiplied = 0,
  Opaque = 1,
  Unpremultiplied = 2,
  PremultipliedClearEdges = 4,
  UnpremultipliedClearEdges = 6,
};
// Steps that multiply colours by alpha or divide them, and that encode or decode them as sRGB. -1 and 1
// undo each other.
enum class Alpha : int32_t { Unpremultiply = -1, Premultiply = 1 };
enum class Curve : int32_t { Decode = -1, None = 0, Encode = 1 };

template <class Step>
  requires std::is_same_v<Step, Alpha> || std::is_same_v<Step, Curve>
constexpr Step inverse(Step s) {
  return static_cast<Step>(-static_cast<int32_t>(s));
}

enum class Trilean : int8_t { Unknown = -1, No = 0, Yes = 1 };
enum class EdgeMode : int32_t { Default = -1, Black = 0, Clamp = 1 };
// Point can also mean that the node's own mode is used.
enum class SampleMode : int32_t { Point = -1, Nearest = 0, Linear = 1 };

}  // namespace VL
