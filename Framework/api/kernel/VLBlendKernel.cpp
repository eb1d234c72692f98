#include "Velorin/VLBlendKernel.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "api/kernel/blend-kernels.vlkl.h"

BW_CLASS_IMPLEMENT(VLBlendKernel, VLColorKernel)

static Ref<VLBlendKernel> own(const VL::Kernel& k) { return VLBlendKernel::kernelWithInternalRepresentation(&k); }
Ref<VLBlendKernel> VLBlendKernel::componentAdd() { return own(VL::_add); }
Ref<VLBlendKernel> VLBlendKernel::componentMultiply() { return own(VL::_multiply); }
Ref<VLBlendKernel> VLBlendKernel::componentMin() { return own(VL::_min); }
Ref<VLBlendKernel> VLBlendKernel::componentMax() { return own(VL::_max); }
Ref<VLBlendKernel> VLBlendKernel::clear() { return own(VL::_clear); }
Ref<VLBlendKernel> VLBlendKernel::source() { return own(VL::_src); }
Ref<VLBlendKernel> VLBlendKernel::destination() { return own(VL::_dst); }
Ref<VLBlendKernel> VLBlendKernel::sourceOver() { return own(VL::_srcOver); }
Ref<VLBlendKernel> VLBlendKernel::destinationOver() { return own(VL::_dstOver); }
Ref<VLBlendKernel> VLBlendKernel::sourceIn() { return own(VL::_srcIn); }
Ref<VLBlendKernel> VLBlendKernel::destinationIn() { return own(VL::_dstIn); }
Ref<VLBlendKernel> VLBlendKernel::sourceOut() { return own(VL::_srcOut); }
Ref<VLBlendKernel> VLBlendKernel::destinationOut() { return own(VL::_dstOut); }
Ref<VLBlendKernel> VLBlendKernel::sourceAtop() { return own(VL::_srcAtop); }
Ref<VLBlendKernel> VLBlendKernel::destinationAtop() { return own(VL::_dstAtop); }
Ref<VLBlendKernel> VLBlendKernel::exclusiveOr() { return own(VL::_exclusiveOr); }
Ref<VLBlendKernel> VLBlendKernel::plusDarker() { return own(VL::_plusDarker); }
Ref<VLBlendKernel> VLBlendKernel::plusLighter() { return own(VL::_plusLighter); }
Ref<VLBlendKernel> VLBlendKernel::multiply() { return own(VL::_multiplyBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::screen() { return own(VL::_screenBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::overlay() { return own(VL::_overlayBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::darken() { return own(VL::_darkenBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::lighten() { return own(VL::_lightenBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::colorDodge() { return own(VL::_colorDodgeBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::colorBurn() { return own(VL::_colorBurnBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::hardLight() { return own(VL::_hardLightBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::softLight() { return own(VL::_softLightBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::difference() { return own(VL::_differenceBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::exclusion() { return own(VL::_exclusionBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::subtract() { return own(VL::_subtractBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::divide() { return own(VL::_divideBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::linearBurn() { return own(VL::_linearBurnBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::linearDodge() { return own(VL::_linearDodgeBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::vividLight() { return own(VL::_vividLightBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::linearLight() { return own(VL::_linearLightBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::pinLight() { return own(VL::_pinLightBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::hardMix() { return own(VL::_hardMixBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::darkerColor() { return own(VL::_darkerColorBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::lighterColor() { return own(VL::_lighterColorBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::hue() { return own(VL::_hueBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::saturation() { return own(VL::_saturationBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::color() { return own(VL::_colorBlendMode); }
Ref<VLBlendKernel> VLBlendKernel::luminosity() { return own(VL::_luminosityBlendMode); }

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

// What a blend mode makes of two colours ends at white. Brighter light shows only where one picture lies alone. Others
// cut one picture to the shape of the other, whose light doesn't show.
static Ref<BWDictionary> knownOf(const VL::ColorKernel& kernel, const Ref<VLImage>& fore, const Ref<VLImage>& back) {
  const auto ofOne = [](const Ref<VLImage>& one) -> Ref<BWDictionary> {
    return {{kVLImageContentHeadroom, one->contentHeadroom()}};
  };
  const std::string_view name = kernel.is_builtin() ? kernel.name() : "";
  if (name == "_srcIn" || name == "_srcOut") return ofOne(fore);
  if (name == "_dstIn" || name == "_dstOut") return ofOne(back);
  if (name.find("BlendMode") == name.npos) return nullptr;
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
