/*
 * Turns a printf-like string and typed arguments into text, and text into numbers.
 * bwFormatArguments() walks the string, collects each specification in a Spec and hands it with
 * the next argument to formatOne(), which chooses a formatter by the conversion letter. The
 * formatters read the argument by its stored kind and convert it if the letter asks for another
 * one; pad() then joins sign, digits and fill. Numbers pass through std::to_chars and
 * std::from_chars, which ignore the locale.
 */
#include "Basework/Format.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>

#include "Basework/Object.h"

namespace {

// One parsed specification. A precision of -1 means that none was given, which is not the same as
// 0.
struct Spec {
  bool left = false, zero = false, plus = false, space = false, alternate = false;
  int width = 0, precision = -1;
  char conversion = 0;
};

using Argument = BWFormatArgument;
using Kind = Argument::Kind;

// Text, pointers and objects count as 0. An unsigned argument keeps its bits, so from 2^63 on it
// comes out negative; callers that mind check the kind first.
int64_t signedValue(const Argument& a) {
  switch (a.kind) {
    case Kind::Floating: return static_cast<int64_t>(a.floating);
    case Kind::Signed:
    case Kind::Unsigned: return static_cast<int64_t>(a.integer);
    default: return 0;
  }
}

// In hexadecimal, a negative number has as many digits as its type.
uint64_t unsignedValue(const Argument& a) {
  if (a.kind == Kind::Pointer || a.kind == Kind::Object) return reinterpret_cast<uintptr_t>(a.pointer);
  const uint64_t v = static_cast<uint64_t>(signedValue(a));
  // An int of -1 is stored as 64 one bits, and with size 4 the mask leaves ffffffff. Size 8 takes
  // the other branch because a shift by 64 bits is undefined.
  return a.size < 8 ? v & ((uint64_t{1} << (8 * a.size)) - 1) : v;
}

double floatingValue(const Argument& a) {
  if (a.kind == Kind::Floating) return a.floating;
  return a.kind == Kind::Unsigned ? static_cast<double>(a.integer) : static_cast<double>(signedValue(a));
}

// Zeros go between sign and body, spaces outside both: in a width of 6, -42 becomes -00042 or
// three spaces and -42. Left alignment overrides zeros. The width must not be negative, as the
// cast would make it huge.
void pad(std::string& out, const Spec& s, std::string_view sign, std::string_view body, bool zeroes) {
  const size_t length = sign.size() + body.size();
  const size_t fill = static_cast<size_t>(s.width) > length ? s.width - length : 0;
  if (!s.left && !zeroes) out.append(fill, ' ');
  out += sign;
  if (!s.left && zeroes) out.append(fill, '0');
  out += body;
  if (s.left) out.append(fill, ' ');
}

void formatInteger(std::string& out, const Spec& s, const Argument& a) {
  const bool negatable = s.conversion == 'd' || s.conversion == 'i';
  const bool negative = negatable && a.kind != Kind::Unsigned && signedValue(a) < 0;
  // Subtracting in unsigned arithmetic gives the right magnitude even for INT64_MIN, whose
  // negation doesn't fit into int64_t.
  const uint64_t value = negative ? uint64_t{0} - static_cast<uint64_t>(signedValue(a)) : unsignedValue(a);
  const bool hex = s.conversion == 'x' || s.conversion == 'X' || s.conversion == 'p';
  // The longest case, 64 bits in octal, takes 22 digits.
  char digits[32];
  auto end = std::to_chars(digits, digits + sizeof digits, value, hex ? 16 : s.conversion == 'o' ? 8 : 10).ptr;
  if (s.conversion == 'X') std::transform(digits, end, digits, [](char c) { return c >= 'a' ? c - 32 : c; });
  std::string body(digits, end);
  // For integers, the precision is the least number of digits: 42 with %.5d gives 00042.
  if (s.precision > static_cast<int>(body.size())) body.insert(0, s.precision - body.size(), '0');
  std::string_view sign = negative ? "-" : negatable && s.plus ? "+" : negatable && s.space ? " " : "";
  if (s.conversion == 'p' || (hex && s.alternate && value)) sign = s.conversion == 'X' ? "0X" : "0x";
  // As in printf, a precision switches off the filling with zeros: 5 with %08.3d gives five spaces
  // and 005.
  pad(out, s, sign, body, s.zero && s.precision < 0);
}

void formatFloating(std::string& out, const Spec& s, double value) {
  const bool upper = s.conversion >= 'A' && s.conversion <= 'Z';
  const char kind = upper ? s.conversion + 32 : s.conversion;
  std::string body;
  if (std::isnan(value)) {
    body = "nan";
  } else if (std::isinf(value)) {
    body = "inf";
  } else {
    const auto how = kind == 'f'   ? std::chars_format::fixed
                     : kind == 'e' ? std::chars_format::scientific
                     : kind == 'a' ? std::chars_format::hex
                                   : std::chars_format::general;
    // The limit keeps the longest result within `digits`: the largest double in fixed notation has
    // 309 digits, a point and at most 60 decimals, 370 characters in all.
    const int precision = s.precision < 0 ? 6 : std::min(s.precision, 60);
    char digits[400];
    const double magnitude = std::fabs(value);
    // Without a precision, %a prints as many digits as the exact value needs instead of six.
    const auto r = kind == 'a' && s.precision < 0
                       ? std::to_chars(digits, digits + sizeof digits, magnitude, how)
                       : std::to_chars(digits, digits + sizeof digits, magnitude, how, precision);
    body.assign(digits, r.ptr);
    if (kind == 'a') body.insert(0, "0x");
  }
  if (upper) std::transform(body.begin(), body.end(), body.begin(), [](char c) { return c >= 'a' ? c - 32 : c; });
  // The sign bit also tells -0.0 from 0.0, which a comparison couldn't.
  const std::string_view sign = std::signbit(value) && !std::isnan(value) ? "-" : s.plus ? "+" : s.space ? " " : "";
  pad(out, s, sign, body, s.zero && std::isfinite(value));
}

std::string textOf(const Argument& a) {
  switch (a.kind) {
    case Kind::Text: return std::string(a.text);
    case Kind::Object: return a.object ? a.object->description() : "(null)";
    // This doesn't recurse without end, since %p leads to formatInteger() and not back here.
    case Kind::Pointer: return bwFormat("%p", a.pointer);
    case Kind::Floating: return bwTextFromDouble(a.floating);
    case Kind::Signed: return std::to_string(signedValue(a));
    case Kind::Unsigned: return std::to_string(a.integer);
  }
  return {};
}

void formatOne(std::string& out, const Spec& s, const Argument& a) {
  switch (s.conversion) {
    case 'd':
    case 'i':
    case 'u':
    case 'x':
    case 'X':
    case 'o':
    case 'p': return formatInteger(out, s, a);
    case 'f':
    case 'F':
    case 'g':
    case 'G':
    case 'e':
    case 'E':
    case 'a':
    case 'A': return formatFloating(out, s, floatingValue(a));
    case 'c': return pad(out, s, "", std::string(1, static_cast<char>(signedValue(a))), false);
    // Here %s and %@ print an argument of any kind. The precision limits the text in bytes: abcdef
    // with %.3s gives abc.
    default: {
      std::string text = textOf(a);
      if (s.precision >= 0 && text.size() > static_cast<size_t>(s.precision)) text.resize(s.precision);
      return pad(out, s, "", text, false);
    }
  }
}

}  // namespace

std::string bwFormatArguments(std::string_view f, const Argument* arguments, size_t count) {
  std::string out;
  size_t next = 0, i = 0;
  // Reads '\0' beyond the end, so the parser can look ahead without checking the length each time.
  const auto at = [&](size_t k) { return k < f.size() ? f[k] : '\0'; };
  // Reads a width or precision from the digits or, for '*', from the next argument, which is thus
  // used up before the value to print. Without digits the result is 0, so a lone '.' means
  // precision 0. Capping at 2^20 after each digit keeps value * 10 from overflowing.
  const auto number = [&](int& value) {
    if (at(i) == '*') {
      value = next < count ? static_cast<int>(signedValue(arguments[next++])) : 0;
      i++;
      return;
    }
    value = 0;
    for (; at(i) >= '0' && at(i) <= '9'; i++) value = std::min(value * 10 + (f[i] - '0'), 1 << 20);
  };
  while (i < f.size()) {
    const size_t percent = std::min(f.find('%', i), f.size());
    out += f.substr(i, percent - i);
    i = percent + 1;
    if (percent == f.size()) break;
    if (at(i) == '%') {
      out += '%';
      i++;
      continue;
    }
    // If the brace is never closed, i moves to the end of the string and the loop ends without
    // printing this specification.
    if (at(i) == '{') i = std::min(f.find('}', i), f.size() - 1) + 1;  // skip a privacy marker
    Spec s;
    for (;; i++) {
      if (at(i) == '-')
        s.left = true;
      else if (at(i) == '0')
        s.zero = true;
      else if (at(i) == '+')
        s.plus = true;
      else if (at(i) == ' ')
        s.space = true;
      else if (at(i) == '#')
        s.alternate = true;
      else
        break;
    }
    number(s.width);
    // Only '*' can give a negative width, since a '-' in the string was already taken as a flag.
    // As in printf, it means left alignment.
    if (s.width < 0) s.left = true, s.width = -s.width;
    if (at(i) == '.') i++, number(s.precision);
    while (at(i) && std::string_view("hlLqjzt").find(at(i)) != std::string_view::npos) i++;
    s.conversion = at(i++);
    if (!s.conversion) break;
    // When the arguments have run out, a specification prints nothing.
    if (next < count) formatOne(out, s, arguments[next++]);
  }
  return out;
}

std::string bwTextFromDouble(double value) {
  std::string out;
  // No precision is set, so formatFloating() uses six digits: 1234567 gives 1.23457e+06.
  formatFloating(out, Spec{.conversion = 'g'}, value);
  return out;
}

bool bwTakeDouble(std::string_view& text, double& value) {
  std::string_view number = text.substr(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
  // std::from_chars accepts a minus sign, but no plus sign.
  if (number.starts_with('+')) number.remove_prefix(1);
  const char* end = number.data() + number.size();
  const auto r = std::from_chars(number.data(), end, value);
  // Nothing was read; `text` and `value` are still as the caller passed them.
  if (r.ptr == number.data()) return false;
  // std::from_chars leaves `value` unchanged here, so the sign of the exponent decides: 1e-999
  // becomes 0, and -1e999 becomes -HUGE_VAL.
  if (r.ec == std::errc::result_out_of_range) {
    const std::string_view digits(number.data(), r.ptr - number.data());
    const size_t exponent = digits.find_first_of("eE");
    const bool tiny = exponent != std::string_view::npos && digits.substr(exponent + 1).starts_with('-');
    value = std::copysign(tiny ? 0 : HUGE_VAL, digits.starts_with('-') ? -1.0 : 1.0);
  }
  text = {r.ptr, static_cast<size_t>(end - r.ptr)};
  return true;
}

double bwDoubleFromText(std::string_view text) {
  double value = 0;
  // Only the local view is shortened, not the caller's.
  return bwTakeDouble(text, value) ? value : 0;
}
