// Chooses the filters that improve a photo.
#include <cmath>

#include "Velorin/VLDetector.h"
#include "Velorin/VLEnhancementCalculator.h"
#include "core/geometry.h"
#include "core/log.h"
#include "core/settings.h"
#include "detectors/face-detector.h"
#include "detectors/group-photos.h"
#include "enhance/auto-crop.h"
#include "enhance/flash.h"
#include "enhance/measured.h"
#include "enhance/straighten.h"
#include "filters/filter-kit.h"
#include "filters/geometry/warp-geometry.h"

using namespace VL::Enhance;

namespace {

// The longest side, in pixels, of the copy that is measured for levelling, histograms and tint.
constexpr uint32_t kAnalysisSide = 400;
constexpr double kLeastSideForRedEyes = 160;

// The context for measurements lives as long as the process and sees each photo once. So it caches nothing, and
// downscales large photos in tiles.
Ref<VLContext> analysisContext() {
  constexpr int kMegabytes = 32;
  return VLContext::_cachedContext("VLImageAutoAdjust", {{kVLContextHighQualityDownsample, true},
                                                         {kVLContextCacheIntermediates, false},
                                                         {kVLContextIntermediateMemoryTarget, kMegabytes}});
}

bool isOn(const BWDictionary& options, const char* key, bool usually) {
  return options[key] ? options[key]->boolValue() : usually;
}

LevelOptions levelOptions(const BWDictionary& options) {
  const auto angle = [&](const char* key) {
    // Minus one stands for an option that isn't given, so an absent option and an explicit -1 both
    // become nullopt.
    const float degrees = options[key] ? options[key]->floatValue() : -1;
    return degrees != -1 ? std::optional(degrees) : std::nullopt;
  };
  return {angle(kVLImageAutoAdjustLevel_MinAngle), angle(kVLImageAutoAdjustLevel_MaxAngle),
          isOn(options, kVLImageAutoAdjustLevel_UseVerticalDetector, false),
          angle(kVLImageAutoAdjustLevel_VerticalAngleThreshold),
          angle(kVLImageAutoAdjustLevel_DominantAngleDiffThreshold)};
}

// Some cameras lift the shadows of their high-dynamic-range photos themselves.
bool hasLiftedShadows(const BWDictionary& properties) {
  constexpr int kHighDynamicRange = 3;
  const auto exif = as<BWDictionary>(properties[kLXImagePropertyExifDictionary]);
  const auto tiff = as<BWDictionary>(properties[kLXImagePropertyTIFFDictionary]);
  const auto model = as<BWString>((*tiff)[kLXImagePropertyTIFFModel]);
  const auto beginsWith = [&](const char* prefix) { return prefix && *prefix && model->str().starts_with(prefix); };
  return (*exif)[kLXImagePropertyExifCustomRendered]->intValue() == kHighDynamicRange &&
         (beginsWith(VL_AUTO_ADJUST_PHONE_MODEL_PREFIX()) || beginsWith(VL_AUTO_ADJUST_TABLET_MODEL_PREFIX()));
}

// Rounds the edges and not the size, so that rectangles that touch still touch afterwards. With x
// = 10.4 and a width of 5.3, x goes to 10 and the far edge 15.7 to 16, which makes the width 6;
// rounding the width alone would give 5.
LXRect withRoundedEdges(const LXRect& r) {
  const auto rounded = [](double v) { return std::floor(v + 0.5); };
  const double x = rounded(r.x), y = rounded(r.y);
  return {x, y, rounded(r.x - x + r.width), rounded(r.y - y + r.height)};
}

void addUnlessIdle(BWArray& filters, const Ref<VLFilter>& filter) {
  if (filter && !filter->isIdentity()) filters.push_back(filter);
}

// Returns whether the colours follow from the brightness, as in cyanotypes and sepia prints. Changing faces or vibrance
// would change the tint of the whole print.
bool hasOneInk(const VLImageRowReader& rows) {
  // Noise left by compression: in levels, and as a share of the colour.
  constexpr double kNoise = 3, kNoiseOfColor = 0.12;
  struct Level {
    double count = 0;
    LXPoint sum;
  };
  std::array<Level, 256> levels{};
  double count = 0, squares = 0, squaresOfMeans = 0;
  for (uint32_t y = 0; y < rows.height(); y++)
    for (uint64_t x = 0; x < rows.width(); x++, count++) {
      const uint8_t* pixel = rows.rowAtIndex(y) + x * VLImageRowReader::bytesPerPixel();
      const int red = pixel[rows.red()], green = pixel[rows.green()], blue = pixel[rows.blue()];
      const LXPoint chroma{double(red - green), double(blue - green)};
      Level& level = levels[size_t(red + green + blue) / 3];
      level.count++;
      level.sum = level.sum + chroma;
      squares += dot(chroma, chroma);
    }
  // The squared sum divided by the count is what a level's squares would add up to if all its
  // pixels had their mean colour. What `squares` holds beyond that is scatter within the levels.
  // Two pixels of one level with (10, 0) and (-10, 0) leave 200 - 0 = 200; two with (10, 0) leave
  // 200 - 400 / 2 = 0. Empty levels are skipped, as they would divide by zero.
  for (const Level& level : levels)
    if (level.count) squaresOfMeans += dot(level.sum, level.sum) / level.count;
  // The allowed scatter per pixel is 9 plus 1.44% of the mean square. The first pair above may
  // have 18 + 2.88 and fails, the second passes. A black-and-white photo passes too, as it has no
  // scatter.
  return squares - squaresOfMeans < count * kNoise * kNoise + squares * kNoiseOfColor * kNoiseOfColor;
}

void addEnhancements(BWArray& filters, const VLEnhancementCalculator& analysis) {
  const auto add = [&](const char* name, const Ref<BWDictionary>& inputs) {
    addUnlessIdle(filters, VLFilter::filterWithName(name, inputs));
  };
  // The warmth is read without a check, so the calculation must set it whenever it sets the
  // strength.
  if (const auto strength = analysis.faceBalanceStrength(); strength && analysis.faceBalanceEnabled)
    add("VLFaceBalance", {{"inputOrigI", analysis.originalFaceColor().i},
                          {"inputOrigQ", analysis.originalFaceColor().q},
                          {"inputStrength", *strength},
                          {"inputWarmth", *analysis.faceBalanceWarmth()}});
  if (const auto amount = analysis.vibrance(); amount && analysis.vibranceEnabled)
    add("VLVibrance", {{"inputAmount", *amount}});
  // The tone curve takes exactly five points, as inputPoint0 to inputPoint4. With any other count
  // no curve is added.
  if (analysis.curveCount() == 5 && analysis.curvesEnabled) {
    const auto inputs = BWDictionary::of({{"inputExtrapolate", true}});
    for (size_t i = 0; i < 5; i++) inputs->set("inputPoint" + std::to_string(i), analysis.curvePointAtIndex(i));
    add("VLToneCurve", inputs);
  }
  if (const auto amount = analysis.shadow(); amount && analysis.shadowsEnabled)
    add("VLHighlightShadowAdjust", {{"inputShadowAmount", *amount}, {kVLInputVersionKey, 0}});
}

// Downscales an image. Pixels that it covers only in part get the colour of its edge, and don't become half
// transparent.
Ref<VLImage> reduced(const Ref<VLImage>& image, double scale, const LXRect& extentAfter) {
  // LXRectIntegral() widens to whole pixels, so a width of 400.0000001 left by the scaling would
  // become 401. The inset of 400 * 1e-9 = 0.0000004 on each side absorbs such errors.
  constexpr double kRoundingError = 1e-9;
  return image->imageByClampingToExtent()
      ->imageByApplyingTransform(LXAffineTransformMakeScale(scale, scale))
      ->imageByCroppingToRect(LXRectIntegral(
          LXRectInset(extentAfter, extentAfter.width * kRoundingError, extentAfter.height * kRoundingError)));
}

// Adds the filters that level a photo and crop it around its faces. Without an angle it isn't levelled; `crops` tells
// whether it is cropped to the faces.
void addFraming(BWArray& filters, const LXRect& frame, const LXAffineTransform& toUpright,
                const std::optional<double>& uprightAngle, bool crops, const Ref<BWArray>& faces) {
  LXAffineTransform rotation;
  LXRect kept = frame, covered = frame;
  if (uprightAngle) {
    // A negative determinant means that the orientation mirrors the picture. The angle was
    // measured in the upright picture, but the filter turns the stored one, where a turn then runs
    // the other way: 0.05 becomes -0.05.
    const bool mirrored = toUpright.a * toUpright.d < toUpright.b * toUpright.c;
    const double angle = mirrored ? -*uprightAngle : *uprightAngle;
    rotation = rotationAboutCenter(frame, angle);
    kept = rectWithinRotated(frame, angle);
    covered = VL::pixels_within(kept, 0);  // without the pixels in the corners that are partly transparent
    filters.push_back(VLFilter::filterWithName("VLAffineTransform", {{kVLInputTransformKey, rotation}}));
  }
  if (crops) {
    // getAutocropRect() expects heads to point up, so it works in upright coordinates, and its
    // result is mapped back by the inverse.
    const LXRect upright = LXRectApplyAffineTransform(kept, toUpright);
    const LXRect crop = getAutocropRect(faces, LXAffineTransformConcat(rotation, toUpright), frame, upright);
    // An unchanged rectangle isn't mapped back. Rounding errors on the way could make it differ
    // from `frame` and add a crop that cuts nothing.
    if (crop != upright) kept = LXRectApplyAffineTransform(crop, LXAffineTransformInvert(toUpright));
  }
  if (kept == frame) return;
  // Rounding can push an edge outwards, as from 10.4 to 10. The intersection takes it back to the
  // fully covered pixels, or to the photo's own frame if it wasn't turned.
  kept = LXRectIntersection(withRoundedEdges(kept), covered);
  acLog("   adding crop rect: x=%.3f,y=%.3f,w=%.3f,h=%.3f\n", kept.x, kept.y, kept.width, kept.height);
  filters.push_back(VLFilter::filterWithName("VLCrop", {{"inputRectangle", kept}}));
}

}  // namespace

Ref<VLImage> VLImage::_scaleImageToMaxDimension(uint32_t longest) const {
  LXRect frame = extent();
  double scale = std::max(longest, 1u) / std::max(frame.width, frame.height);
  // Images that are small enough already are returned as they are, and never enlarged. So are
  // empty and infinite ones, for which the scale means nothing.
  if (!hasFiniteArea(self()) || scale >= 1) return self();
  Ref<VLImage> image = self();
  const auto reduceBy = [&](double s) {
    frame = LXRectApplyAffineTransform(frame, LXAffineTransformMakeScale(s, s));
    return reduced(image, s, frame);
  };
  // To bring 4000 by 3000 to 400, the scale 0.1 doubles three times to 0.8 while the image halves
  // to 500 by 375; the last step then gives 400 by 300. Small steps let all source pixels count,
  // where one large step could skip some.
  for (; scale < 0.5; scale *= 2) image = reduceBy(0.5)->_imageByRenderingToIntermediate();
  return reduceBy(scale);
}

// Returns null if there is nothing to work on or nothing is asked for, and an empty array if no
// filter is needed. A step that can't measure throws FailedMeasurement; the handler at the end
// then gives up the filters gathered so far.
Ref<BWArray> VLImage::autoAdjustmentFiltersWithImageProperties(const Ref<BWDictionary>& imageProperties,
                                                               const Ref<BWDictionary>& options) const try {
  const LXRect frame = extent();
  const bool enhances = isOn(*options, kVLImageAutoAdjustEnhance, true);
  const bool crops = isOn(*options, kVLImageAutoAdjustCrop, false);
  const bool levels = isOn(*options, kVLImageAutoAdjustLevel, false);
  const bool repairsEyes = isOn(*options, kVLImageAutoAdjustRedEye, true) &&
                           flashFired(imageProperties).value_or(true) &&
                           std::min(frame.width, frame.height) >= kLeastSideForRedEyes;
  if (!hasFiniteArea(self()) || !(enhances || repairsEyes || crops || levels)) return nullptr;

  const auto context = analysisContext();
  // An array from the caller is used even if it is empty, and then no search is made. For
  // levelling alone `faces` may stay null, as addFraming() reads it only for crops.
  Ref<BWArray> faces = as<BWArray>((*options)[kVLImageAutoAdjustFeatures]);
  if (!faces && (enhances || repairsEyes || crops)) {
    const auto detector = VLDetector::detectorOfType(
        VLDetectorTypeFace, context, {{VLDetectorBetterEyeLocs, repairsEyes}, {VLDetectorMinFeatureSize, kSmallFaces}});
    faces = detector->featuresInImage(self(), {{VLDetectorImageOrientation, (*options)[VLDetectorImageOrientation]}});
    // Without this check a failed search would pass for a photo without faces.
    if (as<VLOQFaceDetector>(detector)->hasFailed()) throw FailedMeasurement();
  }

  const auto filters = make<BWArray>();
  // The repairs are found in the photo as it is stored, so they come before the turn and the crop.
  if (repairsEyes) addUnlessIdle(*filters, _autoRedEyeFilterWithFeatures(faces, imageProperties, context, options));

  // Horizons lie level, people stand on their feet and light falls from above only in the upright picture.
  const int orientation = (*options)[VLDetectorImageOrientation]->intValue();
  const auto reduced = atOrigin(self())->_scaleImageToMaxDimension(kAnalysisSide);
  const auto smallCopy = levels || enhances
                             ? VLImageRowReader::forImage(reduced->imageByApplyingOrientation(orientation), context)
                             : nullptr;
  if (smallCopy && !smallCopy->width()) throw FailedMeasurement();
  const auto angle =
      levels ? levelingAngle(imageByApplyingOrientation(orientation), *smallCopy, context, levelOptions(*options))
             : std::nullopt;
  addFraming(*filters, frame, imageTransformForOrientation(orientation), angle, crops, faces);

  if (enhances) {
    VLEnhancementCalculator analysis;
    analysis.shadowsEnabled = !hasLiftedShadows(*imageProperties);
    analysis.faceBalanceEnabled = analysis.vibranceEnabled = !hasOneInk(*smallCopy);
    // The faces are measured in the photo itself, where their bounds belong, and the histograms in
    // the small copy. Both describe the photo before its adjustment, including what the crop will
    // remove.
    if (!analysis.setupFaceColorFromImage(self(), context, faces)) throw FailedMeasurement();
    analysis.setupHistogramsUsing(*smallCopy, smallCopy->red(), smallCopy->green(), smallCopy->blue());
    addEnhancements(*filters, analysis);
  }
  if (DUMP_AUTO_ENHANCE_ARRAY()) x_log("filters = %s\n", filters->description());
  return filters;
} catch (const FailedMeasurement& failed) {
  return failed.log(*this);
}

Ref<BWArray> VLImage::autoAdjustmentFiltersWithOptions(const Ref<BWDictionary>& options) const {
  return autoAdjustmentFiltersWithImageProperties(properties(), options);
}

Ref<BWArray> VLImage::autoAdjustmentFilters() const { return autoAdjustmentFiltersWithOptions(nullptr); }
