// What a client's text in the GPU language is compiled as, at run time and by quarnc alike.
#pragma once
#include <string>
#include <string_view>

#include "Quarn/Code.h"

namespace VL {

// The runtime header, which has all that the library's own headers would give a text.
quarn::Header runtime_header();

// The text without its lines for those headers. Messages count its lines, under the name.
std::string behind_runtime_header(std::string_view text, std::string_view name);

}  // namespace VL
