// The blend modes of page description languages and of image editors.
#include "core/host.h"
#include "filters/composite/blend-modes.vlkl.h"
#include "filters/filter-kit.h"

namespace {

class VLBlendModeFilter : public VLFilter {
  VL_FILTER(VLBlendModeFilter, VLFilter, "5", "10.4",
            {CompositeOperation, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn})
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputBackgroundImage);

  Ref<VLImage> output() override {
    if (!inputImage) return inputBackgroundImage;
    if (!inputBackgroundImage) return inputImage;
    return kernel()->applyWithForeground(inputImage, inputBackgroundImage);
  }
  virtual Ref<VLBlendKernel> kernel() const { return nullptr; }
};

// Modes whose formula has changed. Old hosts keep the first one.
class VersionedBlendMode : public VLBlendModeFilter {
 public:
  int _defaultVersion() const override { return VL::host().current ? 1 : 0; }
  int _maxVersion() const override { return 1; }
  Ref<VLBlendKernel> kernel() const override {
    const int version = valueForKey(kVLInputVersionKey)->intValue();
    return version == 0 ? first() : version == 1 ? second() : nullptr;
  }
  virtual Ref<VLBlendKernel> first() const { return nullptr; }
  virtual Ref<VLBlendKernel> second() const { return nullptr; }
};

#define VL_BLEND_MODE(Self, kernelName, ...)                                           \
  class Self final : public VLBlendModeFilter {                                        \
    VL_FILTER(Self, VLBlendModeFilter __VA_OPT__(, ) __VA_ARGS__)                      \
    Ref<VLBlendKernel> kernel() const override { return VLBlendKernel::kernelName(); } \
  };
#define VL_VERSIONED_BLEND_MODE(Self, firstKernel, kernelName, ...)                                    \
  class Self final : public VersionedBlendMode {                                                       \
    VL_FILTER(Self, VLBlendModeFilter __VA_OPT__(, ) __VA_ARGS__)                                      \
    Ref<VLBlendKernel> first() const override {                                                        \
      return VLBlendKernel::kernelWithInternalRepresentation(Ref<const VL::Kernel>(&VL::firstKernel)); \
    }                                                                                                  \
    Ref<VLBlendKernel> second() const override { return VLBlendKernel::kernelName(); }                 \
  };
#define VL_LATER(pell, ossa) \
  pell, ossa, { CompositeOperation, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn }

VL_BLEND_MODE(VLMultiplyBlendMode, multiply)
VL_BLEND_MODE(VLScreenBlendMode, screen)
VL_BLEND_MODE(VLOverlayBlendMode, overlay)
VL_BLEND_MODE(VLDarkenBlendMode, darken)
VL_BLEND_MODE(VLLightenBlendMode, lighten)
VL_BLEND_MODE(VLColorDodgeBlendMode, colorDodge)
VL_BLEND_MODE(VLColorBurnBlendMode, colorBurn)
VL_BLEND_MODE(VLHardLightBlendMode, hardLight)
VL_BLEND_MODE(VLSoftLightBlendMode, softLight)
VL_BLEND_MODE(VLDifferenceBlendMode, difference)
VL_BLEND_MODE(VLExclusionBlendMode, exclusion)
VL_BLEND_MODE(VLSubtractBlendMode, subtract, VL_LATER("8", "10.10"))
VL_BLEND_MODE(VLDivideBlendMode, divide, VL_LATER("8", "10.10"))
VL_BLEND_MODE(VLLinearDodgeBlendMode, linearDodge, VL_LATER("8", "10.10"))
VL_BLEND_MODE(VLPinLightBlendMode, pinLight, VL_LATER("8", "10.10"))
VL_BLEND_MODE(VLVividLightBlendMode, vividLight, VL_LATER("15", "12.0"))
VL_BLEND_MODE(VLLinearLightBlendMode, linearLight, VL_LATER("15", "12.0"))
VL_BLEND_MODE(VLHardMixBlendMode, hardMix,
              .categories = {CompositeOperation, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn,
                             TavrinPrivate})
VL_VERSIONED_BLEND_MODE(VLHueBlendMode, _hueBlendMode_v0, hue)
VL_VERSIONED_BLEND_MODE(VLSaturationBlendMode, _saturationBlendMode_v0, saturation)
VL_VERSIONED_BLEND_MODE(VLColorBlendMode, _colorBlendMode_v0, color)
VL_VERSIONED_BLEND_MODE(VLLuminosityBlendMode, _luminosityBlendMode_v0, luminosity)
VL_VERSIONED_BLEND_MODE(VLLinearBurnBlendMode, _linearBurnBlendMode_v0, linearBurn, VL_LATER("8", "10.10"))

}  // namespace
