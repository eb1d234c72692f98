#include "redeye/bitmap/reduced-copy.h"

#include "redeye/bitmap/lookup.h"

namespace VL::RedEye {
namespace {

// Converts positions of pixel edges in one bitmap to positions in the other, along one axis.
struct Mapping {
  int32_t start, length, otherStart, otherLength;

  double operator()(double edge) const { return (edge + start) * otherLength / length - otherStart; }
};
std::pair<Mapping, Mapping> mappings(const Placement& from, const Placement& to) {
  return {{from.subRectangle.mincol, from.fullWidth, to.subRectangle.mincol, to.fullWidth},
          {from.subRectangle.minrow, from.fullHeight, to.subRectangle.minrow, to.fullHeight}};
}

// Calls f(pixel, share) for the pixels between two edges, of which the first and the last may count in part.
void forEachBetween(double first, double last, int32_t count, auto&& f) {
  const auto end = int32_t(std::clamp(std::ceil(last), 0.0, double(count)));
  for (auto i = int32_t(std::clamp(std::floor(first), 0.0, double(count))); i < end; i++)
    f(i, (std::min(last, i + 1.0) - std::max(first, double(i))) / (last - first));
}

// Sharpens an image that is to be upscaled. Bilinear interpolation blurs: on average a pixel gets an eighth of its
// value from each neighbour.
Bitmap sharpened(const Bitmap& b) {
  constexpr std::array kShares{1, 6, 1};
  Bitmap sharp = copyOfBitmap(b);
  for (int32_t y = 0; y < sharp.height; y++)
    for (int32_t x = 0; x < sharp.width; x++)
      for (int32_t c = 0; c < 4; c++) {
        int32_t mean = 0;
        for (int32_t j = -1; j <= 1; j++)
          for (int32_t i = -1; i <= 1; i++)
            mean += kShares[size_t(j + 1)] * kShares[size_t(i + 1)] *
                    b.pixel(std::clamp(x + i, 0, b.width - 1), std::clamp(y + j, 0, b.height - 1))[c];
        sharp.pixel(x, y)[c] = clampToByte(2 * b.pixel(x, y)[c] - (mean + 32) / 64);
      }
  return sharp;
}

}  // namespace

Bitmap enlargedPart(const Bitmap& soft, const Placement& from, const Placement& to) {
  const Bitmap reduced = sharpened(soft);
  const auto [x, y] = mappings(to, from);
  Bitmap enlarged = initBitmap(to.subRectangle.width(), to.subRectangle.height(), 4);
  for (int32_t row = 0; row < enlarged.height; row++)
    for (int32_t column = 0; column < enlarged.width; column++)
      std::ranges::copy(bilinearARGB8LookupComponents(reduced, float(x(column + 0.5) - 0.5), float(y(row + 0.5) - 0.5)),
                        enlarged.pixel(column, row));
  return enlarged;
}

void addReducedChange(const Bitmap& before, const Bitmap& after, const Placement& enlarged, Bitmap& reduced,
                      const Placement& placement) {
  const auto [x, y] = mappings(placement, enlarged);
  for (int32_t row = 0; row < reduced.height; row++)
    for (int32_t column = 0; column < reduced.width; column++) {
      std::array<double, 3> change{};
      forEachBetween(y(row), y(row + 1), before.height, [&](int32_t j, double height) {
        forEachBetween(x(column), x(column + 1), before.width, [&](int32_t i, double width) {
          for (size_t c = 0; c < 3; c++) change[c] += width * height * (after.pixel(i, j)[c] - before.pixel(i, j)[c]);
        });
      });
      uint8_t* pixel = reduced.pixel(column, row);
      for (size_t c = 0; c < 3; c++) pixel[c] = clampToByte(roundToInt(pixel[c] + change[c]));
    }
}

}  // namespace VL::RedEye
