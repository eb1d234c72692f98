#pragma once
#include "Velorin/VLBlendKernel.h"

class DQPixelBuffer;
class QRNCommandBuffer;
namespace VL {
class RenderDestination;
}

// Where a render writes its pixels, and how they are stored there. The memory is yours, and must outlive all renders to
// it. A destination can be used many times; changed settings apply from the next render on.
class VLRenderDestination : public BWObject {
  BW_CLASS(VLRenderDestination)
  VLRenderDestination();  // internal, for calls through an empty Ref

  // Each returns nil, with a message in the log, for sizes and formats that aren't supported.
  static Ref<VLRenderDestination> withBitmapData(void*, size_t width, size_t height, size_t bytesPerRow, VLFormat);
  static Ref<VLRenderDestination> withPlexa(const Ref<Plexa>&);
  static Ref<VLRenderDestination> withPixelBuffer(const Ref<DQPixelBuffer>&);
  // A texture that shaders may write, for contexts on the device (`isQuarnBased()`). Not flipped by default. With a
  // command buffer, renders are encoded into it, and their tasks end only after you have committed it; they fail if you
  // release it instead.
  static Ref<VLRenderDestination> withQRNTexture(const Ref<QRNTexture>&, const Ref<QRNCommandBuffer>& = nullptr);
  // Like withQRNTexture(), but flipped by default, and each render asks `provider` for the texture when it is about to
  // write the pixels. If the texture has another size, as when a window has just shrunk, it gets the part of the image
  // that fits, from its first pixel on.
  static Ref<VLRenderDestination> withWidth(size_t width, size_t height, uint32_t textureFormat,
                                            const Ref<QRNCommandBuffer>&, std::function<Ref<QRNTexture>()> provider);
  // An OpenGL texture that has its storage, for contexts that share its objects. format() is kVLFormatNil.
  static Ref<VLRenderDestination> withGLTexture(uint32_t name, uint32_t target, size_t width, size_t height);
  // Not supported yet: log an error, and return destinations that renders refuse. The pixel format is a surface's code
  // of four characters.
  static Ref<VLRenderDestination> withPixelBufferProvider(size_t width, size_t height, uint32_t pixelFormat,
                                                          const Ref<LXColorSpace>&,
                                                          const std::function<Ref<DQPixelBuffer>()>& provider);
  static Ref<VLRenderDestination> withSurfaceProvider(size_t width, size_t height, uint32_t pixelFormat,
                                                      const Ref<LXColorSpace>&,
                                                      const std::function<Ref<Plexa>()>& provider);

  size_t width() const { return width_; }
  size_t height() const { return height_; }
  VLFormat format() const { return format_; }
  Ref<Plexa> surface() const;  // nil for destinations in memory and textures

  // Nil if values are stored as they are in the working space. The default is that of the surface, or the usual one for
  // the format.
  Ref<LXColorSpace> colorSpace() const;
  void setColorSpace(const Ref<LXColorSpace>&);
  enum AlphaMode : int64_t { NoAlpha, Premultiplied, Unpremultiplied };
  AlphaMode alphaMode() const { return alphaMode_; }
  void setAlphaMode(AlphaMode);
  bool isFlipped() const { return flipped_; }  // whether the first row is the top row; default true
  void setFlipped(bool on) { set(flipped_, on); }
  bool isClamped() const { return clamped_; }  // whether colours are clamped to 0 … alpha
  void setClamped(bool on) { set(clamped_, on); }
  bool isDithered() const { return dithered_; }  // dithering hides banding in formats with few bits
  void setDithered(bool on) { set(dithered_, on); }
  uint32_t ditherDepth() const;  // the number of bits per component
  // Whether a blend first copies the destination's old pixels to an intermediate. Default: false.
  bool isCompressed() const { return compressed_; }
  void setCompressed(bool on) { set(compressed_, on); }
  // Blends the image, as the foreground, with the old pixels of the destination. Nil replaces them.
  const Ref<VLBlendKernel>& blendKernel() const { return blendKernel_; }
  void setBlendKernel(const Ref<VLBlendKernel>&);
  // Whether blending uses the destination's colour space; otherwise the working space.
  bool blendsInDestinationColorSpace() const { return blendsInOwnSpace_; }
  void setBlendsInDestinationColorSpace(bool on) { set(blendsInOwnSpace_, on); }
  std::string label() const;  // shown in logs
  void setLabel(std::string_view);

  Ref<VLImage> imageRepresentation() const;  // an image of the pixels that are stored now
  std::string description() const override;
  std::string debugDescription() const;

  // For the library.
  const Ref<VL::RenderDestination>& _internalRenderDestination() const { return destination_; }
  // False for an image that is rendered only once: its intermediates aren't kept in the context's cache.
  bool _keepsIntermediates() const { return keepsIntermediates_; }
  void _setKeepsIntermediates(bool on) { set(keepsIntermediates_, on); }
  int32_t _yccMatrix() const { return yccMatrix_; }  // 601, 709, 240 or 2020; 0 if the format isn't Y'CbCr
  // Whether values in the colour space can be stored in the format.
  static bool _canHoldColorSpace(VL::PixelFormat, const Ref<LXColorSpace>&);
  static bool _canHaveSurfaceFormat(VL::PixelFormat);  // whether surfaces of the format can be rendered to

 protected:
  ~VLRenderDestination() override;

 private:
  VLRenderDestination(Ref<VL::RenderDestination>, size_t width, size_t height, VL::PixelFormat,
                      const Ref<LXColorSpace>&);
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  static Ref<VLRenderDestination> withSurface(const char* method, const char* what, const char* untagged,
                                              const Ref<Plexa>&);
  void set(bool& setting, bool on);

  const Ref<VL::RenderDestination> destination_;
  Ref<BWObject> surface_;
  const size_t width_ = 0, height_ = 0;
  const VL::PixelFormat format_{};
  size_t bytesPerRow_ = 0;  // only for destinations in memory
  int32_t yccMatrix_ = 0;
  AlphaMode alphaMode_ = NoAlpha;
  bool flipped_ = false, dithered_ = false, clamped_ = false, compressed_ = false, blendsInOwnSpace_ = false;
  bool keepsIntermediates_ = true;
  Ref<VLBlendKernel> blendKernel_;
};
