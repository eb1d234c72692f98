// Names from other shading languages, for messages that suggest the one of this language.
#pragma once
#include <string_view>

namespace quill {

// What to write in place of a name, such as "vec4" for "float4". Empty for names that aren't known from another
// language.
std::string_view inPlaceOf(std::string_view name);

}  // namespace quill
