// Camera RAW files and buffers. Read like any other file, a RAW file gives a finished picture. Asked with
// kLXImageSourceRawReconstructionDefaults it gives what its sensor measured, which is in no colour space, and its
// properties tell how to develop that.
#pragma once
#include "Basework/Dictionary.h"
#include "Dequel/PixelBuffer.h"
#include "Lattix/Image.h"

inline constexpr const char* kLXImageTypeCameraRAW = "public.camera-raw-image";
inline bool LXImageTypeIsRAW(std::string_view type) { return type.ends_with("raw-image"); }

#define LX_RAW_KEY(name) inline constexpr const char* name = #name
LX_RAW_KEY(kLXImageSourceRawReconstructionDefaults);
// Accepted, but without effect: there is one level, one version and one size.
LX_RAW_KEY(kLXImageSourceShouldExtendRaw);
LX_RAW_KEY(kLXImageSourceShouldUseMethodVersion);
LX_RAW_KEY(kLXImageSourceShouldUseRawDataForFullSize);

// A dictionary of the following: among the options what the caller wants, among the properties the decoder's defaults.
LX_RAW_KEY(kLXImageSourceRawReconstructionOptions);
LX_RAW_KEY(kLXImageSourceSharpenEnabled);
LX_RAW_KEY(kLXImageSourceNoiseTransitionEnabled);  // a boolean: the filter gets stronger with the noise
LX_RAW_KEY(kLXImageSourceNoiseReductionAmount);    // added to the luminance and the colour amount
LX_RAW_KEY(kLXImageSourceLuminanceNoiseReductionAmount);
LX_RAW_KEY(kLXImageSourceColorNoiseReductionAmount);
LX_RAW_KEY(kLXImageSourceNoiseReductionSharpnessAmount);
LX_RAW_KEY(kLXImageSourceNoiseReductionContrastAmount);
LX_RAW_KEY(kLXImageSourceNoiseReductionDetailAmount);
LX_RAW_KEY(kLXImageSourceChromaBlurMoireAmount);
LX_RAW_KEY(kLXImageSourceDisableVendorLensDistortionCorrection);
LX_RAW_KEY(kLXImageSourceUseEDRMode);
// The following keys are only among the decoder's defaults, not among the options.
LX_RAW_KEY(kLXImageSourceReturnDemosaiced);
LX_RAW_KEY(kLXImageSourceSupportedRavelinLevels);           // an array of strings
LX_RAW_KEY(kLXImageSourceRawReconstructionMethodVersions);  // an array of numbers
LX_RAW_KEY(kLXImageSourceVendorLensCorrectionFeatures);     // a sum of LXLensCorrectionFeatures
#undef LX_RAW_KEY

enum LXLensCorrectionFeatures { kLXLensCorrectionIsKnown = 1, kLXLensCorrectionIsExpected = 4 };

// Among the properties: the decoder's "version", the chromaticity "wx", "wy" of the light, the shadow boost "bsamt",
// and as "filters" the stages of the development, each a dictionary of its "class" and its "inputs".
inline constexpr const char* kLXImagePropertyRawDictionary = "{Raw}";

// Creates the sensor image of a buffer in 'rgg4', 'grb4', 'gbr4' or 'bgg4', and the properties that a RAW file would
// have. The given properties hold, at their top or in "{DNG}": "BlackLevel" (one number or four; 0), "WhiteLevel"
// (16383), "ColorMatrix1" and its kin (sRGB), "AsShotNeutral" (daylight), "NoiseProfile" (by the ISO number) and
// "NoiseReductionApplied" (0), with their defaults in parentheses. Nil for other buffers.
Ref<LXImage> LXRAWCreateSensorImage(const Ref<DQPixelBuffer>&);
Ref<BWDictionary> LXRAWCopyProperties(const Ref<DQPixelBuffer>&, const Ref<BWDictionary>& properties,
                                      const Ref<BWDictionary>& options);

// The decoder's versions by camera model; nil without the module.
Ref<BWDictionary> CreateListOfSupportedCamerasAndVersions();
