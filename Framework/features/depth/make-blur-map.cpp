/*
 * Makes the blur map in a way that depends on the rendering version in the tuning. The output
 * either hands the inputs to the portrait bundle's renderer, or gathers them in a
 * BlurMapConstruction and smooths what that builds; for versions outside the known range it
 * returns the shift map as it came. The private methods prepare the inputs: they replace infinite
 * shifts, keep the focus within the image, and find the camera's size and focal length, falling
 * back to standard values if there is no usable calibration.
 */
#include <cmath>

#include "Mediary/DepthData.h"
#include "Velorin/VLDepthBlurEffect.h"
#include "depth/blur-map/construction.h"
#include "depth/bundle/portrait-bundle.h"
#include "depth/maps.h"
#include "depth/maps.vlkl.h"
#include "depth/tuning/aperture.h"
#include "depth/tuning/stored-parameters.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"

namespace {

// The camera that is assumed if the photo's own is unknown.
constexpr double kStandardLongSide = 4032;
constexpr float kStandardFocalLength = 6600;

std::optional<LXSize> referenceSizeOf(const Ref<RQCameraCalibrationData>& calibration) {
  const LXSize size = RQCameraCalibrationDataIntrinsicMatrixReferenceDimensions(calibration);
  // Written as a negation so that NaN is turned away as well as sizes below 1.
  if (!(size.width >= 1 && size.height >= 1)) return {};
  return LXSize{std::min<double>(size.width, kMostReferenceSize), std::min<double>(size.height, kMostReferenceSize)};
}

class VLDepthEffectMakeBlurMap final : public VLFilter {
  VL_FILTER(VLDepthEffectMakeBlurMap, VLFilter, "11", "10.13",
            {ColorAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            "Turns a portrait's disparity into a map of how much each pixel is blurred.")
  using LXImageMetadataRef = LXImageMetadata;
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputShiftmapImage, .about = "How near each pixel is, in 1 / metres.");
  VL_INPUT(VLImage, inputMatteImage, .about = "Which pixels show the person.");
  VL_INPUT(VLImage, inputHairImage, .about = "Which pixels show hair.");
  VL_INPUT(VLImage, inputGlassesImage, .about = "Which pixels show glasses.");
  VL_INPUT(VLImage, inputGainMap, .about = "How much brighter than white the photo gets.");
  VL_INPUT(BWNumber, inputAperture, .type = Scalar, .def = 0.0, .min = 0.0, .max = 22.0, .sliderMin = 1.0,
           .sliderMax = 22.0, .about = "The f-number; 0 for that of the metadata, or 4.5.");
// One definition keeps the range and default of the four landmarks alike. The default is a single
// face that is absent.
#define LANDMARK(key)                                                                                  \
  VL_INPUT(VLVector, key, .type = Position, .def = {-1, -1}, .min = 0.0, .max = 1.0, .sliderMin = 0.0, \
           .sliderMax = 1.0, .about = "An x and a y from 0 to 1 for each of up to four faces; -1 for none.")
  LANDMARK(inputLeftEyePosition);
  LANDMARK(inputRightEyePosition);
  LANDMARK(inputChinPosition);
  LANDMARK(inputFaceMidPoint);
#undef LANDMARK
  VL_INPUT(VLVector, inputFocusRect, .type = Rectangle, .def = {0.45, 0.45, 0.1, 0.1},
           .identity = {LXRectInfinite.x, LXRectInfinite.y, LXRectInfinite.width, LXRectInfinite.height},
           .about = "What is sharp, from 0 to 1.");
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1.0, .sliderMin = 0.001, .sliderMax = 1.0,
           .about = "The size of the image as a part of the whole photo's.");
  VL_INPUT(RQCameraCalibrationData, inputCalibrationData,
           .about = "The camera's lens; without, that of the shift map.");
  VL_INPUT(LXImageMetadataRef, inputAuxDataMetadata,
           .about = "In place of the shift map's metadata: others, their XMP, or a tuning.");
  VL_INPUT(BWNumber, inputDraftMode, .type = Integer, .def = 0, .sliderMin = 0, .sliderMax = 2,
           .about = "Changes nothing.");
  VL_INPUT(BWString, inputCaptureFolderMiscPath, .about = "For the portrait bundle.");

  void setValueForUndefinedKey(Any value, std::string_view key) override {
    // A value for inputOriginalSize is dropped silently, so clients may still set it. Other
    // unknown keys get the base class's treatment.
    if (key != "inputOriginalSize") VLFilter::setValueForUndefinedKey(std::move(value), key);
  }

  Ref<VLImage> output() override {
    if (!hasFiniteArea(inputImage) || !hasFiniteArea(inputShiftmapImage)) return nullptr;
    const auto [metadata, tuning] = RenderingSettings(inputAuxDataMetadata.object(), inputShiftmapImage);
    const int version = renderingVersion(tuning);
    // The order of the checks matters. Versions from the supported minimum on belong to the
    // bundle, and those above its maximum return the shift map unchanged. What is left below the
    // minimum is built here, except versions under 1.
    if (version >= minSDOFRenderingVersionSupported()) {
      if (version > maxSDOFRenderingVersionSupported()) return inputShiftmapImage;
      const auto blurMap = unifiedRenderingOutputImage(metadata);
      // A failure of the bundle gives an empty image, whereas missing inputs give null above.
      return blurMap ? blurMap : VLImage::emptyImage();
    }
    if (version < 1) return inputShiftmapImage;

    // Photo and shift map are both moved to the origin, so that their coordinates start alike. The
    // fields have to stay in the order in which the struct declares them, as C++ demands of
    // designated initializers.
    const BlurMapConstruction construction{
        .photo = atOrigin(inputImage)->imageByColorMatchingWorkingSpaceToColorSpace(linearP3ColorSpace()),
        .shiftmap = finiteShifts(),
        .matte = matteFor(inputImage, inputMatteImage),
        .hair = matteFor(inputImage, inputHairImage),
        .leftEyes = inputLeftEyePosition,
        .rightEyes = inputRightEyePosition,
        .midPoints = inputFaceMidPoint,
        .chins = inputChinPosition,
        .focus = focus(),
        .originalSize = originalShiftMapSize(),
        .focalLength = intrinsicMatrixFocalLength(),
        .aperture = getSimulatedAperture(inputShiftmapImage, metadata, inputAperture.object(), tuning),
        .scale = inputScale,
        .tuning = tuning};
    // The methods' numbers are one ahead of the version: 1 uses blurMapV2, 2 uses blurMapV3, and 3
    // or more uses blurMapV4.
    const auto blurMap = version == 1   ? construction.blurMapV2()
                         : version == 2 ? construction.blurMapV3()
                                        : construction.blurMapV4();
    return blurMap
        ->imageByApplyingFilter("VLBlurmapSmoothing",
                                {{"inputTuningParameters", tuning},
                                 {"inputScale", inputScale},
                                 {"inputDraftMode", VLDepthBlurEffect::getDraftMode(inputDraftMode.object())}})
        ->_imageByRenderingToIntermediate();
  }

 private:
  // Replaces infinite holes of the map by 0. It is sampled without interpolation for this, so that holes don't spread
  // to their neighbours first.
  Ref<VLImage> finiteShifts() const {
    const auto shifts = atOrigin(inputShiftmapImage)->imageBySamplingNearest();
    // The result needs only one channel of half floats. Linear sampling is switched on again
    // afterwards, for the stages that read the map between its pixels.
    return kernelImage(VL::_finiteShift, shifts->extent(), {shifts}, {{kVLKernelOutputFormat, kVLFormatRh}})
        ->imageBySamplingLinear();
  }

  // The focus rectangle, limited to the image. Beyond it, shifts would be 0, which is infinitely far.
  LXRect focus() const {
    const LXRect r = LXRectStandardize(inputFocusRect->LXRectValue());
    // Cuts a side to the range from 0 to 1 but keeps at least 1/1024, so the rectangle can't
    // become empty. From -0.2 with a size of 0.5 it gives 0 to 0.3. From 1.2 with a size of 0.1 it
    // gives the last 1/1024 before 1. The infinite identity becomes the whole image.
    const auto inside = [](double v, double size) {
      constexpr double kLeast = 1.0 / 1024;
      const double from = within(v, 0, 1 - kLeast);
      return std::pair{from, within(v + size, from + kLeast, 1) - from};
    };
    const auto [x, width] = inside(r.x, r.width);
    const auto [y, height] = inside(r.y, r.height);
    return {x, y, width, height};
  }

  Ref<RQCameraCalibrationData> ownCalibration() const {
    return RQFDepthCameraCalibrationData(inputShiftmapImage->depthData());
  }
  Ref<RQCameraCalibrationData> calibrationData() const {
    // Calibration given by the client wins over what the shift map carries.
    return inputCalibrationData ? inputCalibrationData : ownCalibration();
  }

  LXSize originalShiftMapSize() const {
    if (const auto size = referenceSizeOf(calibrationData()))
      // A sensor of 4224 x 3024 pixels has margins that are no part of the photo.
      return size->width == 4224 && size->height == 3024 ? LXSize{4032, 3024} : *size;
    // Makes a difference only if the client's calibration has no usable size; without one, the
    // shift map's own was already tried above.
    if (const auto size = referenceSizeOf(ownCalibration())) return *size;
    const LXSize shape = sizeOf(inputShiftmapImage);
    // Scales the map's shape to a long side of 4032 and rounds to even numbers of at least 2. For
    // 768 x 576 the result is 4032 x 3024; for 500 x 333 the height is 2 * round(1342.7) = 2686.
    const auto even = [&](double side) {
      return 2 * std::max(1.0, std::round(side / std::max(shape.width, shape.height) * kStandardLongSide / 2));
    };
    return {even(shape.width), even(shape.height)};
  }

  float intrinsicMatrixFocalLength() const {
    // The first element of the matrix is the horizontal focal length in pixels. The comparison
    // below also fails for NaN, so 0, negative values and NaN all lead to the standard length.
    const float focal = RQCameraCalibrationDataIntrinsicMatrix(calibrationData())[0][0];
    return focal > 0 ? focal : kStandardFocalLength;
  }

  Ref<BWArray> facePoints() const {
    // The shortest list decides, so that each face has all four points: counts of 8, 8, 8 and 6
    // give 3 faces. Pairs of -1 are passed on as they are, not filtered out.
    const size_t values = std::min({inputFaceMidPoint->count(), inputChinPosition->count(),
                                    inputLeftEyePosition->count(), inputRightEyePosition->count()});
    const auto faces = make<BWArray>();
    for (size_t k = 0; k < std::min<size_t>(values / 2, kMostFaces); ++k) {
      const auto point = [k](const Ref<VLVector>& pairs) {
        return vec(static_cast<float>(pairs->valueAtIndex(2 * k)), static_cast<float>(pairs->valueAtIndex(2 * k + 1)));
      };
      const auto face = portraitValues("BQFacePoints", {{"centerPos", point(inputFaceMidPoint)},
                                                        {"leftEyeCenterPos", point(inputLeftEyePosition)},
                                                        {"rightEyeCenterPos", point(inputRightEyePosition)},
                                                        {"chinCenterPos", point(inputChinPosition)}});
      // A face that can't be built ends the list, and those before it are kept.
      if (!face) break;
      faces->push_back(face);
    }
    return faces;
  }

  Ref<VLImage> unifiedRenderingOutputImage(const Ref<LXImageMetadata>& metadata) const {
    const auto parameters = getRenderingParametersFromLXImageMetadata(metadata);
    if (!parameters) return nullptr;
    // The bundle gets the inputs as the client set them: the shifts with their holes, the focus
    // rectangle without limits, and the aperture without the metadata's fallback. Only the focal
    // length and the face points are prepared here.
    const auto arguments = portraitValues("BQMakeBlurMapArgs", {{"options", make<BWDictionary>()},
                                                                {"metadata", parameters},
                                                                {"simulatedAperture", inputAperture->floatValue()},
                                                                {"focalLengthInPixels", intrinsicMatrixFocalLength()},
                                                                {"maxBlur", kBundleMaxBlur},
                                                                {"inputScale", inputScale->floatValue()},
                                                                {"focusWindow", inputFocusRect->LXRectValue()},
                                                                {"facePoints", facePoints()},
                                                                {"inputImage", inputImage},
                                                                {"inputShiftMap", inputShiftmapImage},
                                                                {"inputSegmentation", inputMatteImage},
                                                                {"inputHair", inputHairImage},
                                                                {"inputGlasses", inputGlassesImage},
                                                                {"inputGainMap", inputGainMap},
                                                                {"captureFolderMiscPath", inputCaptureFolderMiscPath}});
    // Null at any step, be it the parameters, the arguments or the renderer's image, reaches
    // output(), which turns it into an empty image.
    return arguments ? portraitRenderer("BQMakeBlurMap")->imageUsingArgs(arguments) : nullptr;
  }
};

}  // namespace
