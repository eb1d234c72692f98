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
#include "redeye/hull-engine/stored-repair.h"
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

// Both take a picture whose corner is at the origin.

Ref<BWArray> hullRepairs(const Ref<VLContext>& context, const Ref<VLImage>& upright, FaceArray faces, int orientation,
                         const Ref<BWDictionary>& clientOptions) {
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
  if (!pixels) return nullptr;
  VLRedEyeRepair3 engine(pixels.baseAddress, support, pixels.rowBytes, options);
  engine.autoRepairWithFaceArray(faces);
  return engine.repairArray();
}

// In sRGB, where the thresholds that this engine records are replayed.
Ref<BWArray> pointRepairs(const Ref<VLContext>& context, const Ref<VLImage>& image, const FaceArray& faces,
                          const Ref<BWString>& cameraModel) {
  const LXSize size{image->extent().width, image->extent().height};
  const LXRect support = VLRedEyeRepair::supportRectangleWithFaceArray(faces, size);
  const Bitmap pixels =
      rendered(context, image, support, kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  if (!pixels) return nullptr;
  VLRedEyeRepair engine(pixels.baseAddress, support, size, pixels.rowBytes, cameraModel->str());
  engine.autoRepairWithFaceArray(faces);
  return engine.repairArray();
}

// Noise can cost the hull engine one eye of a face, which would be left with a black pupil and a red one. Takes its
// repairs, and adds those that the point engine finds in such eyes. The picture is not turned.
void addOtherEyes(const Ref<BWArray>& repairs, const Ref<VLContext>& context, const Ref<VLImage>& image,
                  const Ref<BWString>& cameraModel) {
  std::map<int32_t, std::vector<HullEngine::HullRepair>> byFace;
  for (const Ref<BWObject>& dictionary : *repairs)
    if (auto repair = HullEngine::checkedRepair(dictionary))
      byFace[repair->settings.faceIndex].push_back(std::move(*repair));

  const auto [x, y, width, height] = image->extent();
  for (const auto& [index, mended] : byFace) {
    const auto& eyes = mended[0].face.eyes;
    if (mended.size() != 1 || eyes[0].rect.empty() || eyes[1].rect.empty()) continue;
    const LXPoint done = mended[0].eye().point, other = eyes[size_t(1 - mended[0].settings.side)].point;
    const Ref<BWArray> found =
        pointRepairs(context, image, {{.leftEye = {eyes[0].point}, .rightEye = {eyes[1].point}}}, cameraModel);
    for (const Ref<BWObject>& repair : *found) {
      const LXPoint p{width * repair->valueForKey("bitmaskX")->doubleValue(),
                      height * (1 - repair->valueForKey("bitmaskY")->doubleValue())};
      if (length(p - other) < length(p - done)) repairs->push_back(repair);
    }
  }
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
  const Ref<BWArray> repairs = byHulls ? hullRepairs(context, picture->imageByApplyingOrientation(frames.orientation),
                                                     std::move(records), frames.orientation, options)
                                       : pointRepairs(context, picture, records, cameraModel);
  if (byHulls) addOtherEyes(repairs, context, picture, cameraModel);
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
