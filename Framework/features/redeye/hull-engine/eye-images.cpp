/*
 * Renders the images on which the pupil search and the repair work, all from one private copy of
 * the face's pixels. A request cuts out a rectangle, scales it, scores its redness and keeps only
 * what stands out from its surroundings as the recognition map. The search also gets the gradient
 * of that map, and the repair a map of glints. The images of one request share size and origin, so
 * the same coordinates mean the same spot in each.
 */
#include "redeye/hull-engine/eye-images.h"

#include "filters/filter-kit.h"

namespace VL::RedEye::HullEngine {
namespace {

// The channel of the filter RedEyeChannel for each `gradientChannel`.
constexpr int kInputChannels[] = {8, 12, 13, 3, 1, 2, 14, 22, 17, 6};

Ref<VLImage> eroded(const Ref<VLImage>& image, float radius) {
  return image->imageByApplyingFilter("RedEyeMinMorphology", {{"inputRadius", radius}});
}
Ref<VLImage> dilated(const Ref<VLImage>& image, float radius) {
  return image->imageByApplyingFilter("RedEyeMaxMorphology", {{"inputRadius", radius}});
}

// Renders images into bitmaps of one size, which are empty if memory is short.
struct Canvas {
  VLContext& context;
  int32_t width, height;

  Bitmap colors(const Ref<VLImage>& image) const {
    return render(image, initBitmap(width, height, 4), ::kVLFormatBGRA8, LXColorSpaceCreateDeviceRGB());
  }
  // Four floats per pixel and no colour space, since these are measurements and not colours: the
  // gradient has signs and fractions that bytes couldn't hold.
  Bitmap floats(const Ref<VLImage>& image) const {
    return render(image, initBitmap(width, height, 4, sizeof(float)), ::kVLFormatRGBAf, nullptr);
  }
  // Keeps one byte per pixel, taken from the red component, which is enough for a grey map.
  Bitmap plane(const Ref<VLImage>& grey) const {
    return render(grey, initBitmap(width, height), ::kVLFormatR8, nullptr);
  }
  Bitmap render(const Ref<VLImage>& image, Bitmap b, VLFormat format, const Ref<LXColorSpace>& space) const {
    if (b)
      context.render(image, b.baseAddress, ptrdiff_t(b.rowBytes), {0, 0, double(width), double(height)}, format, space);
    return b;
  }
};

}  // namespace

// A face has its own context, because stored repairs are replayed during another context's render.
FaceImage::FaceImage(const Bitmap& pixels, const BitmapRect& place) : place_(place), context_(VLContext::context()) {
  uint8_t* bytes = nullptr;
  const size_t rowBytes = size_t(pixels.width) * pixels.pixelBytes();
  const Ref<BWData> data = BWData::withLength(rowBytes * size_t(pixels.height), &bytes);
  // Leaves image_ null, which searchImages and repairImages test first and report as NoFaceBitmap.
  if (!data) return;
  // The copy's rows are packed without padding, whatever the row length of the source, and the
  // image below is told the same rowBytes.
  Bitmap copy = constructBitmap(bytes, pixels.width, pixels.height, 4, 1, rowBytes);
  copySliceOfBitmapToBitmap(pixels, copy, pixels.bounds());
  // Repeating the edge pixels outward lets the filters read beyond the face without mixing in
  // transparent ones.
  image_ = VLImage::imageWithBitmapData(data, rowBytes, {double(pixels.width), double(pixels.height)}, ::kVLFormatBGRA8,
                                        LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3))
               ->imageByClampingToExtent();
}

// Returns the scaled face, with the bottom left corner of the rectangle at the origin.
Ref<VLImage> FaceImage::region(const BitmapRect& r, double scale) const {
  // The shift applies before the scaling, so it is in unscaled pixels. Rows count downward but the
  // image's y goes up: if the face ends at row 400 and the rectangle at row 300, the image moves
  // down by 100.
  return image_->imageByApplyingTransform(LXAffineTransformTranslate(
      LXAffineTransformMakeScale(scale, scale), place_.mincol - r.mincol, r.maxrow - place_.maxrow));
}

Ref<VLImage> FaceImage::recognitionMap(const Ref<VLImage>& region, double scale, const RepairSettings& settings) const {
  // The number comes from the settings and may be out of range. The null returned here becomes
  // IllegalGradientChannel in the callers.
  if (settings.gradientChannel < 0 || settings.gradientChannel >= std::ssize(kInputChannels)) return nullptr;
  const auto score =
      region->imageByApplyingFilter("RedEyeChannel", {{"inputChannel", kInputChannels[settings.gradientChannel]}});
  // A square larger than the face would change nothing, so the radius is limited.
  const auto radius = float(std::min<double>(0.05 * settings.IOD * scale, std::max(place_.width(), place_.height())));
  // Erosion followed by dilation leaves only bright areas at least as wide as the square, and
  // subtracting them leaves the smaller spots, such as a pupil, without the general redness of the
  // skin. With an IOD of 100 at scale 2 the radius is 10 and the square 21 pixels wide.
  return score->imageByApplyingFilter("RedEyeDifference",
                                      {{"inputSubtractedImage", dilated(eroded(score, radius), radius)}});
}

OrFailure<SearchImages> FaceImage::searchImages(const BitmapRect& r, const RepairSettings& settings) const {
  if (!image_) return Failure::NoFaceBitmap;
  const Ref<VLImage> eye = region(r, settings.scale), map = recognitionMap(eye, settings.scale, settings);
  if (!map) return Failure::IllegalGradientChannel;
  const Canvas canvas{*context_, roundToInt(r.width() * double(settings.scale)),
                      roundToInt(r.height() * double(settings.scale))};
  // The gradient is taken from the map as computed, not from its rendered bytes, so it doesn't
  // suffer from their rounding.
  SearchImages images{canvas.colors(eye), canvas.plane(map),
                      canvas.floats(map->imageByApplyingFilter("RedEyeGradient"))};
  if (!images.colors || !images.recognition || !images.gradient) return Failure::NoFaceBitmap;
  return images;
}

OrFailure<RepairImages> FaceImage::repairImages(const BitmapRect& r, const RepairSettings& settings) const {
  if (!image_) return Failure::NoFaceBitmap;
  // Scale 1, because the repair is applied to the pixels themselves and its maps must match them
  // one to one.
  const Ref<VLImage> eye = region(r, 1), map = recognitionMap(eye, 1, settings);
  if (!map) return Failure::IllegalGradientChannel;
  const Canvas canvas{*context_, r.width(), r.height()};
  // Dilation comes first here, the reverse of the order in recognitionMap, so it closes small dark
  // holes in the map. The radius of 1.5 is rounded down to 1, which makes a square of 3 pixels.
  RepairImages images{
      canvas.colors(eye), canvas.plane(eroded(dilated(map, 1.5f), 1.5f)),
      canvas.plane(eye->imageByApplyingFilter("RedEyeGlintFinder", {{"inputThresholds", vec(0.36, 0.36, 0.36, 0)}}))};
  if (!images.colors || !images.recognition || !images.glint) return Failure::NoFaceBitmap;
  return images;
}

}  // namespace VL::RedEye::HullEngine
