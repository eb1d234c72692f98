/*
 * Turns includes of the library's own headers into spaces and puts a #line directive before the
 * text, so that it can be compiled behind a runtime header kept as a string in the program.
 */
#include "kernel-library/kernel-source.h"

#include <algorithm>

namespace VL {
namespace {

constexpr std::string_view kRuntime =
    "#define __VLKERNEL_QUARN_VERSION__ 300\n#define _BUILDING_VELORIN_LIB_ 1\n"
    "#define __BUILDING_RUNTIME_COMPILE_HEADER__ 1\n"
#include "kernel-library/quarn-runtime.qrn.inc"
    ;

// The length of an #include or #import of a library header that begins the text; 0 if there is none.
size_t lengthOfOwnInclude(const std::string_view text) {
  std::string_view rest = text.substr(1);
  const auto skip = [&](std::string_view word) {
    const bool found = rest.starts_with(word);
    if (found) rest.remove_prefix(word.size());
    return found;
  };
  const auto skipAll = [&](std::string_view characters) {
    rest.remove_prefix(std::min(rest.find_first_not_of(characters), rest.size()));
  };
  skipAll(" \t");
  if (!skip("include") && !skip("import")) return 0;
  skipAll(" \t");
  if (!skip("<Velorin/") && !skip("\"Velorin/")) return 0;
  skipAll("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_");
  // Without the closing ".h>" or ".h"" the directive stays. For "#import <Velorin/Foo.h>" the
  // length is 23, from the '#' to the '>'.
  return skip(".h>") || skip(".h\"") ? text.size() - rest.size() : 0;
}

}  // namespace

quarn::Header runtime_header() { return {kRuntime, "quarn-kernels.pch"}; }

std::string behind_runtime_header(std::string_view text, std::string_view name) {
  std::string own(text);
  // Spaces of the same length keep each later line and column in place, and let positions found in
  // `text` serve for `own`.
  for (size_t at = text.find('#'); at != text.npos; at = text.find('#', at + 1))
    std::fill_n(own.data() + at, lengthOfOwnInclude(text.substr(at)), ' ');
  return "#line 1 \"" + std::string(name) + "\"\n" + own;
}

}  // namespace VL
