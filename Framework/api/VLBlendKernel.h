#pragma once
#include "Velorin/VLColorKernel.h"

// A colour kernel of two images, a foreground and a background, that knows what it makes of an image without pixels.
class VLBlendKernel : public VLColorKernel {
  BW_CLASS(VLBlendKernel)
  VLBlendKernel() = default;
  enum ExtentType : uint32_t { Union = 0, Intersection = 1, Foreground = 2, Background = 3 };
  // Nil when the first kernel takes anything but two images.
  static Ref<VLBlendKernel> kernelWithString(std::string_view text, ExtentType = Union);
  static Ref<VLBlendKernel> cachedKernelWithString(std::string_view text, ExtentType = Union);
  VL_KERNELS_FROM_LIBRARIES(VLBlendKernel)
  static Ref<VLBlendKernel> kernelWithInternalRepresentation(Ref<const VL::Kernel>);  // nil for other kinds

  // What the result is when one of the images is clear. The kernels below can't be changed.
  bool isBackIfForeIsClear() const { return behavior(1); }
  bool isForeIfBackIsClear() const { return behavior(2); }
  bool isClearIfForeIsClear() const { return behavior(4); }
  bool isClearIfBackIsClear() const { return behavior(8); }
  void setIsBackIfForeIsClear(bool on) { setBehavior(1, on); }
  void setIsForeIfBackIsClear(bool on) { setBehavior(2, on); }
  void setIsClearIfForeIsClear(bool on) { setBehavior(4, on); }
  void setIsClearIfBackIsClear(bool on) { setBehavior(8, on); }

  Ref<VLImage> applyWithForeground(const Ref<VLImage>& foreground, const Ref<VLImage>& background) const;
  // Blends the colours as they are in the space.
  Ref<VLImage> applyWithForeground(const Ref<VLImage>& foreground, const Ref<VLImage>& background,
                                   const Ref<LXColorSpace>&) const;

  // Sums and products, then the compositing operators, then the blend modes.
#define VL_BLEND_KERNELS(X)                                                                                           \
  X(componentAdd, _add)                                                                                               \
  X(componentMultiply, _multiply)                                                                                     \
  X(componentMin, _min)                                                                                               \
  X(componentMax, _max)                                                                                               \
  X(clear, _clear)                                                                                                    \
  X(source, _src)                                                                                                     \
  X(destination, _dst)                                                                                                \
  X(sourceOver, _srcOver)                                                                                             \
  X(destinationOver, _dstOver)                                                                                        \
  X(sourceIn, _srcIn)                                                                                                 \
  X(destinationIn, _dstIn) X(sourceOut, _srcOut) X(destinationOut, _dstOut) X(sourceAtop, _srcAtop) X(                \
      destinationAtop, _dstAtop) X(exclusiveOr, _exclusiveOr) X(plusDarker, _plusDarker) X(plusLighter, _plusLighter) \
      X(multiply, _multiplyBlendMode) X(screen, _screenBlendMode) X(overlay, _overlayBlendMode)                       \
          X(darken, _darkenBlendMode) X(lighten, _lightenBlendMode) X(colorDodge, _colorDodgeBlendMode)               \
              X(colorBurn, _colorBurnBlendMode) X(hardLight, _hardLightBlendMode) X(softLight, _softLightBlendMode)   \
                  X(difference, _differenceBlendMode) X(exclusion, _exclusionBlendMode)                               \
                      X(subtract, _subtractBlendMode) X(divide, _divideBlendMode) X(linearBurn, _linearBurnBlendMode) \
                          X(linearDodge, _linearDodgeBlendMode) X(vividLight, _vividLightBlendMode)                   \
                              X(linearLight, _linearLightBlendMode) X(pinLight, _pinLightBlendMode)                   \
                                  X(hardMix, _hardMixBlendMode) X(darkerColor, _darkerColorBlendMode)                 \
                                      X(lighterColor, _lighterColorBlendMode) X(hue, _hueBlendMode)                   \
                                          X(saturation, _saturationBlendMode) X(color, _colorBlendMode)               \
                                              X(luminosity, _luminosityBlendMode)
#define VL_BLEND_KERNEL(name, kernel) static Ref<VLBlendKernel> name();
  VL_BLEND_KERNELS(VL_BLEND_KERNEL)
#undef VL_BLEND_KERNEL

 protected:
  using VLColorKernel::VLColorKernel;
  template <class T, class... A>
  friend Ref<T> make(A&&...);

 private:
  bool behavior(uint32_t bit) const;
  void setBehavior(uint32_t bit, bool on);
};
