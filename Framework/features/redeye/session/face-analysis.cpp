/*
 * Decides whether a detected face is fit for red-eye repair and measures what the repair needs:
 * the axes, rectangles and pupils of both eyes, and optional segment masks. The steps are methods
 * of Analysis that run in a fixed order and share its fields. The outlines and axes found first
 * feed the plausibility tests and the rectangles, and the rectangles yield the region for the
 * focus test. The first step that returns false ends the chain after logging its reason, and the
 * partly filled face is dropped.
 */
#include "redeye/session/face-analysis.h"

#include "Velorin/VLDualRedEyeFunctions.h"
#include "core/clock.h"
#include "redeye/masks/repair-log.h"
#include "redeye/session/face-segments.h"
#include "redeye/two-image/vector-algebra.h"

namespace VL::RedEye {
namespace {

// The side of a segment map in pixels, used to scale between a map and the face's box in the
// picture.
constexpr double kMapSide = 256;

// Returns false, so that a step that refuses the face can return the result.
template <class... A>
bool log(std::string_view format, const A&... a) {
  logRepair("-[VLDualRedEyeRepairSession redEyeFaceFromObservation:exifOrientation:]", format, a...);
  return false;
}

// One test covers both coordinates, because a NaN or an infinity in either makes the sum
// non-finite, even when opposite infinities meet.
bool isFinite(const Ref<BWObject>& point) { return std::isfinite(as<VLVector>(point)->X() + as<VLVector>(point)->Y()); }

// Holds references to the arguments of redEyeFaceFromObservation, so it must not outlive that
// call. The observation has to stay declared before the landmarks, whose initializer reads it.
struct Analysis {
  const Ref<OQFaceObservation>& observation;
  const int orientation;
  const Ref<VLImage>& primary;
  const BWDictionary& tuning;
  const Ref<OQFaceLandmarks2D> landmarks = observation->landmarks();
  RedEyeFace face{};
  std::array<Ref<BWArray>, 2> outlines{};
  LXRect focusRegion{};

  float number(const char* key) const { return tuning[key]->floatValue(); }
  bool flag(const char* key) const { return tuning[key]->boolValue(); }

  bool findAxes() {
    if (!landmarks) return log("skip: no landmarks for this face observation");
    if (!landmarks->leftEye() || !landmarks->rightEye())
      return log("skip: missing eye landmarks for this face observation");
    outlines = {VLOQLandmarkInOrientedImage(landmarks->leftEye(), primary),
                VLOQLandmarkInOrientedImage(landmarks->rightEye(), primary)};
    log("Left  Eye landmarks %@", outlines[0]);
    log("Right Eye landmarks %@", outlines[1]);
    log("Properties for primaryImage %@", primary->properties());

    const size_t count = outlines[0]->count();
    // The number of points in the left outline selects the way to find the axes of both eyes.
    if (count != 6 && count != 8) return log("skip: unexpected constellation size: %d != (6 or 8)", count);
    for (size_t side = 0; side < 2; side++) {
      const Ref<BWArray> axes = count == 8 ? axesForEyePointsV2(outlines[side]) : axesForEyePointsV3(outlines[side]);
      // Points are checked here because the axes use just some of them, while the bounding
      // rectangle later uses the whole outline.
      if (!axes || !std::ranges::all_of(*outlines[side], isFinite))
        return log("skip: unable to compute eye short and long axes");
      face.eyes[side].axisLong = as<VLVector>((*axes)[0]);
      face.eyes[side].axisShort = as<VLVector>((*axes)[1]);
    }
    return true;
  }

  // Each test is written so that NaN fails it.
  bool isPlausible() {
    const auto& [left, right] = face.eyes;
    // The ratio of the short to the long axis: half axes of 8 and 20 give 0.4, and a nearly closed
    // eye comes close to 0.
    const auto openness = [](const EyeGeometry& eye) { return _norm(eye.axisShort) / _norm(eye.axisLong); };
    // The flatter eye decides, so one closed eye is enough to refuse the face.
    const float isotropy = std::min(openness(left), openness(right));
    const float confidence = landmarks->confidence(), junk = observation->faceJunkinessIndex();
    // For the area it's the larger eye that decides, so a smaller second eye doesn't refuse the
    // face. The value is also part of the result.
    face.areaMax = std::max(areaForAxes(left.axisLong, left.axisShort), areaForAxes(right.axisLong, right.axisShort));
    face.faceOrientation = observation->faceOrientationIndex();
    log("Confidence=%.3f | junk=%.3f | Anisotropy=%.3f | area=%.0f", confidence, junk, isotropy, face.areaMax);

    // A value equal to its limit passes, here and in the tests below.
    if (!(confidence >= number("kMinLandmarkConfidenceThreshold")))
      return log("skip: confidence too low (%f)", confidence);
    if (!(junk <= number("kMaxFaceJunkinessThreshold"))) return log("skip: junkiness too high (%f)", junk);
    if (!(isotropy >= number("kMinIsotropy"))) return log("skip: eye isotropy too large (%f)", isotropy);
    if (!(face.areaMax >= number("kMinLandmarkArea")))
      return log("skip: eye constellation area too small (%f)", face.areaMax);
    return true;
  }

  bool findRectangles() {
    auto& [left, right] = face.eyes;
    // Gives both eyes the larger width and the larger height, scaled by the factor, around their
    // own centres. Both sizes are read before either rectangle changes.
    const auto equalize = [&](double factor) {
      const double width = std::max(left.rect.width, right.rect.width) * factor;
      const double height = std::max(left.rect.height, right.rect.height) * factor;
      for (EyeGeometry& eye : face.eyes) eye.rect = expandFromCenter(eye.rect, width, height);
    };
    for (size_t side = 0; side < 2; side++) {
      EyeGeometry& eye = face.eyes[side];
      eye.rect = repairROIforEyePoints(outlines[side], BWArray::of(eye.axisLong, eye.axisShort),
                                       {number("kSessionTuningOutsetROILong"), number("kSessionTuningOutsetROIShort")});
    }
    equalize(1);
    // Taken between the two calls, so that the focus is measured close to the eyes, without the
    // margin that the next line adds.
    focusRegion = face.aroundEyes();
    // A tuning value of 0.25 gives the factor 1.25, so rectangles 80 wide become 100 wide.
    equalize(number("kRegionOutset") + 1);

    const LXRect picture = primary->extent();
    for (const EyeGeometry& eye : face.eyes) {
      const LXRect& r = eye.rect;
      // A NaN size fails these comparisons and so counts as not fitting.
      const bool fits = r.width > 0 && r.height > 0 && r.width <= picture.width && r.height <= picture.height;
      // A rectangle may reach beyond the picture as long as some part of it lies inside.
      if (!fits || !std::isfinite(r.x + r.y) || LXRectIsEmpty(LXRectIntersection(r, picture)))
        return log("skip: eye rectangle %@ does not fit the picture", bwBox(r));
    }
    // The repair filter gets a single size for both eyes, taken from the left one. Exact
    // comparison works because expandFromCenter derives both sizes from the same numbers and
    // rounds them to even.
    return (left.rect.width == right.rect.width && left.rect.height == right.rect.height) ||
           log("skip: left and right eyes should have exactly the same size");
  }

  // Pupils come from the landmarks unless the tuning forces segmentation. Segments are fetched if
  // they are needed for the pupils or as masks.
  bool findSegmentsAndPupils() {
    const bool pupilsFromSegments = flag("kForceFaceSegmentationPupils");
    if (!pupilsFromSegments) {
      log("Inferring pupils from eye constellation");
      for (int side = 0; side < 2; side++)
        face.eyes[size_t(side)].pupil = orientedPupilFromLandmarks(primary, landmarks, side);
      // With both flags off, the masks stay nil and a face without segments is still accepted.
      if (!flag("kUseFaceSegmentationMask") && !flag("kUseFaceSegmentation")) return true;
    }

    const Ref<OQFaceSegments> segments = observation->faceSegments();
    if (!segments) return log("ERROR: OQObservation does not have face segments but its use was requested.");
    const auto maps = probabilitiesForSegment(segments, OQFaceSegmentSkin | kEyeSegments, orientation);
    if (!maps) return log("Probabilities for face segments returned nil. Skipping this face.");
    log("Inferring pupils from face segmentation");
    // The names are positions in the list of maps, which is ordered by rising segment bit. Adding
    // a segment to the mask above shifts the positions after it.
    enum { kSkin, kRightSclera, kLeftSclera, kRightIris, kLeftIris };
    const std::vector<ImageRef>& map = *maps;

    const LXRect box = VLOQRectInOrientedImage(segments->boundingBox(), primary);
    // Scales a map to the size of the face's box, then moves it there. For a box 512 wide at x
    // 100, map position 128 lands at 128 * 2 + 100 = 356.
    const LXAffineTransform ontoFace{box.width / kMapSide, 0, 0, box.height / kMapSide, box.x, box.y};
    face.segmentation = {.skin = map[kSkin]->imageByApplyingTransform(ontoFace),
                         .sclera = RRmaximumRh(map[kRightSclera], map[kLeftSclera])->imageByApplyingTransform(ontoFace),
                         .iris = RRmaximumRh(map[kRightIris], map[kLeftIris])->imageByApplyingTransform(ontoFace)};
    if (!pupilsFromSegments) return true;

    // The eye's rectangle in map pixels, widened on each side by 12.8, a twentieth of kMapSide.
    // The margin is a literal and doesn't follow a change of that constant.
    const auto around = [&](const Ref<OQFaceLandmarkRegion2D>& eye) {
      return LXRectInset(constellationRectInSegmentationRect(primary, eye, segments, kMapSide), -12.8f, -12.8f);
    };
    // The right eye's maps and rectangle go in first, but the left pupil comes out first, which
    // matches the order of face.eyes.
    const Ref<BWArray> pupils =
        semanticPupils(primary, observation, orientation, map[kRightIris], map[kLeftIris], map[kRightSclera],
                       map[kLeftSclera], around(landmarks->rightEye()), around(landmarks->leftEye()));
    for (size_t side = 0; side < 2; side++) face.eyes[side].pupil = as<VLVector>((*pupils)[side]);
    return true;
  }

  // Catches NaN and infinite coordinates from either source of pupils, before they can reach the
  // filter.
  bool hasPupils() const {
    return (isFinite(face.eyes[0].pupil) && isFinite(face.eyes[1].pupil)) || log("skip: unable to find the pupils");
  }

  bool isInFocus(const Ref<VLContext>& context) const {
    const float least = number("kMinLaplacianVariance");
    // A limit of practically zero turns the test off, as a missing context does; the face then
    // passes.
    if (least <= 0.0001 || !context) {
      log("Skipping focus check");
      return true;
    }
    const double start = now();
    const VLFocusStats focus = focusStatsForRegion(primary->pixelBuffer(), context, primary, focusRegion);
    log("Focus variance = %.3f, count = %ld\n", focus.variance, focus.count);
    log("Time spent computing focus stats: %.3fms\n", 1000 * (now() - start));
    return focus.variance >= least || log("skip: face out of focus: %.3f > %.3f", focus.variance, least);
  }
};

}  // namespace

std::optional<RedEyeFace> redEyeFaceFromObservation(const Ref<OQFaceObservation>& observation, int orientation,
                                                    const Ref<VLImage>& primary, const BWDictionary& tuning,
                                                    const Ref<VLContext>& context) {
  Analysis a{observation, orientation, primary, tuning};
  // The order matters: each step reads fields that earlier ones filled. The focus test comes last,
  // so its work on pixels is spent just on faces that passed the rest.
  if (a.findAxes() && a.isPlausible() && a.findRectangles() && a.findSegmentsAndPupils() && a.hasPupils() &&
      a.isInFocus(context))
    return a.face;
  return std::nullopt;
}

}  // namespace VL::RedEye
