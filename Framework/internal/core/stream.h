// Text that programs and dumps are built in. Its printing writes numbers as source code needs them: the fewest digits
// that stay within a tolerance, always recognisable as floating-point literals.
#pragma once
#include <string>

#include "Basework/Format.h"

struct x_stream {
  std::string text;
};

inline void x_stream_grow(x_stream& s, size_t bytes) { s.text.reserve(s.text.size() + bytes); }
inline void x_stream_write(x_stream& s, std::string_view bytes) { s.text += bytes; }
inline const char* x_stream_get(const x_stream& s) { return s.text.c_str(); }

// "%d", "%u", "%x", "%c", "%s" and "%a" print as ever; "%llx" and "%llX" 16 digits. "%f" and "%g" print within 1e-6,
// with a precision n within 10^-n; "%F" and "%G" print 0 for what is not finite. "%w" prints so many spaces, "%W" as
// many columns of tabs and spaces. There are no widths and flags.
void x_stream_print(x_stream&, std::string_view format, const BWFormatArgument*, size_t count);
template <class... A>
void x_stream_printf(x_stream& s, std::string_view format, const A&... a) {
  const BWFormatArgument arguments[] = {BWFormatArgument(a)..., BWFormatArgument(0)};
  x_stream_print(s, format, arguments, sizeof...(A));
}

// The shortest decimal text within the tolerance; without ".0" behind whole numbers where `bareWholes` is set.
std::string x_dtostr_(double value, double tolerance = 1e-6, bool bareWholes = false);
