// Reads symbols with ZXing.
#include "Strixel/Codes/Reader.h"

#define ZX_USE_UTF8
#include <ZXing/ReadBarcode.h>

#include "Strixel/Codes/Finders.h"
#include "Strixel/Codes/QRFormat.h"

namespace codes {
namespace {

// rawBytes() is deprecated, but nothing else returns the symbol's codewords.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
const std::vector<uint8_t>& codeWordsOf(const ZXing::Result& result) { return result.rawBytes(); }
#pragma GCC diagnostic pop

std::array<Point, 4> cornersOf(const ZXing::Result& result) {
  const auto point = [](ZXing::PointI p) { return Point{static_cast<float>(p.x), static_cast<float>(p.y)}; };
  const ZXing::Position& p = result.position();
  std::array corners{point(p.topLeft()), point(p.bottomLeft()), point(p.bottomRight()), point(p.topRight())};
  // The corners go top left, down, far, across, which is the order maskOf() expects. Swapping the
  // second and the fourth exchanges columns and rows, so that format bits are looked up at the
  // right modules of a mirrored symbol.
  if (result.isMirrored()) std::swap(corners[1], corners[3]);
  return corners;
}

std::vector<QRSymbol> read(const Pixels& pixels, const Print& print, bool isAlone) {
  // Hands ZXing the print as 0 for black and 255 for white. With BoolCast it takes these as they
  // are instead of finding a threshold of its own.
  Picture bytes(print.width, print.height);
  for (int y = 0; y < print.height; y++)
    for (int x = 0; x < print.width; x++) bytes.row(y)[x] = print.isBlack(x, y) ? 0 : 255;
  const ZXing::ImageView view(bytes.gray.get(), print.width, print.height, ZXing::ImageFormat::Lum);
  const auto hints = ZXing::DecodeHints()
                         .setFormats(ZXing::BarcodeFormat::QRCode)
                         .setBinarizer(ZXing::Binarizer::BoolCast)
                         .setTryRotate(false)
                         .setTryDownscale(false)
                         .setIsPure(isAlone);
  std::vector<QRSymbol> symbols;
  for (const ZXing::Result& result : ZXing::ReadBarcodes(view, hints)) {
    // The position in kLevels serves as the index into the tables by level, which npos could not.
    const size_t level = kLevels.find(result.ecLevel());
    if (!result.isValid() || level == kLevels.npos) continue;
    QRSymbol symbol{.corners = cornersOf(result), .level = static_cast<int>(level), .payload = codeWordsOf(result)};
    // The order matters: the version follows from payload size and level, and maskOf() needs
    // corners, level and version. It gets the gray pixels, not the print.
    symbol.version = versionHolding(symbol.payload.size(), symbol.level);
    symbol.mask = maskOf(symbol, pixels);
    symbols.push_back(std::move(symbol));
  }
  return symbols;
}

}  // namespace

std::vector<QRSymbol> readSymbols(const Pixels& pixels) {
  // ZXing tries all combinations of finder patterns, which takes too long if there are many.
  constexpr size_t kMostFinders = 24;
  const Print print = printsIn(pixels)[kDark];
  // Too many finders give the same empty result as no symbol, so the caller goes on to other sizes
  // or to readLoneSymbol(), which has no such limit.
  return findersIn(print).size() <= kMostFinders ? read(pixels, print, false) : std::vector<QRSymbol>();
}

std::vector<QRSymbol> readLoneSymbol(const Pixels& pixels) { return read(pixels, printsIn(pixels)[kDark], true); }

}  // namespace codes
