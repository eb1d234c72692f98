/*
 * Hands out the pixels of an image row by row, in a chosen pixel kind. An image with a mask,
 * masking colours, a decode array or an unusual colour model is first drawn into a plain bitmap. A
 * description built from the pixel kind then decides whether the image's own bytes can be passed
 * on or each row must go through floats. That conversion changes the sample type, channels and
 * alpha, but not the colour space.
 */
#include "Codexa/ImageRows.h"

#include "Lattix/BitmapContext.h"

namespace {

bool isGray(const Ref<LXImage>& image) {
  return LXColorSpaceGetModel(image->colorSpace()) == kLXColorSpaceModelMonochrome;
}

LXAlpha alphaOf(const Ref<LXImage>& image) {
  switch (image->alphaInfo()) {
    case kLXImageAlphaPremultipliedLast:
    case kLXImageAlphaPremultipliedFirst: return LXAlpha::Premultiplied;
    case kLXImageAlphaLast:
    case kLXImageAlphaFirst: return LXAlpha::Straight;
    // Also covers formats whose fourth component is only padding.
    default: return LXAlpha::None;
  }
}

}  // namespace

Ref<LXImage> LXPlainImage(const Ref<LXImage>& image) {
  const auto model = LXColorSpaceGetModel(image->colorSpace());
  const bool known = model == kLXColorSpaceModelMonochrome || model == kLXColorSpaceModelRGB;
  if (known && !image->mask() && image->maskingColors().empty() && image->decode().empty()) return image;
  // The bitmap is RGB even for a gray image. Components of more than 8 bits, say 10 or 16, become
  // Float16.
  const LXPixelKind kind{image->bitsPerComponent() > 8 ? LXSample::Float16 : LXSample::Integer8, false,
                         LXAlpha::Premultiplied};
  // Only an RGB space fits this bitmap, so gray and all other models go to sRGB.
  const auto space =
      model == kLXColorSpaceModelRGB ? image->colorSpace() : LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto context =
      LXBitmapContextCreate(nullptr, LXImageDescriptionOf(kind, image->width(), image->height(), space));
  const LXRect all{0, 0, static_cast<double>(image->width()), static_cast<double>(image->height())};
  return context && LXContextDrawImage(context, all, image) ? LXBitmapContextCreateImage(context) : nullptr;
}

LXPixelKind LXPixelKindOf(const Ref<LXImage>& image) {
  const bool isFloat = image->bitmapInfo() & kLXBitmapFloatComponents;
  LXPixelKind kind{LXSample::Integer8, isGray(image), alphaOf(image)};
  if (image->bitsPerComponent() > 8) kind.sample = isFloat ? LXSample::Float16 : LXSample::Integer16;
  // Must follow the line above, which also matches 32 bits and would leave a 16-bit kind.
  if (image->bitsPerComponent() == 32) kind.sample = LXSample::Float32;
  return kind;
}

LXImageDescription LXImageDescriptionOf(const LXPixelKind& kind, size_t width, size_t height,
                                        const Ref<LXColorSpace>& space) {
  LXImageDescription d;
  d.width = width;
  d.height = height;
  d.bitsPerComponent = 8 * kind.sampleBytes();
  d.bitsPerPixel = 8 * kind.bytes();
  d.bytesPerRow = width * kind.bytes();
  d.colorSpace = space;
  // RGB without alpha still has a fourth component, which is ignored; gray without alpha has none.
  d.bitmapInfo = kind.alpha == LXAlpha::Premultiplied ? kLXImageAlphaPremultipliedLast
                 : kind.alpha == LXAlpha::Straight    ? kLXImageAlphaLast
                 : kind.gray                          ? kLXImageAlphaNone
                                                      : kLXImageAlphaNoneSkipLast;
  if (kind.sampleBytes() == 2) d.bitmapInfo |= kLXBitmapByteOrder16Little;
  if (kind.sampleBytes() == 4) d.bitmapInfo |= kLXBitmapByteOrder32Little;
  if (kind.isFloat()) d.bitmapInfo |= kLXBitmapFloatComponents;
  return d;
}

LXImageRows::LXImageRows(const Ref<LXImage>& image, const LXPixelKind& kind, size_t first, LXImageBand band)
    : image_(image), kind_(kind), row_(first), band_(std::move(band)) {
  const size_t width = image_->width();
  // Only the number of components matters in this colour space.
  const auto space = kind.gray ? LXColorSpaceCreateDeviceGray() : LXColorSpaceCreateDeviceRGB();
  const LXImageDescription wanted = LXImageDescriptionOf(kind, width, image_->height(), space);
  from_ = LXPixelLayout::of(image_->details());
  to_ = LXPixelLayout::of(wanted);
  // If these agree, next() returns rows straight from the band, and both buffers stay empty. The
  // row strides may differ, since rows are fetched singly.
  same_ = image_->bitmapInfo() == wanted.bitmapInfo && image_->bitsPerPixel() == wanted.bitsPerPixel &&
          image_->bitsPerComponent() == wanted.bitsPerComponent;
  if (!same_) {
    out_.resize(wanted.bytesPerRow);
    values_.resize(4 * width);
  }
}

const uint8_t* LXImageRows::next() {
  if (!from_ || !to_) return nullptr;
  if (!band_.has(row_)) {
    band_ = {};  // releases the old band before the next one is allocated
    band_ = {image_, row_, LXBandHeightOf(image_)};
    if (!band_.has(row_)) return nullptr;
  }
  const uint8_t* from = band_.row(row_);
  // With 10 rows, this stops at row 9. `from` was taken before the step, so it still belongs to
  // the current row.
  if (row_ + 1 < image_->height()) row_++;
  if (same_) return from;
  convert(from);
  return out_.data();
}

void LXImageRows::convert(const uint8_t* from) {
  const size_t width = image_->width();
  from_->read(from, width, values_.data());
  // Straight 0.8 with alpha 0.5 is multiplied to 0.4 unless the target is straight too;
  // premultiplied 0.4 is divided back to 0.8 for a straight target. Where alpha is 0 the division
  // is skipped, and the colour stays as it is.
  const bool colored = !isGray(image_), divide = from_->isPremultiplied() && kind_.alpha == LXAlpha::Straight,
             multiply = from_->hasAlpha() && !from_->isPremultiplied() && kind_.alpha != LXAlpha::Straight;
  for (float* p = values_.data(); p != values_.data() + 4 * width; p += 4) {
    if (!colored) p[1] = p[2] = p[0];
    // If the file has no alpha, the image is composited over black.
    const float factor = multiply ? p[3] : divide && p[3] > 0 ? 1 / p[3] : 1;
    for (int c = 0; c < 3; c++) p[c] *= factor;
  }
  to_->write(values_.data(), width, out_.data());
}
