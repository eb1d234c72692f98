#include "Strixel/Codes/Writer.h"

#include <zint.h>

#include <climits>
#include <memory>

namespace codes {

Modules writeSymbol(const Message& message) {
  constexpr int kSymbologies[] = {BARCODE_QRCODE, BARCODE_AZTEC, BARCODE_PDF417, BARCODE_PDF417COMP, BARCODE_CODE128};
  const std::unique_ptr<zint_symbol, void (*)(zint_symbol*)> symbol(ZBarcode_Create(), ZBarcode_Delete);
  if (!symbol) throw std::bad_alloc();
  const bool isStacked = message.kind == Message::PDF417 || message.kind == Message::CompactPDF417;
  symbol->symbology = kSymbologies[message.kind];
  symbol->input_mode = message.isText ? UNICODE_MODE : DATA_MODE;
  symbol->option_1 = message.correction - isStacked;
  symbol->option_2 = message.size;
  symbol->option_3 = message.rows;
  symbol->show_hrt = 0;
  // A length of 0 would have it look for the end of the text.
  if (message.bytes.empty() || message.bytes.size() > INT_MAX) return {.problem = "The message is empty or too long."};
  const int result = ZBarcode_Encode(symbol.get(), reinterpret_cast<const unsigned char*>(message.bytes.data()),
                                     static_cast<int>(message.bytes.size()));
  if (result >= ZINT_ERROR) return {.problem = symbol->errtxt};

  Modules modules{.width = symbol->width, .height = symbol->rows};
  for (int y = 0; y < modules.height; y++)
    for (int x = 0; x < modules.width; x++) modules.dark.push_back(symbol->encoded_data[y][x / 8] >> (x % 8) & 1);
  return modules;
}

}  // namespace codes
