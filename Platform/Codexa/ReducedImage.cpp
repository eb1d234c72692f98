#include <algorithm>

#include "Codexa/DecodedPixels.h"
#include "Codexa/ImageRows.h"

namespace {

// Adds `weight` of the row to the sums, a pixel of the result after the other. Colours count by their alpha.
void addRow(const float* row, size_t width, size_t reducedWidth, float weight, float* sums) {
  const double scale = static_cast<double>(width) / static_cast<double>(reducedWidth);
  for (size_t i = 0; i < reducedWidth; i++, sums += 4) {
    const double from = static_cast<double>(i) * scale, to = std::min(from + scale, static_cast<double>(width));
    for (auto x = static_cast<size_t>(from); static_cast<double>(x) < to; x++) {
      const double covered = std::min(to, static_cast<double>(x) + 1) - std::max(from, static_cast<double>(x));
      const float part = weight * static_cast<float>(covered / scale);
      for (int c = 0; c < 4; c++) sums[c] += part * row[4 * x + c];
    }
  }
}

}  // namespace

Ref<LXImage> LXImageCreateReduced(const Ref<LXImage>& image, size_t width, size_t height) {
  LXPixelKind premultiplied = LXPixelKindOf(image);
  if (premultiplied.alpha != LXAlpha::None) premultiplied.alpha = LXAlpha::Premultiplied;
  const LXDecodedPixels pixels(width, height, premultiplied);
  if (!pixels) return nullptr;
  const auto layout = *LXPixelLayout::of(LXImageDescriptionOf(premultiplied, image->width(), 1, image->colorSpace()));
  LXImageRows rows(image, premultiplied);
  std::vector<float> values(4 * image->width()), sums(4 * width);
  const double scale = static_cast<double>(image->height()) / static_cast<double>(height);
  size_t read = 0;  // rows read so far; the last of them is in `values`
  for (size_t y = 0; y < height; y++) {
    const double from = static_cast<double>(y) * scale;
    const double to = std::min(from + scale, static_cast<double>(image->height()));
    std::fill(sums.begin(), sums.end(), 0.0f);
    for (auto row = static_cast<size_t>(from); static_cast<double>(row) < to; row++) {
      while (read <= row) {
        const uint8_t* bytes = rows.next();
        if (!bytes) return nullptr;
        if (read++ == row) layout.read(bytes, image->width(), values.data());
      }
      const double covered = std::min(to, static_cast<double>(row) + 1) - std::max(from, static_cast<double>(row));
      addRow(values.data(), image->width(), width, static_cast<float>(covered / scale), sums.data());
    }
    layout.write(sums.data(), width, pixels.row(y));
  }
  return pixels.image(image->colorSpace());
}
