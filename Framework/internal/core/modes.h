// Small enumerations that travel with images, nodes and samplers.
#pragma once
#include <cstdint>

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
enum class Trilean : int8_t { Unknown = -1, No = 0, Yes = 1 };
enum class EdgeMode : int32_t { Default = -1, Black = 0, Clamp = 1 };
enum class SampleMode : int32_t { Point = -1, Nearest = 0, Linear = 1 };  // Point also stands for "the node's own"

}  // namespace VL
