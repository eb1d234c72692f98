#include "Strixel/Codes/Writer.h"

#include <zint.h>

#include <algorithm>
#include <climits>
#include <memory>

namespace codes {

// Whether an Aztec code would lose a group separator, because it is encoded as FNC1. At the start, or after one letter
// or two digits there, FNC1 declares the message's format, and readers leave it out.
static bool beginsWithSeparator(std::string_view bytes) {
  const size_t place = bytes.find('\x1d');
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  const auto isLetter = [](char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; };
  return place == 0 || (place == 1 && isLetter(bytes[0])) || (place == 2 && isDigit(bytes[0]) && isDigit(bytes[1]));
}

Modules writeSymbol(const Message& message) {
  constexpr int kSymbologies[] = {BARCODE_QRCODE, BARCODE_AZTEC, BARCODE_PDF417, BARCODE_PDF417COMP, BARCODE_CODE128};
  const std::unique_ptr<zint_symbol, void (*)(zint_symbol*)> symbol(ZBarcode_Create(), ZBarcode_Delete);
  if (!symbol) throw std::bad_alloc();
  const bool isStacked = message.kind == Message::PDF417 || message.kind == Message::CompactPDF417;
  symbol->symbology = kSymbologies[message.kind];
  symbol->input_mode = message.isText ? UNICODE_MODE : DATA_MODE;
  // Zint would use other encodings by itself. Most codes don't tell which, so readers would have to guess.
  constexpr int kUTF8 = 26;
  const auto isASCII = [](char c) { return static_cast<unsigned char>(c) < 0x80; };
  const bool isPlain = std::ranges::all_of(message.bytes, isASCII);
  // With accents in every third letter, Zint 2.11 writes 62 of 40,000 Code 128 messages wrongly.
  if (message.kind == Message::Code128 && !isPlain)
    return {.problem = "The message has a character that is not in ASCII."};
  if (message.isText && !isPlain) symbol->eci = kUTF8;
  symbol->option_1 = message.correction - isStacked;
  symbol->option_2 = message.size;
  symbol->option_3 = message.rows;
  symbol->show_hrt = 0;
  // With a length of 0, Zint would search for a terminating zero.
  if (message.bytes.empty() || message.bytes.size() > INT_MAX) return {.problem = "The message is empty or too long."};
  if (message.kind == Message::Aztec && beginsWithSeparator(message.bytes))
    return {.problem = "An Aztec code can't begin with a group separator."};
  const int result = ZBarcode_Encode(symbol.get(), reinterpret_cast<const unsigned char*>(message.bytes.data()),
                                     static_cast<int>(message.bytes.size()));
  if (result >= ZINT_ERROR) return {.problem = symbol->errtxt};

  Modules modules{.width = symbol->width, .height = symbol->rows};
  for (int y = 0; y < modules.height; y++)
    for (int x = 0; x < modules.width; x++) modules.dark.push_back(symbol->encoded_data[y][x / 8] >> (x % 8) & 1);
  return modules;
}

}  // namespace codes
