// Finds and reads QR symbols with ZXing.
#define ZX_USE_UTF8
#include <ZXing/ReadBarcode.h>

#include "Basework/Export.h"
#include "Strixel/Codes/QRFormat.h"

namespace codes {
namespace {

// Nothing else gives the code words as they stand in the symbol.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
const std::vector<uint8_t>& codeWordsOf(const ZXing::Result& result) { return result.rawBytes(); }
#pragma GCC diagnostic pop

std::array<Point, 4> cornersOf(const ZXing::Result& result) {
  const auto point = [](ZXing::PointI p) { return Point{static_cast<float>(p.x), static_cast<float>(p.y)}; };
  const ZXing::Position& p = result.position();
  std::array corners{point(p.topLeft()), point(p.bottomLeft()), point(p.bottomRight()), point(p.topRight())};
  if (result.isMirrored()) std::swap(corners[1], corners[3]);
  return corners;
}

std::vector<QRSymbol> darkOnLight(const Pixels& pixels) {
  const ZXing::ImageView view(pixels.gray, pixels.width, pixels.height, ZXing::ImageFormat::Lum,
                              static_cast<int>(pixels.rowBytes));
  auto hints = ZXing::DecodeHints().setFormats(ZXing::BarcodeFormat::QRCode).setTryRotate(false);
  ZXing::Results results = ZXing::ReadBarcodes(view, hints);
  // The data of a large symbol may look like too many finder patterns. Alone in its picture it needs no search.
  if (results.empty()) results = ZXing::ReadBarcodes(view, hints.setIsPure(true).setTryDownscale(false));

  std::vector<QRSymbol> symbols;
  for (const ZXing::Result& result : results) {
    const size_t level = kLevels.find(result.ecLevel());
    if (!result.isValid() || level == kLevels.npos) continue;
    QRSymbol symbol{.corners = cornersOf(result), .level = static_cast<int>(level), .payload = codeWordsOf(result)};
    symbol.version = versionHolding(symbol.payload.size(), symbol.level);
    symbol.mask = maskOf(symbol, pixels);
    symbols.push_back(std::move(symbol));
  }
  return symbols;
}

std::vector<QRSymbol> lightOnDark(const Pixels& pixels) {
  const size_t width = pixels.width, height = pixels.height;
  std::vector<uint8_t> inverted(width * height);
  for (size_t y = 0; y < height; y++) {
    const uint8_t* row = pixels.gray + y * pixels.rowBytes;
    std::transform(row, row + width, &inverted[y * width], [](uint8_t v) { return 255 - v; });
  }
  return darkOnLight({inverted.data(), pixels.width, pixels.height, width});
}

std::vector<QRSymbol> findQRSymbols(const Pixels& pixels) {
  if (std::min(pixels.width, pixels.height) < modulesAcross(1)) return {};
  std::vector<QRSymbol> symbols = darkOnLight(pixels);
  return symbols.empty() ? lightOnDark(pixels) : symbols;
}

}  // namespace
}  // namespace codes

extern "C" BW_EXPORT const codes::Module strixel_module = {.qrSymbols = &codes::findQRSymbols};
