/*
 * Reads and writes Exif texts behind their 8-byte character code. Reading picks the decoder by
 * that code; writing uses ASCII when the text allows it and UTF-16 otherwise. Only the UTF-16
 * units depend on the byte order, so they are all that is swapped for a file of the other order.
 */
#include "Codexa/Metadata/Notes.h"

#include <algorithm>

#include "Basework/Formats/UTF8.h"
#include "Codexa/Metadata/FileTexts.h"

namespace {

// The lengths are given because the codes contain zeroes, at which a plain literal would end.
constexpr std::string_view kASCII("ASCII\0\0\0", 8), kUnicode("UNICODE\0", 8), kUntold("\0\0\0\0\0\0\0\0", 8);
constexpr uint32_t kNoLetter = 0xFFFD;
// The upper 6 of 16 bits tell the halves of a surrogate pair: 0xD800 to 0xDBFF come first, 0xDC00
// to 0xDFFF second.
constexpr bool isFirstOfTwo(uint32_t unit) { return unit >> 10 == 0xD800 >> 10; }
constexpr bool isSecondOfTwo(uint32_t unit) { return unit >> 10 == 0xDC00 >> 10; }

bool isText(std::string_view bytes) {
  return std::ranges::none_of(
      bytes, [](char c) { return static_cast<uint8_t>(c) < ' ' && c != '\n' && c != '\r' && c != '\t'; });
}

}  // namespace

std::string LXTextOfUTF16(std::span<const uint8_t> bytes, bool bigEndian) {
  const size_t count = bytes.size() / 2;
  // Gives 0 past the end, so the loop may look at the unit behind the last one.
  const auto unit = [&](size_t i) -> uint32_t {
    return i < count ? bytes[2 * i + !bigEndian] << 8 | bytes[2 * i + bigEndian] : 0;
  };
  std::string text;
  for (size_t i = 0; i < count && unit(i); i++) {
    uint32_t code = unit(i);
    // 0xD83D and 0xDE00 give 0x10000 + (0x3D << 10 | 0x200) = 0x1F600. A half without its partner
    // becomes kNoLetter.
    if (isFirstOfTwo(code) && isSecondOfTwo(unit(i + 1)))
      code = 0x10000 + ((code & 0x3FF) << 10 | (unit(++i) & 0x3FF));
    else if (isFirstOfTwo(code) || isSecondOfTwo(code))
      code = kNoLetter;
    bwAppendUTF8(text, code);
  }
  return text;
}

std::optional<std::string> LXTextOfNote(std::span<const uint8_t> note, bool bigEndian) {
  const std::string_view all(reinterpret_cast<const char*>(note.data()), note.size());
  const std::string_view letters = all.substr(0, kASCII.size());
  std::string text;
  if (letters == kUnicode) {
    text = LXTextOfUTF16(note.subspan(letters.size()), bigEndian);
  } else if (letters == kASCII || letters == kUntold) {
    std::string_view bytes = all.substr(letters.size());
    bytes = bytes.substr(0, bytes.find_last_not_of('\0') + 1);
    if (!isText(bytes)) return std::nullopt;
    text = LXTextInUTF8(bytes);
  } else {
    return std::nullopt;
  }
  // For a text of nothing but blanks, npos + 1 is 0, which leaves it empty.
  text.resize(text.find_last_not_of(' ') + 1);
  return text;
}

std::vector<uint8_t> LXNoteWithText(std::string_view text, bool bigEndian) {
  std::vector<uint8_t> note;
  const bool plain = std::ranges::all_of(text, [](char c) { return static_cast<uint8_t>(c) < 0x80; });
  for (const char c : plain ? kASCII : kUnicode) note.push_back(static_cast<uint8_t>(c));
  if (plain) {
    note.insert(note.end(), text.begin(), text.end());
    return note;
  }
  const auto put = [&](uint32_t unit) {
    note.push_back(static_cast<uint8_t>(bigEndian ? unit >> 8 : unit));
    note.push_back(static_cast<uint8_t>(bigEndian ? unit : unit >> 8));
  };
  for (size_t i = 0; i < text.size();) {
    const auto lead = static_cast<uint8_t>(text[i++]);
    const int more = lead < 0xC0 ? 0 : lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    // Keeps the lead byte's share of the code: the lowest 5, 4 or 3 bits when 1, 2 or 3 bytes
    // follow.
    uint32_t code = lead & (more ? 0x3F >> more : 0x7F);
    for (int n = 0; n < more && i < text.size(); n++) code = code << 6 | (text[i++] & 0x3F);
    // Splits 0x1F600 into 0xD83D, written here, and 0xDC00 + 0x200 = 0xDE00, left for the next
    // line.
    if (code >= 0x10000) put(0xD800 + ((code - 0x10000) >> 10 & 0x3FF)), code = 0xDC00 + (code & 0x3FF);
    put(code);
  }
  return note;
}

void LXTurnNote(std::vector<uint8_t>& note) {
  if (!std::string_view(reinterpret_cast<const char*>(note.data()), note.size()).starts_with(kUnicode)) return;
  // Starts behind the character code, which is the same in both byte orders. An odd last byte
  // stays as it is.
  for (size_t i = kUnicode.size(); i + 2 <= note.size(); i += 2) std::swap(note[i], note[i + 1]);
}
