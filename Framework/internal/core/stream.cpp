/*
 * Prints formatted text for programs and dumps, parsing the format itself. `x_stream_print` copies
 * plain text and hands each known conversion with one argument to `printed`, which leaves integers
 * and text to `bwFormatArguments` and sends numbers for "%f", "%g" and their capitals to
 * `x_dtostr_`. That function stops adding digits as soon as the rest is within the tolerance.
 */
#include "core/stream.h"

#include <algorithm>
#include <cmath>

// A negative n divides by the positive power, because 10^n is exact in a double up to n = 22,
// while 10^-n is not.
static double pow_10(int n) {
  static constexpr double up[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10,
                                  1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21,
                                  1e22, 1e23, 1e24, 1e25, 1e26, 1e27, 1e28, 1e29, 1e30, 1e31, 1e32};
  double result = 1;
  for (; n > 32; n -= 32) result *= 1e32;
  for (; n < -32; n += 32) result *= 1e-32;
  return n < 0 ? result / up[-n] : result * up[n];
}

std::string x_dtostr_(double value, double tolerance, bool bareWholes) {
  if (std::isnan(value)) return "NaN";
  std::string out = value < 0 ? "-" : "";
  double v = std::fabs(value);
  if (std::isinf(v)) return out + "Inf";
  if (std::fpclassify(v) == FP_SUBNORMAL) return out + "0";

  double t = tolerance > 0 ? tolerance : 1e-6;
  int exponent = 0;
  if (v > 0) {
    if (v < 0.01 || v > 100) {
      int binary;
      // Estimates the decimal exponent as the binary one times log10(2). The loops below correct
      // it: 999 gives 10 * 0.301, rounded to 3, and the mantissa 0.999 then becomes 9.99 with
      // exponent 2.
      std::frexp(v, &binary);
      exponent = static_cast<int>(std::round(binary * 0.3010299956639811));
    }
    double mantissa = v * pow_10(-exponent);
    for (; mantissa + t / 2 >= 10; exponent++) mantissa /= 10;
    // Half the tolerance counts because it is added before printing: a mantissa of 0.9999999 stays
    // as it is and prints as 1.
    for (; mantissa + t / 2 < 1; exponent--) mantissa *= 10;
    if (std::abs(exponent) < 4) {
      // Small numbers in fixed notation get a finer tolerance, so that leading zeros cost no
      // digits: 0.00123456789 has exponent -3, t becomes 1e-9, and 0.001234568 is printed.
      t = std::min(t, t * pow_10(exponent));
      exponent = 0;
    } else {
      v = mantissa;
    }
  }
  const double rounded = v + t / 2;
  const double whole = std::floor(rounded);
  out += whole > t ? std::to_string(static_cast<uint64_t>(whole)) : "0";
  double fraction = rounded - whole;
  if (fraction > t) {
    out += '.';
    // Both sides grow tenfold for each digit. For 0.25, t starts at 1e-7; after two digits the
    // rest is 0.000005 against 0.00001, and the loop ends.
    do {
      fraction *= 10;
      t *= 10;
      const int digit = static_cast<int>(fraction);
      out += static_cast<char>('0' + digit);
      fraction -= digit;
    } while (t < fraction);
  } else if (exponent == 0 && !bareWholes) {
    // With an exponent this isn't needed: 5e-5 is a floating-point literal already.
    out += ".0";
  }
  return exponent ? out + "e" + std::to_string(exponent) : out;
}

static double numberOf(const BWFormatArgument& a) {
  using Kind = BWFormatArgument::Kind;
  return a.kind == Kind::Floating   ? a.floating
         : a.kind == Kind::Signed   ? static_cast<double>(static_cast<int64_t>(a.integer))
         : a.kind == Kind::Unsigned ? static_cast<double>(a.integer)
                                    : 0;
}

static std::string printed(char conversion, bool wide, double tolerance, const BWFormatArgument& a) {
  const double number = numberOf(a);
  const auto columns = [&](double most) { return static_cast<size_t>(std::clamp(number, 0.0, most)); };
  switch (conversion) {
    case 'd': return bwFormatArguments("%d", &a, 1);
    case 'u': return bwFormatArguments("%u", &a, 1);
    case 'x': return bwFormatArguments(wide ? "%016x" : "%x", &a, 1);
    case 'X': return bwFormatArguments(wide ? "%016X" : "%X", &a, 1);
    case 'c': return bwFormatArguments("%c", &a, 1);
    case 's': return bwFormatArguments("%s", &a, 1);
    case 'a': return bwFormatArguments("%a", &a, 1);
    case 'f':
    case 'g': return x_dtostr_(number, tolerance);
    case 'F':
    case 'G': return x_dtostr_(std::isfinite(number) ? number : 0, tolerance);
    case 'w': return std::string(columns(256), ' ');
    // A tab stands for 8 columns: 19 gives two tabs and three spaces.
    case 'W': return std::string(columns(248 * 8 + 7) / 8, '\t') + std::string(columns(248 * 8 + 7) % 8, ' ');
    default: return "";
  }
}

void x_stream_print(x_stream& s, std::string_view format, const BWFormatArgument* arguments, size_t count) {
  size_t next = 0;
  while (!format.empty()) {
    const size_t percent = std::min(format.find('%'), format.size());
    s.text += format.substr(0, percent);
    format.remove_prefix(std::min(percent + 1, format.size()));
    const auto take = [&] {
      const char c = format.empty() ? '\0' : format[0];
      format.remove_prefix(format.empty() ? 0 : 1);
      return c;
    };
    char c = take();
    int precision = 0;
    if (c == '.')
      for (c = take(); c >= '0' && c <= '9'; c = take()) precision = std::min(precision * 10 + (c - '0'), 400);
    int longs = 0;
    for (; c == 'l'; c = take()) longs++;
    // An unknown conversion, or one with no argument left, prints nothing and uses up no argument.
    if (c == '%')
      s.text += c;
    else if (c && std::string_view("duxXcsafgFGwW").find(c) != std::string_view::npos && next < count)
      s.text += printed(c, longs == 2, precision > 0 ? pow_10(-precision) : 1e-6, arguments[next++]);
  }
}
