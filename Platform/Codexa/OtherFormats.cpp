/*
 * Compares the start of a file with a table of signatures and returns the name beside the first
 * that fits.
 */
#include "Codexa/OtherFormats.h"

#include <algorithm>
#include <iterator>

using namespace std::string_view_literals;

// The signatures need their `sv` suffix: without it, those that begin with a zero byte would be
// empty and match every file.
std::string_view LXNameOfOtherFormat(std::span<const uint8_t> file) {
  // The signatures of these formats; a question mark stands for any byte.
  static constexpr std::string_view kFormats[][2] = {
      {"WebP", "RIFF????WEBP"sv},
      {"GIF", "GIF8"sv},
      {"BMP", "BM????\0\0\0\0"sv},
      {"JPEG 2000", "\0\0\0\x0cjP  "sv},
      {"JPEG 2000", "\xff\x4f\xff\x51"sv},
      {"JPEG XL", "\0\0\0\x0cJXL "sv},
      {"JPEG XL", "\xff\x0a"sv},
      {"Netpbm", "P5\n"sv},
      {"Netpbm", "P6\n"sv},
      {"PDF", "%PDF-"sv},
      {"SVG, XML or HTML", "<"sv},
  };
  const auto found = std::ranges::find_if(kFormats, [&](const auto& format) {
    const std::string_view start = format[1];
    // The length is checked first, since `first` mustn't be asked for more bytes than there are.
    return file.size() >= start.size() &&
           std::ranges::equal(start, file.first(start.size()), [](char want, uint8_t byte) {
             // Where char is signed, '\xff' is -1 and wouldn't equal the byte 255 without the
             // cast.
             return want == '?' || static_cast<uint8_t>(want) == byte;
           });
  });
  return found == std::end(kFormats) ? std::string_view() : (*found)[0];
}
