/*
 * Looks up a name that a writer may know from another shading language and gives the text to
 * suggest in its place. The answer may be a name (lerp gives mix), a call (atan2 gives atan, but %
 * gives mod(x, y)) or a phrase (uniform gives "a parameter of the kernel"), so it suits messages,
 * not the rewriting of a program.
 */
#include "Quill/OtherLanguages.h"

#include <algorithm>
#include <iterator>

namespace quill {

std::string_view inPlaceOf(std::string_view name) {
  static constexpr std::string_view kNames[][2] = {
      {"texture", "sample(image, point), in pixels"},
      {"texture2D", "sample(image, point), in pixels"},
      {"tex2D", "sample(image, point), in pixels"},
      {"texelFetch", "sample(image, point), in pixels"},
      {"sample", "sample(image, point), where the image is a sampler, not a __sample"},
      {"textureSize", "samplerSize(image)"},
      {"gl_FragCoord", "destCoord()"},
      {"fragCoord", "destCoord()"},
      {"gl_FragColor", "return"},
      {"fragColor", "return"},
      {"uniform", "a parameter of the kernel"},
      {"float2", "vec2"},
      {"float3", "vec3"},
      {"float4", "vec4"},
      {"half2", "hvec2"},
      {"half3", "hvec3"},
      {"half4", "hvec4"},
      {"int2", "ivec2"},
      {"int3", "ivec3"},
      {"int4", "ivec4"},
      {"float2x2", "mat2"},
      {"float3x3", "mat3"},
      {"float4x4", "mat4"},
      {"uint", "int"},
      {"double", "float"},
      {"lerp", "mix"},
      {"frac", "fract"},
      {"saturate", "clamp(x, 0.0, 1.0)"},
      {"round", "floor(x + 0.5)"},
      {"trunc", "float(int(x))"},
      {"atan2", "atan"},
      {"rsqrt", "inversesqrt"},
      {"fabs", "abs"},
      {"%", "mod(x, y)"},
  };
  // Only the first column is compared, so vec4 finds nothing although it stands in the second.
  const auto found = std::ranges::find(kNames, name, [](const auto& pair) { return pair[0]; });
  // The view points into a string literal, so it stays valid for as long as the program runs.
  return found == std::end(kNames) ? std::string_view() : (*found)[1];
}

}  // namespace quill
