#include "Velorin/VLBlendKernel.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Velorin/kernel/kernel-arguments.h"
#include "api/kernel/blend-kernels.vlkl.h"
#include "image/image.h"

BW_CLASS_IMPLEMENT(VLBlendKernel, VLColorKernel)

// How bright a blend can get: as both pictures together, as the brighter one, as what one hides or lets through of the
// other, as the darker one, or as white where both lie.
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
  float headroom = 1;  // 0: not known
  float light = 1;     // that displays make room for
};

// 0 where it isn't known. What is made of colours alone ends at white.
float headroomOf(const Ref<VLImage>& image) {
  const VL::Image* recipe = image->_internalRepresentation();
  const bool isColor = !recipe || recipe->source_count() == 0;
  return std::max(image->contentHeadroom(), isColor ? 1.f : 0.f);
}

float leastAlphaOf(const Ref<VLImage>& image, const LXRect& rect) {
  const VL::Image* recipe = image->_internalRepresentation();
  return recipe ? std::clamp(recipe->least_alpha(rect), 0.0f, 1.0f) : 0;
}

// How much of a picture is hidden everywhere by another that lies over it.
float hiddenPart(const Ref<VLImage>& image, const Ref<VLImage>& cover) { return leastAlphaOf(cover, image->extent()); }

// Where one picture lies alone, its light shows whatever the blend makes of two.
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

// The mean of many frames is a sum of dimmed ones. An ordinary picture adds nothing, or a title would dim the film.
float lightOfBoth(const Ref<VLImage>& fore, const Ref<VLImage>& back) {
  const auto ofFilm = [](const Ref<VLImage>& image) {
    const VL::Image* recipe = image->_internalRepresentation();
    return recipe && recipe->bright_light().space ? recipe->bright_light().most : 0;
  };
  const float a = ofFilm(fore), b = ofFilm(back);
  return a > 0 && b > 0 ? a + b : std::max(fore->_light(), back->_light());
}

// A film may fade to what is laid on it. What fades in on a film adds its light to what shows through, as each frame
// does that is blended with the one before; no mean of two films is brighter than both.
float lightOfOneOnOther(const Ref<VLImage>& one, const Ref<VLImage>& other) {
  const float above = one->_light(), below = other->_light();
  // Not at the edge, whose pixels come and go as the picture moves.
  const LXRect both = LXRectInset(LXRectIntersection(one->extent(), other->extent()), 1, 1);
  const float seeThrough = 1 - leastAlphaOf(one, both);
  const float mixed = std::min(above + seeThrough * (below - 1), std::max({above, one->contentHeadroom(), below}));
  return std::max(mixed, std::lerp(below, 1.0f, hiddenPart(other, one)));
}

Brightness brightnessOf(const VL::ColorKernel& kernel, const Ref<VLImage>& fore, const Ref<VLImage>& back) {
  // One may be cut to the other's shape.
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
  // Nobody has promised that a client's kernel is clear elsewhere.
  if (!blendOf(*this)->is_builtin() && !LXRectIsEmpty(extent) && !LXRectIsInfinite(extent))
    return applyWithExtent(LXRectInfinite, Arguments{fore, back})->imageByCroppingToRect(LXRectIntegral(extent));
  const Brightness known = brightnessOf(*blendOf(*this), fore, back);
  // What lies over an opaque picture is opaque with it.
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
    // A film in this very space is taken as it was, and nothing else tells then that it is one.
    return bright && image->_light() > 1 ? codes->imageByTaggingWithColorSpace(space) : codes;
  };
  const auto blended =
      applyWithForeground(codesOf(fore), codesOf(back))->imageByColorMatchingColorSpaceToWorkingSpace(space);
  // Modes that end at 1 end at the brightest code there, and not at white.
  return bright ? blended->_imageWithLightUpTo(std::max(fore->_light(), back->_light())) : blended;
}
