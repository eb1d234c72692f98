#include <algorithm>
#include <cmath>

#include "Codexa/DecodedPixels.h"
#include "Codexa/ImageRows.h"

namespace {

using Color = float __attribute__((vector_size(16)));

// The old pixels that a new one covers along one side: all but the first and last of them wholly.
struct Covered {
  size_t first, last;
  float ofFirst, ofWhole, ofLast;  // their shares in the result

  Covered(double from, double to)
      : first(static_cast<size_t>(from)), last(std::max(first, static_cast<size_t>(std::ceil(to)) - 1)) {
    const auto share = [&](size_t pixel) {
      const auto at = static_cast<double>(pixel);
      return static_cast<float>((std::min(to, at + 1) - std::max(from, at)) / (to - from));
    };
    ofFirst = share(first);
    ofWhole = static_cast<float>(1 / (to - from));
    ofLast = share(last);
  }
  float shareOf(size_t pixel) const { return pixel == first ? ofFirst : pixel == last ? ofLast : ofWhole; }
};

struct Steps {
  size_t count;
  double size, end, first = 0;  // `first` is where the first one begins, maybe before the picture does
  Covered of(size_t i) const {
    const double from = first + static_cast<double>(i) * size;
    return {std::max(from, 0.0), std::min(from + size, end)};
  }
};

// Adds `weight` of the row to the sums, a pixel of the result after the other. Colours count by their alpha.
void addRow(const Color* row, std::span<const Covered> columns, float weight, Color* sums) {
  for (const Covered& c : columns) {
    Color sum{};
    for (size_t x = c.first + 1; x < c.last; x++) sum += row[x];
    sum = c.ofFirst * row[c.first] + c.ofWhole * sum;
    if (c.last > c.first) sum += c.ofLast * row[c.last];
    *sums++ += weight * sum;
  }
}

Ref<LXImage> reduced(const Ref<LXImage>& image, const Steps& across, const Steps& down) {
  LXPixelKind premultiplied = LXPixelKindOf(image);
  if (premultiplied.alpha != LXAlpha::None) premultiplied.alpha = LXAlpha::Premultiplied;
  const LXDecodedPixels pixels(across.count, down.count, premultiplied);
  if (!pixels) return nullptr;
  const auto layout = *LXPixelLayout::of(LXImageDescriptionOf(premultiplied, image->width(), 1, image->colorSpace()));
  LXImageRows rows(image, premultiplied);
  std::vector<Color> values(image->width()), sums(across.count);
  std::vector<Covered> columns;
  for (size_t x = 0; x < across.count; x++) columns.push_back(across.of(x));
  size_t read = 0;  // rows read so far; the last of them is in `values`
  for (size_t y = 0; y < down.count; y++) {
    const Covered lines = down.of(y);
    std::ranges::fill(sums, Color{});
    for (size_t row = lines.first; row <= lines.last; row++) {
      while (read <= row) {
        const uint8_t* bytes = rows.next();
        if (!bytes) return nullptr;
        if (read++ == row) layout.read(bytes, image->width(), reinterpret_cast<float*>(values.data()));
      }
      addRow(values.data(), columns, lines.shareOf(row), sums.data());
    }
    layout.write(reinterpret_cast<float*>(sums.data()), across.count, pixels.row(y));
  }
  return pixels.image(image->colorSpace());
}

}  // namespace

Ref<LXImage> LXImageCreateReduced(const Ref<LXImage>& image, size_t width, size_t height) {
  const auto steps = [](size_t whole, size_t count) {
    return Steps{count, static_cast<double>(whole) / static_cast<double>(count), static_cast<double>(whole)};
  };
  return reduced(image, steps(image->width(), width), steps(image->height(), height));
}

Ref<LXImage> LXImageCreateSubsampled(const Ref<LXImage>& image, double step, double width, double height) {
  const auto count = [&](double whole) { return std::max(1.0, std::ceil(whole / step)); };
  return reduced(image, {static_cast<size_t>(count(width)), step, width},
                 {static_cast<size_t>(count(height)), step, height, height - count(height) * step});
}
