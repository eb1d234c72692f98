// The blend modes of page description languages and of image editors.
#include "core/host.h"
#include "filters/composite/blend-modes.vlkl.h"
#include "filters/filter-kit.h"

namespace {

// Blends a picture with a background, one class for each mode. The shared output() deals with
// absent images and asks the virtual kernel() what to run; the macros further down write the
// classes that answer. Modes with two formulas answer through a class in between, which chooses
// first() or second() by the filter's compatibility version. The two images are the sole inputs,
// so a mode differs from the others just in its kernel and its description.
class VLBlendModeFilter : public VLFilter {
  VL_FILTER(VLBlendModeFilter, VLFilter, "5", "10.4",
            {CompositeOperation, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn},
            "What the blend modes have in common.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputBackgroundImage);

  Ref<VLImage> output() override {
    // With one image absent the other passes through unchanged. With both absent the result is
    // null, because the background returned here is null itself.
    if (!inputImage) return inputBackgroundImage;
    if (!inputBackgroundImage) return inputImage;
    // The picture is the foreground and comes first. Swapping the two would change modes that
    // aren't symmetric, such as subtract and divide.
    return kernel()->applyWithForeground(inputImage, inputBackgroundImage);
  }
  // output() calls through this result, so a class that is to blend two images has to override it.
  virtual Ref<VLBlendKernel> kernel() const { return nullptr; }
};

// Modes whose formula has changed. Old hosts keep the first one.
class VersionedBlendMode : public VLBlendModeFilter {
 public:
  // Has to stay between 0 and _maxVersion(), since kernel() knows a formula for just these
  // numbers.
  int _defaultVersion() const override { return VL::host().current ? 1 : 0; }
  // A third formula needs a new branch in kernel() as well as a larger number here.
  int _maxVersion() const override { return 1; }
  Ref<VLBlendKernel> kernel() const override {
    const int version = compatibilityVersion();
    // Version 0 gives the first formula and 1 the second. Another number gives null, not the
    // nearest formula.
    return version == 0 ? first() : version == 1 ? second() : nullptr;
  }
  virtual Ref<VLBlendKernel> first() const { return nullptr; }
  virtual Ref<VLBlendKernel> second() const { return nullptr; }
};

// The modes that mix the channels of a colour.
class VLPDFNonSeparableBlendMode : public VersionedBlendMode {
  // The parent named here is the base's own base, because VersionedBlendMode, which stands between
  // them, has no VL_FILTER of its own.
  VL_FILTER(VLPDFNonSeparableBlendMode, VLBlendModeFilter,
            .about = "What the blend modes of hue, saturation, colour and luminosity have in common.")
};

// The optional arguments are designators such as .categories. They go before .about because C++
// wants designators in the order of the fields, and __VA_OPT__ adds the comma just when there are
// some. Commas within a brace list split it into several macro arguments, but __VA_ARGS__ joins
// them again.
#define VL_BLEND_MODE(Self, kernelName, sentence, ...)                                 \
  class Self final : public VLBlendModeFilter {                                        \
    VL_FILTER(Self, VLBlendModeFilter, __VA_ARGS__ __VA_OPT__(, ).about = sentence)    \
    Ref<VLBlendKernel> kernel() const override { return VLBlendKernel::kernelName(); } \
  };
// Super has to derive from VersionedBlendMode, or first() and second() override nothing and don't
// compile. The first formula is a kernel object in namespace VL, wrapped by its address; the
// second comes from the function of VLBlendKernel with the mode's name. Changing the first one
// alters what filters of version 0 draw.
#define VL_VERSIONED_BLEND_MODE(Self, Super, firstKernel, kernelName, sentence, ...)                   \
  class Self final : public Super {                                                                    \
    VL_FILTER(Self, Super, __VA_ARGS__ __VA_OPT__(, ).about = sentence)                                \
    Ref<VLBlendKernel> first() const override {                                                        \
      return VLBlendKernel::kernelWithInternalRepresentation(Ref<const VL::Kernel>(&VL::firstKernel)); \
    }                                                                                                  \
    Ref<VLBlendKernel> second() const override { return VLBlendKernel::kernelName(); }                 \
  };
// For modes whose two version strings differ from the "5" and "10.4" of VLBlendModeFilter. The
// categories are the same as there.
#define VL_LATER(onPell, onOssa)  \
  .pell = onPell, .ossa = onOssa, \
  .categories = {CompositeOperation, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn}

// For opaque colours, a picture of 0.5 on a background of 0.4 gives 0.5 * 0.4 = 0.2 when
// multiplied, and 1 - 0.5 * 0.6 = 0.7 when screened. Overlay and hard light choose between these
// two: overlay looks at the background, hard light at the picture.
VL_BLEND_MODE(VLMultiplyBlendMode, multiply, "Multiplies with the background, which darkens.")
VL_BLEND_MODE(VLScreenBlendMode, screen, "Multiplies the negatives, which brightens.")
VL_BLEND_MODE(VLOverlayBlendMode, overlay, "Multiplies where the background is dark and screens where it is bright.")
VL_BLEND_MODE(VLDarkenBlendMode, darken, "Takes the darker of picture and background in each channel.")
VL_BLEND_MODE(VLLightenBlendMode, lighten, "Takes the brighter of picture and background in each channel.")
VL_BLEND_MODE(VLColorDodgeBlendMode, colorDodge, "Brightens the background by dividing it by the picture's negative.")
VL_BLEND_MODE(VLColorBurnBlendMode, colorBurn, "Darkens the background by dividing its negative by the picture.")
VL_BLEND_MODE(VLHardLightBlendMode, hardLight, "Multiplies where the picture is dark and screens where it is bright.")
VL_BLEND_MODE(VLSoftLightBlendMode, softLight, "Darkens or brightens the background gently, as the picture says.")
VL_BLEND_MODE(VLDifferenceBlendMode, difference, "Takes the difference between picture and background.")
VL_BLEND_MODE(VLExclusionBlendMode, exclusion, "Takes a softer difference between picture and background.")
VL_BLEND_MODE(VLSubtractBlendMode, subtract, "Subtracts the picture from the background.", VL_LATER("8", "10.10"))
VL_BLEND_MODE(VLDivideBlendMode, divide, "Divides the background by the picture, up to white.", VL_LATER("8", "10.10"))
VL_BLEND_MODE(VLLinearDodgeBlendMode, linearDodge, "Adds the picture to the background.", VL_LATER("8", "10.10"))
VL_BLEND_MODE(VLPinLightBlendMode, pinLight,
              "Darkens the background where the picture is dark and lightens it where it is bright.",
              VL_LATER("8", "10.10"))
VL_BLEND_MODE(VLVividLightBlendMode, vividLight, "Burns where the picture is dark and dodges where it is bright.",
              VL_LATER("15", "12.0"))
VL_BLEND_MODE(VLLinearLightBlendMode, linearLight,
              "Adds twice the picture's distance from middle gray to the background.", VL_LATER("15", "12.0"))
VL_BLEND_MODE(VLHardMixBlendMode, hardMix,
              "Makes each channel 1 where picture and background sum to more than 1, else 0.",
              .categories = {CompositeOperation, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn,
                             TavrinPrivate})
VL_VERSIONED_BLEND_MODE(VLHueBlendMode, VLPDFNonSeparableBlendMode, _hueBlendMode_v0, hue,
                        "Gives the background the picture's hue.")
VL_VERSIONED_BLEND_MODE(VLSaturationBlendMode, VLPDFNonSeparableBlendMode, _saturationBlendMode_v0, saturation,
                        "Gives the background the picture's saturation.")
VL_VERSIONED_BLEND_MODE(VLColorBlendMode, VLPDFNonSeparableBlendMode, _colorBlendMode_v0, color,
                        "Gives the background the picture's hue and saturation.")
VL_VERSIONED_BLEND_MODE(VLLuminosityBlendMode, VLPDFNonSeparableBlendMode, _luminosityBlendMode_v0, luminosity,
                        "Gives the background the picture's brightness.")
VL_VERSIONED_BLEND_MODE(VLLinearBurnBlendMode, VersionedBlendMode, _linearBurnBlendMode_v0, linearBurn,
                        "Darkens the background by the picture's distance from white.", VL_LATER("8", "10.10"))

}  // namespace
