// Operations on images. self(), empty() and over() return nil for nil, so that operations needn't check for it.
#include <algorithm>
#include <cmath>

#include "Basework/DeepCopy.h"
#include "Velorin/VLImage.h"
#include "Velorin/image/orientation.h"
#include "Velorin/image/still-in-space.h"
#include "color/color-space.h"
#include "core/log.h"
#include "image/color-match-image.h"
#include "image/fill-image.h"
#include "image/geometric-images.h"
#include "image/marker-images.h"
#include "image/pixel-images.h"

using VL::object_cast;

// Builds recipes, not pixels: an operation usually puts a new node on top of the image's current
// one, and rendering happens elsewhere. Shortcuts keep the recipes small. An operation without
// effect gives back the image itself, one that leaves nothing to see gives the empty image, and a
// step that undoes the one below it gives back that step's child. Unusable arguments are logged
// and mostly give nil. Many public methods are thin fronts for a shared one that holds the checks,
// such as transformed(), withAlpha(), matchedToSpace() or withIntermediate().
Ref<VLImage> VLImage::self() const { return const_cast<VLImage*>(this); }
Ref<VLImage> VLImage::empty() const { return image_ ? emptyImage() : nullptr; }
Ref<VLImage> VLImage::over(Ref<VL::Image> image) const { return imageWithInternalRepresentation(std::move(image)); }
// The node's constructor gets the current node first, then the arguments in the order given here.
template <class T, class... A>
Ref<VLImage> VLImage::append(const A&... a) const {
  return image_ ? over(make<T>(image_, a...)) : nullptr;
}

// The format's first placeholder receives the method's name, any others the extra arguments. The
// last colon is added here, so "a:b" is logged as "-[VLImage a:b:]" and callers leave it out.
// Returning nil lets them log and return in one statement.
template <class... A>
static Ref<VLImage> refused(const char* format, const char* method, const A&... a) {
  vl_logger_api().log(BWLog::Error, format, bwFormat("-[VLImage %s:]", method), a...);
  return nullptr;
}

// Geometric operations.

Ref<VLImage> VLImage::transformed(const LXAffineTransform& t, char quality) const {
  if (!image_ || LXAffineTransformIsIdentity(t)) return self();
  // The sum is a quick first test, since one NaN makes it NaN. It isn't proof: infinities of
  // opposite sign also add up to NaN, so the values are then tested one by one.
  if (std::isnan(t.a + t.b + t.c + t.d + t.tx + t.ty) && (std::isnan(t.a) || std::isnan(t.b) || std::isnan(t.c) ||
                                                          std::isnan(t.d) || std::isnan(t.tx) || std::isnan(t.ty))) {
    refused("%{public}s transform contains NAN values.", "imageByApplyingTransform:highQualityDownsample");
    return empty();
  }
  // The determinant is the factor by which areas grow. Scaling both sides by 0.000001 gives 1e-12,
  // which counts as flattened to nothing.
  const double growth = std::fabs(t.a * t.d - t.b * t.c);
  if (growth < 1e-10 || !std::isfinite(growth)) {
    if (!LXRectIsInfinite(image_->extent())) return empty();
    // A flattened infinite image has no sensible extent. A fill looks the same everywhere and so
    // stays as it is; others give nil.
    return object_cast<VL::FillImage>(image_.get()) ? self() : nullptr;
  }
  // The character is cast straight to the node's enum, whose values must therefore match 0, 'y'
  // and 'n'.
  return append<VL::AffineImage>(VL::Affine(t), static_cast<VL::AffineImage::Quality>(quality));
}

// Passes 0 rather than 'n': the caller has made no choice about quality.
Ref<VLImage> VLImage::imageByApplyingTransform(const LXAffineTransform& t) const { return transformed(t, 0); }
Ref<VLImage> VLImage::imageByApplyingTransform(const LXAffineTransform& t, bool highQualityDownsample) const {
  return transformed(t, highQualityDownsample ? 'y' : 'n');
}

LXAffineTransform VLImage::imageTransformForOrientation(int orientation) const {
  // Uses the picture's rectangle because the extent can be infinite, as after clamping, and would
  // give no position to turn the picture within.
  return orientationTransform(orientation, _extentOfPicture());
}
Ref<VLImage> VLImage::imageByApplyingOrientation(int orientation) const {
  return imageByApplyingTransform(imageTransformForOrientation(orientation));
}

Ref<VLImage> VLImage::imageByCroppingToRect(const LXRect& r) const {
  const LXRect e = extent();
  if (LXRectContainsRect(r, e)) return self();
  // The test rounds the rectangle outward to whole pixels: a crop that ends at 9.5 counts as
  // reaching 10 and still meets an image that starts at 9.8. The node gets the unrounded
  // rectangle.
  if (!LXRectIntersectsRect(LXRectIntegral(r), e)) return empty();
  return append<VL::CropImage>(r);
}

Ref<VLImage> VLImage::imageByClampingToExtent() const { return imageByClampingToRect(extent()); }
Ref<VLImage> VLImage::imageByClampingToRect(const LXRect& r) const {
  if (LXRectIsEmpty(r)) return empty();
  if (LXRectIsInfinite(r)) return self();
  // Clamping repeats edge pixels outward. A rectangle that misses the image has none to repeat.
  if (LXRectIsEmpty(LXRectIntersection(extent(), r))) return empty();
  return append<VL::ClampImage>(r);
}
// Makes none of the checks above: both rectangles reach the node as they are.
Ref<VLImage> VLImage::_imageByClampingToRect(const LXRect& r, const LXRect& picture) const {
  return append<VL::ClampImage>(r, picture);
}

// Operations on colours and alpha.

Ref<VLImage> VLImage::_imageByClampingAlpha() const { return append<VL::ClampToAlphaImage>(); }

Ref<VLImage> VLImage::withAlpha(VL::Alpha alpha) const {
  if (LXRectIsEmpty(extent())) return empty();
  if (auto* p = object_cast<VL::PremultiplyImage>(image_.get())) {
    // Only the opposite step cancels. The same step twice is kept, since multiplying by alpha
    // twice differs from doing it once.
    if (p->alpha() == inverse(alpha)) return over(p->child(0));
  } else if (image_->alpha_one()) {
    // Outside an opaque image, a kernel may have given colours to transparent pixels: crop them away.
    const bool ends = alpha == VL::Alpha::Premultiply && image_->depth() && !LXRectIsInfinite(extent());
    // The crop is rounded outward, so that pixels which the extent covers partly survive: 0.5 to
    // 9.5 becomes 0 to 10.
    return ends ? append<VL::CropImage>(LXRectIntegral(extent())) : over(image_);
  }
  return append<VL::PremultiplyImage>(alpha);
}
Ref<VLImage> VLImage::imageByPremultiplyingAlpha() const { return withAlpha(VL::Alpha::Premultiply); }
Ref<VLImage> VLImage::imageByUnpremultiplyingAlpha() const { return withAlpha(VL::Alpha::Unpremultiply); }

Ref<VLImage> VLImage::imageBySettingAlphaOneInExtent(const LXRect& r) const {
  // The crop must come last: the swizzle sets alpha to 1 without regard to the rectangle, and the
  // crop makes the rest transparent again.
  return append<VL::SwizzleImage>(VL::kSwizzle_rgb1)->imageByCroppingToRect(r);
}

Ref<VLImage> VLImage::_imageByApplyingGamma(double gamma) const {
  if (LXRectIsEmpty(extent())) return empty();
  // A gamma of 1.005 counts as no change and adds no node, while 1.02 does.
  return std::fabs(gamma - 1) < 0.01 ? self() : append<VL::GammaImage>(gamma);
}

Ref<VLImage> VLImage::_imageByApplyingSRGBCurve(bool encode) const {
  return append<VL::SRGBImage>(encode ? VL::Curve::Encode : VL::Curve::Decode);
}

Ref<VLImage> VLImage::_imageByApplyingColorMatrix(const std::array<std::array<double, 4>, 5>& rows) const {
  if (LXRectIsEmpty(extent())) return empty();
  // The first four rows produce red, green, blue and alpha; the fifth is the bias added to them.
  const VL::ColorMatrix m{{rows[0], rows[1], rows[2], rows[3]}, rows[4]};
  return m.is_identity() ? self() : append<VL::ColorMatrixImage>(m);
}
Ref<VLImage> VLImage::_imageByApplyingColorMatrixRed(Vector3 r, Vector3 g, Vector3 b, Vector3 bias) const {
  // The fourth column is zero, so alpha adds nothing to the colours. With the fixed alpha row and
  // a zero in the bias, alpha itself passes through unchanged.
  const auto row = [](Vector3 v) { return std::array<double, 4>{v.x, v.y, v.z, 0}; };
  return _imageByApplyingColorMatrix({row(r), row(g), row(b), {0, 0, 0, 1}, row(bias)});
}

// Conversion between colour spaces.

Ref<VLImage> VLImage::matchedToSpace(const Ref<LXColorSpace>& space, const char* caller) const {
  // The space is a destination here, so it must support output. The opposite conversion only reads
  // from its space and accepts those that don't.
  if (!VL::ColorSpace_is_RGB_or_Gray_and_supports_output(space.get()))
    return refused("%{public}s ColorSpace must be an RGB or Gray LXColorSpaceRef that supports output.", caller);
  if (const auto still = stillInSpace(image_.get(), space.get())) return over(still);
  return image_ ? over(VL::ColorMatchImage::toSpace(image_, space)) : nullptr;
}

Ref<VLImage> VLImage::imageByColorMatchingWorkingSpaceToRGBorGrayColorSpace(const Ref<LXColorSpace>& space) const {
  return space ? matchedToSpace(space, "imageByColorMatchingWorkingSpaceToRGBorGrayColorSpace") : self();
}

Ref<VLImage> VLImage::imageByColorMatchingWorkingSpaceToColorSpace(const Ref<LXColorSpace>& space) const {
  constexpr const char* kName = "imageByColorMatchingWorkingSpaceToColorSpace";
  if (!space) return self();
  if (LXRectIsEmpty(extent())) return empty();
  // HDR values that the space can't hold are tone mapped first.
  if (!VL_NO_CM() && image_ && image_->outshines(space.get()) &&
      VL::ColorSpace_is_RGB_or_Gray_and_supports_output(space.get())) {
    // The values go to the base space, from there through a node that fits them to the
    // destination's range on the way back to the working space, and finally to the destination.
    const Ref<LXColorSpace> base = baseColorSpace();
    return over(VL::ColorMatchImage::fromSpaceForOutput(matchedToSpace(base, kName)->image_, base, *space))
        ->matchedToSpace(space, kName);
  }
  // A space that can't be a destination skips the branch above, so that it is refused and logged
  // here.
  return matchedToSpace(space, kName);
}

Ref<VLImage> VLImage::imageByColorMatchingColorSpaceToWorkingSpace(const Ref<LXColorSpace>& space) const {
  if (!space) return self();
  if (!VL::ColorSpace_is_RGB_or_Gray(space.get()))
    return refused("%{public}s ColorSpace must be an RGB or Gray LXColorSpaceRef.",
                   "imageByColorMatchingColorSpaceToWorkingSpace");
  // Looks just one node down: any operation between the two conversions keeps both, as its result
  // depends on the space it ran in. A tone mapped conversion is kept too, because dropping it
  // would bring back the values it had reduced.
  auto* match = object_cast<VL::ColorMatchImage>(image_.get());
  // A conversion to a space and back is left out. But if the space loses colours, as a printer's profile or gray does,
  // both conversions are done, to show the loss.
  if (match && match->fromWorkingSpace() && !match->toneMap && bwEqual(match->destination.get(), space.get()) &&
      !LXColorSpaceContainsFlexGTCInfo(space) && !VL::ColorSpace_loses_colors(space.get()))
    return over(match->child(0));
  return image_ ? over(VL::ColorMatchImage::fromSpace(image_, space)) : nullptr;
}

static bool canToneMap(const Ref<LXColorSpace>& space, const char* caller) {
  if (VL::ColorSpace_is_RGB(space.get()) && VL::ColorSpace_is_HDR(space.get())) return true;
  // The nil that this returns is dropped; the callers return their own.
  refused("%{public}s ColorSpace must be an HDR RGB LXColorSpaceRef.", caller);
  return false;
}

Ref<VLImage> VLImage::imageByToneMappingColorSpaceToWorkingSpace(const Ref<LXColorSpace>& space) const {
  if (!space || !image_) return self();
  if (!canToneMap(space, "imageByToneMappingColorSpaceToWorkingSpace")) return nullptr;
  return over(VL::ColorMatchImage::fromSpace(image_, space, true));
}

Ref<VLImage> VLImage::_imageByToneMappingColorSpaceToWorkingSpace(const Ref<LXColorSpace>& space,
                                                                  float headroom) const {
  constexpr const char* kName = "_imageByToneMappingColorSpaceToWorkingSpace:targetHeadroom";
  if (!space || !image_) return self();
  if (!canToneMap(space, kName)) return nullptr;
  // Written as a negated range so that NaN, which fails every comparison, is refused too. Both 1
  // and 16 are allowed.
  if (!(headroom >= 1 && headroom <= 16))
    return refused("%{public}s The 'targetHeadroom' must in the range 1.0 to 16.0.", kName);
  return over(VL::ColorMatchImage::fromSpaceToHeadroom(image_, space, headroom));
}

Ref<VLImage> VLImage::imageByTaggingWithColorSpace(const Ref<LXColorSpace>& space) const {
  // Nil passes this check and goes to the node. Gray is refused, though the conversions above
  // accept it.
  if (space && !VL::ColorSpace_is_RGB(space.get()))
    return refused("%{public}s ColorSpace must be an RGB LXColorSpaceRef.", "imageByTaggingWithColorSpace");
  return append<VL::TagColorSpaceImage>(space);
}

float VLImage::_light() const {
  // Without a space for its bright light, an image counts as no brighter than white, which is 1.
  if (!image_ || !image_->bright_light().space) return 1;
  return std::max(image_->bright_light().most, 1.0f);
}

Ref<VLImage> VLImage::_imageWithLightUpTo(float brightest) const {
  if (!image_ || brightest == _light()) return self();
  // Just the brightness changes: the light's space and the content headroom are carried over.
  return append<VL::SetPropsImage>(VL::BrightLight{image_->bright_light().space, brightest}, contentHeadroom());
}

Ref<VLImage> VLImage::_imageWithLightBetween(const Ref<VLImage>& from, const Ref<VLImage>& to, double share) const {
  // Halfway from 1 to 4 gives 2.5. The share is clamped first, so 1.5 gives 4 and not a light
  // beyond both images.
  return _imageWithLightUpTo(std::lerp(from->_light(), to->_light(), static_cast<float>(std::clamp(share, 0.0, 1.0))));
}

// Sampling, intermediates and properties.

Ref<VLImage> VLImage::imageBySamplingNearest() const {
  return LXRectIsEmpty(extent()) ? empty() : append<VL::SampleModeImage>(VL::SampleMode::Nearest);
}
Ref<VLImage> VLImage::imageBySamplingLinear() const {
  return LXRectIsEmpty(extent()) ? empty() : append<VL::SampleModeImage>(VL::SampleMode::Linear);
}

Ref<VLImage> VLImage::withIntermediate(std::optional<bool> cached, bool whole) const {
  // No value becomes Unknown, which neither asks for caching nor rules it out.
  const auto c = !cached ? VL::Trilean::Unknown : *cached ? VL::Trilean::Yes : VL::Trilean::No;
  return LXRectIsEmpty(extent()) ? empty() : append<VL::NoopImage>(c, whole);
}
Ref<VLImage> VLImage::imageByInsertingIntermediate() const { return withIntermediate({}, true); }
// One flag sets both: false means not cached and not whole, unlike the version without an
// argument, which is whole.
Ref<VLImage> VLImage::imageByInsertingIntermediate(bool cache) const { return withIntermediate(cache, cache); }
Ref<VLImage> VLImage::_imageByRenderingToIntermediate() const { return withIntermediate({}, false); }

// Copies a dictionary. Values that can't be copied, such as colour spaces, are immutable.
static Ref<BWDictionary> entries(const BWDictionary& from, bool copyValues) {
  auto to = make<BWDictionary>();
  // The dictionary is new in either case, so keys that the caller adds or removes later don't
  // reach the image.
  for (auto& [key, value] : from) to->set(key, copyValues ? bwDeepCopy(value) : value);
  return to;
}

// Nil isn't logged: properties() returns it for images without any, and applications pass it on for each frame of a
// camera.
Ref<VLImage> VLImage::imageBySettingProperties(const Ref<BWObject>& properties) const {
  // The cast gives null for nil and for other types. An empty dictionary passes it and still adds
  // a node.
  if (auto* p = bwCast<BWDictionary>(properties.get())) return append<VL::SetPropsImage>(entries(*p, true));
  if (properties) refused("%{public}s properties is not a BWDictionary.", "imageBySettingProperties");
  return self();
}
Ref<VLImage> VLImage::imageBySettingPropertiesNoCopy(const Ref<BWObject>& properties) const {
  // The values stay shared with the caller, so changing one in place, such as a nested dictionary,
  // also changes this image's properties.
  if (auto* p = bwCast<BWDictionary>(properties.get())) return append<VL::SetPropsImage>(entries(*p, false));
  if (properties) refused("%{public}s properties is not a BWDictionary.", "imageBySettingPropertiesNoCopy");
  return self();
}
