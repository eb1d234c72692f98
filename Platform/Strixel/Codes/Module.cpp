// A search for QR symbols: guess where they are by the finders in their corners, and read those parts of the picture.
#include <algorithm>
#include <cmath>

#include "Basework/Export.h"
#include "Basework/Process/ExitGuard.h"
#include "Strixel/Codes/Guesses.h"
#include "Strixel/Codes/Reader.h"
#include "Strixel/Codes/Writer.h"

namespace codes {
namespace {

// Limits the time for any image: a search ends after so many pixels in which nothing could be read. The second search,
// for mirrored symbols, has the same limit.
constexpr size_t kMostPixelsInVain = 4'000'000, kPixelsPerReading = 10'000;

bool covers(const QRSymbol& symbol, Point p) {
  int turns = 0;
  for (size_t i = 0; i < 4; i++) {
    const Point a = symbol.corners[i], b = symbol.corners[(i + 1) % 4];
    turns += (b.x - a.x) * (p.y - a.y) > (b.y - a.y) * (p.x - a.x) ? 1 : -1;
  }
  return std::abs(turns) == 4;
}

// A part of the picture at some size.
struct Window {
  Pixels pixels;
  Point origin;  // the top left corner, in pixels of the whole image
  float scale;
  float right = 1;  // -1 if the part is mirrored
};

Window windowAround(const Guess& guess, const View& view) {
  const auto& [corner, a, b] = guess.finders;
  const Point far{a.x + b.x - corner.x, a.y + b.y - corner.y};
  const auto [left, right] = std::minmax({corner.x, a.x, b.x, far.x});
  const auto [top, bottom] = std::minmax({corner.y, a.y, b.y, far.y});
  // Half a finder and a quiet zone, and what perspective adds to the far corner.
  const float margin = 7 * guess.module + 0.15f * std::max(right - left, bottom - top);
  const auto within = [&](float place, int count) {
    return static_cast<int>(std::clamp(place / view.scale, 0.f, static_cast<float>(count)));
  };
  const int x = within(left - margin, view.pixels.width), y = within(top - margin, view.pixels.height);
  return {partOf(view.pixels, x, y, within(right + margin, view.pixels.width) - x,
                 within(bottom + margin, view.pixels.height) - y),
          {static_cast<float>(x) * view.scale, static_cast<float>(y) * view.scale},
          view.scale};
}

class Search {
 public:
  explicit Search(const Pixels& pixels) : views_(pixels) {}

  std::vector<QRSymbol> run() {
    std::vector<Guess> guesses = guessSymbols(views_, kDark);
    std::ranges::move(guessSymbols(views_, kLight), std::back_inserter(guesses));
    std::ranges::sort(guesses, {}, &Guess::doubt);
    // ZXing misreads the format information of some mirrored symbols. So these are read in a mirrored image afterwards.
    for (const auto way : {&Search::read, &Search::readMirrored}) {
      pixelsInVain_ = 0;
      for (const Guess& guess : guesses)
        if (pixelsInVain_ < kMostPixelsInVain &&
            std::ranges::none_of(guess.finders, [&](Point p) { return isRead(p); }))
          (this->*way)(guess);
    }
    if (found_.empty()) readLarge();
    return std::move(found_);
  }

 private:
  bool isRead(Point p) const {
    return std::ranges::any_of(found_, [&](const QRSymbol& symbol) { return covers(symbol, p); });
  }

  // Reads the symbol at its best size, then at others: halving removes noise, and ZXing misses modules that are too
  // small unless they are enlarged.
  void read(const Guess& guess) {
    constexpr float kSmallModule = 3;
    const size_t best = views_.showing(guess.module, kGoodModule);
    const Window window = windowAround(guess, views_[best]);
    const bool isSmall = guess.module < kSmallModule * window.scale;
    if (add(window, guess.ink, readSymbols)) return;
    if (!isSmall && best + 1 < views_.count() && add(windowAround(guess, views_[best + 1]), guess.ink, readSymbols))
      return;
    if (best > 0)
      add(windowAround(guess, views_[best - 1]), guess.ink, readSymbols);
    else
      add({doubled(window.pixels), window.origin, window.scale / 2}, guess.ink, readSymbols);
  }

  void readMirrored(const Guess& guess) {
    const Window window = windowAround(guess, views_[views_.showing(guess.module, kGoodModule)]);
    const Picture pixels = mirrored(window.pixels);
    const float end = window.origin.x + static_cast<float>(pixels.width) * window.scale;
    add({pixels, {end, window.origin.y}, window.scale, -1}, guess.ink, readSymbols);
  }

  // The data of a large symbol may look like more finders than can be compared.
  void readLarge() {
    constexpr float kLargeEnough = 1200;
    const Pixels& whole = views_[0].pixels;
    const View& view = views_[views_.showing(static_cast<float>(std::max(whole.width, whole.height)), kLargeEnough)];
    for (const auto reader : {readSymbols, readLoneSymbol})
      for (const Ink ink : {kDark, kLight})
        if (add({view.pixels, {0, 0}, view.scale}, ink, reader)) return;
  }

  bool add(const Window& window, Ink ink, std::vector<QRSymbol> (*reader)(const Pixels&)) {
    const size_t before = found_.size();
    for (QRSymbol& symbol : ink == kDark ? reader(window.pixels) : reader(inverted(window.pixels))) {
      Point middle{0, 0};
      for (Point& p : symbol.corners) {
        p = {p.x * window.right * window.scale + window.origin.x, p.y * window.scale + window.origin.y};
        middle = {middle.x + p.x / 4, middle.y + p.y / 4};
      }
      if (!isRead(middle)) found_.push_back(std::move(symbol));
    }
    if (found_.size() > before) return true;
    pixelsInVain_ += kPixelsPerReading + static_cast<size_t>(window.pixels.width) * window.pixels.height;
    return false;
  }

  static constexpr float kGoodModule = 6;
  const Views views_;
  std::vector<QRSymbol> found_;
  size_t pixelsInVain_ = 0;
};

std::vector<QRSymbol> findQRSymbols(const Pixels& pixels) {
  if (std::min(pixels.width, pixels.height) < modulesAcross(1)) return {};
  const BWExitGuard<Search> guard;
  return guard ? Search(pixels).run() : std::vector<QRSymbol>();
}

}  // namespace
}  // namespace codes

extern "C" BW_EXPORT const codes::Module strixel_module = {
    .qrSymbols = &codes::findQRSymbols, .write = &codes::writeSymbol, .drawQR = &codes::drawQRSymbol};
