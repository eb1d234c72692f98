// The developed picture: its size, its orientation and its properties.
#include <cmath>

#include "raw/VLRAWFilterImpl.h"
#include "raw/decoder/stage.h"
#include "raw/full-pixels.vlkl.h"

LXSize VLRAWFilterImpl::nativeSize() const {
  if (bufferImage_) return {static_cast<double>(bufferImage_->width()), static_cast<double>(bufferImage_->height())};
  return {(*baseImageProperties_)[kLXImagePropertyPixelWidth]->doubleValue(),
          (*baseImageProperties_)[kLXImagePropertyPixelHeight]->doubleValue()};
}

// Scales to a whole number of pixels, all of them fully covered, whichever size the decoder returned.
Ref<VLImage> VLRAWFilterImpl::scaled(const Ref<VLImage>& image) {
  const double scale = inputScaleFactor->doubleValue();
  const LXRect from = image->extent();
  if (!(scale > 0) || LXRectIsEmpty(from)) return VLImage::emptyImage();
  const auto side = [&](double native) { return std::max(1.0, std::round(native * scale)); };
  const LXRect to{0, 0, side(nativeSize().width), side(nativeSize().height)};
  if (LXRectEqualToRect(from, to)) return image;
  const auto resized = [&](const Ref<VLImage>& all) {
    return all->imageByClampingToExtent()
        ->imageByApplyingTransform(LXAffineTransformMakeScale(to.width / from.width, to.height / from.height), true)
        ->imageByCroppingToRect(to);
  };
  if (!isRawSource_) return resized(image);
  const auto neutral = neutralOf(as<VLVector>(decoderValue("RAWReduceNoise", "inputCameraNeutral")));
  const auto balance = vec(1 / neutral->X(), 1 / neutral->Y(), 1 / neutral->Z());
  return kernelImage(VL::_rawCutOff, to, {resized(kernelImage(VL::_rawFillUp, from, {image, neutral, balance}))});
}

// Applies only the filters that change the geometry: the decoder's lens correction, and the application's own filter if
// it transforms the whole image.
Ref<VLImage> VLRAWFilterImpl::throughGeometricFilters(Ref<VLImage> image) {
  for (const auto& filter : Filters(filters()))
    if (isStage(filter, "RAWRadialLensCorrection") || isStage(filter, "VLAffineTransform") ||
        isStage(filter, "VLLanczosScaleTransform"))
      image = through(*filter, image);
  return image;
}

// The scaled image before the stages that change colours, as the sensor stood.
Ref<VLImage> VLRAWFilterImpl::straightImage() { return throughGeometricFilters(scaled(inputImage())); }

// The image turns about the picture itself, even if a filter such as a blur has made it larger.
Ref<VLImage> VLRAWFilterImpl::oriented(const Ref<VLImage>& image) {
  const int64_t orientation = inputImageOrientation->integerValue();
  if (inputIgnoreOrientation->boolValue() || orientation < 2 || orientation > 8) return image;
  const auto picture = VLImage::blackImage()->imageByCroppingToRect(straightImage()->extent());
  return image->imageByApplyingTransform(picture->imageTransformForOrientation(static_cast<int>(orientation)));
}

// Applies the filters before `stage` to a small copy of the photo, which needs no noise reduction.
Ref<VLImage> VLRAWFilterImpl::smallImageBefore(const VLFilter& stage) {
  auto image = smallInputImage();
  for (const auto& filter : filters()) {
    if (filter.get() == &stage) break;
    if (!isStage(filter, "RAWReduceNoise")) image = through(*filter, image);
  }
  return image;
}

Ref<VLVector> VLRAWFilterImpl::outputNativeSize() {
  const auto [width, height] = nativeSize();
  const LXRect extent =
      throughGeometricFilters(VLImage::blackImage()->imageByCroppingToRect({0, 0, width, height}))->extent();
  return vec(std::trunc(extent.width), std::trunc(extent.height));
}

Ref<BWDictionary> VLRAWFilterImpl::outputProperties(const LXRect& extent) const {
  const auto properties = as<BWDictionary>(baseImageProperties_->copy());
  const auto editable = [&](const char* key) {
    const auto inner = as<BWDictionary>((*properties)[key]->copy());
    if (inner) properties->set(key, inner);
    return inner;
  };
  const auto replace = [](const Ref<BWDictionary>& dictionary, const char* key, const Any& value) {
    if ((*dictionary)[key]) dictionary->set(key, value);
  };
  const int orientation = inputIgnoreOrientation->boolValue() ? defaultImageOrientation() : 1;
  replace(properties, kLXImagePropertyOrientation, orientation);
  replace(editable(kLXImagePropertyTIFFDictionary), kLXImagePropertyOrientation, orientation);
  properties->set(kLXImagePropertyPixelWidth, extent.width);
  properties->set(kLXImagePropertyPixelHeight, extent.height);
  const auto exif = editable(kLXImagePropertyExifDictionary);
  replace(exif, "PixelXDimension", extent.width);
  replace(exif, "PixelYDimension", extent.height);
  return properties;
}

Ref<VLImage> VLRAWFilterImpl::output() {
  if (matteOption_) return VLImage::imageWithLXImageSource(imageSource_, 0, {{matteOption_, true}});
  auto image = scaled(inputImage());
  if (LXRectIsEmpty(image->extent())) return image;
  // Iterates over a copy, because observers of the filter may change inputs.
  for (const auto& filter : Filters(filters())) {
    if (isStage(filter, "RAWProfileGainTableMap")) filter->setValue(smallImageBefore(*filter), "inputSmallImage");
    image = through(*filter, image);
    if (isStage(filter, "RAWReduceNoise") && inputReturnDemosaiced->boolValue()) return image;
  }
  image = oriented(image);
  const char* space = inputDecoderVersion->intValue() < 7 ? kLXColorSpaceAdobeRGB1998 : kLXColorSpaceDisplayP3;
  return image->imageByTaggingWithColorSpace(LXColorSpaceCreateWithName(space))
      ->imageBySettingProperties(outputProperties(image->extent()));
}
