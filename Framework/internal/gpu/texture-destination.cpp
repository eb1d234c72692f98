/*
 * Makes an application's texture, or a function that supplies one, the target of a render. Both
 * kinds go through render_to_texture, which checks the format and the command buffer, sets the
 * context's destination and then its buffer, and starts the render. They differ in
 * set_destination: one passes the texture's address at once, the other a callback that gets the
 * texture when the context asks for it. Only RenderToQRNTexture can also serve other kinds of
 * context, through the surface behind its texture.
 */
#include "gpu/texture-destination.h"

#include "gpu/quarn-context.h"
#include "gpu/quarn-formats.h"
#include "gpu/quarn-texture-manager.h"
#include "image/pixel-images.h"
#include "render/render-task.h"
#include "render/render.h"

namespace VL {

RenderToTexture::RenderToTexture(Ref<QRNCommandBuffer> commands, ISize size, PixelFormat f)
    : commandBuffer_(std::move(commands)), size_(size) {
  // The field belongs to the base class, so it can't be set in the initializer list.
  format = f;
}

Ref<RenderTask> RenderToTexture::render_to_texture(const Ref<Image>& image, QuarnContext& context,
                                                   uint32_t textureFormat) const {
  // This comes before the calls that change the context, so an unsuitable format leaves it as it
  // was.
  if (!formatIsWritable(context.device(), textureFormat)) {
    const char* name = QRNPixelFormatGetInfoForDevice(context.device().get(), textureFormat).name;
    return name ? RenderTask::failed("Rendering to texture of %s is not supported on the VLContex's QRNDevice.", name)
                : RenderTask::failed("Rendering to this texture is not supported on the VLContex's QRNDevice.");
  }
  // A committed buffer takes no more work, and the task would never end.
  if (commandBuffer_->status() != QRNCommandBufferStatusNotEnqueued)
    return RenderTask::failed("The destination's command buffer was committed already.");
  const LXSize size{static_cast<double>(width()), static_cast<double>(height())};
  // The destination is set before the buffer, so that a failure here returns before the context
  // has been given the application's buffer.
  if (!set_destination(context, size)) return RenderTask::failed("Failed to set texture destination.");
  context.set_command_buffer(commandBuffer_);
  return image_render("render_to_texture", Ref<Context>(&context), image, this, memory(),
                      [&] { return set_destination(context, size); });
}

// The base class is initialized before texture_, so the size is read from the texture before it is
// moved away.
RenderToQRNTexture::RenderToQRNTexture(Ref<QRNTexture> t, Ref<QRNCommandBuffer> commands, PixelFormat f)
    : RenderToTexture(std::move(commands), {t->width(), t->height()}, f), texture_(std::move(t)) {}

std::string RenderToQRNTexture::description() const { return bwFormat("qrntexture: %p", pointer()); }

bool RenderToQRNTexture::set_destination(QuarnContext& context, LXSize size) const {
  return context.set_texture_destination(texture_of(texture_), size);
}

// Encodes the image as an sRGB texture does on writing: the premultiplied values, regardless of alpha.
Ref<Image> RenderToQRNTexture::encoded(const Ref<Image>& image) const {
  bool isEncoded = false;
  // Only renders into the surface need this step. When the device writes to the texture, the
  // texture's own format does the encoding.
  const PixelFormat f = VLFormatFromVLQuarnTextureFormat(texture_->pixelFormat(), &isEncoded);
  if (!isEncoded || format_is_extended(f)) return image;  // all backends write extended formats from linear values
  // The order matters: the curve has to come between the two alpha steps. With them swapped, it
  // would be applied to colours of another scale.
  const auto colors = make<PremultiplyImage>(image, Alpha::Premultiply);
  return make<PremultiplyImage>(make<SRGBImage>(colors, Curve::Encode), Alpha::Unpremultiply);
}

Ref<RenderTask> RenderToQRNTexture::render(const Ref<Image>& image, const LXRect&, const Ref<Context>& context) const {
  if (auto* gpu = object_cast<QuarnContext>(context.get()))
    return render_to_texture(image, *gpu, texture_->pixelFormat());
  const Ref<Plexa> surface = VLQuarnTextureCopyPlexa(texture_);
  // Another kind of context can't encode its work into the application's command buffer, so a
  // buffer rules out this path even if there is a surface.
  if (commandBuffer_ || !surface)
    return RenderTask::failed("Render to Quarn texture requires a Quarn-backed VLContext.");
  return image_render_to_surface(context, encoded(image), renderRectangle(*image), surface, this);
}

RenderToQRNTextureProvider::RenderToQRNTextureProvider(Provider p, Ref<QRNCommandBuffer> commands, ISize size,
                                                       uint32_t textureFormat, PixelFormat f)
    : RenderToTexture(std::move(commands), size, f), provider_(std::move(p)), textureFormat_(textureFormat) {}

std::string RenderToQRNTextureProvider::description() const {
  return bwFormat("qrntexprov: %p", static_cast<const void*>(&provider_));
}

Ref<QRNTexture> RenderToQRNTextureProvider::texture() const {
  // Keeps the answer, so that repeated requests within one render get the same texture. A nil
  // answer is not remembered, and the next request calls the provider again.
  if (!obtained_) obtained_ = provider_();
  return obtained_;
}

bool RenderToQRNTextureProvider::set_destination(QuarnContext& context, LXSize size) const {
  // The callback holds a plain pointer to this destination, which must therefore exist for as long
  // as the context may call it.
  return context.set_texture_destination([this] { return texture_of(texture()); }, size);
}

Ref<RenderTask> RenderToQRNTextureProvider::render(const Ref<Image>& image, const LXRect&,
                                                   const Ref<Context>& context) const {
  auto* gpu = object_cast<QuarnContext>(context.get());
  // The format was given to the constructor, so it can be checked without calling the provider for
  // a texture.
  const Ref<RenderTask> task = gpu ? render_to_texture(image, *gpu, textureFormat_)
                                   : RenderTask::failed("Render to Quarn texture provider requires a Quarn context.");
  // Cleared after failures too, so the next render asks the provider afresh and the texture is not
  // kept alive in between.
  obtained_ = nullptr;
  return task;
}

}  // namespace VL
