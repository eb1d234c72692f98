/*
 * Renders the part of a picture that holds the faces, runs one of two engines on it, and assigns
 * the repairs to the eyes of each face. The widePupil, pupilOf and faceOf searches start from a
 * pair that is already known, and tracedAlong from a face that the hull engine described. If the
 * eyes are too close together or too far apart, copyFor supplies a resized picture for these
 * searches. Places of point repairs are turned back into pixels of the original picture, while a
 * face from faceOf keeps the scale of the copy.
 */
#include "enhance/red-eye-search.h"

#include <map>

#include "filters/filter-kit.h"
#include "redeye/bitmap/complaint.h"
#include "redeye/hull-engine/engine.h"
#include "redeye/point-engine/engine.h"

namespace VL::Enhance {
using namespace RedEye;

namespace {

// One buffer holds all faces, and so is large if they are far apart.
constexpr double kMostPixels = 1 << 28;

// Renders the rectangle that an engine needs. Returns an empty bitmap if the rectangle is empty or too large.
Bitmap rendered(const Ref<VLContext>& context, const Ref<VLImage>& image, const LXRect& support, VLFormat format,
                const Ref<LXColorSpace>& space) {
  if (LXRectIsEmpty(support)) return {};
  // Negated so that a size that is NaN is refused too. The limit of 2^28 pixels means 1 GiB at 4
  // bytes each.
  if (!(support.width * support.height <= kMostPixels)) {
    complain("red-eye correction was prevented: the faces cover too many pixels");
    return {};
  }
  Bitmap bitmap = initBitmap(int32_t(support.width), int32_t(support.height), 4);
  if (bitmap) context->render(image, bitmap.baseAddress, ptrdiff_t(bitmap.rowBytes), support, format, space);
  return bitmap;
}

std::vector<SearchedPair> pairsOfHulls(const VLRedEyeRepair3& engine) {
  // The face index joins faces with their repairs, which the engine lists separately. The map also
  // puts the result in the order of that index.
  std::map<int32_t, SearchedPair> pairs;
  for (const HullEngine::HullRepair& face : engine.searchedFaces()) {
    SearchedPair& pair = pairs[face.settings.faceIndex];
    pair.iod = face.settings.IOD;
    for (const size_t side : {0, 1})
      if (const HullEngine::Eye& eye = face.face.eyes[side]; !eye.rect.empty()) pair.places[side] = eye.point;
    pair.face = face;
  }
  const Ref<BWArray> repairs = engine.repairArray();
  for (const Ref<BWObject>& dictionary : *repairs) {
    const auto repair = HullEngine::checkedRepair(dictionary);
    if (!repair) continue;
    SearchedPair& pair = pairs[repair->settings.faceIndex];
    pair.repairs[size_t(repair->settings.side)] = dictionary;
  }
  std::vector<SearchedPair> found;
  for (auto& [index, pair] : pairs) found.push_back(std::move(pair));
  return found;
}

// Searches with the hull engine. The corner of the upright image must be at the origin.
std::vector<SearchedPair> searchedByHulls(const Ref<VLContext>& context, const Ref<VLImage>& upright, FaceArray faces,
                                          int orientation, const Ref<BWDictionary>& clientOptions) {
  const LXRect picture = upright->extent();
  const auto options = make<BWDictionary>();
  // The client's options go in first, so that the extent and orientation set below override them.
  // The copy leaves the client's dictionary unchanged.
  options->addEntriesFrom(*clientOptions);
  options->set("imageExtent", BWArray::of(picture.x, picture.y, picture.width, picture.height));
  options->set("orientation", orientation);
  // Drops faces with wrong landmarks: their repairs couldn't be replayed, and they would blow up the buffer of the
  // others.
  std::erase_if(faces, [&](const FaceRecord& face) {
    // Each face is measured alone, so that one bad face doesn't condemn the others. In a picture
    // 1000 pixels wide, a face that needs more than 2000 is dropped.
    const LXRect r = VLRedEyeRepair3::supportRectangleWithFaceArray({face}, options);
    return !LXRectIntersectsRect(r, picture) || r.width > 2 * picture.width || r.height > 2 * picture.height;
  });

  const LXRect support = VLRedEyeRepair3::supportRectangleWithFaceArray(faces, options);
  const Bitmap pixels =
      rendered(context, upright, support, kVLFormatBGRA8, LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3));
  if (!pixels) return {};
  // The engine gets a bare address, so the bitmap has to live until the results are gathered.
  VLRedEyeRepair3 engine(pixels.baseAddress, support, pixels.rowBytes, options);
  engine.autoRepairWithFaceArray(faces);
  return pairsOfHulls(engine);
}

FaceRecord faceOfOnlyEye(size_t side, LXPoint place) {
  // Both eyes start as absent. Assigning a fresh record to one of them then resets its `present`
  // to the default.
  FaceRecord face{.leftEye = {.present = false}, .rightEye = {.present = false}};
  (side == 0 ? face.leftEye : face.rightEye) = {place};
  return face;
}

// Assumes lids of the usual shape around eyes of which only the centres are known.
FaceRecord faceAround(const std::array<std::optional<LXPoint>, 2>& eyes) {
  constexpr double kWidth = 0.46, kOpening = 0.16;
  // Both eyes must be set. The vector between them gives the lids their size and tilt: eyes 100
  // pixels apart get ellipses 46 long and 16 high.
  const LXPoint across = *eyes[1] - *eyes[0], down{-across.y, across.x};
  const auto eyeAt = [&](LXPoint center) {
    EyeLandmarks eye{center};
    for (size_t i = 0; i < eye.contour.size(); i++) {
      const LXPoint way = direction(2 * kPi * double(i) / double(eye.contour.size()));
      eye.contour[i] = center - across * (way.x * kWidth / 2) - down * (way.y * kOpening / 2);
    }
    return eye;
  };
  return {.leftEye = eyeAt(*eyes[0]), .rightEye = eyeAt(*eyes[1])};
}

}  // namespace

RedEyeSearch::RedEyeSearch(Ref<VLContext> context, Ref<VLImage> picture, Ref<BWString> cameraModel)
    : context_(std::move(context)), picture_(std::move(picture)), cameraModel_(std::move(cameraModel)) {}

std::vector<SearchedPair> RedEyeSearch::byHulls(const FaceArray& faces, int orientation,
                                                const Ref<BWDictionary>& options) const {
  return searchedByHulls(context_, picture_->imageByApplyingOrientation(orientation), faces, orientation, options);
}

// Searches in sRGB, because the repair filter applies the thresholds recorded here in sRGB too. The copy may have any
// size; the faces are in pixels of the original picture.
Ref<BWArray> RedEyeSearch::pointRepairs(FaceArray faces, const Ref<VLImage>& copy) const {
  const LXSize size{copy->extent().width, copy->extent().height};
  // Brings the faces to the scale of the copy: 0.5 if the picture is 4000 pixels wide and the copy
  // 2000. The faces are passed by value, so the caller's stay in pixels of the picture.
  if (const double scale = size.width / picture_->extent().width; scale != 1)
    for (FaceRecord& face : faces) {
      for (EyeLandmarks* eye : {&face.leftEye, &face.rightEye}) eye->center = eye->center * scale;
      for (std::optional<LXPoint>* p : {&face.mouthCenter, &face.center})
        if (*p) **p = **p * scale;
    }
  const LXRect support = VLRedEyeRepair::supportRectangleWithFaceArray(faces, size);
  const Bitmap pixels =
      rendered(context_, copy, support, kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  if (!pixels) return nullptr;
  VLRedEyeRepair engine(pixels.baseAddress, support, size, pixels.rowBytes, cameraModel_->str());
  engine.autoRepairWithFaceArray(faces);
  return engine.repairArray();
}

// The repair stores its place as shares of the image's size, with y counted from the top, so the
// result doesn't depend on the size of the copy searched. A bitmaskY of 0.25 in a picture 1000
// pixels high gives y = 750.
LXPoint RedEyeSearch::placeOfPointRepair(const Ref<BWObject>& repair) const {
  const auto [x, y, width, height] = picture_->extent();
  return {width * repair->valueForKey("bitmaskX")->doubleValue(),
          height * (1 - repair->valueForKey("bitmaskY")->doubleValue())};
}

std::vector<SearchedPair> RedEyeSearch::byPoints(const FaceArray& faces) const { return byPoints(faces, picture_); }

std::vector<SearchedPair> RedEyeSearch::byPoints(const FaceArray& faces, const Ref<VLImage>& copy) const {
  const Ref<BWArray> repairs = pointRepairs(faces, copy);
  std::vector<SearchedPair> pairs;
  for (const FaceRecord& face : faces) {
    // Every face gets a pair, in the order of the faces, even if nothing is found for it;
    // widePupil relies on this when it takes the first.
    SearchedPair& pair = pairs.emplace_back();
    if (face.leftEye.present) pair.places[0] = face.leftEye.center;
    if (face.rightEye.present) pair.places[1] = face.rightEye.center;
    if (pair.places[0] && pair.places[1])
      pair.iod = length(*pair.places[1] - *pair.places[0]);
    else
      pair.pointedAt = pair.places[0] ? pair.places[0] : pair.places[1];
  }
  // Gives each repair to the nearest known eye of any face. An unknown eye counts as infinitely
  // far and can't win. The first repair to claim an eye keeps it, and later ones for the same eye
  // are dropped rather than passed to another.
  for (const Ref<BWObject>& repair : *repairs) {
    const LXPoint place = placeOfPointRepair(repair);
    Ref<BWObject>* nearest = nullptr;
    double least = HUGE_VAL;
    for (SearchedPair& pair : pairs)
      for (const size_t side : {0, 1})
        if (const double d = pair.places[side] ? length(place - *pair.places[side]) : HUGE_VAL; d < least) {
          least = d;
          nearest = &pair.repairs[side];
        }
    if (nearest && !*nearest) *nearest = repair;
  }
  // If only one eye is known, the size of its pupil tells that of the face.
  constexpr double kUsualPupil = 0.05;
  const LXRect extent = picture_->extent();
  for (SearchedPair& pair : pairs)
    for (const size_t side : {0, 1})
      if (const Ref<BWObject>& repair = pair.repairs[side]; repair && !pair.places[1 - side]) {
        // A size of 0.002 in a picture of 3000 by 4000 pixels, whose diagonal is 5000, is a radius
        // of 10 and gives a distance of 200 between the eyes. The lower bound of 1 gives at least
        // 20, just above the 19.5 at which copyFor would stop enlarging.
        const double radius = repair->valueForKey("size")->doubleValue() * std::hypot(extent.width, extent.height);
        pair.iod = std::max(radius, 1.0) / kUsualPupil;
        pair.places[side] = placeOfPointRepair(repair);
      }
  return pairs;
}

// Scales the image so that the engines find the pupils. They miss pupils of very few pixels, and the point engine also
// misses very wide ones. Repairs fit the image at any size.
Ref<VLImage> RedEyeSearch::copyFor(double iod) const {
  constexpr double kTooSmall = 19.5, kLeastIOD = 60, kEnlargedIOD = 80, kMostIOD = 400, kReducedIOD = 300;
  // The negated comparison also returns the original picture if the distance is NaN.
  if (!(iod > kTooSmall) || (iod >= kLeastIOD && iod <= kMostIOD)) return picture_;
  // Eyes 40 pixels apart are enlarged by 2, to 80; eyes 900 apart are reduced to a third, to 300.
  // Both targets lie inside the range that needs no scaling.
  const double scale = (iod < kLeastIOD ? kEnlargedIOD : kReducedIOD) / iod;
  const LXRect extent = picture_->extent();
  // Whole pixels are needed for the copy, so the transform uses the rounded sizes, and its two
  // factors can differ slightly.
  const double width = std::ceil(extent.width * scale), height = std::ceil(extent.height * scale);
  return picture_->imageByClampingToExtent()
      ->imageByApplyingTransform(LXAffineTransformMakeScale(width / extent.width, height / extent.height), true)
      ->imageByCroppingToRect({0, 0, width, height});
}

SearchedPair RedEyeSearch::widePupil(const EyePair& missed) const {
  constexpr double kLargeIOD = 900, kLeastSize = 800;  // smaller pictures have no pupils that are too wide
  const LXRect extent = picture_->extent();
  if (std::max(extent.width, extent.height) < kLeastSize) return {};
  // Needs a pair whose `pointedAt` is set, as byPoints does if just one eye is known.
  const size_t side = missed.places[0] ? 0 : 1;
  return byPoints({faceOfOnlyEye(side, *missed.pointedAt)}, copyFor(kLargeIOD))[0];
}

Ref<BWObject> RedEyeSearch::pupilOf(const EyePair& pair, size_t side, LXPoint pupil) const {
  std::array<EyeLandmarks, 2> eyes;
  for (const size_t i : {0, 1}) eyes[i] = {pair.places[i].value_or(LXPoint{}), {}, pair.places[i].has_value()};
  eyes[side].center = pupil;
  const Ref<BWArray> both = pointRepairs({{.leftEye = eyes[0], .rightEye = eyes[1]}}, copyFor(pair.iod));
  // Both eyes are searched, so a repair may belong to the other one. Half the distance between the
  // eyes tells them apart: if that is 200, a repair 60 pixels from the pupil is taken, and one 180
  // away isn't.
  for (const Ref<BWObject>& repair : *both)
    if (length(placeOfPointRepair(repair) - pupil) < pair.iod / 2) return repair;
  return nullptr;
}

std::optional<HullEngine::HullRepair> RedEyeSearch::faceOf(const EyePair& pair) const {
  const Ref<VLImage> copy = copyFor(pair.iod);
  auto eyes = pair.places;
  // Both places must be set. They are scaled to the copy, in which the hull engine then describes
  // the face. Orientation 1 means that the image is already upright.
  for (auto& eye : eyes) *eye = *eye * (copy->extent().width / picture_->extent().width);
  const auto searched = searchedByHulls(context_, copy, {faceAround(eyes)}, 1, make<BWDictionary>());
  return searched.empty() ? std::nullopt : searched[0].face;
}

Ref<BWObject> RedEyeSearch::tracedAlong(Points outline, const HullEngine::HullRepair& face, size_t side,
                                        const MeanColor& color) const {
  // Takes the outline from pixels of the picture to the size at which the face was searched: with
  // widths of 3000 and 1000, an x of 900 becomes 300.
  for (LXPoint& p : outline) p = p * (face.imageSize.width / picture_->extent().width);
  return repairDictionary(repairWithin(outline, face, side, color));
}

}  // namespace VL::Enhance
