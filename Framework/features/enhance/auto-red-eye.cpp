// From faces to the filter that repairs their red eyes. An engine searches a bitmap of the faces; only its list of
// repairs is kept, which the filter replays whenever it is rendered.
#include <map>

#include "Velorin/VLDetector.h"
#include "detectors/group-photos.h"
#include "enhance/face-dictionary.h"
#include "enhance/flash.h"
#include "filters/filter-kit.h"
#include "redeye/bitmap/complaint.h"
#include "redeye/hull-engine/engine.h"
#include "redeye/hull-engine/pupil-search.h"
#include "redeye/pairs/pair-judge.h"
#include "redeye/point-engine/engine.h"

using namespace VL::Enhance;
using namespace VL::RedEye;

namespace {

// One buffer holds all faces, however far apart they are.
constexpr double kMostPixels = 1 << 28;

// False when there is nothing to search, or too much.
Bitmap rendered(const Ref<VLContext>& context, const Ref<VLImage>& image, const LXRect& support, VLFormat format,
                const Ref<LXColorSpace>& space) {
  if (LXRectIsEmpty(support)) return {};
  if (!(support.width * support.height <= kMostPixels)) {
    complain("red-eye correction was prevented: the faces cover too many pixels");
    return {};
  }
  Bitmap bitmap = initBitmap(int32_t(support.width), int32_t(support.height), 4);
  if (bitmap) context->render(image, bitmap.baseAddress, ptrdiff_t(bitmap.rowBytes), support, format, space);
  return bitmap;
}

// What the engines have found, face by face. The picture is not turned, and neither are these repairs.
struct SearchedPair : EyePair {
  std::optional<HullEngine::HullRepair> face;  // as the hull engine has seen it, if it has
};

std::vector<SearchedPair> pairsOfHulls(const VLRedEyeRepair3& engine) {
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

// Both engines take a picture whose corner is at the origin.

std::vector<SearchedPair> searchedByHulls(const Ref<VLContext>& context, const Ref<VLImage>& upright, FaceArray faces,
                                          int orientation, const Ref<BWDictionary>& clientOptions) {
  const LXRect picture = upright->extent();
  const auto options = make<BWDictionary>();
  options->addEntriesFrom(*clientOptions);
  options->set("imageExtent", BWArray::of(picture.x, picture.y, picture.width, picture.height));
  options->set("orientation", orientation);
  // Their repairs could not be replayed, and they would blow up the buffer of the others.
  std::erase_if(faces, [&](const FaceRecord& face) {
    const LXRect r = VLRedEyeRepair3::supportRectangleWithFaceArray({face}, options);
    return !LXRectIntersectsRect(r, picture) || r.width > 2 * picture.width || r.height > 2 * picture.height;
  });

  const LXRect support = VLRedEyeRepair3::supportRectangleWithFaceArray(faces, options);
  const Bitmap pixels =
      rendered(context, upright, support, kVLFormatBGRA8, LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3));
  if (!pixels) return {};
  VLRedEyeRepair3 engine(pixels.baseAddress, support, pixels.rowBytes, options);
  engine.autoRepairWithFaceArray(faces);
  return pairsOfHulls(engine);
}

// In sRGB, where the thresholds that this engine records are replayed. It searches a copy of the picture at any size;
// the faces count in pixels of the picture.
Ref<BWArray> pointRepairs(const Ref<VLContext>& context, const Ref<VLImage>& picture, const Ref<VLImage>& copy,
                          FaceArray faces, const Ref<BWString>& cameraModel) {
  const LXSize size{copy->extent().width, copy->extent().height};
  if (const double scale = size.width / picture->extent().width; scale != 1)
    for (FaceRecord& face : faces) {
      for (EyeLandmarks* eye : {&face.leftEye, &face.rightEye}) eye->center = eye->center * scale;
      for (std::optional<LXPoint>* p : {&face.mouthCenter, &face.center})
        if (*p) **p = **p * scale;
    }
  const LXRect support = VLRedEyeRepair::supportRectangleWithFaceArray(faces, size);
  const Bitmap pixels = rendered(context, copy, support, kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  if (!pixels) return nullptr;
  VLRedEyeRepair engine(pixels.baseAddress, support, size, pixels.rowBytes, cameraModel->str());
  engine.autoRepairWithFaceArray(faces);
  return engine.repairArray();
}

LXPoint placeOfPointRepair(const Ref<BWObject>& repair, const Ref<VLImage>& picture) {
  const auto [x, y, width, height] = picture->extent();
  return {width * repair->valueForKey("bitmaskX")->doubleValue(),
          height * (1 - repair->valueForKey("bitmaskY")->doubleValue())};
}

std::vector<SearchedPair> searchedByPoints(const Ref<VLContext>& context, const Ref<VLImage>& picture,
                                           const Ref<VLImage>& copy, const FaceArray& faces,
                                           const Ref<BWString>& cameraModel) {
  const Ref<BWArray> repairs = pointRepairs(context, picture, copy, faces, cameraModel);
  std::vector<SearchedPair> pairs;
  for (const FaceRecord& face : faces) {
    SearchedPair& pair = pairs.emplace_back();
    if (face.leftEye.present) pair.places[0] = face.leftEye.center;
    if (face.rightEye.present) pair.places[1] = face.rightEye.center;
    if (pair.places[0] && pair.places[1])
      pair.iod = length(*pair.places[1] - *pair.places[0]);
    else
      pair.pointedAt = pair.places[0] ? pair.places[0] : pair.places[1];
  }
  for (const Ref<BWObject>& repair : *repairs) {
    const LXPoint place = placeOfPointRepair(repair, picture);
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
  // How large the face of an only eye is, its pupil tells.
  constexpr double kUsualPupil = 0.05;
  const LXRect extent = picture->extent();
  for (SearchedPair& pair : pairs)
    for (const size_t side : {0, 1})
      if (const Ref<BWObject>& repair = pair.repairs[side]; repair && !pair.places[1 - side]) {
        const double radius = repair->valueForKey("size")->doubleValue() * std::hypot(extent.width, extent.height);
        pair.iod = std::max(radius, 1.0) / kUsualPupil;
        pair.places[side] = placeOfPointRepair(repair, picture);
      }
  return pairs;
}

// The engines miss pupils of hardly any pixels, and the point engine also those that are wider than 40. They find them
// in such a copy of the picture, and their repairs suit any size.
Ref<VLImage> copyToSearch(const Ref<VLImage>& picture, double iod) {
  constexpr double kTooSmall = 19.5, kLeastIOD = 60, kEnlargedIOD = 80, kMostIOD = 400, kReducedIOD = 300;
  if (!(iod > kTooSmall) || (iod >= kLeastIOD && iod <= kMostIOD)) return picture;
  const double scale = (iod < kLeastIOD ? kEnlargedIOD : kReducedIOD) / iod;
  const LXRect extent = picture->extent();
  const double width = std::ceil(extent.width * scale), height = std::ceil(extent.height * scale);
  return picture->imageByClampingToExtent()
      ->imageByApplyingTransform(LXAffineTransformMakeScale(width / extent.width, height / extent.height), true)
      ->imageByCroppingToRect({0, 0, width, height});
}

FaceRecord faceOfOnlyEye(size_t side, LXPoint place) {
  FaceRecord face{.leftEye = {.present = false}, .rightEye = {.present = false}};
  (side == 0 ? face.leftEye : face.rightEye) = {place};
  return face;
}

// An only eye again, of which the picture itself shows no red pupil. Nobody has told how large its face is.
SearchedPair searchedForWidePupil(const Ref<VLContext>& context, const Ref<VLImage>& picture, const EyePair& missed,
                                  const Ref<BWString>& cameraModel) {
  constexpr double kLargeIOD = 900, kLeastSize = 800;  // smaller pictures have no pupils that are too wide
  const LXRect extent = picture->extent();
  if (std::max(extent.width, extent.height) < kLeastSize) return {};
  const Ref<VLImage> copy = copyToSearch(picture, kLargeIOD);
  const size_t side = missed.places[0] ? 0 : 1;
  SearchedPair pair =
      searchedByPoints(context, picture, copy, {faceOfOnlyEye(side, *missed.pointedAt)}, cameraModel)[0];
  pair.isFromCopy = true;
  return pair;
}

// Eyes of which only the middle is known, with lids of the usual shape.
FaceRecord faceAround(const std::array<std::optional<LXPoint>, 2>& eyes) {
  constexpr double kWidth = 0.46, kOpening = 0.16;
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

// Somebody who points at an eye doesn't tell where its face is, by which a pupil is told from all else that is red.
class FacesAround {
 public:
  FacesAround(Ref<VLContext> context, Ref<VLImage> picture, Ref<BWObject> orientation)
      : context_(std::move(context)), picture_(std::move(picture)), orientation_(std::move(orientation)) {}

  // Makes the eye one of two, if its face is seen.
  void complete(EyePair& only, LXPoint pointedAt) {
    constexpr double kCloser = 0.25;  // of the picture, where it is a small face of a group
    if (!faces_) faces_ = facesIn(picture_->extent());
    if (complete(only, pointedAt, *faces_)) return;
    const LXRect whole = picture_->extent();
    const double reach = std::round(kCloser * std::max(whole.width, whole.height) / 2);
    const LXRect part{std::round(pointedAt.x) - reach, std::round(whole.height - pointedAt.y) - reach, 2 * reach,
                      2 * reach};
    complete(only, pointedAt, facesIn(LXRectIntersection(part, whole)));
  }

 private:
  static bool complete(EyePair& only, LXPoint pointedAt, const FaceArray& faces) {
    constexpr double kEye = 0.3;  // as far as its corners, in distances of the eyes
    for (const FaceRecord& face : faces) {
      const std::array eyes{face.leftEye.center, face.rightEye.center};
      const double iod = length(eyes[1] - eyes[0]);
      for (const size_t side : {0, 1}) {
        if (length(eyes[side] - pointedAt) > kEye * iod) continue;
        const Ref<BWObject> repair = only.repairs[0] ? only.repairs[0] : only.repairs[1];
        only = {.iod = iod, .places = {eyes[0], eyes[1]}, .pointedAt = pointedAt, .meant = side};
        only.repairs[side] = repair;
        return true;
      }
    }
    return false;
  }

  FaceArray facesIn(const LXRect& part) const {
    if (LXRectIsEmpty(part)) return {};
    const Ref<BWArray> found =
        VLDetector::detectorOfType(VLDetectorTypeFace, context_, {{VLDetectorBetterEyeLocs, true}})
            ->featuresInImage(picture_->imageByCroppingToRect(part), {{VLDetectorImageOrientation, orientation_}});
    const LXPoint corner{part.x, picture_->extent().height - LXRectGetMaxY(part)};
    FaceArray faces;
    for (const Ref<BWObject>& feature : *found) {
      FaceRecord& face = faces.emplace_back(faceRecordFromDictionary(*faceDictionary(feature, {part, part})));
      for (EyeLandmarks* eye : {&face.leftEye, &face.rightEye}) eye->center = eye->center + corner;
    }
    return faces;
  }

  const Ref<VLContext> context_;
  const Ref<VLImage> picture_;
  const Ref<BWObject> orientation_;
  std::optional<FaceArray> faces_;  // of the whole picture
};

Ref<BWArray> settledRepairs(std::vector<SearchedPair> pairs, const Ref<VLContext>& context, const Ref<VLImage>& picture,
                            const Ref<BWString>& cameraModel, bool mayTrace, FacesAround around) {
  const PairJudge judge(context, picture, cameraModel);
  const auto settled = make<BWArray>();
  const auto settleOnlyEye = [&](SearchedPair& pair) {
    judge.settle(pair, {});
    if (pair.repairs[0] || pair.repairs[1]) return;
    pair = searchedForWidePupil(context, picture, pair, cameraModel);
    judge.settle(pair, {});
  };
  for (SearchedPair& pair : pairs) {
    if (const auto pointedAt = pair.pointedAt) {
      settleOnlyEye(pair);
      around.complete(pair, *pointedAt);
    }
    const Ref<VLImage> copy = copyToSearch(picture, pair.iod);
    const auto scaleOf = [&](double width) { return width / picture->extent().width; };
    const auto found = [&](size_t side, LXPoint pupil) -> Ref<BWObject> {
      std::array<EyeLandmarks, 2> eyes;
      for (const size_t i : {0, 1}) eyes[i] = {pair.places[i].value_or(LXPoint{}), {}, pair.places[i].has_value()};
      eyes[side].center = pupil;
      const Ref<BWArray> both =
          pointRepairs(context, picture, copy, {{.leftEye = eyes[0], .rightEye = eyes[1]}}, cameraModel);
      for (const Ref<BWObject>& repair : *both)
        if (length(placeOfPointRepair(repair, picture) - pupil) < pair.iod / 2) return repair;
      return nullptr;
    };
    const auto pointedAt = [&](size_t side, LXPoint pupil) {
      SearchedPair only = searchedByPoints(context, picture, picture, {faceOfOnlyEye(side, pupil)}, cameraModel)[0];
      settleOnlyEye(only);
      return only.repairs[side];
    };
    const bool knowLids = pair.face.has_value();
    bool isSearchable = mayTrace && !knowLids && pair.places[0] && pair.places[1];
    const auto traced = [&](size_t side, Points outline, const MeanColor& color) -> Ref<BWObject> {
      if (std::exchange(isSearchable, false)) {
        auto eyes = pair.places;
        for (auto& eye : eyes) *eye = *eye * scaleOf(copy->extent().width);
        const auto searched = searchedByHulls(context, copy, {faceAround(eyes)}, 1, make<BWDictionary>());
        if (!searched.empty()) pair.face = searched[0].face;
      }
      if (!pair.face) return nullptr;
      for (LXPoint& p : outline) p = p * scaleOf(pair.face->imageSize.width);
      return repairDictionary(repairWithin(outline, *pair.face, side, color));
    };
    if (!pair.pointedAt || pair.meant) judge.settle(pair, {found, traced, pointedAt, knowLids});
    for (const Ref<BWObject>& repair : pair.repairs)
      if (repair) settled->push_back(repair);
  }
  return settled;
}

}  // namespace

Ref<VLFilter> VLImage::_autoRedEyeFilterWithFeatures(const Ref<BWArray>& givenFaces,
                                                     const Ref<BWDictionary>& imageProperties,
                                                     const Ref<VLContext>& givenContext,
                                                     const Ref<BWDictionary>& options) const {
  const int version = VL_EDIT_RED_EYE_VERSION();
  const Ref<VLImage> fullSize = version >= 2 ? as<VLImage>((*options)["fullSizeImage"]) : nullptr;
  const Ref<VLImage> searched = fullSize ? fullSize : self();
  if (!flashFired(imageProperties).value_or(true) || !hasFiniteArea(self()) || !hasFiniteArea(searched)) return nullptr;

  const Ref<VLContext> context = givenContext ? givenContext : VLContext::_singletonContext();
  const Ref<BWObject> orientation = (*options)[VLDetectorImageOrientation];
  const Ref<BWArray> faces =
      givenFaces
          ? givenFaces
          : VLDetector::detectorOfType(VLDetectorTypeFace, context,
                                       {{VLDetectorBetterEyeLocs, true}, {VLDetectorMinFeatureSize, kSmallFaces}})
                ->featuresInImage(self(), {{VLDetectorImageOrientation, orientation}});
  if (!faces->count()) return nullptr;

  // Only the hull engine needs upright faces, and only it turns its repairs back.
  const bool byHulls = version == 3 && hasFullForm((*faces)[0]);
  const FaceFrames frames{extent(), searched->extent(), byHulls && orientation ? orientation->intValue() : 1};
  FaceArray records;
  for (const Ref<BWObject>& face : *faces) records.push_back(faceRecordFromDictionary(*faceDictionary(face, frames)));

  const Ref<BWDictionary> tiff = as<BWDictionary>((*imageProperties)[kLXImagePropertyTIFFDictionary]);
  const Ref<BWString> cameraModel = as<BWString>((*tiff)[kLXImagePropertyTIFFModel]);
  const Ref<VLImage> picture = atOrigin(searched);
  std::vector<SearchedPair> pairs =
      byHulls ? searchedByHulls(context, picture->imageByApplyingOrientation(frames.orientation), records,
                                frames.orientation, options)
              : searchedByPoints(context, picture, picture, records, cameraModel);
  const Ref<BWArray> repairs =
      settledRepairs(std::move(pairs), context, picture, cameraModel, version == 3, {context, picture, orientation});
  if (!repairs->count()) return nullptr;
  return VLFilter::filterWithName(
      "VLRedEyeCorrections",
      {{kVLInputImageKey, self()}, {"inputCameraModel", cameraModel}, {"inputCorrectionInfo", repairs}});
}

Ref<VLFilter> VLImage::autoRedEyeFilterWithFeatures(const Ref<BWArray>& faces, const Ref<BWDictionary>& imageProperties,
                                                    const Ref<BWDictionary>& options) const {
  return faces ? _autoRedEyeFilterWithFeatures(faces, imageProperties, nullptr, options) : nullptr;
}

Ref<VLFilter> VLImage::autoRedEyeFilterWithFeatures(const Ref<BWArray>& faces, const Ref<BWDictionary>& options) const {
  return autoRedEyeFilterWithFeatures(faces, properties(), options);
}
