/*
 * Searches faces for red pupils and replays recorded repairs, both on one buffer supplied by the
 * caller. A search takes each face through its geometry, a size check and one pupil search per
 * eye, and collects the results converted back to the file's orientation. A replay has two steps:
 * executeRepair computes the new pixels and keeps them in repairMap_, and repairExternalBuffer
 * copies them into the buffer. If the picture has become too small for the analysis, the replay
 * works on an upscaled copy and brings only the change back.
 */
#include "redeye/hull-engine/engine.h"

#include "redeye/bitmap/complaint.h"
#include "redeye/bitmap/reduced-copy.h"
#include "redeye/hull-engine/pupil-search.h"

namespace VL::RedEye {
using namespace HullEngine;

namespace {

// The least distance between the eyes, in pixels, at which a face is searched. Replays below it
// try an upscaled copy.
constexpr float kLeastIOD = 54;

void report(Failure failure) { complain("%s", stringWithRER3Error(failure)); }

// If the image was downscaled since the repair was recorded, returns the repair for an upscaled image, in which the
// eyes are large enough to be analysed. Otherwise returns nothing.
std::optional<HullRepair> enlargedRepair(const Any& dictionary, const HullRepair& repair) {
  constexpr double kMostSide = 1024;
  const double recordedIOD = checkedRepair(dictionary)->settings.IOD, IOD = repair.settings.IOD;
  // Aims at the recorded eye distance, but at no more than 108 pixels. Recorded at 200 and now at
  // 40, the scale is 108 / 40 = 2.7; recorded at 60, it is 60 / 40 = 1.5.
  const double scale = std::min(recordedIOD, 2.0 * kLeastIOD) / IOD;
  const auto& [width, height] = repair.imageSize;
  const BitmapRect& eye = repair.eye().rect;
  // A scale of 1 or less means that the record holds no larger size to return to. The limit on the
  // longer side of the scaled eye bounds memory and time.
  if (IOD >= kLeastIOD || scale <= 1 || std::max(eye.width(), eye.height()) * scale > kMostSide) return std::nullopt;
  std::optional<HullRepair> enlarged =
      checkedRepair(dictionary, LXSize{std::round(width * scale), std::round(height * scale)});
  if (!enlarged) return std::nullopt;
  enlarged->edge = scale;
  const int32_t margin = roundToInt(0.1 * enlarged->settings.IOD);
  // Only the eye and a margin of a tenth of the eye distance are upscaled, not the whole face: at
  // a distance of 108 that is 11 pixels on each side.
  enlarged->face.FR = intersectBitmapRects(insetBitmapRect(enlarged->eye().rect, -margin, -margin), enlarged->face.FR);
  return enlarged;
}

// Repairs the upscaled part, then transfers the difference between its states before and after to
// the pixels at their real size. Failures of the inner repair are passed on unchanged.
OrFailure<RepairMap> mapOfEnlarged(const Bitmap& face, const HullRepair& repair, const HullRepair& enlarged) {
  const auto placementOf = [](const HullRepair& r, const BitmapRect& rect) {
    return Placement{roundToInt(r.imageSize.width), roundToInt(r.imageSize.height), rect};
  };
  const Placement place = placementOf(enlarged, enlarged.face.FR);
  const Bitmap before = enlargedPart(face, placementOf(repair, repair.face.FR), place);
  OrFailure<RepairMap> made = repairMap(before, enlarged);
  const auto* map = std::get_if<RepairMap>(&made);
  if (!map) return made;
  // The repair is written into a copy, because `before` is still needed to tell what changed.
  Bitmap after = copyOfBitmap(before);
  copyBitmapToSliceOfBitmap(map->pixels, after, relativeBitmapRect(map->rect, place.subRectangle));
  const BitmapRect& eye = repair.eye().rect;
  // The result starts from the untouched pixels of the eye and not from a reduced copy of the
  // upscaled ones, so what the repair doesn't change keeps its detail.
  RepairMap reduced{copyOfBitmap(face, relativeBitmapRect(eye, repair.face.FR)), eye};
  if (!reduced.pixels) return Failure::NoFaceBitmap;
  addReducedChange(before, after, place, reduced.pixels, placementOf(repair, eye));
  return reduced;
}

}  // namespace

LXRect VLRedEyeRepair3::supportRectangleWithFaceArray(const FaceArray& faces, const Ref<BWDictionary>& options) {
  RepairSettings settings = settingsWithOptions(*options);
  // The null rectangle is neutral in a union. It is also what remains if no face has usable
  // geometry.
  LXRect support = LXRectNull;
  for (const FaceRecord& face : faces) {
    const OrFailure<FaceContext> geometry = faceContext(face, settings);
    if (const auto* context = std::get_if<FaceContext>(&geometry))
      support = LXRectUnion(support, imageRectWithBitmapRect(context->FR, imageSizeWithOptions(*options)));
  }
  return support;
}

LXRect VLRedEyeRepair3::supportRectangleWithRepair(const Any& dictionary, LXSize imageSize) {
  const std::optional<HullRepair> repair = checkedRepair(dictionary, imageSize);
  return repair ? imageRectWithBitmapRect(repair->face.FR, imageSize) : LXRectNull;
}

// The members are initialised in the order of their declaration, which matters here: the
// sub-rectangle needs the image size, and the bitmap needs the sub-rectangle. The bitmap describes
// the caller's memory as four channels of one byte each.
VLRedEyeRepair3::VLRedEyeRepair3(void* externalBuffer, const LXRect& subRectangle, size_t rowBytes,
                                 const Ref<BWDictionary>& options)
    : imageSize_(imageSizeWithOptions(*options)),
      orientation_((*options)["orientation"]->intValue()),
      settings_(settingsWithOptions(*options)),
      subRectangle_(bitmapRectWithImageSubRectangle(subRectangle, imageSize_)),
      fullBitmap_(constructBitmap(externalBuffer, subRectangle_.width(), subRectangle_.height(), 4, 1, rowBytes)) {}

// Empty if the buffer doesn't cover the rectangle.
Bitmap VLRedEyeRepair3::pixelsOf(const BitmapRect& r) const {
  return constructSliceBitmap(fullBitmap_, relativeBitmapRect(r, subRectangle_));
}

void VLRedEyeRepair3::autoRepairWithFaceArray(const FaceArray& faces) {
  if (faces.empty()) complain("red-eye correction was prevented: no face detected");
  // A copy, so that the face index starts afresh with each call and settings_ stays as the options
  // gave it.
  RepairSettings settings = settings_;
  for (const FaceRecord& face : faces) {
    searchFace(face, settings);
    // Also counts faces that searchFace gave up on, so the index is the face's position in the
    // array.
    settings.faceIndex++;
  }
}

void VLRedEyeRepair3::searchFace(const FaceRecord& face, RepairSettings& settings) {
  const OrFailure<FaceContext> geometry = faceContext(face, settings);
  const auto* context = std::get_if<FaceContext>(&geometry);
  if (!context) return report(std::get<Failure>(geometry));
  if (settings.IOD < kLeastIOD)
    return complain("red-eye correction was prevented: (face %d) features too small to resolve properly",
                    settings.faceIndex + 1);
  // Empty if the buffer doesn't cover the face's rectangle, which ends the search of this face
  // only.
  const Bitmap pixels = pixelsOf(context->FR);
  if (!pixels) return report(Failure::NoFaceBitmap);

  // Made once per face and used for both eyes, so the pixels are copied only once.
  const FaceImage image(pixels, context->FR);
  HullRepair known{imageSize_,         *context,          settings, gatherFaceStatistics(pixels),
                   context->FR.mincol, context->FR.minrow};
  // The conversion is applied to the stored copy. `known` itself must stay in the orientation of
  // the buffer, because the searches below start from it.
  undoOrientation(searchedFaces_.emplace_back(known), orientation_);
  // The eyes are independent: a failure on one side is reported and the other side is still
  // searched.
  for (const int32_t side : {0, 1}) {
    known.settings.side = side;
    OrFailure<HullRepair> repair = searchPupil(image, known);
    if (const auto* failure = std::get_if<Failure>(&repair))
      report(*failure);
    else
      undoOrientation(repairs_.emplace_back(std::get<HullRepair>(std::move(repair))), orientation_);
  }
}

Ref<BWArray> VLRedEyeRepair3::repairArray() const {
  const auto array = make<BWArray>();
  for (const HullRepair& repair : repairs_) array->push_back(repairDictionary(repair));
  return array;
}

// Checks the dictionary first, then whether the buffer covers the face, and only then chooses
// between the direct way and the upscaled one. The buffer is not written to here.
OrFailure<RepairMap> VLRedEyeRepair3::mapOf(const Any& dictionary) const {
  const std::optional<HullRepair> repair = checkedRepair(dictionary, imageSize_);
  if (!repair) return Failure::BadRepairDictionary;
  const Bitmap face = pixelsOf(repair->face.FR);
  if (!face) return Failure::NoFaceBitmap;
  const std::optional<HullRepair> enlarged = enlargedRepair(dictionary, *repair);
  return enlarged ? mapOfEnlarged(face, *repair, *enlarged) : repairMap(face, *repair);
}

Failure VLRedEyeRepair3::executeRepair(const Any& dictionary) {
  // Dropped before anything can fail, so that after a failed call repairExternalBuffer writes
  // nothing, rather than the pixels of an earlier repair.
  repairMap_.reset();
  OrFailure<RepairMap> made = mapOf(dictionary);
  if (const auto* failure = std::get_if<Failure>(&made)) {
    report(*failure);
    return *failure;
  }
  repairMap_ = std::get<RepairMap>(std::move(made));
  return Failure::None;
}

// fullBitmap_ describes the caller's buffer, so this copy is what makes the repair visible there.
// The map's rectangle is in image coordinates and is first made relative to the buffer's.
void VLRedEyeRepair3::repairExternalBuffer() {
  if (repairMap_)
    copyBitmapToSliceOfBitmap(repairMap_->pixels, fullBitmap_, relativeBitmapRect(repairMap_->rect, subRectangle_));
}

}  // namespace VL::RedEye
