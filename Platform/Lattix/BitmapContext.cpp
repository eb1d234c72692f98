/*
 * Creates bitmaps and layers, and composites images into bitmaps by resampling rows first and
 * columns second. LXContextDrawImage finds the pixels to draw, describes the source pixels behind
 * a row or column with Taps, and splits the rows into bands for work::forEach. One Source serves
 * the bands and is only read once constructed; it delivers rows as premultiplied float RGBA,
 * already in the context's colour space. A Band has its own buffers, weights what Source delivers
 * and blends it over the bitmap.
 */
#include "Lattix/BitmapContext.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Lattix/Color/ColorSteps.h"
#include "Lattix/ForeignPixels.h"
#include "Lattix/PixelRow.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"

BW_CLASS_IMPLEMENT(LXContext, BWObject)
BW_CLASS_IMPLEMENT(LXLayer, BWObject)

Ref<LXContext> LXBitmapContextCreate(void* pixels, const LXImageDescription& description) {
  LXImageDescription d = description;
  // Only memory allocated here gets a computed stride: 10 pixels of 32 bits give 40 bytes. A
  // caller's buffer must come with its own.
  if (!pixels && d.bytesPerRow == 0) d.bytesPerRow = d.width * d.bitsPerPixel / 8;
  const auto layout = LXPixelLayout::of(d);
  // Straight alpha is refused because Band blends with the premultiplied formula and writes the
  // result back as it is.
  if (!layout || !LXImageDescriptionIsPossible(d) || !LXColorSpaceSupportsOutput(d.colorSpace) || !d.decode.empty() ||
      (layout->hasAlpha() && !layout->isPremultiplied()))
    return nullptr;
  auto context = make<LXContext>();
  context->d_ = d;
  context->pixels_ = static_cast<uint8_t*>(pixels);
  // withLength stores the address in pixels_, and own_ keeps the memory alive. pixels_ is still
  // null if that fails, which the next line turns into nil.
  if (!pixels) context->own_ = BWData::withLength(d.height * d.bytesPerRow, &context->pixels_);
  return context->pixels_ ? context : nullptr;
}

Ref<LXImage> LXBitmapContextCreateImage(const Ref<LXContext>& context) {
  if (!context) return nullptr;
  const LXImageDescription& d = context->details();
  // The last row counts without its padding, since a caller's buffer may end there. Three rows of
  // 64 bytes holding 10 pixels of 32 bits make 2 * 64 + 40 = 168 bytes, not 192.
  const size_t size = (d.height - 1) * d.bytesPerRow + d.width * d.bitsPerPixel / 8;
  return LXImageCreate(d, LXDataProviderCreateWithData(BWData::withBytes(context->data(), size)));
}

Ref<LXLayer> LXLayerCreateWithContext(const Ref<LXContext>& like, LXSize size) {
  constexpr double kLeast = 0.5, kMost = 1 << 30;
  // Written as a negated range test so that NaN is refused too. The upper bound keeps the
  // conversions to size_t below in range.
  if (!like || !(size.width >= kLeast && size.width <= kMost && size.height >= kLeast && size.height <= kMost))
    return nullptr;
  LXImageDescription d = like->details();
  d.width = static_cast<size_t>(std::ceil(size.width));
  d.height = static_cast<size_t>(std::ceil(size.height));
  // The other context's stride belongs to its width; 0 makes LXBitmapContextCreate compute a new
  // one.
  d.bytesPerRow = 0;
  const auto context = LXBitmapContextCreate(nullptr, d);
  return context ? make<LXLayer>(size, context) : nullptr;
}
Ref<LXContext> LXLayerGetContext(const Ref<LXLayer>& layer) { return layer->context(); }

namespace {

// The source pixels that contribute to one pixel along an axis, with their weights.
struct Taps {
  // weights[i] belongs to source pixel first + i.
  size_t first;
  std::vector<float> weights;
};

// Along one axis: `count` source pixels cover `length` pixels from `start` on. When an image is reduced, all source
// pixels under a pixel are averaged; otherwise they are interpolated linearly.
Taps tapsAt(size_t pixel, double start, double length, size_t count) {
  // Source pixels per drawn pixel. Reducing 3 pixels to 2 gives 1.5: pixel 0 then covers 0 to 1.5,
  // with weights 2/3 and 1/3. Enlarging 2 to 4 gives 0.5: pixel 1 has its centre at 0.75 and takes
  // 3/4 of source pixel 0 and 1/4 of pixel 1.
  const double scale = static_cast<double>(count) / length, last = static_cast<double>(count - 1);
  const double center = (static_cast<double>(pixel) + 0.5 - start) * scale;
  if (scale <= 1) {
    const double at = std::clamp(center - 0.5, 0.0, last), low = std::floor(at);
    const float part = static_cast<float>(at - low);
    // A whole position yields a single weight, by which Band recognises that no interpolation is
    // needed. It also avoids naming a pixel beyond the last one.
    return part == 0 ? Taps{static_cast<size_t>(low), {1}} : Taps{static_cast<size_t>(low), {1 - part, part}};
  }
  const double from = std::clamp(center - scale / 2, 0.0, last), to = std::clamp(center + scale / 2, from, last + 1);
  Taps taps{static_cast<size_t>(from), {}};
  // Runs at least once, so that weights is not empty even if the clamped range is; the lower limit
  // of the divisor prevents a division by zero in that case.
  for (double i = std::floor(from); i < to || taps.weights.empty(); i++)
    taps.weights.push_back(static_cast<float>((std::min(to, i + 1) - std::max(from, i)) / std::max(to - from, 1e-9)));
  return taps;
}

// CMYK and L*a*b* images are read like RGB images with the same number of components.
LXImageDescription layoutOfForeign(LXImageDescription d) {
  // The fourth component takes the place of alpha, so that it is read into rgba[3], where makeRGB
  // finds it.
  if (LXColorSpaceGetModel(d.colorSpace) == kLXColorSpaceModelCMYK) d.bitmapInfo |= kLXImageAlphaLast;
  d.colorSpace = LXColorSpaceCreateDeviceRGB();
  return d;
}

// Reads an image's rows, converted to the colour space of a context and premultiplied.
class Source {
 public:
  // An early return leaves usable_ false, so callers must ask usable() before reading rows.
  Source(const Ref<LXImage>& image, const LXColorSpaceDefinition& to) : image_(image), d_(image->details()) {
    indexed_ = LXColorSpaceGetModel(d_.colorSpace) == kLXColorSpaceModelIndexed;
    auto space = indexed_ ? LXColorSpaceGetBaseColorSpace(d_.colorSpace) : d_.colorSpace;
    if (LXForeignPixels::areIn(space)) {
      // The slot for alpha may hold a fourth colour component here, and read() has already
      // converted to RGB when masking colours are compared.
      if (image->alphaInfo() != kLXImageAlphaNone || !image->maskingColors().empty()) return;
      foreign_ = LXForeignPixels(space, d_.width * d_.height);
      if (!foreign_) return;
      space = foreign_.rgb();
    }
    const auto layout = LXPixelLayout::of(foreign_ && !indexed_ ? layoutOfForeign(d_) : d_);
    if (!layout || LXColorSpaceGetNumberOfComponents(space) > 3) return;
    const float brightest = LXImageGetHeadroomInfo(image).value_or(0);
    if (space && !lxMakeSteps(space->definition(), to, {.brightest = brightest}, steps_)) return;
    layout_ = *layout;
    bytes_ = LXDataProviderRetainBytePtr(image->dataProvider());
    // The data is copied only if the provider has no direct pointer to give.
    if (!bytes_) copy_ = LXDataProviderCopyData(image->dataProvider());
    // Only read() is called on the mask, at the image's own coordinates, so its values are used
    // without colour conversion.
    if (image->mask()) mask_ = std::make_unique<Source>(image->mask(), to);
    usable_ = (bytes_ || copy_) && (!mask_ || mask_->usable_);
  }
  ~Source() { LXDataProviderReleaseBytePtr(image_->dataProvider(), bytes_); }
  // A copy would release the same byte pointer a second time.
  Source(const Source&) = delete;
  Source& operator=(const Source&) = delete;

  bool usable() const { return usable_; }

  void row(size_t y, size_t x, size_t count, float* rgba) const {
    read(y, x, count, rgba);
    std::vector<float> mask(mask_ ? count * 4 : 0);
    if (mask_) mask_->read(y, x, count, mask.data());
    const auto& limits = image_->maskingColors();
    const bool ready = layout_.isPremultiplied() && steps_.empty();
    LXTriple last{-1, -1, -1}, converted{};
    for (size_t i = 0; i < count; i++, rgba += 4) {
      // Masking colours are in the image's own space, so this test must come before the conversion
      // overwrites rgba. A scale of 0 makes the pixel transparent.
      const float alpha = rgba[3], scale = limits.empty() || !isMasked(limits, rgba) ? mask_ ? mask[i * 4] : 1 : 0;
      if (!ready) {
        // Conversion needs straight colours: 0.25 at alpha 0.5 is converted as 0.5, then
        // multiplied by 0.5 again. Alpha 0 would divide by zero.
        const double straight = layout_.isPremultiplied() && alpha != 0 ? 1 / alpha : 1;
        const LXTriple color{rgba[0] * straight, rgba[1] * straight, rgba[2] * straight};
        // A run of equal colours is converted once; `last` keeps the unconverted value to compare
        // with.
        if (color != last) lxEvaluateSteps(steps_, converted = last = color);
        for (int c = 0; c < 3; c++) rgba[c] = static_cast<float>(converted[c]) * alpha;
      }
      for (int c = 0; c < 4; c++) rgba[c] *= scale;
    }
  }

 private:
  // Colours in the image's own space, after lookup in an indexed space's table and with `decode` applied.
  void read(size_t y, size_t x, size_t count, float* rgba) const {
    const uint8_t* bytes = bytes_ ? bytes_ : copy_->bytes();
    layout_.read(bytes + y * d_.bytesPerRow + x * layout_.bytes(), count, rgba);
    if (indexed_) {
      const auto table = LXColorSpaceGetColorTable(d_.colorSpace);
      const size_t n = LXColorSpaceGetNumberOfComponents(LXColorSpaceGetBaseColorSpace(d_.colorSpace));
      for (size_t i = 0; i < count; i++) {
        // The layout gives the index as a fraction of 255. Indexes past the table use its last
        // entry: 12 bytes of RGB are 4 entries, so 9 becomes 3.
        const size_t index = std::min(static_cast<size_t>(std::lround(rgba[i * 4] * 255)), table.size() / n - 1);
        for (size_t c = 0; c < n; c++) rgba[i * 4 + c] = table[index * n + c] / 255.0f;
      }
    } else {
      for (size_t c = 0; c < d_.decode.size() / 2; c++) {
        const float low = static_cast<float>(d_.decode[c * 2]), high = static_cast<float>(d_.decode[c * 2 + 1]);
        // For premultiplied pixels the offset must be multiplied by alpha as well. With decode 1
        // to 0, a value of 0.1 at alpha 0.5 becomes 0.5 - 0.1 = 0.4, which is 0.2 inverted to 0.8.
        for (float* p = rgba; p < rgba + count * 4; p += 4)
          p[c] = low * (layout_.isPremultiplied() ? p[3] : 1) + p[c] * (high - low);
      }
    }
    // Must come last, since the table and `decode` apply to the original components.
    if (foreign_) foreign_.makeRGB(rgba, count);
  }

  // Limits are pairs of lowest and highest value, both inclusive, and every compared component
  // must be within its pair. Empty limits would match everything, so row() checks for them first.
  static bool isMasked(const std::vector<double>& limits, const float* color) {
    for (size_t c = 0; c < limits.size() / 2 && c < 3; c++)
      if (!(color[c] >= limits[c * 2] && color[c] <= limits[c * 2 + 1])) return false;
    return true;
  }

  const Ref<LXImage> image_;
  const LXImageDescription& d_;
  LXForeignPixels foreign_;
  LXPixelLayout layout_;
  LXColorConversionSteps steps_;
  const uint8_t* bytes_ = nullptr;
  Ref<BWData> copy_;
  std::unique_ptr<Source> mask_;
  bool indexed_ = false, usable_ = false;
};

// Draws a few rows of the context.
class Band {
 public:
  Band(const LXContext& context, const Source& source, const std::vector<Taps>& columns, size_t left)
      : context_(context), source_(source), columns_(columns), left_(left) {
    // Finds the range of source columns that all taps together need; rows are read and buffered
    // for this range only. `columns` must not be empty.
    first_ = columns.front().first;
    for (auto& taps : columns)
      first_ = std::min(first_, taps.first), end_ = std::max(end_, taps.first + taps.weights.size());
    for (auto& row : rows_) row.resize((end_ - first_) * 4);
    sum_.resize((end_ - first_) * 4);
    drawn_.resize(columns.size() * 4);
    scaled_.resize(columns.size() * 4);
    isExact_ = end_ - first_ == columns.size() &&
               std::all_of(columns.begin(), columns.end(), [](auto& taps) { return taps.weights.size() == 1; });
  }

  void drawRow(size_t y, const Taps& taps) {
    const float* row = taps.weights.size() == 1 ? sourceRow(taps.first).data() : sumOfRows(taps);
    if (!isExact_) row = scaled(row);
    uint8_t* pixels = context_.data() + y * context_.details().bytesPerRow + left_ * layout_.bytes();
    layout_.read(pixels, columns_.size(), drawn_.data());
    // i | 3 is the index of the same pixel's alpha: 4 to 7 all give 7. A source of 0.5 at alpha
    // 0.5 over 1 gives 0.5 + 1 * 0.5 = 1.
    for (size_t i = 0; i < drawn_.size(); i++) drawn_[i] = row[i] + drawn_[i] * (1 - row[i | 3]);
    layout_.write(drawn_.data(), columns_.size(), pixels);
  }

 private:
  const float* sumOfRows(const Taps& taps) {
    std::fill(sum_.begin(), sum_.end(), 0.0f);
    for (size_t i = 0; i < taps.weights.size(); i++) {
      const std::vector<float>& row = sourceRow(taps.first + i);
      for (size_t k = 0; k < sum_.size(); k++) sum_[k] += row[k] * taps.weights[i];
    }
    return sum_.data();
  }
  const float* scaled(const float* row) {
    for (size_t x = 0; x < columns_.size(); x++) {
      float color[4] = {};
      for (size_t i = 0; i < columns_[x].weights.size(); i++)
        for (int c = 0; c < 4; c++) color[c] += row[(columns_[x].first - first_ + i) * 4 + c] * columns_[x].weights[i];
      std::copy_n(color, 4, &scaled_[x * 4]);
    }
    return scaled_.data();
  }

  // Cached, since neighbouring rows of the context use the same source rows.
  const std::vector<float>& sourceRow(size_t y) {
    // Rows y and y + 1 have different slots, so interpolating between them keeps both: after rows
    // 4 and 5, rows 5 and 6 need only one read. The reference is valid until another row of the
    // same parity is requested.
    std::vector<float>& row = rows_[y % 2];
    if (held_[y % 2] != y) source_.row(y, first_, end_ - first_, row.data());
    held_[y % 2] = y;
    return row;
  }

  const LXContext& context_;
  // Initialised from context_, so it must stay declared after it. The layout exists, as
  // LXBitmapContextCreate has checked it.
  const LXPixelLayout layout_ = *LXPixelLayout::of(context_.details());
  const Source& source_;
  const std::vector<Taps>& columns_;
  const size_t left_;
  size_t first_ = 0, end_ = 0;
  std::vector<float> rows_[2], sum_, scaled_, drawn_;
  bool isExact_ = false;  // one source pixel for each pixel, without scaling
  size_t held_[2] = {SIZE_MAX, SIZE_MAX};
};

}  // namespace

bool LXContextDrawImage(const Ref<LXContext>& context, const LXRect& rect, const Ref<LXImage>& image,
                        const LXRect& within) {
  if (!context || !image) return false;
  const Source source(image, context->details().colorSpace->definition());
  if (!source.usable()) return false;
  const double width = static_cast<double>(context->width()), height = static_cast<double>(context->height());
  // Coordinates from the top. Only pixels whose centre is inside the image are drawn.
  const auto fromTop = [&](const LXRect& a) { return LXRect{a.x, height - a.y - a.height, a.width, a.height}; };
  // Taps are computed from `r`, the whole rectangle, and `shown` only selects pixels, so clipping
  // doesn't change the scale.
  const LXRect all = LXRectStandardize(rect), r = fromTop(all), shown = fromTop(LXRectIntersection(all, within));
  // The first pixel whose centre is not before v: 2.5 gives 2, 2.6 gives 3. As end edges are
  // exclusive, rectangles that share an edge don't both draw the pixels along it.
  const auto edge = [](double v, double most) {
    return static_cast<size_t>(std::clamp(std::ceil(v - 0.5), 0.0, most));
  };
  const size_t left = edge(shown.x, width), right = edge(shown.x + shown.width, width);
  const size_t top = edge(shown.y, height), bottom = edge(shown.y + shown.height, height);
  if (left >= right || top >= bottom) return true;
  std::vector<Taps> columns;
  for (size_t x = left; x < right; x++) columns.push_back(tapsAt(x, r.x, r.width, image->width()));
  constexpr size_t kRows = 64;
  // Rounds up, so 130 rows make bands of 64, 64 and 2. Bands write different rows and therefore
  // need no lock.
  work::forEach((bottom - top + kRows - 1) / kRows, work::processorCount(), [&](size_t i) {
    Band band(*context, source, columns, left);
    const size_t from = top + i * kRows;
    for (size_t y = from; y < std::min(bottom, from + kRows); y++)
      band.drawRow(y, tapsAt(y, r.y, r.height, image->height()));
  });
  return true;
}
