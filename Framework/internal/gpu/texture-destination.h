// Destinations that are an application's textures. If it passes a command buffer, the render is encoded into that, and
// the application commits it.
#pragma once
#include "Quarn/Command.h"
#include "core/geometry.h"
#include "gpu/quarn-utilities.h"
#include "render/render-destination.h"

namespace VL {

class QuarnContext;

class RenderToTexture : public RenderDestination {
 public:
  uint64_t width() const final { return size_.width; }
  uint64_t height() const final { return size_.height; }
  virtual Ref<QRNTexture> texture() const = 0;

 protected:
  RenderToTexture(Ref<QRNCommandBuffer>, ISize, PixelFormat);
  Ref<RenderTask> render_to_texture(const Ref<Image>&, QuarnContext&, uint32_t textureFormat) const;
  virtual bool set_destination(QuarnContext&, LXSize) const = 0;
  virtual PixelMemory memory() const { return {}; }
  const Ref<QRNCommandBuffer> commandBuffer_;

 private:
  const ISize size_;
};

// Other kinds of context render into the surface behind the texture, if it has one.
class RenderToQRNTexture final : public RenderToTexture, InstanceCounted<Type::RenderToQRNTexture> {
 public:
  RenderToQRNTexture(Ref<QRNTexture>, Ref<QRNCommandBuffer>, PixelFormat);
  Type type() const override { return Type::RenderToQRNTexture; }
  std::string description() const override;
  const void* pointer() const override { return texture_.get(); }
  Ref<QRNTexture> texture() const override { return texture_; }
  Ref<RenderTask> render(const Ref<Image>&, const LXRect&, const Ref<Context>&) const override;

 private:
  bool set_destination(QuarnContext&, LXSize) const override;
  PixelMemory memory() const override { return VLQuarnTextureGetMemory(texture_); }
  Ref<Image> encoded(const Ref<Image>&) const;
  const Ref<QRNTexture> texture_;
};

// The provider is called once for each render, as late as possible.
class RenderToQRNTextureProvider final : public RenderToTexture, InstanceCounted<Type::RenderToQRNTextureProvider> {
 public:
  using Provider = std::function<Ref<QRNTexture>()>;
  RenderToQRNTextureProvider(Provider, Ref<QRNCommandBuffer>, ISize, uint32_t textureFormat, PixelFormat);
  Type type() const override { return Type::RenderToQRNTextureProvider; }
  std::string description() const override;
  const void* pointer() const override { return obtained_.get(); }
  Ref<QRNTexture> texture() const override;
  Ref<RenderTask> render(const Ref<Image>&, const LXRect&, const Ref<Context>&) const override;

 private:
  bool set_destination(QuarnContext&, LXSize) const override;
  const Provider provider_;
  const uint32_t textureFormat_;
  mutable Ref<QRNTexture> obtained_;  // the provider's texture, set only during a render
};

}  // namespace VL
