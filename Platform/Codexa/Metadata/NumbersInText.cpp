/*
 * Scans the text from left to right and lets from_chars read each number and tell where to go on.
 */
#include "Codexa/Metadata/NumbersInText.h"

#include <charconv>

std::vector<double> LXNumbersInText(std::string_view text, bool whole) {
  const auto isDigit = [&](size_t i) { return i < text.size() && text[i] >= '0' && text[i] <= '9'; };
  const auto begins = [&](size_t i) {
    return isDigit(i) || (!whole && i < text.size() && text[i] == '.' && isDigit(i + 1));
  };
  std::vector<double> numbers;
  for (size_t i = 0; i < text.size();) {
    // A minus behind a digit marks a range: "24-70" gives 24 and 70.
    const bool isNegative = text[i] == '-' && !(i && isDigit(i - 1)) && begins(i + 1);
    if (!isNegative && !begins(i)) {
      i++;
      continue;
    }
    // In "1/200", the 1 is already stored and becomes 0.005; in "f/2.8", no digit precedes the
    // slash. A divisor of 0 gives 0.
    const bool divides = i > 1 && text[i - 1] == '/' && isDigit(i - 2);
    double value = 0;
    // With `whole`, from_chars may see no more than the digits, or it would take "2.3" for one
    // number.
    size_t end = i;
    while (whole && isDigit(end + isNegative)) end++;
    const char* last = text.data() + (whole ? end + isNegative : text.size());
    i = static_cast<size_t>(std::from_chars(&text[i], last, value).ptr - text.data());
    if (divides)
      numbers.back() = value ? numbers.back() / value : 0;
    else
      numbers.push_back(value);
  }
  return numbers;
}
