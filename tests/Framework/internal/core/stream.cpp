/*
 * Checks how x_stream_printf turns its arguments into text, with printed returning what the stream
 * collected. The format resembles that of printf but differs in floating-point output, indentation
 * and widths.
 */
#include "core/stream.h"

#include <gtest/gtest.h>

#include <cmath>

template <class... A>
static std::string printed(std::string_view format, const A&... a) {
  x_stream s;
  x_stream_printf(s, format, a...);
  return x_stream_get(s);
}

TEST(Stream, PrintsTheShortestFloatingLiteral) {
  const struct {
    double value;
    const char *usual, *coarse;  // within 1e-6 and within 1e-3
  } cases[] = {
      {0, "0.0", "0.0"},
      {3, "3.0", "3.0"},
      {0.5, "0.5", "0.5"},
      {2.0 / 3, "0.6666667", "0.6667"},
      {-2.5, "-2.5", "-2.5"},
      {1234.5678, "1234.5678", "1234.568"},
      {123456, "1.23456e5", "1.235e5"},
      {0.00001, "1e-5", "1e-5"},
      {0.001234, "0.001234", "0.001234"},
      {9.9999999, "10.0", "10.0"},
      {1e300, "1e300", "1e300"},
      {5e-310, "0", "0"},
      {HUGE_VAL, "Inf", "Inf"},
      {-HUGE_VAL, "-Inf", "-Inf"},
      {std::nan(""), "NaN", "NaN"},
  };
  for (auto& c : cases) {
    EXPECT_EQ(printed("%f", c.value), c.usual);
    EXPECT_EQ(printed("%.3g", c.value), c.coarse);
  }
  // A precision of 0 acts like none at all, so 2/3 prints just as it does with %f.
  EXPECT_EQ(printed("%.2f %.2f %.0f", 12.3456, 0.123456, 2.0 / 3), "12.35 0.123 0.6666667");
  EXPECT_EQ(printed("%F %G", HUGE_VAL, std::nan("")), "0.0 0.0");
}

TEST(Stream, PrintsIndentationAndWholeNumbers) {
  // %W uses a tab for eight columns, so 19 gives two tabs and three spaces. %w uses spaces alone,
  // and a negative count prints nothing.
  EXPECT_EQ(printed("%W|%w|%w|%w", 19u, 3, 0, -5), "\t\t   |   ||");
  EXPECT_EQ(printed("%d%% %u %x %s%c", -7, 7u, 255, "ab", 'c'), "-7% 7 ff abc");
  EXPECT_EQ(printed("%llX %llx %lu", 0xABCull, 0xabcull, 12ul), "0000000000000ABC 0000000000000abc 12");
  EXPECT_EQ(printed("%5d %", 1), "d ") << "there are no widths";
  // A conversion without an argument left prints nothing.
  EXPECT_EQ(printed("%d %d", 1), "1 ");
}
