/*
 * Makes images smaller by averaging the old pixels under each new one, in two ways.
 * LXImageCreateReduced and LXImageCreateSubsampled describe both axes as Steps, and reduced then
 * goes through the image's rows once, averaging the stored values without turning them into light.
 * LXImageCreateWithReducedLight looks up the linear light of each value, averages whole squares on
 * several threads and writes 16-bit codes. Both keep what a new pixel covers along an axis as
 * Covered, so a pixel's weight is the product of its row's and its column's.
 */
#include <algorithm>
#include <cmath>
#include <limits>

#include "Codexa/DecodedPixels.h"
#include "Codexa/ImageRows.h"
#include "Lattix/Color/LightCodes.h"
#include "Pixway/Half.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"

namespace {

// The old pixels that a new pixel covers along one axis. The first and the last may be covered
// partly, all others wholly.
struct Covered {
  size_t first, last;
  float ofFirst, ofWhole, ofLast;  // their weights in the average

  // Takes the stretch between two places on the axis. From 2.5 to 5 it covers pixels 2 to 4 with
  // the weights 0.2, 0.4 and 0.4, which add up to 1. A stretch within a single pixel gives that
  // pixel the weight 1.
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
  void multiplyBy(float factor) {
    for (float* share : {&ofFirst, &ofWhole, &ofLast}) *share *= factor;
  }
  // `first` is tested before `last`, so a lone pixel gets its weight once, from `ofFirst`.
  float shareOf(size_t pixel) const { return pixel == first ? ofFirst : pixel == last ? ofLast : ofWhole; }
};

// Divides an axis into `count` stretches of `size` old pixels. A stretch that reaches over an edge
// is cut there, and Covered then divides by the shorter length, so pixels at the edge don't get
// darker.
struct Steps {
  size_t count;
  double size, end, first = 0;  // `first` is where the first step begins, which may lie before the image
  Covered of(size_t i) const {
    const double from = first + static_cast<double>(i) * size;
    return {std::max(from, 0.0), std::min(from + size, end)};
  }
};

// Adds the row's samples times `weight` to `sums`. Integers count as 0 to 1.
void addRow(const uint8_t* row, LXSample sample, float weight, std::span<float> sums) {
  // Takes the factor for integers within `weight`, so that the loop has one multiplication for
  // each sample.
  const auto add = [&]<class T>(const T* samples, float weight, auto value) {
    for (size_t i = 0, count = sums.size(); i < count; i++) sums[i] += weight * value(samples[i]);
  };
  const auto itself = [](auto value) { return static_cast<float>(value); };
  switch (sample) {
    case LXSample::Integer8: return add(row, weight / 0xff, itself);
    case LXSample::Integer16: return add(reinterpret_cast<const uint16_t*>(row), weight / 0xffff, itself);
    case LXSample::Float16: return add(reinterpret_cast<const uint16_t*>(row), weight, PixwayFloatFromHalf);
    case LXSample::Float32: return add(reinterpret_cast<const float*>(row), weight, itself);
  }
}

// Writes one pixel for each column. Neighbouring columns share an old pixel where both cover a part of it.
template <size_t Components>
void joinColumns(const float* row, std::span<const Covered> columns, float* pixels) {
  for (const Covered& c : columns) {
    for (size_t i = 0; i < Components; i++) {
      float sum = 0;
      for (size_t x = c.first + 1; x < c.last; x++) sum += row[x * Components + i];
      sum = c.ofFirst * row[c.first * Components + i] + c.ofWhole * sum;
      // Without this condition a column within one old pixel would count that pixel twice.
      if (c.last > c.first) sum += c.ofLast * row[c.last * Components + i];
      constexpr float kMost = std::numeric_limits<float>::max();
      *pixels++ = std::clamp(sum, -kMost, kMost);  // rounding can make the average of the largest floats infinite
    }
  }
}

// Averages premultiplied colours, so that transparent pixels don't add their colour.
Ref<LXImage> reduced(const Ref<LXImage>& image, const Steps& across, const Steps& down) {
  // The sums have the same components as the result and differ only in their samples, which are
  // floats. That is why there are two layouts: one reads the averages, the other writes them in
  // the result's samples.
  LXPixelKind premultiplied = LXPixelKindOf(image);
  if (premultiplied.alpha != LXAlpha::None) premultiplied.alpha = LXAlpha::Premultiplied;
  const LXDecodedPixels pixels(across.count, down.count, premultiplied);
  if (!pixels) return nullptr;
  LXPixelKind ofSums = premultiplied;
  ofSums.sample = LXSample::Float32;
  const auto layoutOf = [&](const LXPixelKind& kind) {
    return *LXPixelLayout::of(LXImageDescriptionOf(kind, across.count, 1, image->colorSpace()));
  };
  const LXPixelLayout layout = layoutOf(premultiplied), layoutOfSums = layoutOf(ofSums);
  const size_t components = premultiplied.components();
  const auto join = components == 1 ? joinColumns<1> : components == 2 ? joinColumns<2> : joinColumns<4>;
  std::vector<Covered> columns;
  // The weights are multiplied by `width` here and the rows divided by it below, so that the sum of many large
  // floats can't overflow in between.
  const auto width = static_cast<float>(across.size);
  for (size_t x = 0; x < across.count; x++) columns.push_back(across.of(x));
  for (Covered& c : columns) c.multiplyBy(width);
  std::vector<float> sums(image->width() * components), small(across.count * components), colors(4 * across.count);
  LXImageRows rows(image, premultiplied);
  const uint8_t* latest = nullptr;
  size_t read = 0;
  for (size_t y = 0; y < down.count; y++) {
    const Covered lines = down.of(y);
    std::ranges::fill(sums, 0.0f);
    for (size_t row = lines.first; row <= lines.last; row++) {
      // `read` counts the rows fetched so far, and `latest` is the last of them. Rows only come
      // forwards, but two new rows may share an old one: with stretches from 0 to 2.5 and from 2.5
      // to 5, row 2 is still in `latest` when the second begins, and is added again with its other
      // weight.
      for (; read <= row; read++)
        if (!(latest = rows.next())) return nullptr;
      addRow(latest, premultiplied.sample, lines.shareOf(row) / width, sums);
    }
    join(sums.data(), columns, small.data());
    layoutOfSums.read(reinterpret_cast<const uint8_t*>(small.data()), across.count, colors.data());
    layout.write(colors.data(), across.count, pixels.row(y));
  }
  return pixels.image(image->colorSpace());
}

// Adds the linear light of one row of old pixels, averaged over each column, to a row of new pixels.
template <size_t Components, class T>
void addLight(const T* row, const float* light, std::span<const Covered> columns, float weight, float* sums) {
  // Colours lie in four components, of which the fourth is passed over. `sums` has only three for
  // each column, so the two advance differently.
  constexpr size_t kColors = Components == 1 ? 1 : 3;
  for (const Covered& c : columns) {
    // The sample itself is the index, so `light` needs an entry for every value that T can have.
    const auto lightOf = [&](size_t x, size_t i) { return light[row[x * Components + i]]; };
    float whole[kColors] = {};
    for (size_t x = c.first + 1; x < c.last; x++)
      for (size_t i = 0; i < kColors; i++) whole[i] += lightOf(x, i);
    for (size_t i = 0; i < kColors; i++) {
      const float ends = c.ofFirst * lightOf(c.first, i) + (c.last > c.first ? c.ofLast * lightOf(c.last, i) : 0);
      *sums++ += weight * (ends + c.ofWhole * whole[i]);
    }
  }
}

// The pixels that the i-th square covers along one axis. For those beyond the image, its first
// or last pixel is repeated.
Covered ofSquare(int64_t first, size_t i, size_t side, size_t whole) {
  // The constructor sees only the pixels inside the image, so its weights are replaced. A square
  // of side 4 from -2 covers pixels 0 and 1: pixel 0 also stands for -2 and -1 and gets 0.75,
  // pixel 1 gets 0.25. A square wholly outside falls on one edge pixel with the weight 1.
  const auto length = static_cast<int64_t>(side), from = first + static_cast<int64_t>(i) * length;
  const auto inside = [&](int64_t at) { return std::clamp<int64_t>(at, 0, static_cast<int64_t>(whole) - 1); };
  const int64_t begin = inside(from), last = inside(from + length - 1);
  Covered c(static_cast<double>(begin), static_cast<double>(last + 1));
  c.ofWhole = 1 / static_cast<float>(side);
  c.ofFirst = begin == last ? 1 : static_cast<float>(begin - from + 1) * c.ofWhole;
  c.ofLast = static_cast<float>(from + length - last) * c.ofWhole;
  return c;
}

}  // namespace

// The light comes from a table indexed by sample, which rules out floats, and addLight has no
// weighting by alpha.
bool LXCanReduceLight(const LXPixelKind& kind, const Ref<LXColorSpace>& space) {
  return kind.alpha == LXAlpha::None && !kind.isFloat() && LXLightCodes::exist(space);
}

Ref<LXImage> LXImageCreateWithReducedLight(const Ref<LXImage>& image, const LXImageSquares& squares) {
  const LXPixelKind kind = LXPixelKindOf(image);
  const LXRect all{0, 0, static_cast<double>(image->width()), static_cast<double>(image->height())};
  const auto blocks = LXImageProviderCopyImageBlockSet(image->imageProvider(), all);
  // Rows are found by their distance from the start of the data, which takes a single block for
  // the whole image.
  const auto block = blocks->count() == 1 ? (*blocks)[0] : nullptr;
  if (!LXCanReduceLight(kind, image->colorSpace())) return nullptr;
  // The highest code has to match the samples, as addLight looks them up directly.
  const LXLightCodes codes(image->colorSpace(), kind.sampleBytes() == 1 ? 0xff : 0xffff);
  // The result has 16 bits even for an image of 8, which leaves room for averages between two of
  // the old codes.
  const LXDecodedPixels pixels(squares.width, squares.height, {LXSample::Integer16, kind.gray, LXAlpha::None});
  if (!block->data() || !pixels) return nullptr;
  std::vector<Covered> columns;
  for (size_t x = 0; x < squares.width; x++) columns.push_back(ofSquare(squares.x, x, squares.side, image->width()));
  const auto add = [&](const uint8_t* row, float weight, float* sums) {
    const auto* wide = reinterpret_cast<const uint16_t*>(row);
    if (kind.sampleBytes() == 1)
      return (kind.gray ? addLight<1, uint8_t> : addLight<4, uint8_t>)(row, codes.light(), columns, weight, sums);
    return (kind.gray ? addLight<1, uint16_t> : addLight<4, uint16_t>)(wide, codes.light(), columns, weight, sums);
  };
  // Each call has its own sums and writes its own row. The columns, the codes and the image are
  // shared and only read.
  work::forEach(squares.height, work::processorCount(), [&](size_t y) {
    const Covered lines = ofSquare(squares.y, y, squares.side, image->height());
    std::vector<float> sums(squares.width * (kind.gray ? 1 : 3));
    for (size_t row = lines.first; row <= lines.last; row++)
      add(block->data() + row * block->bytesPerRow(), lines.shareOf(row), sums.data());
    auto* to = reinterpret_cast<uint16_t*>(pixels.row(y));
    for (const float* sum = sums.data(); sum != sums.data() + sums.size();) {
      *to++ = codes.nearest(*sum++);
      // A gray pixel is complete after one value. Others take two more colours and a full fourth
      // component, which the sums don't have.
      if (kind.gray) continue;
      for (int i = 0; i < 2; i++) *to++ = codes.nearest(*sum++);
      *to++ = 0xffff;
    }
  });
  return pixels.image(image->colorSpace());
}

Ref<LXImage> LXImageCreateReduced(const Ref<LXImage>& image, LXSize part, size_t width, size_t height) {
  // The steps begin at the image's first row and column and end with `part`, which must not be
  // larger than the image. Neither count may be 0.
  const auto steps = [](double whole, size_t count) { return Steps{count, whole / static_cast<double>(count), whole}; };
  return reduced(image, steps(part.width, width), steps(part.height, height));
}

Ref<LXImage> LXImageCreateSubsampled(const Ref<LXImage>& image, double step, double width, double height) {
  const auto count = [&](double whole) { return std::max(1.0, std::ceil(whole / step)); };
  // Columns begin at the left, so a step that doesn't fit is cut at the right, but rows are
  // aligned to the bottom. A height of 10 with a step of 4 begins at -2 and gives the rows 0 to 2,
  // 2 to 6 and 6 to 10.
  return reduced(image, {static_cast<size_t>(count(width)), step, width},
                 {static_cast<size_t>(count(height)), step, height, height - count(height) * step});
}
