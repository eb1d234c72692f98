#include "Velorin/VLBlendKernel.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Velorin/kernel/kernel-arguments.h"
#include "api/kernel/blend-kernels.vlkl.h"
#include "image/image.h"

BW_CLASS_IMPLEMENT(VLBlendKernel, VLColorKernel)

// The peak brightness of a blend: the sum of both images, the brighter one, that of one composited on the other, the
// darker one, or white wherever both have pixels.
enum class Light { OfBoth, OfBrighter, OfForeOnBack, OfBackOnFore, OfDarker, EndsAtWhite };

#define VL_BLENDS(X)                                   \
  X(componentAdd, _add, OfBoth)                        \
  X(componentMultiply, _multiply, OfBrighter)          \
  X(componentMin, _min, OfDarker)                      \
  X(componentMax, _max, OfBrighter)                    \
  X(clear, _clear, OfBrighter)                         \
  X(source, _src, OfBrighter)                          \
  X(destination, _dst, OfBrighter)                     \
  X(sourceOver, _srcOver, OfForeOnBack)                \
  X(destinationOver, _dstOver, OfBackOnFore)           \
  X(sourceIn, _srcIn, OfBrighter)                      \
  X(destinationIn, _dstIn, OfBrighter)                 \
  X(sourceOut, _srcOut, OfBrighter)                    \
  X(destinationOut, _dstOut, OfBrighter)               \
  X(sourceAtop, _srcAtop, OfForeOnBack)                \
  X(destinationAtop, _dstAtop, OfBackOnFore)           \
  X(exclusiveOr, _exclusiveOr, OfBrighter)             \
  X(plusDarker, _plusDarker, EndsAtWhite)              \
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
  return Light::OfBrighter;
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

namespace {

struct Brightness {
  float headroom = 1;  // relative to white; 0 if unknown
  float light = 1;     // the peak that tone mapping assumes, as VLImage::_light() returns it
};

// Returns the headroom of an image; 0 if unknown. Images without sources are plain colours, which end at white.
float headroomOf(const Ref<VLImage>& image) {
  const VL::Image* recipe = image->_internalRepresentation();
  const bool isColor = !recipe || recipe->source_count() == 0;
  return std::max(image->contentHeadroom(), isColor ? 1.f : 0.f);
}

float leastAlphaOf(const Ref<VLImage>& image, const LXRect& rect) {
  const VL::Image* recipe = image->_internalRepresentation();
  return recipe ? std::clamp(recipe->least_alpha(rect), 0.0f, 1.0f) : 0;
}

// Returns the least opacity with which `cover` hides a pixel of the image.
float hiddenPart(const Ref<VLImage>& image, const Ref<VLImage>& cover) { return leastAlphaOf(cover, image->extent()); }

// Returns the peak where only one of the images has pixels. There that image is shown as it is, whatever the blend does
// to both.
Brightness ofSingle(const Ref<VLImage>& fore, const Ref<VLImage>& back) {
  Brightness all;
  for (const auto& [one, other] : {std::pair(fore, back), std::pair(back, fore)}) {
    const float hidden = hiddenPart(one, other);
    if (hidden == 1) continue;
    all.light = std::max(all.light, std::lerp(one->_light(), 1.0f, hidden));
    const float headroom = headroomOf(one);
    all.headroom = headroom == 0 || all.headroom == 0 ? 0 : std::max(all.headroom, headroom);
  }
  return all;
}

// The peak of a sum. Those of two HDR images add up, as when many dimmed frames are averaged. An SDR image adds
// nothing: otherwise a title would darken the video below.
float lightOfBoth(const Ref<VLImage>& fore, const Ref<VLImage>& back) {
  const auto ofFilm = [](const Ref<VLImage>& image) {
    const VL::Image* recipe = image->_internalRepresentation();
    return recipe && recipe->bright_light().space ? recipe->bright_light().most : 0;
  };
  const float a = ofFilm(fore), b = ofFilm(back);
  return a > 0 && b > 0 ? a + b : std::max(fore->_light(), back->_light());
}

// Returns the peak of one image composited on the other. If the upper image is partly transparent, as when it fades in,
// what shows through adds to its brightness. But a mixture is never brighter than both of its images.
float lightOfOneOnOther(const Ref<VLImage>& one, const Ref<VLImage>& other) {
  const float above = one->_light(), below = other->_light();
  // Leaves out the edge, whose partly transparent pixels change when the image moves.
  const LXRect both = LXRectInset(LXRectIntersection(one->extent(), other->extent()), 1, 1);
  const float seeThrough = 1 - leastAlphaOf(one, both);
  const float mixed = std::min(above + seeThrough * (below - 1), std::max({above, one->contentHeadroom(), below}));
  return std::max(mixed, std::lerp(below, 1.0f, hiddenPart(other, one)));
}

Brightness brightnessOf(const VL::ColorKernel& kernel, const Ref<VLImage>& fore, const Ref<VLImage>& back) {
  // If one of the images only controls the blend by its alpha, the peak is that of the other image.
  if (kernel.is_guide(0) || kernel.is_guide(1)) {
    const auto& shown = kernel.is_guide(1) ? fore : back;
    return {shown->contentHeadroom(), shown->_light()};
  }
  switch (lightOf(kernel)) {
    case Light::OfBoth: return {0, lightOfBoth(fore, back)};
    case Light::OfBrighter: return {0, std::max(fore->_light(), back->_light())};
    case Light::OfForeOnBack: return {0, lightOfOneOnOther(fore, back)};
    case Light::OfBackOnFore: return {0, lightOfOneOnOther(back, fore)};
    case Light::OfDarker: {
      const float a = headroomOf(fore), b = headroomOf(back);
      return {a == 1 || b == 1 ? 1 : std::min(a, b), std::min(fore->_light(), back->_light())};
    }
    case Light::EndsAtWhite: return ofSingle(fore, back);
  }
  return {};
}

}  // namespace

Ref<VLImage> VLBlendKernel::applyWithForeground(const Ref<VLImage>& fore, const Ref<VLImage>& back) const {
  if (!blendOf(*this)) return nullptr;
  const LXRect foreExtent = fore->extent(), backExtent = back->extent();
  const bool noFore = LXRectIsEmpty(foreExtent), noBack = LXRectIsEmpty(backExtent);
  if (noFore && isBackIfForeIsClear()) return back;
  if (noBack && isForeIfBackIsClear()) return fore;
  if ((noFore && isClearIfForeIsClear()) || (noBack && isClearIfBackIsClear())) return VLImage::emptyImage();
  const LXRect extent = extentOf(blendOf(*this)->extentType(), foreExtent, backExtent);
  // An application's kernel may draw beyond the extent, so its result is cropped.
  if (!blendOf(*this)->is_builtin() && !LXRectIsEmpty(extent) && !LXRectIsInfinite(extent))
    return applyWithExtent(LXRectInfinite, Arguments{fore, back})->imageByCroppingToRect(LXRectIntegral(extent));
  const Brightness known = brightnessOf(*blendOf(*this), fore, back);
  // Anything composited over an opaque image is opaque.
  const bool isOver = blendOf(*this) == &VL::_srcOver;
  const float leastAlpha = isOver ? std::max(leastAlphaOf(fore, extent), leastAlphaOf(back, extent)) : 0;
  const Ref<BWDictionary> options =
      known.headroom > 0 || leastAlpha > 0
          ? Ref<BWDictionary>{{kVLImageContentHeadroom, known.headroom}, {kLeastAlpha, leastAlpha}}
          : nullptr;
  return applyWithExtent(extent, Arguments{fore, back}, options)->_imageWithLightUpTo(known.light);
}

Ref<VLImage> VLBlendKernel::applyWithForeground(const Ref<VLImage>& fore, const Ref<VLImage>& back,
                                                const Ref<LXColorSpace>& space) const {
  if (!space) return applyWithForeground(fore, back);
  const bool bright = LXColorSpaceIsHDR(space);
  const auto codesOf = [&](const Ref<VLImage>& image) {
    const auto codes = image->imageByColorMatchingWorkingSpaceToColorSpace(space);
    // Nothing is converted if an HDR image was read in this same space. Only the tag then tells that it is HDR.
    return bright && image->_light() > 1 ? codes->imageByTaggingWithColorSpace(space) : codes;
  };
  const auto blended =
      applyWithForeground(codesOf(fore), codesOf(back))->imageByColorMatchingColorSpaceToWorkingSpace(space);
  // Blend modes that clamp to 1 clamp to the space's brightest value, not to white.
  return bright ? blended->_imageWithLightUpTo(std::max(fore->_light(), back->_light())) : blended;
}
