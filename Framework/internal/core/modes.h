// Small enumerations that travel with images, nodes and samplers.
#pragma once
#include <cstdint>
#include <type_traits>

namespace VL {

// How the pixels of an image carry their alpha. Render destinations have an enumeration of their own.
enum class AlphaMode : int32_t {
  Ignored = -1,  // treated as opaque
  Premultiplied = 0,
  Opaque = 1,
  Unpremultiplied = 2,
  PremultipliedClearEdges = 4,
  UnpremultipliedClearEdges = 6,
};
// What is done to colours with their alpha, and to their values with the sRGB curve. Each undoes the other of its kind.
enum class Alpha : int32_t { Unpremultiply = -1, Premultiply = 1 };
enum class Curve : int32_t { Decode = -1, None = 0, Encode = 1 };

template <class Step>
  requires std::is_same_v<Step, Alpha> || std::is_same_v<Step, Curve>
constexpr Step inverse(Step s) {
  return static_cast<Step>(-static_cast<int32_t>(s));
}

enum class Trilean : int8_t { Unknown = -1, No = 0, Yes = 1 };
enum class EdgeMode : int32_t { Default = -1, Black = 0, Clamp = 1 };
enum class SampleMode : int32_t { Point = -1, Nearest = 0, Linear = 1 };  // Point also stands for "the node's own"

}  // namespace VL
