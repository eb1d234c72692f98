#include "Velorin/VLBlendKernel.h"

#include "api/kernel/blend-kernels.vlkl.h"

BW_CLASS_IMPLEMENT(VLBlendKernel, VLColorKernel)

#define VL_BLEND_KERNEL(name, kernel) \
  Ref<VLBlendKernel> VLBlendKernel::name() { return kernelWithInternalRepresentation(&VL::kernel); }
VL_BLEND_KERNELS(VL_BLEND_KERNEL)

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

Ref<VLImage> VLBlendKernel::applyWithForeground(const Ref<VLImage>& fore, const Ref<VLImage>& back) const {
  if (!blendOf(*this)) return nullptr;
  const LXRect foreExtent = fore->extent(), backExtent = back->extent();
  const bool noFore = LXRectIsEmpty(foreExtent), noBack = LXRectIsEmpty(backExtent);
  if (noFore && isBackIfForeIsClear()) return back;
  if (noBack && isForeIfBackIsClear()) return fore;
  if ((noFore && isClearIfForeIsClear()) || (noBack && isClearIfBackIsClear())) return VLImage::emptyImage();
  return applyWithExtent(extentOf(blendOf(*this)->extentType(), foreExtent, backExtent), Arguments{fore, back});
}

Ref<VLImage> VLBlendKernel::applyWithForeground(const Ref<VLImage>& fore, const Ref<VLImage>& back,
                                                const Ref<LXColorSpace>& space) const {
  if (!space) return applyWithForeground(fore, back);
  return applyWithForeground(fore->imageByColorMatchingWorkingSpaceToColorSpace(space),
                             back->imageByColorMatchingWorkingSpaceToColorSpace(space))
      ->imageByColorMatchingColorSpaceToWorkingSpace(space);
}
