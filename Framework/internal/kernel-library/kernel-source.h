// Prepares an application's GPU-language text for compiling, at run time and in quarnc.
#pragma once
#include <string>
#include <string_view>

#include "Quarn/Code.h"

namespace VL {

// The runtime header. It replaces the library's headers that a text may include.
quarn::Header runtime_header();

// The text without its #include lines of library headers. Compiler messages show `name` and the original line numbers.
std::string behind_runtime_header(std::string_view text, std::string_view name);

}  // namespace VL
