// Gives portraits a shallow depth of field: blurs a photo as a lens with a wide aperture would, by a map of how near
// each pixel is.
//
//   auto effect = context->depthBlurEffectFilterForImageURL(BWURL::fileURLWithPath("portrait.heic"));
//   effect->setValue(2.8, "inputAperture");
//   auto blurred = effect->outputImage();
//
// The disparity is in 1 / metres. It and the mattes have their values in red, may have any size, and are opened without
// a colour space.
//
// The rendering has several versions. Version 1 blurs with scattered samples, and can give lights a shape. Version 2
// refines the disparity with the photo and the matte, and blurs with rings of samples. Version 3 also takes hair and
// faces into account. Later versions are rendered by the classes in VLPortraitBundle.h. The version is stored in the
// disparity's metadata, and is 1 without them. {{"Version", 2}} as "inputAuxDataMetadata" chooses another one.
#pragma once
#include "Codexa/Metadata.h"
#include "Mediary/CameraCalibration.h"
#include "Velorin/VLColorKernel.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLFilter.h"

// Namespace and prefix of the tags "RenderingParameters" and "SimulatedAperture" in a disparity's metadata.
inline constexpr const char* kVLDepthBlurEffectNamespace = "http://ns.velorin.org/depthBlurEffect/1.0/";
inline constexpr const char* kVLDepthBlurEffectPrefix = "depthBlurEffect";

// For VLContext::loadArchive: archives of compiled programs for previews, for whole photos and for the portrait bundle,
// if the installed files have them.
inline constexpr const char* kVLPortraitFilterV2ProxySizeBinaryArchive = "portrait_filters_archive";
inline constexpr const char* kVLPortraitFilterV2FullSizeBinaryArchive = "portrait_filters_fullsize_archive";
inline constexpr const char* kVLDAVadirovaBinaryArchive = "davadirova_archive";

class BW_EXPORT VLDepthBlurEffect final : public VLFilter {
  BW_CLASS(VLDepthBlurEffect)
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputDisparityImage, .about = "How near each pixel is, in 1 / metres.");
  VL_INPUT(VLImage, inputMatteImage, .about = "Which pixels show the person.");
  VL_INPUT(VLImage, inputHairImage, .about = "Which pixels show hair.");
  VL_INPUT(VLImage, inputGlassesImage, .about = "Which pixels show glasses.");
  VL_INPUT(VLImage, inputGainMap, .about = "How much brighter than white the photo gets.");
  VL_INPUT(BWNumber, inputAperture, .type = Scalar, .def = 0.0, .min = 0.0, .max = 22.0, .sliderMin = 1.0,
           .sliderMax = 22.0, .about = "The f-number; 0 for that of the metadata, or 4.5.");
  VL_INPUT(VLVector, inputLeftEyePositions, .type = Position, .def = {-1, -1},
           .about = "An x and a y from 0 to 1 for each of up to four faces; -1 for none.");
  VL_INPUT(VLVector, inputRightEyePositions, .type = Position, .def = {-1, -1}, .about = "As the left eyes.");
  VL_INPUT(VLVector, inputChinPositions, .type = Position, .def = {-1, -1}, .about = "As the left eyes.");
  VL_INPUT(VLVector, inputNosePositions, .type = Position, .def = {-1, -1}, .about = "As the left eyes.");
  VL_INPUT(VLVector, inputFocusRect, .type = Rectangle,
           .identity = {LXRectInfinite.x, LXRectInfinite.y, LXRectInfinite.width, LXRectInfinite.height},
           .about = "What is sharp, from 0 to 1; without, where the camera focused, or the centre.");
  VL_INPUT(BWNumber, inputLumaNoiseScale, .type = Scalar, .def = 0.0, .min = 0.0, .max = 0.1, .sliderMin = 0.0,
           .sliderMax = 0.1, .about = "The grain of what is blurred; 0 for that of the photo.");
  VL_INPUT(BWNumber, inputScaleFactor, .type = Scalar, .def = 1.0, .sliderMin = 0.0, .sliderMax = 1.0,
           .about = "The size of the image as a part of the whole photo's.");
  VL_INPUT(RQCameraCalibrationData, inputCalibrationData,
           .about = "The camera's lens; without, that of the disparity.");
  using LXImageMetadataRef = LXImageMetadata;
  VL_INPUT(
      LXImageMetadataRef, inputAuxDataMetadata,
      .about = "In place of the disparity's metadata: others, their XMP, or a dictionary of rendering parameters.");
  VL_INPUT(BWString, inputShape,
           .about = "Of lights in version 1: hearts, pentagons, rings, stars, swirl, warp, lens1 or lens2.");

  Ref<VLImage> output() override;
  // Also accepts the keys that older applications use.
  void setValueForUndefinedKey(Any value, std::string_view key) override;

  // Compiles programs ahead of time: those that refine masks, and those of the filters that the strings describe.
  static void prewarm(const Ref<VLContext>& = nullptr, const std::vector<std::string>& prewarmingStrings = {});

  // Returns the metadata with the dictionary added as the structure "UnpackedRenderingParameters".
  static Ref<LXImageMetadata> metadataFromDictionary(const Ref<BWDictionary>&, const Ref<LXImageMetadata>&);
  // Returns the metadata of the image itself.
  static Ref<LXImageMetadata> augmentMetadataWithRenderingPropertiesForImage(const Ref<VLImage>&);
  // For applications that call these functions. The effect has no draft mode, and no parameters except the stored ones.
  static uint32_t getDraftMode(const Ref<BWObject>&) { return 0; }
  static Ref<BWDictionary> tuningParametersFromMetadata(const Ref<LXImageMetadata>&) { return make<BWDictionary>(); }
  static Ref<LXImageMetadata> replaceRenderingParameters(const Ref<LXImageMetadata>&, const Ref<BWDictionary>&) {
    return nullptr;
  }

  // Returns the rectangle, unless it is nil or infinite. Otherwise returns the region in which the camera focused,
  // according to the photo's properties, or the centre.
  static Ref<VLVector> _getFocusRect(const Ref<VLImage>&, const Ref<VLVector>& focusRect);
};

// The versions that the portrait bundle renders.
inline constexpr int minSDOFRenderingVersionSupported() { return 4; }
BW_EXPORT int maxSDOFRenderingVersionSupported();
// Reads the f-numbers that stored rendering parameters allow, and their version. Returns 0 on success; -1 for a null
// argument; 1 if the parameters are too short or have no f-numbers; 2, 3 or 4 if their marker, version or size is
// wrong.
BW_EXPORT int32_t getMinMaxSimulatedApertureFrom(const Ref<BWData>&, float* minValue, float* maxValue,
                                                 int32_t* version);

// Stores a filter and its inputs as text, for prewarm(). Of images only the extents are stored. Empty if an input can't
// be stored.
BW_EXPORT std::string prewarmingString(const Ref<VLFilter>&);
// Rebuilds the filter, with white images in place of its own. Nil for a damaged text.
BW_EXPORT Ref<VLFilter> prewarmedFilterFromString(std::string_view);
// Whether the rebuilt filter has the class and the inputs of the expected one. The first difference is logged.
BW_EXPORT bool verifyPrewarmedFilter(const Ref<VLFilter>& expected, const Ref<VLFilter>& rebuilt);

// These functions make any filter a single step that the device renders by itself. Other contexts render it as usual.
BW_EXPORT Ref<VLFilter> quarnFilterWithName(std::string_view name, const Ref<BWDictionary>& inputs = nullptr);
BW_EXPORT Ref<VLImage> quarnImageByApplyingFilter(const Ref<VLImage>&, std::string_view name,
                                                  const Ref<BWDictionary>& inputs = nullptr);

// The effect's kernels, in libraries for the device. The second library has the kernels that refine a disparity. Nil if
// a library isn't installed, or has no kernel of that name. Colour kernels are returned as VLColorKernels.
BW_EXPORT Ref<BWURL> SDOFV2QuarnLibURL();
BW_EXPORT Ref<BWURL> SDOFV3QuarnLibURL();
BW_EXPORT Ref<VLKernel> SDOFV2QuarnKernelNamed(std::string_view);
BW_EXPORT Ref<VLKernel> SDOFV3QuarnKernelNamed(std::string_view);
