// What the shading language writes otherwise than C++.
#pragma once
#include <string>
#include <string_view>

namespace quarn {

// The source as Clang takes it. Its lines stay, and so do columns, but behind "float2 p(x, y)", which becomes
// "float2 p=float2(x, y)".
std::string respell(std::string_view source);

}  // namespace quarn
