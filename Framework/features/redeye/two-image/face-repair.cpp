/*
 * Builds the picture of two repaired eyes as a chain of image filters. Redness and brightness
 * responses are measured, a pupil centre is searched for in each eye, and the responses around it
 * are clipped into masks. The masks are then filled, softened, fitted and checked against each
 * other before they steer the recolouring and the return of the highlight. Each step replaces
 * images in the state of an eye that later steps read, so their order matters. A debugging view
 * ends the chain early and returns the images of that stage.
 */
#include "redeye/two-image/face-repair.h"

#include <numbers>

#include "filters/filter-kit.h"
#include "redeye/masks/repair-log.h"
#include "redeye/two-image/fit-to-red.h"
#include "redeye/two-image/repair-kernels.vlkl.h"
#include "redeye/two-image/repair-parameters.h"
#include "redeye/two-image/settled-masks.h"
#include "redeye/two-image/vector-algebra.h"

namespace VL::RedEye {
namespace {

// The values of "inputShowMask".
enum View {
  // The order matters: build treats the four views from kMeanOutsideMask to kPrimaryOutsideMask as
  // one range. The last three views need segments; without them the chain runs to its end and
  // gives the finished picture.
  kRedness = 1,
  kRednessInSearch,
  kRepairResponse,
  kClippedMask,
  kFinalMask,
  kHighlightResponse,
  kHighlightMask,
  kHighlightInRepair,
  kRecolored,
  kMeanOutsideMask,
  kMeanInsideMask,
  kPrimaryInsideMask,
  kPrimaryOutsideMask,
  kDetectionProtection,
  kScleraProtection,
  kSkinProtection,
};

// Pixels whose red is nearer than this to 0 or 1 say nothing of an eye's colour.
constexpr float kColorClip = 0.2f;

template <class... A>
void log(std::string_view format, const A&... a) {
  logRepair("-[VLRedEyeRaw outputImage]", format, a...);
}

ImageRef moved(const ImageRef& image, double dx, double dy) {
  return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(dx, dy));
}
// Two passes of a box weigh near pixels more than far ones, which a single box doesn't.
ImageRef blurredTwice(const ImageRef& image) { return withRadius(withRadius(image, "VLBoxBlur", 3), "VLBoxBlur", 3); }

// The kernel itself is unbounded, so the crop gives the mask the extent of the iris segment. The
// result is rendered to an intermediate because the steps of both eyes read it.
ImageRef irisProtectionMask(const SegmentMasks& masks, const SegmentThresholds& t) {
  return kernelImage(_drr_extract_iris, LXRectInfinite,
                     {masks.iris, masks.sclera, masks.skin, t.iris, t.sclera, t.skin})
      ->imageByCroppingToRect(masks.iris->extent())
      ->_imageByRenderingToIntermediate();
}
ImageRef skinProtectionMask(const SegmentMasks& masks, float threshold) {
  return kernelImage(_drr_extract_skin, LXRectInfinite, {masks.skin, threshold})
      ->imageByCroppingToRect(masks.skin->extent())
      ->_imageByRenderingToIntermediate();
}

// The images of an eye. Each step of the repair replaces those that it refines.
struct Eye : EyeGeometry {
  // The centre is an image as well, because it is known only when the chain is rendered. Code that
  // builds the chain can pass it on but can't branch on its value.
  ImageRef center, mask, highlight, picture;
  ImageRef clippedMask;  // the mask before it was filled and softened

  ImageRef cropped(const ImageRef& image) const { return image->imageByCroppingToRect(rect); }
};

class FaceRepair {
 public:
  // Sizes come from the larger of the two eyes, so both get the same parameters: long axes of 38
  // and 42 give 42 for the pair.
  FaceRepair(const ImageRef& primary, const LXRect& photo, const ImageRef& secondary, const EyePair& eyes,
             const RepairNumbers& numbers)
      : primary_(primary),
        photo_(photo),
        secondary_(secondary),
        eyes_{Eye{eyes[0]}, Eye{eyes[1]}},
        maxLong_(std::max(_norm(eyes[0].axisLong), _norm(eyes[1].axisLong))),
        maxShort_(std::max(_norm(eyes[0].axisShort), _norm(eyes[1].axisShort))),
        n_(numbers),
        p_(repairParameters(numbers, maxLong_)),
        view_(truncated(numbers.inputShowMask)) {}

  // Steps that treat the eyes alone go through forBoth; clipping, agreement and settling need both
  // eyes and are called once. Moving a step changes what the later ones read.
  ImageRef build(const std::optional<SegmentMasks>& segments) {
    log("Eye size: major axis %.0f -> %s", maxLong_, tagForEye(p_.size));
    // Without segments the three protections stay nil, and the steps that would apply them do
    // nothing.
    if (segments) {
      detectionProtection_ = irisProtectionMask(*segments, p_.detection);
      scleraProtection_ = irisProtectionMask(*segments, p_.scleraProtection);
      skinProtection_ = skinProtectionMask(*segments, p_.skinProtection);
      if (view_ == kDetectionProtection) return inBothEyes(detectionProtection_);
      if (view_ == kScleraProtection) return inBothEyes(scleraProtection_);
      if (view_ == kSkinProtection) return inBothEyes(skinProtection_);
    }
    measureResponses();
    if (view_ == kRedness) return inBothEyes(redness_);
    forBoth(&FaceRepair::findCenter);
    if (view_ == kRednessInSearch) return together(&Eye::center);
    forBoth(&FaceRepair::narrowResponses);
    if (view_ == kRepairResponse) return together(&Eye::mask);
    if (view_ == kHighlightResponse) return together(&Eye::highlight);
    clipResponses();
    // Comes before removeSpecks, so the clipped mask that is kept there is already limited by this
    // protection.
    protect(scleraProtection_);
    if (view_ == kHighlightMask) return together(&Eye::highlight);
    forBoth(&FaceRepair::removeSpecks);
    if (view_ == kClippedMask) return together(&Eye::mask);
    if (view_ >= kMeanOutsideMask && view_ <= kPrimaryOutsideMask) {
      forBoth(&FaceRepair::showColorsByMask);
      return together(&Eye::picture);
    }
    forBoth(&FaceRepair::fillMask);
    protect(skinProtection_);
    forBoth(&FaceRepair::softenMask);
    // Taken from the softened masks, before each is fitted to its own eye's red. The images aren't
    // changed in place, so the agreement still refers to the softened masks when dropUnless
    // applies it.
    const ImageRef agreement = agreementOfMasks();
    forBoth(&FaceRepair::fitMaskToRed);
    dropUnless(agreement);
    settleMasks();
    if (view_ == kFinalMask) return together(&Eye::mask);
    forBoth(&FaceRepair::placeHighlight);
    if (view_ == kHighlightInRepair) return together(&Eye::highlight);
    forBoth(&FaceRepair::recolor);
    if (view_ == kRecolored) return together(&Eye::picture);
    forBoth(&FaceRepair::restoreHighlight);
    for (Eye& eye : eyes_) eye.picture = eye.cropped(eye.picture)->_imageByRenderingToIntermediate();
    // The rectangle of an eye near the border can reach beyond the photo; the crop removes that
    // part. The result covers the eyes and not the whole picture.
    return together(&Eye::picture)->imageByCroppingToRect(primary_->extent());
  }

 private:
  // The steps are const and get one eye, so they can't change the shared images, and neither eye
  // depends on the other's turn.
  void forBoth(void (FaceRepair::*step)(Eye&) const) {
    for (Eye& eye : eyes_) (this->*step)(eye);
  }
  // Where the rectangles overlap, the left eye lies on top.
  ImageRef together(const ImageRef& left, const ImageRef& right) const {
    return eyes_[0].cropped(left)->imageByCompositingOverImage(eyes_[1].cropped(right));
  }
  ImageRef together(ImageRef Eye::* image) const { return together(eyes_[0].*image, eyes_[1].*image); }
  ImageRef inBothEyes(const ImageRef& image) const { return together(image, image); }

  // Distance between the origins of the rectangles. With origins 100, 200 and 180, 204 it is 80,
  // 4, so ontoLeft takes a pixel of the right eye from 190, 214 to 110, 210.
  LXPoint leftToRight() const { return {eyes_[1].rect.x - eyes_[0].rect.x, eyes_[1].rect.y - eyes_[0].rect.y}; }
  ImageRef ontoLeft(const ImageRef& image) const { return moved(image, -leftToRight().x, -leftToRight().y); }
  ImageRef ontoRight(const ImageRef& image) const { return moved(image, leftToRight().x, leftToRight().y); }
  // The left rectangle stands for both eyes.
  double areaOfRect() const { return eyes_[0].rect.width * eyes_[0].rect.height; }
  // The setting counts in tenths of the long axis: 1.5 with an axis of 40 gives 6 pixels. Rounding
  // can give 0 for small eyes, as 0.5 with an axis of 8 does.
  float closingRadius(float tenths) const { return std::round(tenths * (0.1f * maxLong_)); }

  // The responses cover the whole image, but a render only computes the pixels that the eyes read.
  void measureResponses() {
    // The setting chooses the source of the brightness, and of the redness of small and medium
    // eyes. Large eyes take their redness from the primary in either case. Brightness is measured
    // on the primary as it is, but on the secondary after boosting.
    const bool fromPrimary = truncated(n_.inputRepairSource) == 0;
    const ImageRef& source = fromPrimary ? primary_ : secondary_;
    const ImageRef boosted = kernelImage(_drr_boost, source->extent(), {source, 3.0});
    brightness_ = RRspecularResponse(fromPrimary ? primary_ : boosted);

    redness_ = p_.size == RedEyeSize::Large ? RRrawRedWhiteResponseLarge(primary_, p_.whiteness, p_.spectrum)
                                            : RRrawRedWhiteResponseSmallMedium(boosted, p_.whiteness, p_.spectrum);
    // Closing comes before the protection. The other way round, it could spread redness back into
    // pixels that the protection had just cleared.
    if (p_.dilationClosing > 0) redness_ = RRcloseByDilation(redness_, closingRadius(p_.dilationClosing));
    if (detectionProtection_) {
      log("Masking centroid with face segmentation");
      redness_ = RRmultiplyRh(redness_, detectionProtection_);
    }
  }

  // Serves the search for the centre alone. The repair mask starts from redness_ itself, so pixels
  // left out here can still be repaired. A cutoff of 0 or less turns the exclusion off.
  ImageRef rednessWithoutGlints() const {
    if (!(p_.specularCutoff > 0)) return redness_;
    const ImageRef noGlint = RRspecularMask(primary_, secondary_, p_.specularCutoff, p_.glintTuning);
    return RRmultiplyRh(redness_, noGlint->_imageByApplyingGamma(p_.specularGamma));
  }

  // The setting is multiplied by 5 before it is truncated, so 2.5 means 12 iterations. For
  // kRednessInSearch the filter is switched to its debugging output, which is why build shows the
  // centre's image for that view.
  void findCenter(Eye& eye) const {
    eye.center = rednessWithoutGlints()->imageByApplyingFilter(
        "RedPupilLocalizer", {{"inputIterations", truncated(n_.inputCentroidIterations * 5)},
                              {"inputScale", 1.0},
                              {"inputDecay", 0.25},
                              {"inputGamma", p_.localizerGamma},
                              {"inputClip", p_.localizerClip},
                              {"inputLocalizationRadius", p_.localizerRadius},
                              {"inputExtent", eye.rect},
                              {"inputDebug", view_ == kRednessInSearch},
                              {"inputAxisLong", eye.axisLong},
                              {"inputAxisShort", eye.axisShort},
                              {"inputPupilCenter", eye.pupil},
                              {"inputSearchAxisLong", n_.inputSearchLong},
                              {"inputSearchAxisShort", n_.inputSearchShort}});
  }

  // Limits the responses to the surroundings of the pupil's centre. The flatter the eye, the narrower its window.
  void narrowResponses(Eye& eye) const {
    // The ratio of the axes affects only the short radius of the window; the long one stays at
    // repairRadius.
    const float length = _norm(eye.axisLong), height = _norm(eye.axisShort), ratio = height / length;
    const float confidence = stretch(ratio, 0, 0.4f, 0.25f, 0.8f);
    log("Long %.2f | Short %.2f | Ratio %.0f | Conf %.2f", length, height, ratio * 100, confidence);
    eye.mask = RRmultiplyRh(redness_, RRradialEllipticalMask(eye.rect, eye.axisLong, eye.center, p_.repairRadius,
                                                             p_.repairRadius * confidence, p_.repairFalloff, 1));

    const ImageRef disc = VLFilter::filterWithName("RadialFalloffFilter", {{"inputCenter", eye.center},
                                                                           {"inputExtent", eye.rect},
                                                                           {"inputFalloff", n_.inputFalloffSpecular},
                                                                           {"inputRadius", n_.inputRadiusSpecular}})
                              ->outputImage();
    // The floor keeps the response above zero even where the disc is zero. The optional mask below
    // is centred on the detected pupil and not on the centre that was searched for.
    eye.highlight = RRmaxRhScalar(RRmultiplyRh(brightness_, disc), 0.001f);
    if (n_.inputCenterSpecRad > 0)
      eye.highlight =
          RRmultiplyRh(eye.highlight, RRradialMask(eye.pupil, eye.rect, n_.inputCenterSpecRad, -0.8f, true));
  }

  // The four responses become masks as the channels of one picture, so that one step can judge both eyes.
  void clipResponses() {
    // Everything is brought into the left eye's rectangle: red and green hold the left mask and
    // highlight, blue and alpha those of the right eye. The vectors of minimums and areas follow
    // the same order, so a change of channels has to be made in all of them.
    auto& [left, right] = eyes_;
    // A tenth of the setting, as a share of the rectangle: 0.5 with 97 x 61 pixels gives 295.85,
    // cut to 295.
    const double highlightArea = std::trunc(0.1 * n_.inputSpecArea * areaOfRect());
    const ImageRef masks =
        left.cropped(RRcombineRGBA(left.mask, left.highlight, ontoLeft(right.mask), ontoLeft(right.highlight)))
            ->imageByApplyingFilter(
                "HistoClip_RGBA8_CPU",
                {{"inputPercentileRepair", p_.repairPercentile},
                 {"inputPercentileSpecular", p_.specularPercentile},
                 {"inputPercentRepair", p_.repairPercent},
                 {"inputPercentSpecular", 1},
                 {"inputInterPeakMinRepair", n_.inputInterPeakMin},
                 {"inputMinimum", vec(p_.clipMinimum, p_.specularMinimum, p_.clipMinimum, p_.specularMinimum)},
                 {"inputMaxArea", vec(0, highlightArea, 0, highlightArea)},
                 {"inputMaxAreaRatio", n_.inputSpecAreaScale},
                 {"inputCenterLeft", left.center},
                 {"inputCenterRight", right.center},
                 {"inputCenterOffsetLeft", vec(0, 0)},
                 {"inputCenterOffsetRight", leftToRight()},
                 {"inputAbortMaxCenterDist", 0.5},
                 {"inputMinDensity", p_.minimumDensity},
                 {"inputMaxRelDensity", n_.inputAbortDensityDiff},
                 {"inputDensityRadius", n_.inputFalloffDensity},
                 {"inputDetectionLeft", redness_},
                 {"inputDetectionRight", ontoLeft(redness_)},
                 {"inputMinInterDispersion", n_.inputMinInterDispersion},
                 {"inputMaxInterDispersion", n_.inputMaxInterDispersion},
                 {"inputMinGobalLocalMeanDiff", n_.inputMinMaskDiff}});
    // Unpacks the channels in the order in which they were packed, and moves the right eye's two
    // back to their place.
    left.mask = RRextractR8(masks);
    left.highlight = RRextractG8(masks);
    right.mask = ontoRight(RRextractB8(masks));
    right.highlight = ontoRight(RRextractA8(masks));
  }

  // Taking the minimum can lower a mask but not raise it. The highlights aren't touched here;
  // placeHighlight later multiplies them by the finished mask.
  void protect(const ImageRef& protection) {
    if (!protection) return;
    log("Masking repair mask with face segmentation");
    for (Eye& eye : eyes_) eye.mask = eye.cropped(RRminimumRh(eye.mask, protection));
  }

  // The clipped mask is stored even if no erosion is asked for, because softenMask and its
  // exclusion by colour may need it.
  void removeSpecks(Eye& eye) const {
    if (n_.inputClosingErosion > 0)
      eye.mask = RRmaxIfGreaterThanZeroRh(RRcloseByErosion(eye.mask, closingRadius(n_.inputClosingErosion)), eye.mask);
    eye.clippedMask = eye.mask;
  }

  // Serves four views: the average colour inside or outside the mask, or the primary's own pixels
  // there on black. The mask is still the clipped one, neither filled nor softened.
  void showColorsByMask(Eye& eye) const {
    if (view_ == kMeanInsideMask || view_ == kMeanOutsideMask) {
      const auto kept = view_ == kMeanInsideMask ? RRbinarizeAlpha : RRbinarizeAlphaInverse;
      eye.picture = averageOfKeptPixels(kept(primary_, eye.mask->imageByClampingToExtent(), kColorClip), eye.rect);
    } else {
      const ImageRef kept = view_ == kPrimaryInsideMask ? RRbinarize(eye.mask) : RRbinarizeInverse(eye.mask);
      eye.picture = primary_->imageByApplyingFilter(
          "VLBlendWithRedMask", {{"inputBackgroundImage", VLImage::blackImage()}, {"inputMaskImage", kept}});
    }
  }

  // Keeps the connected component at the centre, if it is round enough and no larger than a pupil.
  void fillMask(Eye& eye) const {
    // The largest area allowed is that of a disc whose radius is a share of the short axis: an
    // axis of 20 with a share of 0.5 gives a radius of 10 and an area of 314 pixels.
    const float radius = _norm(eye.axisShort) * n_.inputFlooding;
    const int largest = truncated(std::round(std::numbers::pi * radius * radius));
    log("Convex area threshold range for radius %d = [%d, %d]", truncated(radius), 0, largest);

    // Clamping extends the descriptor's result without bounds, so the next kernel can read it at
    // any pixel of the mask.
    const ImageRef circularity = eye.mask
                                     ->imageByApplyingFilter("VLCircularityDescriptor",
                                                             {{"inputExtent", eye.rect}, {"inputCentroid", eye.center}})
                                     ->imageByClampingToExtent();
    eye.mask = eye.cropped(RRconditionalZero(eye.mask, circularity, p_.circularity))
                   ->imageByApplyingFilter("VLConvexFill", {{"inputCenter", eye.center},
                                                            {"inputThreshold", 1},
                                                            {"inputAreaThresholdLoHi", vec(0, largest)},
                                                            {"inputSplat", n_.inputSplat * 0.015 * areaOfRect()}});
    // A gamma within 0.001 of 1, or not above 0, skips the smoothstep too, and inputCutoff then
    // has no effect.
    if (n_.inputGamma > 0 && std::abs(n_.inputGamma - 1.0) > 0.001)
      eye.mask = RRsmoothstep(eye.mask->_imageByApplyingGamma(n_.inputGamma), n_.inputCutoff);
  }

  void softenMask(Eye& eye) const {
    const auto side = float(std::min(eye.rect.width, eye.rect.height));
    // Medium eyes follow the edges of a channel of the primary, the other sizes those of the
    // redness.
    const ImageRef guide = p_.size == RedEyeSize::Medium ? refilterChannel(primary_) : redness_;
    eye.mask = feather(eye.mask, eye.rect, side, n_.inputFeathering, 0.5f);
    // The radius grows with the eye up to 50 pixels and is scaled afterwards: with a setting of
    // 0.5, an axis of 60 gives 30, while 200 gives 50 and not 100. The scale can still lift it
    // beyond 50.
    eye.mask = refilter(eye.mask, eye.cropped(guide)->_imageByApplyingGamma(p_.guideGamma),
                        std::min(n_.inputRefilterSpace * maxLong_, 50.f) * p_.refilterSpace,
                        0.1f * n_.inputRefilterRange * p_.refilterRange);
    eye.mask = feather(eye.mask, eye.rect, side, 0, n_.inputFSmooth);
    // A threshold of 1 or more turns the exclusion off. It compares colours by the clipped mask,
    // because the current one has been filled and blurred and no longer marks just the pixels that
    // were detected.
    if (p_.skinThreshold < 1)
      eye.mask =
          eye.cropped(RRmultiplyRh(eye.mask, chromaExclusion(primary_, eye.clippedMask, eye.rect, p_.skinThreshold,
                                                             kColorClip, n_.inputScleraThreshold, 0.35f)));
  }

  void fitMaskToRed(Eye& eye) const {
    constexpr double kMostRadius = 0.35;  // the largest radius of a pupil, in long axes
    // The limit follows the larger eye: a long axis of 40 allows a radius of 14 pixels in both.
    eye.mask = fitToRed(eye.mask, colors_, eye.rect, kMostRadius * maxLong_);
  }

  // Runs after dropUnless, so a mask that was dropped there enters this step as dropped. Both
  // masks go in together and come back in the order left, right.
  void settleMasks() {
    const auto masks = masksWithinPupils(primary_, photo_, {eyes_[0].mask, eyes_[1].mask}, {eyes_[0], eyes_[1]});
    for (const size_t side : {0, 1}) eyes_[side].mask = masks[side];
  }

  // Small eyes have too few pixels to show where their highlight is: it is taken to be in the middle.
  void placeHighlight(Eye& eye) const {
    if (p_.centerHighlight > 0) {
      // The relative radius doesn't fall below 2 / maxShort_: for a short axis of 10 that is 0.2,
      // or 2 pixels, even if the setting says 0.1.
      eye.highlight = RRradialCenterMask(eye.center, maxShort_, std::max(p_.centerHighlight, 2 / maxShort_), -0.5f);
    } else {
      if (n_.inputSpecMax > 0) eye.highlight = RRcloseByDilation(eye.highlight, maxLong_ * 0.5f * n_.inputSpecMax);
      eye.highlight = withRadius(eye.highlight, "VLBoxBlur", 3);
    }
    // Confines the highlight to the repaired pixels, so the mask must be final by now.
    eye.highlight = RRmultiplyRh(eye.highlight, eye.mask);
  }

  void recolor(Eye& eye) const {
    const ImageRef whole = primary_->imageByClampingToExtent();  // blurred, and yet opaque at the edges of the picture
    // The optional minimum takes the darkest value around each pixel, which shrinks small bright
    // spots before the blur can spread them. The filter gets this blurred picture as its input and
    // the sharp primary as its source.
    const ImageRef base = n_.inputTargetClosing > 0
                              ? withRadius(blurredTwice(whole), "VLMorphologyMinimum", n_.inputTargetClosing)
                              : whole;
    eye.picture =
        blurredTwice(base)->imageByApplyingFilter("RedEyeRecolor", {{"inputSource", primary_},
                                                                    {"inputMask", eye.mask},
                                                                    {"inputNoiseAmount", p_.noiseAmount},
                                                                    {"inputBrightness", p_.brightness},
                                                                    {"inputRecovery", n_.inputRecover},
                                                                    {"inputExtent", eye.rect},
                                                                    {"inputWhiteCutoff", std::min(1.f, p_.whiteCutoff)},
                                                                    {"inputChroma", p_.chroma}});
  }

  void restoreHighlight(Eye& eye) const {
    // In this mode the highlight comes from the primary by a threshold, and the mask from
    // placeHighlight isn't used. Otherwise it comes from the secondary, where that mask allows it.
    if (p_.glintMode)
      eye.picture = kernelImage(_rer_glint, LXRectUnion(primary_->extent(), eye.picture->extent()),
                                {primary_, eye.picture, n_.inputGlintThreshold});
    else
      eye.picture =
          eye.picture->imageByApplyingFilter("RedEyeSpecular", {{"inputSource", secondary_},
                                                                {"inputSpecularMask", eye.highlight},
                                                                {"inputSpecularThreshold", 0.001},
                                                                {"inputSpecIntensity", p_.highlightIntensity}});
  }

  // Both eyes look the same way, so true pupils lie in the same part of their rectangles.
  ImageRef agreementOfMasks() const {
    // Averages the product of the two masks once the right one is laid over the left. Full masks
    // that cover the same tenth of the rectangle give 0.1; masks that don't meet give 0, however
    // large they are.
    const auto& [left, right] = eyes_;
    return averageOver(RRmultiplyRh(left.mask, ontoLeft(right.mask)), left.rect);
  }
  // Both eyes are held against the same average and the same limit. A limit of 0 or less turns the
  // test off.
  void dropUnless(const ImageRef& agreement) {
    if (!(n_.inputIntersect > 0)) return;
    for (Eye& eye : eyes_)
      eye.mask = kernelImage(_drr_threshold, eye.mask->extent(), {eye.mask, agreement, n_.inputIntersect});
  }

  const ImageRef primary_;
  const LXRect photo_;
  const ImageRef secondary_;
  // Initialized from primary_, so it has to stay declared after it.
  const ImageRef colors_ = primary_->_imageByApplyingGamma(0.5);  // bytes of linear light would be too coarse
  std::array<Eye, 2> eyes_;
  // Must stay declared before p_, whose initializer reads maxLong_: members are initialized in the
  // order of declaration and not in that of the constructor's list.
  const float maxLong_, maxShort_;
  // A reference, so the numbers must outlive the object. In repairedEyes the object lives for a
  // single expression.
  const RepairNumbers& n_;
  const RepairParameters p_;
  const int view_;
  ImageRef detectionProtection_, scleraProtection_, skinProtection_;  // nil without segments
  ImageRef redness_, brightness_;
};

}  // namespace

// Returns a picture of the two eyes' rectangles, cut to the primary; laying it over the photo is
// left to the caller.
ImageRef repairedEyes(const ImageRef& primary, const LXRect& photo, const ImageRef& secondary, const EyePair& eyes,
                      const std::optional<SegmentMasks>& segments, const RepairNumbers& numbers) {
  return FaceRepair(primary, photo, secondary, eyes, numbers).build(segments);
}

}  // namespace VL::RedEye
