// Images from textures of the device.
#include "Velorin/image/leaf-options.h"
#include "gpu/quarn-texture-manager.h"
#include "image/texture-image.h"

static VL::AlphaMode textureAlpha(uint32_t format, const BWDictionary* options) {
  using enum VL::AlphaMode;
  if (optionBool(options, {kVLImageAlphaOne}, false)) return Opaque;
  if (!optionBool(options, {kVLImagePremultiplied, kVLImagePremultiplied_Pell}, true)) return Unpremultiplied;
  if (optionBool(options, {kVLImagePremultiplied, kVLImagePremultiplied_Pell}, false)) return Premultiplied;
  if (format == QRNPixelFormatYCbYCr8Unorm || format == QRNPixelFormatCbYCrY8Unorm) return Opaque;
  if (format == QRNPixelFormatRGB10A2Unorm || format == QRNPixelFormatBGR10A2Unorm) return Unpremultiplied;
  const VL::PixelFormat own = VLFormatFromVLQuarnTextureFormat(format);
  return own && !VL::format_has_alpha(own) ? Opaque : Premultiplied;
}

Ref<VLImage> VLImage::imageWithQRNTexture(const Ref<QRNTexture>& texture, const Ref<BWDictionary>& options) {
  constexpr const char* kMethod = "imageWithQRNTexture";
  if (!texture) return nullptr;
  if (texture->textureType() != QRNTextureType2D)
    return failed("%{public}s texture type must be QRNTextureType2D.", kMethod);
  if (!(texture->usage() & QRNTextureUsageShaderRead))
    return failed("%{public}s texture type must include QRNTextureUsageShaderRead.", kMethod);

  LeafOptions o(options.get(), "initWithQRNTexture:options:");
  o.flipped = optionBool(options.get(), {kVLImageFlipped, kVLImageFlipped_Pell}, false);
  o.orientation = 0;
  o.properties = dictionaryDeepCopy(bwCast<BWDictionary>((*options)[kVLImageProperties].get()));
  const VL::SourceModes modes{.alpha = alphaMode(textureAlpha(texture->pixelFormat(), options.get()), o.clearEdges),
                              .edge = o.modes.edge};
  const VL::ClientTexture source{.id = VL::texture_of(texture),
                                 .object = texture,
                                 .format = VLFormatFromVLQuarnTextureFormat(texture->pixelFormat()),
                                 .surface = texture->plexa()};
  const ISize size{texture->width(), texture->height()};
  const auto space = matchingSpace(options.get(), [] { return Ref<LXColorSpace>(); });
  const auto leaf = make<VL::TextureImage>(source, o.digest, size, o.properties, modes);
  return withOriginal(finishedLeaf(leaf, size, space, o), texture, options.get());
}

Ref<QRNTexture> VLImage::quarnTexture() const {
  return image_ ? Ref<QRNTexture>(bwCast<QRNTexture>(image_->base_obj())) : nullptr;
}
