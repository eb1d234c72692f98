/*
 * Turns a message into one row of dark and light modules of a Code 128 symbol. The bytes are first
 * reduced to one per letter; then a search from the end of the text finds the least number of
 * codes, and a walk from the start reads the codes off its table. The checksum and the stop code
 * are added last, since the checksum covers the start code and everything after it. An unsuitable
 * message yields a problem instead of modules.
 */
#include "Strixel/Codes/Code128.h"

#include <algorithm>
#include <optional>

namespace codes {
namespace {

// Three sets give the codes their meanings: A has capitals and control characters, B has capitals and small letters,
// C has pairs of digits.
enum Set { A, B, C };
// Both tables are indexed by Set. 101 and 100 occur in both: they mean the upper half in their own
// set and a switch in the others, so a switch to the current set must not be written.
constexpr int kSets = 3, kSwitchTo[] = {101, 100, 99}, kUpperHalf[] = {101, 100}, kStart = 103, kStop = 106;

// Bars and gaps in turn, as wide as the digits say.
constexpr const char* kWidths[] = {
    "212222", "222122", "222221", "121223", "121322", "131222", "122213", "122312", "132212", "221213", "221312",
    "231212", "112232", "122132", "122231", "113222", "123122", "123221", "223211", "221132", "221231", "213212",
    "223112", "312131", "311222", "321122", "321221", "312212", "322112", "322211", "212123", "212321", "232121",
    "111323", "131123", "131321", "112313", "132113", "132311", "211313", "231113", "231311", "112133", "112331",
    "132131", "113123", "113321", "133121", "313121", "211331", "231131", "213113", "213311", "213131", "311123",
    "311321", "331121", "312113", "312311", "332111", "314111", "221411", "431111", "111224", "111422", "121124",
    "121421", "141122", "141221", "112214", "112412", "122114", "122411", "142112", "142211", "241211", "221114",
    "413111", "241112", "134111", "111242", "121142", "121241", "114212", "124112", "124211", "411212", "421112",
    "421211", "212141", "214121", "412121", "111143", "111341", "131141", "114113", "114311", "411113", "411311",
    "113141", "114131", "311141", "411131", "211412", "211214", "211232", "2331112"};

bool isDigit(uint8_t c) { return c >= '0' && c <= '9'; }

class Encoder {
 public:
  // The extra row, for the place after the last letter, stays 0 and ends the recursion.
  explicit Encoder(const std::vector<uint8_t>& text) : text_(text), left_((text.size() + 1) * kSets) {
    // Backwards, because lengthBy reads the rows one and two places further on.
    for (size_t i = text.size(); i-- > 0;)
      for (const Set from : {A, B, C}) left(i, from) = lengthBy(i, from, best(i, from));
  }

  std::vector<int> codes() {
    // On a tie the earliest in the list wins: "123" takes three codes after any start, so B is
    // chosen.
    const Set first = std::min({B, A, C}, [this](Set a, Set b) { return left(0, a) < left(0, b); });
    std::vector<int> codes{kStart + first};
    Set set = first;
    for (size_t i = 0; i < text_.size(); i += set == C ? 2 : 1) {
      const Set next = best(i, set);
      if (next != set) codes.push_back(kSwitchTo[next]);
      set = next;
      const uint8_t c = text_[i], low = c & 127;
      if (set != C && c != low) codes.push_back(kUpperHalf[set]);
      // "42" in C gives 42, "A" gives 65 - 32 = 33, and a line feed in A gives 10 + 64 = 74.
      codes.push_back(set == C ? 10 * (c - '0') + text_[i + 1] - '0' : low < ' ' ? low + 64 : low - ' ');
    }
    return codes;
  }

 private:
  // The least number of codes from a place on, after those of some set.
  int& left(size_t i, Set set) { return left_[i * kSets + set]; }
  int lengthBy(size_t i, Set from, Set by) {
    // Nothing is added to this, so it can't overflow: each letter fits A or B, and best finds a
    // finite length.
    constexpr int kNever = 1 << 30;
    const uint8_t c = text_[i], low = c & 127;
    const bool has = by == A   ? low < 96
                     : by == B ? low >= ' '
                               : isDigit(c) && i + 1 < text_.size() && isDigit(text_[i + 1]);
    return has ? (by != from) + 1 + (c != low) + left(i + (by == C ? 2 : 1), by) : kNever;
  }
  Set best(size_t i, Set from) {
    // `from` comes first so that a tie doesn't cause a switch.
    return std::min({from, A, B, C}, [&](Set a, Set b) { return lengthBy(i, from, a) < lengthBy(i, from, b); });
  }

  const std::vector<uint8_t>& text_;
  std::vector<int> left_;
};

// As the code has it: a byte for each letter.
std::optional<std::vector<uint8_t>> lettersOf(const Message& message) {
  const std::string_view bytes = message.bytes;
  std::vector<uint8_t> letters;
  for (size_t i = 0; i < bytes.size(); i++) {
    auto c = static_cast<uint8_t>(bytes[i]);
    if (message.isText && c >= 0x80) {
      const auto next = static_cast<uint8_t>(i + 1 < bytes.size() ? bytes[++i] : 0);
      // A sequence cut off at the end has next = 0 and fails here too.
      if ((c != 0xc2 && c != 0xc3) || (next & 0xc0) != 0x80) return std::nullopt;
      // The cast drops the high bits: c3 a9 becomes e9.
      c = static_cast<uint8_t>(c << 6 | (next & 0x3f));
    }
    letters.push_back(c);
  }
  return letters;
}

}  // namespace

Modules writeCode128(const Message& message) {
  constexpr size_t kMostLetters = 256;
  if (message.bytes.empty()) return {.problem = "The message is empty."};
  const auto letters = lettersOf(message);
  if (!letters) return {.problem = "The message has a character that is not in ISO 8859-1."};
  // Counts letters after conversion, not the bytes of the message.
  if (letters->size() > kMostLetters) return {.problem = "The message is too long."};

  std::vector<int> codes = Encoder(*letters).codes();
  // For "1234" the codes are 105, 12, 34, and the sum is (105 + 1 · 12 + 2 · 34) % 103 = 82.
  int sum = codes[0];
  for (size_t i = 1; i < codes.size(); i++) sum = (sum + static_cast<int>(i) * codes[i]) % kStart;
  codes.push_back(sum % kStart);
  codes.push_back(kStop);
  Modules modules{.height = 1};
  // Even places in a width string are bars. The stop code has seven widths, so the row ends with a
  // bar; no white margin is included.
  for (const int code : codes)
    for (const char* width = kWidths[code]; *width; width++)
      modules.dark.insert(modules.dark.end(), static_cast<size_t>(*width - '0'), (width - kWidths[code]) % 2 == 0);
  modules.width = static_cast<int>(modules.dark.size());
  return modules;
}

}  // namespace codes
