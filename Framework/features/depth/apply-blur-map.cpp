// Blurs a photo by its blur map. For the versions that the portrait bundle renders, this can also be done in two steps.
#include "Velorin/VLDepthBlurEffect.h"
#include "core/log.h"
#include "depth/bundle/portrait-bundle.h"
#include "depth/maps.h"
#include "depth/maps.vlkl.h"
#include "depth/tuning/stored-parameters.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"

namespace {

// Both ends count. The lower end is the constant 4, so versions 1 to 3 never pass, whatever the
// upper function returns.
bool isOfTheBundle(int version) {
  return version >= minSDOFRenderingVersionSupported() && version <= maxSDOFRenderingVersionSupported();
}

// Adds the sensor's size to the tuning, because the grain is as fine as the sensor's pixels.
Ref<BWDictionary> withSensorSize(const Ref<BWDictionary>& tuning, const Ref<LXImageMetadata>& metadata) {
  // The tag holds text, which is parsed as an integer and then widened, because LXSize holds
  // doubles.
  const auto number = [&](const char* path) {
    return static_cast<double>(BWString::box(LXImageMetadataCopyTagWithPath(metadata, path)->text())->integerValue());
  };
  LXSize size{number("depthData:IntrinsicMatrixReferenceWidth"), number("depthData:IntrinsicMatrixReferenceHeight")};
  // The calibration is asked only if both numbers are 0. A single number from the tags is enough
  // to keep the tags' pair.
  if (size.width == 0 && size.height == 0)
    size = RQCameraCalibrationDataIntrinsicMatrixReferenceDimensions(RQCalibrationOfMetadata(metadata));
  // Without a known size the tuning goes on as it came, so whoever reads it must cope with the two
  // keys being absent.
  if (size.width == 0 && size.height == 0) return tuning;
  // The keys go into a copy, because the tuning is a shared object and its other holders must not
  // see them appear.
  const auto more = as<BWDictionary>(tuning->copy());
  // The numbers come from metadata and could be of any size, so they are limited before the blur
  // gets them.
  more->set("SensorWidth", within(size.width, 0, kMostReferenceSize));
  more->set("SensorHeight", within(size.height, 0, kMostReferenceSize));
  return more;
}

// Blurs in one step, and gives the two classes below their inputs and helpers. The version in the
// settings picks the way: the portrait bundle's renderer for its versions, the filter
// VLPortraitBlur for 1 to 3, and the unchanged photo for others. Both ways work on images moved to
// the origin, so each result has to pass through movedBack().
class VLDepthEffectApplyBlurMap : public VLFilter {
  VL_FILTER(VLDepthEffectApplyBlurMap, VLFilter, "11", "10.13",
            {ColorAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            "Blurs a portrait by a map of how much each pixel is blurred.")
  using LXImageMetadataRef = LXImageMetadata;
  VL_INPUT(VLImage, inputImage);
  // A red of 0.5 therefore stands for a quarter of the largest radius, since 0.5 * 0.5 = 0.25.
  VL_INPUT(VLImage, inputBlurMap, .about = "In red, the square root of the radius as a part of the largest.");
  VL_INPUT(VLImage, inputMatteImage, .about = "Which pixels show the person.");
  VL_INPUT(VLImage, inputGainMap, .about = "How much brighter than white the photo gets.");
  VL_INPUT(BWNumber, inputAperture, .type = Scalar, .def = 0.0, .min = 0.0, .max = 22.0, .sliderMin = 1.0,
           .sliderMax = 22.0, .about = "The f-number that the map was made for.");
  VL_INPUT(BWNumber, inputLumaNoiseScale, .type = Scalar, .def = 0.0, .min = 0.0, .max = 0.1, .sliderMin = 0.0,
           .sliderMax = 0.1, .about = "The grain of what is blurred.");
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1.0, .sliderMin = 0.001, .sliderMax = 1.0,
           .about = "The size of the image as a part of the whole photo's.");
  VL_INPUT(LXImageMetadataRef, inputAuxDataMetadata, .about = "The disparity's metadata, their XMP, or a tuning.");
  VL_INPUT(BWString, inputShape, .about = "Of lights in version 1, such as hearts or stars.");
  VL_INPUT(BWNumber, inputDraftMode, .type = Integer, .def = 0, .sliderMin = 0, .sliderMax = 2,
           .about = "Changes nothing.");
  VL_INPUT(BWNumber, inputBestHairQuality, .type = Boolean, .def = true, .min = false, .max = true, .sliderMin = false,
           .sliderMax = true, .about = "Whether the portrait bundle sees the map's blue and alpha.");
  VL_INPUT(BWString, inputCaptureFolderMiscPath, .about = "For the portrait bundle.");

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    // The order matters: isEndless() reads the extents of both images, so the test for a missing
    // map has to come before it.
    if (!inputBlurMap || isEndless("input") || !hasFiniteArea(inputImage) || !hasFiniteArea(inputBlurMap))
      return inputImage;
    const auto [metadata, tuning] = settings();
    const int version = renderingVersion(tuning);
    if (isOfTheBundle(version)) {
      // There is no way back to the older blur from here. If the arguments can't be made or the
      // renderer fails, the result is the empty image and not the photo.
      const auto arguments = bundleArguments(alterBlurmap());
      const auto blurred = arguments ? portraitRenderer("BQApplyBlurMap")->imageUsingArgs(arguments) : nullptr;
      return blurred ? movedBack(blurred) : VLImage::emptyImage();
    }
    // Catches versions below 1 and those too new for the bundle. If the bundle stops at 4, for
    // example, a photo of version 5 comes back unblurred.
    if (version < 1 || version >= minSDOFRenderingVersionSupported()) return inputImage;

    // A blur averages light, which is only right with linear values; averaging gamma-encoded ones
    // would make blurred highlights too dark. The shift back comes last, after the colour space
    // has been dealt with.
    return movedBack(inColorSpace(atOrigin(inputImage), linearP3ColorSpace(), [&](const Ref<VLImage>& photo) {
      return photo->imageByApplyingFilter("VLPortraitBlur",
                                          {{"inputBlurmapImage", atOrigin(inputBlurMap)},
                                           {"inputMatteImage", matteFor(inputImage, inputMatteImage)},
                                           {"inputLumaNoiseScale", inputLumaNoiseScale},
                                           {"inputScale", inputScale},
                                           {"inputAperture", inputAperture},
                                           {"inputShape", inputShape->str()},
                                           {"inputDraftMode", VLDepthBlurEffect::getDraftMode(inputDraftMode.object())},
                                           {"inputTuningParameters", withSensorSize(tuning, metadata)}});
    }));
  }

 protected:
  // Made anew at each call. output() and bundleArguments() both call it, and agree on the version
  // as long as the inputs don't change in between.
  RenderingSettings settings() const { return {inputAuxDataMetadata.object(), inputBlurMap}; }

  // Needs both images to be set. The answer is only a word for the log; the caller must itself
  // return what it names.
  bool isEndless(const char* answer) const {
    if (!LXRectIsInfinite(inputImage->extent()) && !LXRectIsInfinite(inputBlurMap->extent())) return false;
    vl_logger_api().log(BWLog::Info,
                        "input image(s) to VLDepthBlurEffect apply is of inifite extent; returning %s image", answer);
    return true;
  }

  // Expects a result that lies at the origin. For a photo whose extent starts at (100, 50), the
  // blurred image starts at (0, 0) and is shifted by 100 and 50 to cover the photo again.
  Ref<VLImage> movedBack(const Ref<VLImage>& result) const {
    const LXRect extent = inputImage->extent();
    return result->imageByApplyingTransform(LXAffineTransformMakeTranslation(extent.x, extent.y));
  }

  // Only an explicit false takes blue and alpha away. A missing input counts as true and leaves
  // the map as it is.
  Ref<VLImage> alterBlurmap() const {
    if (!inputBestHairQuality || inputBestHairQuality->boolValue()) return inputBlurMap;
    return kernelImage(VL::_onlyRG_, inputBlurMap->extent(), {inputBlurMap});
  }

  // Returns the arguments for the portrait bundle's renderer. Nil unless the metadata hold parameters of a version that
  // the bundle renders.
  Ref<VLPortraitValues> bundleArguments(const Ref<VLImage>& blurMap) const {
    const auto [metadata, tuning] = settings();
    const auto parameters = getRenderingParametersFromLXImageMetadata(metadata);
    // The two steps below call this without checking the version, so it is checked here. When
    // output() above calls it, version and area have already passed, and only missing parameters
    // can give nil.
    if (!parameters || !isOfTheBundle(renderingVersion(tuning)) || !hasFiniteArea(inputImage)) return nullptr;
    // The photo and the map may start at different points; moving both to the origin lines them up
    // for the renderer.
    return portraitValues("BQApplyBlurMapArgs", {{"options", make<BWDictionary>()},
                                                 {"metadata", parameters},
                                                 {"simulatedAperture", inputAperture->floatValue()},
                                                 {"maxBlur", kBundleMaxBlur},
                                                 {"inputScale", inputScale->floatValue()},
                                                 {"lumaNoiseAmplitude", inputLumaNoiseScale->floatValue()},
                                                 {"inputBlurMap", atOrigin(blurMap)},
                                                 {"inputAlpha", matteFor(inputImage, inputMatteImage)},
                                                 {"inputImage", atOrigin(inputImage)},
                                                 {"inputGainMap", inputGainMap},
                                                 {"captureFolderMiscPath", inputCaptureFolderMiscPath}});
  }
};

// Fails with nil and never with the photo, because the result is only meant as inputBackground of
// the second step and mustn't be taken for a finished picture. For the same reason it is not moved
// back to the photo's place.
class VLDepthEffectApplyBlurMapBackground final : public VLDepthEffectApplyBlurMap {
  VL_FILTER(VLDepthEffectApplyBlurMapBackground, VLDepthEffectApplyBlurMap, "11", "10.13",
            {ColorAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            "The first step of blurring a portrait of version 4 or later: its background.")

  Ref<VLImage> output() override {
    if (!inputImage || !inputBlurMap || isEndless("nil")) return nullptr;
    // Takes the map whole, without alterBlurmap(), so inputBestHairQuality has no effect on this
    // step.
    const auto arguments = bundleArguments(inputBlurMap);
    return arguments ? portraitRenderer("BQApplyBlurMap")->backgroundImageUsingArgs(arguments) : nullptr;
  }
};

// Run it after the first step and with the same photo, map and settings, since the renderer gets
// the arguments afresh and can't take them from the background. The background is handed over
// untouched, and only the final result is moved to the photo's place.
class VLDepthEffectApplyBlurMapRemainder final : public VLDepthEffectApplyBlurMap {
  VL_FILTER(VLDepthEffectApplyBlurMapRemainder, VLDepthEffectApplyBlurMap, "11", "10.13",
            {ColorAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            "The second step of blurring a portrait of version 4 or later: the photo over its background.")
  VL_INPUT(VLImage, inputBackground, .about = "What VLDepthEffectApplyBlurMapBackground made.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputBlurMap || !inputBackground) return nullptr;
    // An infinite extent gives the photo back, while a missing input or missing arguments give
    // nil.
    if (isEndless("input")) return inputImage;
    const auto arguments = bundleArguments(alterBlurmap());
    if (!arguments) return nullptr;
    return movedBack(portraitRenderer("BQApplyBlurMap")->imageUsingArgsBackgroundBlur(arguments, inputBackground));
  }
};

}  // namespace
