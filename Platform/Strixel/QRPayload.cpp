// A payload consists of segments. Each has a mode, a character count and that many characters (ISO/IEC 18004, 7.4).
#include "Strixel/QRPayload.h"

#include <iconv.h>

#include <algorithm>
#include <array>
#include <string_view>

namespace codes {
namespace {

enum Mode : unsigned {
  kEnd = 0,
  kNumeric = 1,
  kAlphanumeric = 2,
  kStructuredAppend = 3,
  kBytes = 4,
  kGS1 = 5,
  kECI = 7,
  kKanji = 8,
  kApplication = 9,
  kHanzi = 13,
};

// Encodings by their ECI numbers, as iconv names them.
constexpr const char* kEncodings[] = {
    "CP437",       "ISO-8859-1",  "CP437",      "ISO-8859-1",  "ISO-8859-2",  "ISO-8859-3",
    "ISO-8859-4",  "ISO-8859-5",  "ISO-8859-6", "ISO-8859-7",  "ISO-8859-8",  "ISO-8859-9",
    "ISO-8859-10", "ISO-8859-11", nullptr,      "ISO-8859-13", "ISO-8859-14", "ISO-8859-15",
    "ISO-8859-16", nullptr,       "CP932",      "CP1250",      "CP1251",      "CP1252",
    "CP1256",      "UTF-16BE",    "UTF-8",      "ASCII",       "BIG5",        "GB18030",
    "EUC-KR",      "GBK",         "GB18030",    "UTF-16LE",    "UTF-32BE",    "UTF-32LE"};
constexpr const char* kAnyBytes = "ISO-8859-1";

// The bits of a count, for versions up to 9, up to 26, and the rest.
using CountBits = std::array<int, 3>;
constexpr CountBits kNumericCount{10, 12, 14}, kAlphanumericCount{9, 11, 13}, kByteCount{8, 16, 16},
    kPairCount{8, 10, 12};

// Characters of two bytes, packed into 13 bits from two ranges of their encoding.
struct PairSet {
  const char* encoding;
  unsigned rowLength, firstRangeSize, firstOffset, secondOffset;
};
constexpr PairSet kKanjiSet{"CP932", 0xC0, 0x1F00, 0x8140, 0xC140}, kHanziSet{"GB18030", 0x60, 0x0A00, 0xA1A1, 0xA6A1};

std::optional<std::string> inUTF8(std::string bytes, const char* encoding) {
  const iconv_t converter = iconv_open("UTF-8", encoding);
  if (converter == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
  std::string text(4 * bytes.size(), 0);
  char *from = bytes.data(), *to = text.data();
  size_t left = bytes.size(), room = text.size();
  const bool converted = iconv(converter, &from, &left, &to, &room) != static_cast<size_t>(-1);
  iconv_close(converter);
  text.resize(text.size() - room);
  return converted ? std::optional(text) : std::nullopt;
}

// Many Japanese QR codes contain Shift JIS without declaring it by an ECI. A single accented letter of Latin-1 may look
// like a Japanese character, too, so this requires several in a row.
bool looksLikeShiftJIS(const std::string& bytes) {
  int wide = 0, narrow = 0;  // consecutive characters of two bytes, and of one
  for (size_t i = 0; i < bytes.size() && wide < 2 && narrow < 3; i++) {
    const auto byte = static_cast<uint8_t>(bytes[i]);
    const bool isNarrow = byte >= 0xA1 && byte <= 0xDF;  // half-width katakana
    narrow = isNarrow ? narrow + 1 : 0;
    if (byte < 0x80) wide = 0;
    if (byte < 0x80 || isNarrow) continue;
    i++;
    wide += byte < 0xA0;  // Latin-1 has no letters below 0xA0
  }
  return wide >= 2 || narrow >= 3;
}

class Parser {
 public:
  Parser(std::span<const uint8_t> payload, int version, const char* encoding)
      : payload_(payload), sizeClass_((version > 9) + (version > 26)), encoding_(encoding), unnamed_(encoding) {}

  std::optional<std::string> text() {
    // A full symbol needs no terminator.
    while (!broken_ && bitsLeft() >= 4)
      if (const unsigned mode = take(4); mode != kEnd)
        segment(mode);
      else
        break;
    convertPending(encoding_);
    return broken_ ? std::nullopt : std::optional(text_);
  }

 private:
  size_t bitsLeft() const { return 8 * payload_.size() - position_; }

  unsigned take(size_t bits) {
    broken_ |= bits > bitsLeft();
    unsigned value = 0;
    for (; bits && !broken_; bits--, position_++)
      value = value << 1 | (payload_[position_ / 8] >> (7 - position_ % 8) & 1);
    return value;
  }
  unsigned takeCount(const CountBits& bits) { return take(bits[sizeClass_]); }

  void segment(unsigned mode) {
    switch (mode) {
      case kNumeric: pending_ += groups(takeCount(kNumericCount), "0123456789", {4, 7, 10}); break;
      case kAlphanumeric:
        pending_ += withSeparators(
            groups(takeCount(kAlphanumericCount), "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ $%*+-./:", {6, 11}));
        break;
      case kBytes:
        for (unsigned count = takeCount(kByteCount); count && !broken_; count--) pending_ += static_cast<char>(take(8));
        break;
      case kKanji: pairs(kKanjiSet); break;
      case kHanzi:
        broken_ |= take(4) != 1;  // subset 1, GB 2312, is the only one
        pairs(kHanziSet);
        break;
      case kECI: changeEncoding(); break;
      case kStructuredAppend:
        take(16);  // the symbol's index in a message of several symbols, their number, and a parity byte
        break;
      case kApplication: take(8); [[fallthrough]];
      case kGS1: hasFields_ = true; break;
      default: broken_ = true;
    }
  }

  // Reads characters in groups, each of which is packed into one number. `bits` has its size for one
  // character, for two, and so on.
  std::string groups(size_t count, std::string_view alphabet, std::initializer_list<size_t> bits) {
    std::string characters(count, 0);
    for (size_t first = 0; first < count && !broken_; first += bits.size()) {
      const size_t length = std::min(bits.size(), count - first);
      size_t value = take(bits.begin()[length - 1]);
      for (size_t i = length; i--; value /= alphabet.size()) characters[first + i] = alphabet[value % alphabet.size()];
      broken_ |= value != 0;
    }
    return characters;
  }

  // In FNC1 mode, "%" stands for the separator of fields (GS), and "%%" for itself.
  std::string withSeparators(std::string characters) const {
    for (size_t i = 0; hasFields_ && (i = characters.find('%', i)) != characters.npos; i++)
      if (characters[i + 1] == '%')
        characters.erase(i, 1);
      else
        characters[i] = '\x1d';
    return characters;
  }

  void pairs(const PairSet& set) {
    convertPending(encoding_);
    for (unsigned count = takeCount(kPairCount); count && !broken_; count--) {
      const unsigned packed = take(13), value = packed / set.rowLength << 8 | packed % set.rowLength;
      const unsigned code = value + (value < set.firstRangeSize ? set.firstOffset : set.secondOffset);
      pending_ += {static_cast<char>(code >> 8), static_cast<char>(code)};
    }
    convertPending(set.encoding);
  }

  void changeEncoding() {
    convertPending(encoding_);
    size_t bytes = 1;  // the ECI number has one more byte for each 1 that it begins with
    while (bytes <= 3 && take(1)) bytes++;
    broken_ |= bytes > 3;
    const unsigned number = take(7 * bytes);
    encoding_ = number < std::size(kEncodings) && kEncodings[number] ? kEncodings[number] : kAnyBytes;
  }

  // Converts the collected bytes to UTF-8. That isn't done segment by segment, because a writer may change the mode
  // within a character of several bytes.
  void convertPending(const char* encoding) {
    if (pending_.empty()) return;
    auto converted = inUTF8(pending_, encoding);
    if (!converted && encoding == unnamed_ && looksLikeShiftJIS(pending_))
      converted = inUTF8(pending_, kKanjiSet.encoding);
    text_ += converted ? *converted : inUTF8(pending_, kAnyBytes).value_or("");
    pending_.clear();
  }

  const std::span<const uint8_t> payload_;
  const int sizeClass_;
  const char* encoding_;
  const char* const unnamed_;  // the encoding of payloads that don't declare one by an ECI
  size_t position_ = 0;
  bool broken_ = false, hasFields_ = false;
  std::string pending_, text_;
};

}  // namespace

std::optional<std::string> textOfQRPayload(std::span<const uint8_t> payload, int version, const char* defaultEncoding) {
  if (version < 1 || version > 40) return std::nullopt;
  return Parser(payload, version, defaultEncoding).text();
}

}  // namespace codes
