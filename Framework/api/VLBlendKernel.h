#pragma once
#include "Velorin/VLColorKernel.h"

// A colour kernel that blends a foreground with a background image. It knows the result where only one of them has
// pixels.
class VLBlendKernel : public VLColorKernel {
  BW_CLASS(VLBlendKernel)
  VLBlendKernel() = default;
  enum ExtentType : uint32_t { Union = 0, Intersection = 1, Foreground = 2, Background = 3 };
  // Nil if the first kernel of the text doesn't take exactly two images.
  static Ref<VLBlendKernel> kernelWithString(std::string_view text, ExtentType = Union);
  static Ref<VLBlendKernel> cachedKernelWithString(std::string_view text, ExtentType = Union);
  VL_KERNELS_FROM_LIBRARIES(VLBlendKernel)
  static Ref<VLBlendKernel> kernelWithInternalRepresentation(Ref<const VL::Kernel>);  // nil if it is no blend kernel

  // The result where one of the images is transparent. For the built-in kernels below, these settings can't be changed.
  bool isBackIfForeIsClear() const { return behavior(1); }
  bool isForeIfBackIsClear() const { return behavior(2); }
  bool isClearIfForeIsClear() const { return behavior(4); }
  bool isClearIfBackIsClear() const { return behavior(8); }
  void setIsBackIfForeIsClear(bool on) { setBehavior(1, on); }
  void setIsForeIfBackIsClear(bool on) { setBehavior(2, on); }
  void setIsClearIfForeIsClear(bool on) { setBehavior(4, on); }
  void setIsClearIfBackIsClear(bool on) { setBehavior(8, on); }

  Ref<VLImage> applyWithForeground(const Ref<VLImage>& foreground, const Ref<VLImage>& background) const;
  // Blends the colours' values in the given colour space. With sRGB, the result is that of painting programs.
  Ref<VLImage> applyWithForeground(const Ref<VLImage>& foreground, const Ref<VLImage>& background,
                                   const Ref<LXColorSpace>&) const;

  // The built-in kernels: sums and products, then the compositing operators, then the blend modes. componentAdd() and
  // plusLighter() also add alpha, so unpremultiply() in a kernel turns a sum of opaque images into their mean. To add
  // light to a photo, use VLAdditionCompositing instead, which keeps the photo's alpha at 1.
  static Ref<VLBlendKernel> componentAdd();
  static Ref<VLBlendKernel> componentMultiply();
  static Ref<VLBlendKernel> componentMin();
  static Ref<VLBlendKernel> componentMax();
  static Ref<VLBlendKernel> clear();
  static Ref<VLBlendKernel> source();
  static Ref<VLBlendKernel> destination();
  static Ref<VLBlendKernel> sourceOver();
  static Ref<VLBlendKernel> destinationOver();
  static Ref<VLBlendKernel> sourceIn();
  static Ref<VLBlendKernel> destinationIn();
  static Ref<VLBlendKernel> sourceOut();
  static Ref<VLBlendKernel> destinationOut();
  static Ref<VLBlendKernel> sourceAtop();
  static Ref<VLBlendKernel> destinationAtop();
  static Ref<VLBlendKernel> exclusiveOr();
  static Ref<VLBlendKernel> plusDarker();
  static Ref<VLBlendKernel> plusLighter();
  static Ref<VLBlendKernel> multiply();
  static Ref<VLBlendKernel> screen();
  static Ref<VLBlendKernel> overlay();
  static Ref<VLBlendKernel> darken();
  static Ref<VLBlendKernel> lighten();
  static Ref<VLBlendKernel> colorDodge();
  static Ref<VLBlendKernel> colorBurn();
  static Ref<VLBlendKernel> hardLight();
  static Ref<VLBlendKernel> softLight();
  static Ref<VLBlendKernel> difference();
  static Ref<VLBlendKernel> exclusion();
  static Ref<VLBlendKernel> subtract();
  static Ref<VLBlendKernel> divide();
  static Ref<VLBlendKernel> linearBurn();
  static Ref<VLBlendKernel> linearDodge();
  static Ref<VLBlendKernel> vividLight();
  static Ref<VLBlendKernel> linearLight();
  static Ref<VLBlendKernel> pinLight();
  static Ref<VLBlendKernel> hardMix();
  static Ref<VLBlendKernel> darkerColor();
  static Ref<VLBlendKernel> lighterColor();
  static Ref<VLBlendKernel> hue();
  static Ref<VLBlendKernel> saturation();
  static Ref<VLBlendKernel> color();
  static Ref<VLBlendKernel> luminosity();

 protected:
  using VLColorKernel::VLColorKernel;
  template <class T, class... A>
  friend Ref<T> make(A&&...);

 private:
  bool behavior(uint32_t bit) const;
  void setBehavior(uint32_t bit, bool on);
};
