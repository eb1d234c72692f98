// What a client's text in the GPU language is compiled as, at run time and by quarnc alike.
#pragma once
#include <string>
#include <string_view>

namespace VL {

inline constexpr const char* kKernelSourceSwitches =
    "-w -D__VLKERNEL_QUARN_VERSION__=300 -D_BUILDING_VELORIN_LIB_ -D__BUILDING_RUNTIME_COMPILE_HEADER__";

// The text behind the runtime header, which has all that the library's own headers would give it. Messages count its
// lines, under the name.
std::string with_runtime_header(std::string_view text, std::string_view name);

}  // namespace VL
