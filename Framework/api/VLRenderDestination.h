#pragma once
#include "Velorin/VLBlendKernel.h"

class DQPixelBuffer;
class QRNCommandBuffer;
namespace VL {
class RenderDestination;
}

// Where a render goes, and how its pixels are stored there. The memory is the caller's, and outlives all renders to it.
// A destination may serve any number of them; its settings count from the next one on.
class VLRenderDestination : public BWObject {
  BW_CLASS(VLRenderDestination)
  VLRenderDestination();  // the stand-in for no destination

  // Each is nil, with a message in the log, when the sizes or the format won't do.
  static Ref<VLRenderDestination> withBitmapData(void*, size_t width, size_t height, size_t bytesPerRow, VLFormat);
  static Ref<VLRenderDestination> withPlexa(const Ref<Plexa>&);
  static Ref<VLRenderDestination> withPixelBuffer(const Ref<DQPixelBuffer>&);
  // A texture that shaders may write, for contexts on the device (`isQuarnBased`); at first it is not flipped. With a
  // command buffer, renders are encoded into it and their tasks end only after the caller has committed it; they fail
  // if it is given up.
  static Ref<VLRenderDestination> withQRNTexture(const Ref<QRNTexture>&, const Ref<QRNCommandBuffer>& = nullptr);
  // The same, but flipped, with a texture that is asked for once in each render, when its pixels are wanted. One of
  // another size, as of a window that has just shrunk, takes what fits of the picture, from its first pixel on.
  static Ref<VLRenderDestination> withWidth(size_t width, size_t height, uint32_t textureFormat,
                                            const Ref<QRNCommandBuffer>&, std::function<Ref<QRNTexture>()> provider);
  // An OpenGL texture that has its storage, for contexts that share it. Its format counts as nil.
  static Ref<VLRenderDestination> withGLTexture(uint32_t name, uint32_t target, size_t width, size_t height);
  // Not supported yet, as they log: arguments that would do give a destination without a size, which renders refuse.
  // The format is the four characters of a surface's.
  static Ref<VLRenderDestination> withPixelBufferProvider(size_t width, size_t height, uint32_t pixelFormat,
                                                          const Ref<LXColorSpace>&,
                                                          const std::function<Ref<DQPixelBuffer>()>& provider);
  static Ref<VLRenderDestination> withSurfaceProvider(size_t width, size_t height, uint32_t pixelFormat,
                                                      const Ref<LXColorSpace>&,
                                                      const std::function<Ref<Plexa>()>& provider);

  size_t width() const { return width_; }
  size_t height() const { return height_; }
  VLFormat format() const { return format_; }
  Ref<Plexa> surface() const;  // nil for memory and textures

  // Nil for values as they are in the working space. At first that of the surface, or the usual one for the format.
  Ref<LXColorSpace> colorSpace() const;
  void setColorSpace(const Ref<LXColorSpace>&);
  enum AlphaMode : int64_t { NoAlpha, Premultiplied, Unpremultiplied };
  AlphaMode alphaMode() const { return alphaMode_; }
  void setAlphaMode(AlphaMode);
  bool isFlipped() const { return flipped_; }  // the first row is the topmost; so it is at first
  void setFlipped(bool on) { set(flipped_, on); }
  bool isClamped() const { return clamped_; }  // colours are kept from 0 to alpha
  void setClamped(bool on) { set(clamped_, on); }
  bool isDithered() const { return dithered_; }  // hides the steps of formats with few bits
  void setDithered(bool on) { set(dithered_, on); }
  uint32_t ditherDepth() const;  // bits of a component
  // A blend then computes what the destination holds by itself, before any of it is overwritten. No surface of this
  // system is compressed at first.
  bool isCompressed() const { return compressed_; }
  void setCompressed(bool on) { set(compressed_, on); }
  // Mixes the image, as the foreground, with what the destination holds. Nil replaces that.
  const Ref<VLBlendKernel>& blendKernel() const { return blendKernel_; }
  void setBlendKernel(const Ref<VLBlendKernel>&);
  bool blendsInDestinationColorSpace() const { return blendsInOwnSpace_; }  // else in the working space
  void setBlendsInDestinationColorSpace(bool on) { set(blendsInOwnSpace_, on); }
  std::string label() const;  // shows up in logs
  void setLabel(std::string_view);

  Ref<VLImage> imageRepresentation() const;  // what the destination holds now
  std::string description() const override;
  std::string debugDescription() const;

  // For the library.
  const Ref<VL::RenderDestination>& _internalRenderDestination() const { return destination_; }
  // False for an image that is looked at once: its render leaves no intermediates in the context's cache.
  bool _keepsIntermediates() const { return keepsIntermediates_; }
  void _setKeepsIntermediates(bool on) { set(keepsIntermediates_, on); }
  int32_t _yccMatrix() const { return yccMatrix_; }  // 601, 709, 240 or 2020; 0 for formats of other colours
  // Whether values of the format can be in the space.
  static bool _canHoldColorSpace(VL::PixelFormat, const Ref<LXColorSpace>&);
  static bool _canHaveSurfaceFormat(VL::PixelFormat);  // of surfaces that are rendered into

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
  size_t bytesPerRow_ = 0;  // of memory
  int32_t yccMatrix_ = 0;
  AlphaMode alphaMode_ = NoAlpha;
  bool flipped_ = false, dithered_ = false, clamped_ = false, compressed_ = false, blendsInOwnSpace_ = false;
  bool keepsIntermediates_ = true;
  Ref<VLBlendKernel> blendKernel_;
};
