#include "Velorin/VLBlendKernel.h"

#include <algorithm>
#include <utility>

#include "api/kernel/blend-kernels.vlkl.h"

BW_CLASS_IMPLEMENT(VLBlendKernel, VLColorKernel)

// How bright a blend can get: as the brighter picture, as the one that it cuts to the other's shape, or, where both
// lie, as white.
enum class Light { OfBoth, OfForeground, OfBackground, EndsAtWhite };

#define VL_BLENDS(X)                                   \
  X(componentAdd, _add, OfBoth)                        \
  X(componentMultiply, _multiply, OfBoth)              \
  X(componentMin, _min, OfBoth)                        \
  X(componentMax, _max, OfBoth)                        \
  X(clear, _clear, OfBoth)                             \
  X(source, _src, OfBoth)                              \
  X(destination, _dst, OfBoth)                         \
  X(sourceOver, _srcOver, OfBoth)                      \
  X(destinationOver, _dstOver, OfBoth)                 \
  X(sourceIn, _srcIn, OfForeground)                    \
  X(destinationIn, _dstIn, OfBackground)               \
  X(sourceOut, _srcOut, OfForeground)                  \
  X(destinationOut, _dstOut, OfBackground)             \
  X(sourceAtop, _srcAtop, OfBoth)                      \
  X(destinationAtop, _dstAtop, OfBoth)                 \
  X(exclusiveOr, _exclusiveOr, OfBoth)                 \
  X(plusDarker, _plusDarker, OfBoth)                   \
  X(plusLighter, _plusLighter, OfBoth)                 \
  X(multiply, _multiplyBlendMode, EndsAtWhite)         \
  X(screen, _screenBlendMode, EndsAtWhite)             \
  X(overlay, _overlayBlendMode, EndsAtWhite)           \
  X(darken, _darkenBlendMode, EndsAtWhite)             \
  X(lighten, _lightenBlendMode, EndsAtWhite)           \
  X(colorDodge, _colorDodgeBlendMode, EndsAtWhite)     \
  X(colorBurn, _colorBurnBlendMode, EndsAtWhite)       \
  X(hardLight, _hardLightBlendMode, EndsAtWhite)       \
  X(softLight, _softLightBlendMode, EndsAtWhite)       \
  X(difference, _differenceBlendMode, EndsAtWhite)     \
  X(exclusion, _exclusionBlendMode, EndsAtWhite)       \
  X(subtract, _subtractBlendMode, EndsAtWhite)         \
  X(divide, _divideBlendMode, EndsAtWhite)             \
  X(linearBurn, _linearBurnBlendMode, EndsAtWhite)     \
  X(linearDodge, _linearDodgeBlendMode, EndsAtWhite)   \
  X(vividLight, _vividLightBlendMode, EndsAtWhite)     \
  X(linearLight, _linearLightBlendMode, EndsAtWhite)   \
  X(pinLight, _pinLightBlendMode, EndsAtWhite)         \
  X(hardMix, _hardMixBlendMode, EndsAtWhite)           \
  X(darkerColor, _darkerColorBlendMode, EndsAtWhite)   \
  X(lighterColor, _lighterColorBlendMode, EndsAtWhite) \
  X(hue, _hueBlendMode, EndsAtWhite)                   \
  X(saturation, _saturationBlendMode, EndsAtWhite)     \
  X(color, _colorBlendMode, EndsAtWhite)               \
  X(luminosity, _luminosityBlendMode, EndsAtWhite)

#define VL_MAKER(name, own, light) \
  Ref<VLBlendKernel> VLBlendKernel::name() { return kernelWithInternalRepresentation(&VL::own); }
VL_BLENDS(VL_MAKER)

static Light lightOf(const VL::Kernel& kernel) {
#define VL_LIGHT(name, own, light) \
  if (&kernel == &VL::own) return Light::light;
  VL_BLENDS(VL_LIGHT)
  return Light::OfBoth;
}

Ref<VLBlendKernel> VLBlendKernel::kernelWithInternalRepresentation(Ref<const VL::Kernel> kernel) {
  return VL::object_cast<VL::ColorKernel>(kernel.get()) ? make<VLBlendKernel>(std::move(kernel)) : nullptr;
}

static VL::ColorKernel* blendOf(const VLBlendKernel& k) {
  return VL::object_cast<VL::ColorKernel>(k._internalRepresentation());
}
bool VLBlendKernel::behavior(uint32_t bit) const { return blendOf(*this) && blendOf(*this)->blendBehavior() & bit; }
void VLBlendKernel::setBehavior(uint32_t bit, bool on) {
  if (blendOf(*this)) blendOf(*this)->set_blendBehavior(static_cast<VL::ColorKernel::BlendKernelBehaviorBit>(bit), on);
}

static LXRect extentOf(VL::ColorKernel::BlendKernelExtentType type, const LXRect& fore, const LXRect& back) {
  switch (type) {
    case VL::ColorKernel::kExtentIntersection: return LXRectIntersection(fore, back);
    case VL::ColorKernel::kExtentForeground: return fore;
    case VL::ColorKernel::kExtentBackground: return back;
    default: return LXRectUnion(fore, back);
  }
}

// Where one picture lies alone, its light shows whatever the blend makes of two.
static Ref<BWDictionary> knownOf(const VL::ColorKernel& kernel, const Ref<VLImage>& fore, const Ref<VLImage>& back) {
  const Light light = lightOf(kernel);
  if (light == Light::OfBoth) return nullptr;
  if (light != Light::EndsAtWhite)
    return {{kVLImageContentHeadroom, (light == Light::OfForeground ? fore : back)->contentHeadroom()}};
  float brightest = 1;
  for (const auto& [one, other] : {std::pair(fore, back), std::pair(back, fore)}) {
    const LXRect extent = one->extent();
    if (other->isOpaque() && LXRectContainsRect(other->extent(), extent)) continue;
    const float headroom = one->contentHeadroom();
    if (headroom < 1 && !LXRectIsInfinite(extent)) return nullptr;  // unlike a picture, a gradient tells no headroom
    brightest = std::max(brightest, headroom);
  }
  return {{kVLImageContentHeadroom, brightest}};
}

Ref<VLImage> VLBlendKernel::applyWithForeground(const Ref<VLImage>& fore, const Ref<VLImage>& back) const {
  if (!blendOf(*this)) return nullptr;
  const LXRect foreExtent = fore->extent(), backExtent = back->extent();
  const bool noFore = LXRectIsEmpty(foreExtent), noBack = LXRectIsEmpty(backExtent);
  if (noFore && isBackIfForeIsClear()) return back;
  if (noBack && isForeIfBackIsClear()) return fore;
  if ((noFore && isClearIfForeIsClear()) || (noBack && isClearIfBackIsClear())) return VLImage::emptyImage();
  const LXRect extent = extentOf(blendOf(*this)->extentType(), foreExtent, backExtent);
  // Nobody has promised that a client's kernel is clear elsewhere.
  if (!blendOf(*this)->is_builtin() && !LXRectIsEmpty(extent) && !LXRectIsInfinite(extent))
    return applyWithExtent(LXRectInfinite, Arguments{fore, back})->imageByCroppingToRect(LXRectIntegral(extent));
  return applyWithExtent(extent, Arguments{fore, back}, knownOf(*blendOf(*this), fore, back));
}

Ref<VLImage> VLBlendKernel::applyWithForeground(const Ref<VLImage>& fore, const Ref<VLImage>& back,
                                                const Ref<LXColorSpace>& space) const {
  if (!space) return applyWithForeground(fore, back);
  return applyWithForeground(fore->imageByColorMatchingWorkingSpaceToColorSpace(space),
                             back->imageByColorMatchingWorkingSpaceToColorSpace(space))
      ->imageByColorMatchingColorSpaceToWorkingSpace(space);
}
