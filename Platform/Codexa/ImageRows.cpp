#include "Codexa/ImageRows.h"

#include <algorithm>

#include "Lattix/BitmapContext.h"

namespace {

constexpr size_t kBandBytes = 4 << 20;

bool isGray(const Ref<LXImage>& image) {
  return LXColorSpaceGetModel(image->colorSpace()) == kLXColorSpaceModelMonochrome;
}

LXAlpha alphaOf(const Ref<LXImage>& image) {
  switch (image->alphaInfo()) {
    case kLXImageAlphaPremultipliedLast:
    case kLXImageAlphaPremultipliedFirst: return LXAlpha::Premultiplied;
    case kLXImageAlphaLast:
    case kLXImageAlphaFirst: return LXAlpha::Straight;
    default: return LXAlpha::None;
  }
}

}  // namespace

Ref<LXImage> LXPlainImage(const Ref<LXImage>& image) {
  const auto model = LXColorSpaceGetModel(image->colorSpace());
  const bool known = model == kLXColorSpaceModelMonochrome || model == kLXColorSpaceModelRGB;
  if (known && !image->mask() && image->maskingColors().empty() && image->decode().empty()) return image;
  const LXPixelKind kind{image->bitsPerComponent() > 8 ? LXSample::Float16 : LXSample::Integer8, false,
                         LXAlpha::Premultiplied};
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
  d.bitmapInfo = kind.alpha == LXAlpha::Premultiplied ? kLXImageAlphaPremultipliedLast
                 : kind.alpha == LXAlpha::Straight    ? kLXImageAlphaLast
                 : kind.gray                          ? kLXImageAlphaNone
                                                      : kLXImageAlphaNoneSkipLast;
  if (kind.sampleBytes() == 2) d.bitmapInfo |= kLXBitmapByteOrder16Little;
  if (kind.sampleBytes() == 4) d.bitmapInfo |= kLXBitmapByteOrder32Little;
  if (kind.isFloat()) d.bitmapInfo |= kLXBitmapFloatComponents;
  return d;
}

LXImageRows::LXImageRows(const Ref<LXImage>& image, const LXPixelKind& kind) : image_(image), kind_(kind) {
  const size_t width = image_->width();
  // The space matters only by its number of components.
  const auto space = kind.gray ? LXColorSpaceCreateDeviceGray() : LXColorSpaceCreateDeviceRGB();
  const LXImageDescription wanted = LXImageDescriptionOf(kind, width, image_->height(), space);
  from_ = LXPixelLayout::of(image_->details());
  to_ = LXPixelLayout::of(wanted);
  same_ = image_->bitmapInfo() == wanted.bitmapInfo && image_->bitsPerPixel() == wanted.bitsPerPixel &&
          image_->bitsPerComponent() == wanted.bitsPerComponent;
  base_ = LXDataProviderRetainBytePtr(image_->dataProvider());
  if (!same_) {
    out_.resize(wanted.bytesPerRow);
    values_.resize(4 * width);
  }
}

LXImageRows::~LXImageRows() {
  if (base_) LXDataProviderReleaseBytePtr(image_->dataProvider(), base_);
}

const uint8_t* LXImageRows::next() {
  if (!from_ || !to_) return nullptr;
  const uint8_t* from = stored();
  if (row_ + 1 < image_->height()) row_++;
  if (!from || same_) return from;
  convert(from);
  return out_.data();
}

const uint8_t* LXImageRows::stored() {
  const size_t rowBytes = image_->bytesPerRow();
  if (base_) return base_ + row_ * rowBytes;
  if (row_ >= bandStart_ + bandRows_ || band_.empty()) {
    const auto& provider = image_->dataProvider();
    if (!provider->callbacks().getBytesAtPosition) return nullptr;
    const size_t preferred = image_->imageProvider()->property(kLXImageProviderPreferedBandHeight)->integerValue();
    const size_t rows = preferred ? preferred : std::max<size_t>(1, kBandBytes / rowBytes);
    bandStart_ = row_;
    bandRows_ = std::min(rows, image_->height() - row_);
    const size_t start = bandStart_ * rowBytes, size = std::min(bandRows_ * rowBytes, provider->size() - start);
    band_.resize(bandRows_ * rowBytes);
    for (size_t done = 0; done < size;) {
      const size_t n = provider->callbacks().getBytesAtPosition(band_.data() + done, start + done, size - done);
      if (n == 0 || n > size - done) return band_.clear(), nullptr;
      done += n;
    }
  }
  return band_.data() + (row_ - bandStart_) * rowBytes;
}

void LXImageRows::convert(const uint8_t* from) {
  const size_t width = image_->width();
  from_->read(from, width, values_.data());
  const bool colored = !isGray(image_), divide = from_->isPremultiplied() && kind_.alpha == LXAlpha::Straight,
             multiply = from_->hasAlpha() && !from_->isPremultiplied() && kind_.alpha != LXAlpha::Straight;
  for (float* p = values_.data(); p != values_.data() + 4 * width; p += 4) {
    if (!colored) p[1] = p[2] = p[0];
    // Without alpha in the file, transparent parts show black behind them.
    const float factor = multiply ? p[3] : divide && p[3] > 0 ? 1 / p[3] : 1;
    for (int c = 0; c < 3; c++) p[c] *= factor;
  }
  to_->write(values_.data(), width, out_.data());
}
