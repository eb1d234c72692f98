/*
 * Turns a code point into one to four bytes of UTF-8.
 */
#pragma once
#include <cstdint>
#include <string>

// Appends a Unicode code point.
inline void bwAppendUTF8(std::string& text, uint32_t code) {
  const int more = code < 0x80 ? 0 : code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
  constexpr uint8_t kLeads[] = {0, 0xC0, 0xE0, 0xF0};
  // 0x20AC has `more` = 2 and gives E2, 82, AC.
  text += static_cast<char>(kLeads[more] | code >> 6 * more);
  for (int i = more; i-- > 0;) text += static_cast<char>(0x80 | (code >> 6 * i & 0x3F));
}
