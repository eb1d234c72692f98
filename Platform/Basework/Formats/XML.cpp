/*
 * Walks through text by the lengths that `characterLength` finds, either to check it or to append
 * it escaped. A length of 0 ends both walks.
 */
#include "Basework/Formats/XML.h"

#include <cstdint>

// The length of the first character, if it is valid UTF-8 and allowed in XML; otherwise 0.
static size_t characterLength(std::string_view s) {
  // The 0 beyond the end is neither an allowed character nor a continuation byte, so empty and
  // cut-off text give length 0.
  const auto at = [&](size_t i) { return i < s.size() ? static_cast<uint8_t>(s[i]) : 0u; };
  const uint32_t first = at(0);
  if (first < 0x80) return first >= 0x20 || first == '\t' || first == '\n' || first == '\r' ? 1 : 0;
  const size_t length = first >= 0xf0 ? 4 : first >= 0xe0 ? 3 : 2;
  uint32_t code = first & (0xff >> (length + 1));
  for (size_t i = 1; i < length; i++) {
    if ((at(i) & 0xc0) != 0x80) return 0;
    code = code << 6 | (at(i) & 0x3f);
  }
  // Refuses overlong forms, by length: C0 80 decodes to 0, but two bytes must give at least 0x80.
  static constexpr uint32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
  const bool valid = first >= 0xc0 && first < 0xf8 && code >= smallest[length] && code < 0x110000 &&
                     (code < 0xd800 || code > 0xdfff) && (code & ~1u) != 0xfffe;
  return valid ? length : 0;
}

bool bwIsXMLText(std::string_view text) {
  while (const size_t length = characterLength(text)) text.remove_prefix(length);
  // Something is left only if the walk stopped at a character that isn't allowed.
  return text.empty();
}

bool bwAppendXMLText(std::string& out, std::string_view text) {
  while (!text.empty()) {
    const size_t length = characterLength(text);
    if (!length) return false;
    switch (text[0]) {
      case '&': out += "&amp;"; break;
      case '<': out += "&lt;"; break;
      case '>': out += "&gt;"; break;
      case '"': out += "&quot;"; break;
      // A parser would turn a bare carriage return into a line feed.
      case '\r': out += "&#13;"; break;
      default: out += text.substr(0, length);
    }
    text.remove_prefix(length);
  }
  return true;
}
