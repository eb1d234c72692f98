// Functions that the compiler knows by itself. All others are defined in the standard library, stdlib.vlkl.
#pragma once
#include <array>
#include <span>
#include <string_view>
#include <vector>

#include "Quill/Type.h"

namespace quill {

// The languages that trees are printed in.
enum class Target : uint8_t {
  Kernel,  // the kernel language itself
  OpenCL,
  GLSL,
  Quarn,    // the GPU shading language, as whole generated programs
  Library,  // the GPU shading language, as functions to be stitched, over the runtime header
};
inline constexpr int kTargets = 5;

struct Builtin {
  std::string_view name;
  // The result, then the parameters: G a float or half scalar or vector, the same all through one signature; F a scalar
  // of its kind; 2, 3, 4 a vector; S a sampler, T a sampler2D; C the colour that the image gives.
  std::string_view signature;
  std::array<const char*, kTargets> spelling;  // in each target language; null if it is `name`

  int parameters() const { return int(signature.size()) - 1; }
  bool usesDestCoord() const { return name == "samplerCoord"; }
};

// The builtin of this name that takes such arguments, with its result and parameter types; null when there is none.
struct Resolved {
  const Builtin* builtin = nullptr;
  Type result;
  std::vector<Type> parameters;
};
Resolved resolveBuiltin(std::string_view name, std::span<const Type> arguments);
bool isBuiltinName(std::string_view name);

}  // namespace quill
