// What other shading languages call things of this one, for who comes from there.
#pragma once
#include <string_view>

namespace quill {

// What to write in place of a name, such as "vec4" for "float4"; empty for names that mean nothing elsewhere either.
std::string_view inPlaceOf(std::string_view name);

}  // namespace quill
