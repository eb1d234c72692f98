#pragma once
#include "Velorin/VLImage.h"

class VLFilterShape;

// An image with the way in which a kernel samples it. Kernels accept it wherever they accept an image.
class VLSampler : public BWObject {
  BW_CLASS(VLSampler)
  VLSampler();  // internal, for calls through an empty Ref
  // Nil if the image is nil. Unsupported options are logged and ignored.
  static Ref<VLSampler> samplerWithImage(const Ref<VLImage>&, const Ref<BWDictionary>& options = nullptr);

  LXRect extent() const;
  Ref<LXColorSpace> colorSpace() const;
  Ref<VLFilterShape> definition() const;
  Ref<VLFilterShape> opaqueShape() const;  // nil unless the image is known to be opaque

  std::string description() const override;
  std::string debugDescription() const;
  Ref<BWObject> copy() const override;
  const Ref<VLImage>& image() const { return image_; }
  VL::Image* _internalRepresentation() const { return image_->_internalRepresentation(); }

 private:
  explicit VLSampler(Ref<VLImage>);
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  Ref<VLImage> image_;
};

// Options of samplers.
inline constexpr const char* kVLSamplerBlur = "blur";               // a standard deviation
inline constexpr const char* kVLSamplerBlurFormat = "blur_format";  // not supported
inline constexpr const char* kVLSamplerWrapMode = "wrap_mode";
inline constexpr const char* kVLSamplerWrapBlack = "black";
inline constexpr const char* kVLSamplerWrapClamp = "clamp";        // repeats the edge pixels infinitely
inline constexpr const char* kVLSamplerWrapPeriodic = "periodic";  // not supported
inline constexpr const char* kVLSamplerFilterMode = "filter_mode";
inline constexpr const char* kVLSamplerFilterNearest = "nearest";
inline constexpr const char* kVLSamplerFilterLinear = "linear";
inline constexpr const char* kVLSamplerFilterPoint = "point";           // not supported
inline constexpr const char* kVLSamplerAffineMatrix = "affine_matrix";  // a transform, or an array of six numbers
inline constexpr const char* kVLSamplerColorSpace = "color_space";  // an LXColorSpace in which the kernel reads colours
