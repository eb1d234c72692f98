/*
 * Turns an image and a dictionary of options into a sampler by applying the options to the image
 * itself. Each step takes the result of the one before: wrap mode, blur, filter mode, affine
 * matrix and color space. Options that can't be honored are logged and skipped, so they don't
 * prevent a sampler from being made. The remaining methods answer from the finished image.
 */
#include "Velorin/VLSampler.h"

#include "Basework/AffineTransform.h"
#include "Velorin/VLFilterShape.h"
#include "color/color-space.h"
#include "core/log.h"

BW_CLASS_IMPLEMENT(VLSampler, BWObject)

VLSampler::VLSampler() = default;
VLSampler::VLSampler(Ref<VLImage> image) : image_(std::move(image)) {}

template <class... A>
static void ignore(const char* why, const A&... a) {
  vl_logger_api().log(BWLog::Default, std::string("%{public}s ignoring ") + why, "-[VLSampler initWithImage:options:]",
                      a...);
}

Ref<VLSampler> VLSampler::samplerWithImage(const Ref<VLImage>& given, const Ref<BWDictionary>& options) {
  Ref<VLImage> image = given;
  const auto option = [&](const char* key) { return (*options)[key]; };
  const auto is = [&](const char* key, std::string_view word) {
    // An option that is missing or isn't a string matches no word.
    const auto text = as<BWString>(option(key));
    return text && text->str() == word;
  };
  // Clamped before the blur, which makes the edge of an image transparent.
  if (!LXRectIsInfinite(image->extent())) {
    if (is(kVLSamplerWrapMode, kVLSamplerWrapClamp)) image = image->imageByClampingToExtent();
    if (is(kVLSamplerWrapMode, kVLSamplerWrapPeriodic)) ignore("kVLSamplerWrapPeriodic because it is not supported.");
  }
  if (const double blur = option(kVLSamplerBlur)->doubleValue(); blur > 0) {
    if (option(kVLSamplerBlurFormat)) ignore("kVLSamplerBlurFormat because it is not supported.");
    image = image->imageByApplyingGaussianBlurWithSigma(blur);
  }
  const auto sampled = [&](const Ref<VLImage>& i) {
    if (is(kVLSamplerFilterMode, kVLSamplerFilterNearest)) return i->imageBySamplingNearest();
    return is(kVLSamplerFilterMode, kVLSamplerFilterLinear) ? i->imageBySamplingLinear() : i;
  };
  image = sampled(image);
  if (is(kVLSamplerFilterMode, kVLSamplerFilterPoint)) ignore("kVLSamplerFilterPoint because it is not supported.");
  if (const auto matrix = option(kVLSamplerAffineMatrix)) {
    BWAffineTransform::Struct m;
    // The filter mode is applied again because the transform yields a new image. The first time
    // covers what the transform reads, the second what is read from its result.
    if (BWAffineTransform::fromObject(matrix.get(), m))
      image = sampled(image->imageByApplyingTransform({m.m11, m.m12, m.m21, m.m22, m.tX, m.tY}));
    else
      ignore("kVLSamplerAffineMatrix value because it is not a valid object '%{public}@'.", matrix);
  }
  if (const auto space = option(kVLSamplerColorSpace)) {
    if (VL::ColorSpace_is_RGB_and_supports_output(space.get()))
      image = image->imageByColorMatchingWorkingSpaceToColorSpace(as<LXColorSpace>(space));
    else
      ignore("kVLSamplerColorSpace value because it is not an RGB LXColorSpaceRef that supports output.");
  }
  return image ? make<VLSampler>(image) : nullptr;
}

LXRect VLSampler::extent() const { return image_->extent(); }
Ref<LXColorSpace> VLSampler::colorSpace() const { return image_->colorSpace(); }
Ref<VLFilterShape> VLSampler::definition() const { return image_ ? VLFilterShape::shapeWithRect(extent()) : nullptr; }
// A null shape means that the image isn't known to be opaque.
Ref<VLFilterShape> VLSampler::opaqueShape() const { return image_->isOpaque() ? definition() : nullptr; }
// A copy is another reference to this same object.
Ref<BWObject> VLSampler::copy() const { return const_cast<VLSampler*>(this); }

std::string VLSampler::description() const {
  return bwFormat("<VLSampler: %p extent %s>", this, VLFilterShape::extentText(extent()));
}
std::string VLSampler::debugDescription() const {
  const std::string image = image_->debugDescription();
  // Drops the first line of the image's text. Without a line break, find gives npos, adding 1
  // wraps it to 0, and the whole text is kept.
  return bwFormat("<VLSampler: %p>\n%s\n\n", this, image.substr(image.find('\n') + 1));
}
