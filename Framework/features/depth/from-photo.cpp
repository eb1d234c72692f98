// Makes a VLDepthBlurEffect for a photo, with inputs from the photo and its file.
#include "depth/from-photo.h"

#include <cmath>
#include <numbers>

#include "Codexa/ImageProperties.h"
#include "Mediary/DepthData.h"
#include "Velorin/VLDetector.h"
#include "Velorin/VLFaceFunctions.h"
#include "Velorin/VLImageOptions.h"
#include "core/log.h"
#include "depth/maps.h"
#include "depth/shot.h"
#include "depth/tuning/aperture.h"
#include "depth/tuning/stored-parameters.h"

namespace {

constexpr size_t DBE_MAX_NUM_GOOD_FACES = 4;

// Returning nullptr_t lets callers log and leave in one statement, whatever kind of Ref they
// return.
std::nullptr_t refuse(const char* method, const char* why) {
  vl_logger_api().log(BWLog::Error, "%{public}s %s", method, why);
  return nullptr;
}

// The point of the outline that is lowest when the head stands upright.
std::optional<LXPoint> chinOf(const VLFaceFeature& face, const LXAffineTransform& upright) {
  // The angle comes in degrees. A face without one is taken to be as upright as the photo.
  const double lean = face.hasFaceAngle() ? face.faceAngle() * std::numbers::pi / 180 : 0;
  // The photo is turned upright first and the head's lean taken out second. The heights are only
  // used to compare points; the chin itself is returned in the coordinates of the searched image.
  const LXAffineTransform straight = LXAffineTransformConcat(upright, LXAffineTransformMakeRotation(lean));
  const auto height = [&](LXPoint p) { return LXPointApplyAffineTransform(p, straight).y; };
  const auto outline = as<BWArray>(face.landmarks()->valueForKey(kVLOQLandmarkFaceContour));
  std::optional<LXPoint> chin;
  for (const auto& value : *outline)
    if (const LXPoint p = as<VLVector>(value)->LXPointValue(); !chin || height(p) < height(*chin)) chin = p;
  // An empty outline gives no chin, and neither does a lowest point at exactly (0, 0), which is
  // taken as not set. The caller then skips the face.
  return chin && (chin->x != 0 || chin->y != 0) ? chin : std::nullopt;
}

// Returns the image in which faces are searched: the photo at a quarter of its size, or with a longer side of 1024
// pixels if its shorter side would get below that.
Ref<VLImage> imageToSearch(const Ref<VLImage>& photo) {
  constexpr double kLeastSide = 1024;
  const LXSize size = sizeOf(photo);
  // A photo of 8064 x 6048 has a quarter of 2016 x 1512 and is searched at that size. For 4032 x
  // 3024 the shorter side would be 756, so the scale is 1024 / 4032 and the result 1024 x 768.
  // Small photos are enlarged: 512 x 384 is doubled.
  const bool isLarge = std::ceil(std::min(size.width, size.height) / 4) >= kLeastSide;
  const double scale = isLarge ? 0.25 : kLeastSide / std::max(size.width, size.height);
  // Moving the photo to the origin first matters, because setFaceLandmarks divides positions by
  // the size alone and would carry along any offset of the extent.
  return atOrigin(photo)->imageByApplyingTransform(LXAffineTransformMakeScale(scale, scale), false);
}

// The pixels aren't turned; the detector is only told the orientation. Positions therefore refer
// to the photo as it is stored, like the disparity that goes with it.
void performFaceDetection(VLContext& context, const Ref<VLImage>& photo, int orientation, VLFilter& effect) {
  const auto searched = imageToSearch(photo);
  const auto detector = VLDetector::detectorOfType(VLDetectorTypeFace, Ref<VLContext>(&context));
  setFaceLandmarks(effect, detector->featuresInImage(searched, {{VLDetectorImageOrientation, orientation}}), searched,
                   orientation);
}

template <class Open>
Ref<VLFilter> effectForFile(VLContext& context, const char* method, const char* source,
                            const Ref<BWDictionary>& options, const Open& open) {
  // Opens the same source again, asking for one auxiliary image in place of the photo.
  const auto beside = [&](const char* kind) { return open(BWDictionary::of({{kind, 1}})); };
  const Ref<VLImage> photo = open(nullptr), disparity = beside(kVLImageAuxiliaryDisparity);
  // Only the photo and the disparity are required. The mattes and the gain map are handed on
  // without a check.
  if (!photo) return refuse(method, bwFormat("Unable to read RGB image data from %s", source).c_str());
  if (!disparity) return refuse(method, bwFormat("Unable to extract disparity image data from %s", source).c_str());
  // A value outside 1 to 8 is moved into that range, so 0 becomes 1, which is upright. Without
  // this the call below would refuse the whole file because of a bad orientation tag.
  const auto orientation =
      std::clamp<int64_t>(photo->properties()->valueForKey(kLXImagePropertyOrientation)->integerValue(), 1, 8);
  return context.depthBlurEffectFilterForImage(
      photo, disparity, beside(kVLImageAuxiliaryPortraitEffectsMatte),
      beside(kVLImageAuxiliarySemanticSegmentationHairMatte), beside(kVLImageAuxiliarySemanticSegmentationGlassesMatte),
      beside(kVLImageAuxiliaryHDRGainMap), static_cast<int>(orientation), options);
}

}  // namespace

void setFaceLandmarks(VLFilter& effect, const Ref<BWArray>& features, const Ref<VLImage>& searched, int orientation) {
  // The order has to match that of the points in push_back below, as both are indexed by the same
  // landmark number.
  constexpr const char* kKeys[] = {"inputLeftEyePositions", "inputRightEyePositions", "inputNosePositions",
                                   "inputChinPositions"};
  std::vector<std::array<LXPoint, std::size(kKeys)>> faces;
  for (const auto& feature : *features) {
    const auto face = as<VLFaceFeature>(feature);
    const auto nose = as<BWArray>(face->landmarks()->valueForKey(kVLOQLandmarkNose));
    // Both eyes and at least one nose point are needed, since the nose is the average of its
    // points.
    if (!face->hasLeftEyePosition() || !face->hasRightEyePosition() || !nose->count()) continue;
    if (const auto chin = chinOf(*face, searched->imageTransformForOrientation(orientation)))
      faces.push_back({face->leftEyePosition(), face->rightEyePosition(), VLOQAverage(nose), *chin});
    // Only complete faces count towards the limit. If the second of six faces lacks an eye, the
    // first, third, fourth and fifth are taken.
    if (faces.size() == DBE_MAX_NUM_GOOD_FACES) break;
  }
  // Without a usable face the effect's inputs stay as they were, rather than being set to empty
  // vectors.
  if (faces.empty()) return;

  const LXSize size = sizeOf(searched);
  // Each key gets the pairs of all faces in the same order, so that a face has the same index in
  // the four vectors. Dividing by the searched image's size removes its scale: a nose at (512,
  // 384) in 1024 x 768 is (0.5, 0.5), in the photo too.
  for (size_t landmark = 0; landmark < std::size(kKeys); ++landmark) {
    std::vector<double> pairs;
    for (const auto& face : faces)
      pairs.insert(pairs.end(), {face[landmark].x / size.width, face[landmark].y / size.height});
    effect.setValue(VLVector::vectorWithValues(pairs.data(), pairs.size()), kKeys[landmark]);
  }
}

Ref<VLFilter> VLContext::depthBlurEffectFilterForImageURL(const Ref<BWURL>& url, const Ref<BWDictionary>& options) {
  // The lambda is called once with null for the photo, and then with a dictionary for each
  // auxiliary image. It captures by reference, which is enough because effectForFile calls it
  // before returning.
  return effectForFile(*this, "-[VLContext(VLDepthBlurEffect) depthBlurEffectFilterForImageURL:options:]", "URL",
                       options,
                       [&](const Ref<BWDictionary>& how) { return VLImage::imageWithContentsOfURL(url, how); });
}

Ref<VLFilter> VLContext::depthBlurEffectFilterForImageData(const Ref<BWData>& data, const Ref<BWDictionary>& options) {
  return effectForFile(*this, "-[VLContext(VLDepthBlurEffect) depthBlurEffectFilterForImageData:options:]", "data",
                       options, [&](const Ref<BWDictionary>& how) { return VLImage::imageWithData(data, how); });
}

// The shorter overloads fill in null for what they lack and pass the call on. The checks and the
// work are in the longest one, so that they hold for each way in.
Ref<VLFilter> VLContext::depthBlurEffectFilterForImage(const Ref<VLImage>& photo, const Ref<VLImage>& disparity,
                                                       const Ref<VLImage>& matte, int orientation,
                                                       const Ref<BWDictionary>& options) {
  return depthBlurEffectFilterForImage(photo, disparity, matte, nullptr, orientation, options);
}

Ref<VLFilter> VLContext::depthBlurEffectFilterForImage(const Ref<VLImage>& photo, const Ref<VLImage>& disparity,
                                                       const Ref<VLImage>& matte, const Ref<VLImage>& hair,
                                                       int orientation, const Ref<BWDictionary>& options) {
  return depthBlurEffectFilterForImage(photo, disparity, matte, hair, nullptr, nullptr, orientation, options);
}

Ref<VLFilter> VLContext::depthBlurEffectFilterForImage(const Ref<VLImage>& photo, const Ref<VLImage>& disparity,
                                                       const Ref<VLImage>& matte, const Ref<VLImage>& hair,
                                                       const Ref<VLImage>& glasses, const Ref<VLImage>& gainMap,
                                                       int orientation, const Ref<BWDictionary>&) {
  constexpr const char* kMethod =
      "-[VLContext(VLDepthBlurEffect) depthBlurEffectFilterForImage:disparityImage:portraitEffectsMatte:"
      "hairSemanticSegmentation:glassesMatte:gainMap:orientation:options:]";
  // A nil context gives null without a log entry. The other refusals are logged, and the null
  // check comes before the one that measures the photo.
  if (isNil()) return nullptr;
  if (!photo || !disparity) return refuse(kMethod, "requires an RGB image and a disparity image.");
  if (!hasFiniteArea(photo)) return refuse(kMethod, "requires an image with a finite non-empty extent.");
  if (orientation < 1 || orientation > 8) return refuse(kMethod, "requires a valid image orientation.");

  // The metadata is that of the disparity image, not the photo's. It supplies the aperture here
  // and also goes to the effect whole.
  const auto metadata = metadataFromImage(disparity);
  const float aperture = getSimulatedApertureFromAuxMetadata(metadata);
  // An aperture of 0 means that none was found. The effect then gets null instead of a number, so
  // that 0 isn't taken for an f-number.
  const auto effect = VLFilter::filterWithName(
      "VLDepthBlurEffect", {{kVLInputImageKey, photo},
                            {kVLInputDisparityImageKey, disparity},
                            {"inputMatteImage", matte},
                            {"inputHairImage", hair},
                            {"inputGlassesImage", glasses},
                            {"inputGainMap", gainMap},
                            {"inputAuxDataMetadata", metadata},
                            {"inputAperture", aperture != 0 ? Any(aperture) : nullptr},
                            {"inputCalibrationData", RQFDepthCameraCalibrationData(disparity->depthData())},
                            {"inputLumaNoiseScale", lumaNoiseOf(photo)},
                            {"inputFocusRect", focusRegionOf(photo)}});
  // Faces are searched right away and not at rendering, so making the effect already costs a
  // detection. It comes last because it sets the landmarks on the finished filter.
  performFaceDetection(*this, photo, orientation, *effect);
  return effect;
}
