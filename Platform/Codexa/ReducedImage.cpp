#include <algorithm>
#include <cmath>

#include "Codexa/DecodedPixels.h"
#include "Codexa/ImageRows.h"

namespace {

// Which part of the old pixels each new one covers, along one side.
struct Steps {
  size_t count;
  double size, end, first = 0;  // `first` is where the first one begins, maybe before the picture does
  std::pair<double, double> of(size_t i) const {
    const double from = first + static_cast<double>(i) * size;
    return {std::max(from, 0.0), std::min(from + size, end)};
  }
};

double partOf(size_t pixel, std::pair<double, double> covered) {
  const auto at = static_cast<double>(pixel);
  return (std::min(covered.second, at + 1) - std::max(covered.first, at)) / (covered.second - covered.first);
}

// Adds `weight` of the row to the sums, a pixel of the result after the other. Colours count by their alpha.
void addRow(const float* row, const Steps& columns, float weight, float* sums) {
  for (size_t i = 0; i < columns.count; i++, sums += 4) {
    const auto covered = columns.of(i);
    for (auto x = static_cast<size_t>(covered.first); static_cast<double>(x) < covered.second; x++) {
      const float part = weight * static_cast<float>(partOf(x, covered));
      for (int c = 0; c < 4; c++) sums[c] += part * row[4 * x + c];
    }
  }
}

Ref<LXImage> reduced(const Ref<LXImage>& image, const Steps& columns, const Steps& lines) {
  LXPixelKind premultiplied = LXPixelKindOf(image);
  if (premultiplied.alpha != LXAlpha::None) premultiplied.alpha = LXAlpha::Premultiplied;
  const LXDecodedPixels pixels(columns.count, lines.count, premultiplied);
  if (!pixels) return nullptr;
  const auto layout = *LXPixelLayout::of(LXImageDescriptionOf(premultiplied, image->width(), 1, image->colorSpace()));
  LXImageRows rows(image, premultiplied);
  std::vector<float> values(4 * image->width()), sums(4 * columns.count);
  size_t read = 0;  // rows read so far; the last of them is in `values`
  for (size_t y = 0; y < lines.count; y++) {
    const auto covered = lines.of(y);
    std::fill(sums.begin(), sums.end(), 0.0f);
    for (auto row = static_cast<size_t>(covered.first); static_cast<double>(row) < covered.second; row++) {
      while (read <= row) {
        const uint8_t* bytes = rows.next();
        if (!bytes) return nullptr;
        if (read++ == row) layout.read(bytes, image->width(), values.data());
      }
      addRow(values.data(), columns, static_cast<float>(partOf(row, covered)), sums.data());
    }
    layout.write(sums.data(), columns.count, pixels.row(y));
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
