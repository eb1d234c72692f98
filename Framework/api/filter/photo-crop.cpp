/*
 * Converts between a pair of filters, a rotation and a crop, and the crop fields of camera raw
 * metadata. cropProperties() goes from filters to fields; readCrop() goes back and appends an
 * affine filter followed by a crop filter. Filters have y upwards, while the fields count from the
 * top, so both directions flip y. The sign of the angle must agree in the two: 10 in the field is
 * a counterclockwise turn by 10 degrees.
 */
#include "Velorin/filter/photo-crop.h"

#include <cmath>
#include <numbers>

#include "Velorin/VLTypedFilter.h"
#include "Velorin/VLVector.h"
#include "core/log.h"
#include "core/metadata-property.h"

static MetadataName crop(std::string_view name) { return {kCameraRawSpace, kCameraRawPrefix, name}; }

static bool isNear(double a, double b, double tolerance) { return std::fabs(a - b) < tolerance; }

// True for turns by multiples of 90 degrees, mirrored or not. Scale isn't looked at, so
// cropProperties() also tests the determinant.
static bool isStraight(const LXAffineTransform& t) {
  return (isNear(t.b, 0, 1e-4) && isNear(t.c, 0, 1e-4)) || (isNear(t.a, 0, 1e-4) && isNear(t.d, 0, 1e-4));
}

LXRect keptBy(const VLFilter& crop) {
  const auto kept = as<VLVector>(crop.valueForKey("inputRectangle"));
  return kept ? kept->LXRectValue() : LXRectInfinite;
}

Ref<BWArray> cropProperties(const VLFilter* affine, const VLFilter* cropper, bool cropFirst, const LXRect& extent) {
  LXAffineTransform t = affine ? VLTransformFromObject(affine->valueForKey(kVLInputTransformKey)) : LXAffineTransform{};
  const LXRect kept = cropper ? keptBy(*cropper) : LXRectInfinite;
  const bool describable = isStraight(t) && isNear(std::fabs(t.a * t.d - t.b * t.c), 1, 0.01);
  // A crop after the rotation has edges along the rotated axes, so an angle and two corners
  // describe it. Otherwise r is the box around what was turned, whose corners belong to the
  // picture only if the turn is straight.
  if ((!cropper || cropFirst) && !describable) return nullptr;
  LXRect r = cropFirst ? LXRectApplyAffineTransform(LXRectIntersection(extent, kept), t)
                       : LXRectIntersection(LXRectApplyAffineTransform(extent, t), kept);
  // Moves the origin from the picture's corner to that of the crop.
  t = LXAffineTransformConcat(LXAffineTransformMakeTranslation(extent.x, extent.y), t);
  t.tx -= r.x;
  t.ty -= r.y;
  const LXAffineTransform back = LXAffineTransformInvert(t);

  constexpr double kPi = std::numbers::pi;
  // For a rotation by x, atan2 gives 135 degrees - x, so phi is -x. Values below -180 degrees are
  // wrapped: x = 270 gives phi = -270 and the angle -90.
  const double phi = std::atan2(t.d - t.c, t.b - t.a) - 0.75 * kPi;
  double angle = (phi < -kPi ? -2 * kPi - phi : -phi) * 180 / kPi;
  if (std::fabs(angle) < 0.01) angle = 0;

  const double w = extent.width, h = extent.height;
  // For a 200 x 100 picture at the origin and the crop {50, 20, 100, 60} without rotation, the
  // corners are (50, 80) and (150, 20): left 0.25, right 0.75, top 0.2, bottom 0.8.
  const LXPoint topLeft = LXPointApplyAffineTransform({0, r.height}, back);
  const LXPoint bottomRight = LXPointApplyAffineTransform({r.width, 0}, back);
  // The tolerance is a pixel, because crops have whole pixels, which don't match those of a rotated image.
  const double off = 1 + 1e-6 * (w + h);
  const auto inside = [&](LXPoint p) { return p.x >= -off && p.x <= w + off && p.y >= -off && p.y <= h + off; };
  if (!inside(topLeft) || !inside(bottomRight))
    vl_logger_api().log(BWLog::Error,
                        "%{public}s warning: affine+crop region falls outside of image area, results may be wrong",
                        "-[VLFilter _propertyArrayFromFilters:inputImageExtent:]");
  const auto fraction = [](double f) { return f >= 0 ? std::min(f, 1.0) : f < 0 ? 0.0 : 1.0; };
  return BWArray::of(metadataPropertyWithDouble(crop("CropAngle"), angle),
                     metadataPropertyWithDouble(crop("CropTop"), fraction((h - topLeft.y) / h)),
                     metadataPropertyWithDouble(crop("CropBottom"), fraction((h - bottomRight.y) / h)),
                     metadataPropertyWithDouble(crop("CropLeft"), fraction(topLeft.x / w)),
                     metadataPropertyWithDouble(crop("CropRight"), fraction(bottomRight.x / w)),
                     metadataPropertyWithBool(crop("HasCrop"), true),
                     metadataPropertyWithBool(crop("AlreadyApplied"), false));
}

bool isFilter(const VLFilter& f, std::string_view name) { return f.isa().name == name || f.name() == name; }

void readCrop(const Ref<BWArray>& properties, const LXRect& extent, std::vector<Ref<VLFilter>>& filters) {
  // Both flags must be present: a missing HasCrop counts as no crop, and a missing AlreadyApplied
  // as a crop that the pixels already have.
  if (!metadataPropertyArrayGetBool(properties, kCameraRawSpace, "HasCrop").value_or(false) ||
      metadataPropertyArrayGetBool(properties, kCameraRawSpace, "AlreadyApplied").value_or(true))
    return;
  const auto affine = VLFilter::filterWithName("VLAffineTransform"), cropper = VLFilter::filterWithName("VLCrop");
  if (!affine || !cropper) return;
  const auto number = [&](const char* name, double standard) {
    return metadataPropertyArrayGetDouble(properties, kCameraRawSpace, name).value_or(standard);
  };
  const double w = extent.width, h = extent.height;
  const LXPoint p0{number("CropLeft", 0) * w, h - number("CropTop", 0) * h};
  const LXPoint s{number("CropRight", 1) * w, h - number("CropBottom", 1) * h};
  const double theta = -number("CropAngle", 0) * std::numbers::pi / 180;

  // The crop's rectangle has the opposite corners p0 and s, and edges along the axes of the rotated image. Its lower
  // left corner is where the edges meet.
  const double t1 = std::tan(theta - std::numbers::pi / 2), t2 = std::tan(theta + std::numbers::pi);
  const LXPoint v = theta > 0 ? LXPoint{1, t1} : LXPoint{-1, -t1};
  // v is the direction of the left edge through p0, and d holds the slope t2 of the lower edge
  // through s; `along` leads from p0 to where they meet. At angle 0, t1 is huge but finite, and p0
  // (50, 80) with s (150, 20) still gives the corner (50, 20).
  const LXPoint d = theta > 0 ? LXPoint{-t2, -1} : LXPoint{t2, 1};
  const double along = ((p0.y - s.y) * d.y - (p0.x - s.x) * d.x) / (v.x * d.x - v.y * d.y);
  LXAffineTransform m = LXAffineTransformInvert(LXAffineTransformMakeRotation(-theta));
  m.tx = p0.x + along * v.x;
  m.ty = p0.y + along * v.y;
  // Other programs keep partly covered pixels, which would be a dark line in a JPEG.
  if (isStraight(m)) m.tx = std::round(m.tx), m.ty = std::round(m.ty);
  // Keeps the last pixel of lengths that rounding errors leave just short: 99.995 gives 100, but
  // 99.5 gives 99.
  const auto whole = [](double length) { return std::floor(length + 0.01); };
  const LXAffineTransform toCrop = LXAffineTransformInvert(m);
  // In the crop's frame p0 lies on the left edge and s on the lower one, so the larger x is the
  // width and the larger y the height.
  const LXPoint a = LXPointApplyAffineTransform(p0, toCrop), b = LXPointApplyAffineTransform(s, toCrop);

  const LXAffineTransform toCorner = LXAffineTransformMakeTranslation(-extent.x, -extent.y);
  affine->setValue(VLObjectFromTransform(LXAffineTransformConcat(toCorner, toCrop)), kVLInputTransformKey);
  cropper->setValue(VLVector::vectorWithX(0, 0, whole(std::max(a.x, b.x)), whole(std::max(a.y, b.y))),
                    "inputRectangle");
  filters.push_back(affine);
  filters.push_back(cropper);
}
