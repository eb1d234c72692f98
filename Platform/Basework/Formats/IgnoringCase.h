// Compare strings ignoring the case of A to Z, independent of the locale: in Turkish, for example, "I" isn't the
// upper case of "i".
#pragma once
#include <algorithm>
#include <string_view>

inline constexpr auto bwLowercase = [](unsigned char c) -> unsigned char { return c >= 'A' && c <= 'Z' ? c + 32 : c; };

inline bool bwEqualIgnoringCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, bwLowercase, bwLowercase);
}
inline bool bwLessIgnoringCase(std::string_view a, std::string_view b) {
  return std::ranges::lexicographical_compare(a, b, {}, bwLowercase, bwLowercase);
}
