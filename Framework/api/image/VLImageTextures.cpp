// Images from textures of the device and of OpenGL.
#include "Basework/Null.h"
#include "Velorin/image/leaf-options.h"
#include "WrapGL/Commands.h"
#include "core/host.h"
#include "gpu/quarn-formats.h"
#include "gpu/quarn-texture-manager.h"
#include "image/marker-images.h"
#include "image/texture-image.h"

// Gives the alpha mode to start from; textureOptions lets the caller's options override it.
static VL::AlphaMode alphaOf(uint32_t format) {
  using enum VL::AlphaMode;
  if (format == QRNPixelFormatYCbYCr8Unorm || format == QRNPixelFormatCbYCrY8Unorm) return Opaque;
  if (format == QRNPixelFormatRGB10A2Unorm || format == QRNPixelFormatBGR10A2Unorm) return Unpremultiplied;
  // A format without a counterpart converts to zero and counts as premultiplied, since nothing is
  // known about its alpha.
  const VL::PixelFormat own = VLFormatFromVLQuarnTextureFormat(format);
  return own && !VL::format_has_alpha(own) ? Opaque : Premultiplied;
}

// Unlike other sources, textures aren't flipped by default, and never turned upright by their properties.
static LeafOptions textureOptions(const BWDictionary* options, const char* caller, VL::AlphaMode alpha) {
  using enum VL::AlphaMode;
  // Later lines win over earlier ones. The two defaults differ so that a missing option changes
  // nothing: true sets Premultiplied here, false sets Unpremultiplied on the next line.
  // kVLImageAlphaOne comes last and beats the rest.
  if (optionBool(options, {kVLImagePremultiplied, kVLImagePremultiplied_Pell}, false)) alpha = Premultiplied;
  if (!optionBool(options, {kVLImagePremultiplied, kVLImagePremultiplied_Pell}, true)) alpha = Unpremultiplied;
  if (optionBool(options, {kAlphaSkip}, false)) alpha = Ignored;
  if (optionBool(options, {kVLImageAlphaOne}, false)) alpha = Opaque;
  // The constructor applies the defaults of other sources, so the fields that differ for textures
  // must be set after it.
  LeafOptions o(options, caller);
  o.flipped = optionBool(options, {kVLImageFlipped, kVLImageFlipped_Pell}, false);
  o.orientation = 0;
  // Copied anew, because the constructor drops the orientation from the properties when it is
  // asked to apply it. Here it isn't applied, so it has to stay.
  o.properties = options ? dictionaryDeepCopy(bwCast<BWDictionary>((*options)[kVLImageProperties].get())) : nullptr;
  // Only the edge mode is kept from the modes that the constructor read.
  o.modes = {.alpha = alphaMode(alpha, o.clearEdges), .edge = o.modes.edge};
  return o;
}

// Without an option the space is null, and finishedLeaf then adds no colour matching.
static Ref<LXColorSpace> givenSpace(const BWDictionary* options) {
  return matchingSpace(options, [] { return Ref<LXColorSpace>(); });
}

Ref<VLImage> VLImage::imageWithQRNTexture(const Ref<QRNTexture>& texture, const Ref<BWDictionary>& options) {
  constexpr const char* kMethod = "imageWithQRNTexture";
  if (!texture) return nullptr;
  if (texture->textureType() != QRNTextureType2D)
    return refuse("%{public}s texture type must be QRNTextureType2D.", kMethod);
  if (!(texture->usage() & QRNTextureUsageShaderRead))
    return refuse("%{public}s texture type must include QRNTextureUsageShaderRead.", kMethod);

  const LeafOptions o = textureOptions(options.get(), "initWithQRNTexture:options:", alphaOf(texture->pixelFormat()));
  bool decodes = false;
  // This call also sets decodes, so it must come before the source is put together.
  const VL::PixelFormat format = VLFormatFromVLQuarnTextureFormat(texture->pixelFormat(), &decodes);
  const VL::ClientTexture source{.id = VL::texture_of(texture),
                                 .object = texture,
                                 .format = format,
                                 .surface = VLQuarnTextureCopyPlexa(texture),
                                 .memory = VLQuarnTextureGetMemory(texture),
                                 .decodes = decodes};
  const ISize size{texture->width(), texture->height()};
  const auto leaf = make<VL::TextureImage>(source, o.digest, size, o.properties, o.modes);
  // The texture becomes the base object that quarnTexture() returns, provided that the options
  // don't change how it looks.
  return withOriginal(finishedLeaf(leaf, size, givenSpace(options.get()), o), texture, options.get());
}

// Gives null for an image whose base object is missing or of another type, for example one made
// with kVLImageFlipped.
Ref<QRNTexture> VLImage::quarnTexture() const {
  return image_ ? Ref<QRNTexture>(bwCast<QRNTexture>(image_->base_obj())) : nullptr;
}

Ref<VLImage> VLImage::imageWithTexture(uint32_t name, LXSize given, const Ref<BWDictionary>& options) {
  const bool rectangles = VL::host().desktop;
  const Ref<BWObject> asked = (*options)[kVLImageTextureTarget];
  // Rectangle textures exist only on the desktop, where they are also the default. Asking for one
  // elsewhere is refused below.
  const int64_t target = asked ? asked->integerValue() : rectangles ? GL_TEXTURE_RECTANGLE : GL_TEXTURE_2D;
  if (target != GL_TEXTURE_2D && !(target == GL_TEXTURE_RECTANGLE && rectangles))
    return refuse("%{public}s kVLImageTextureTarget option value is not supported. Value was %{public}@",
                  "-[VLImage initWithTexture:size:options:]", asked);

  // A texture name says nothing about the format, so premultiplied alpha is assumed unless an
  // option differs.
  LeafOptions o = textureOptions(options.get(), "initWithTexture:size:options:", VL::AlphaMode::Premultiplied);
  const IRect pixels = IRectFromLXRect({0, 0, given.width, given.height});
  const ISize size{pixels.width, pixels.height};
  const VL::ClientTexture source{.id = {name, static_cast<uint64_t>(target)},
                                 .asStored = optionBool(options.get(), {kAsStored}, false)};
  Ref<VL::Image> leaf = make<VL::TextureImage>(source, o.digest, size, o.properties, o.modes);
  // Nearest sampling is a step of its own above the leaf, because textureOptions doesn't keep that
  // mode.
  if (optionBool(options.get(), {kVLImageNearestSampling}, false))
    leaf = VL::SampleModeImage::append_and_unref(std::move(leaf), VL::SampleMode::Nearest);
  // The image is flipped about the given height, which need not be an integer.
  const bool flips = std::exchange(o.flipped, false) && given.height > 1;
  const Ref<VLImage> image = finishedLeaf(std::move(leaf), size, givenSpace(options.get()), o);
  return flips ? image->imageByApplyingTransform({1, 0, 0, -1, 0, given.height}) : image;
}

Ref<VLImage> VLImage::imageWithTexture(uint32_t name, LXSize size, bool flipped, const Ref<BWDictionary>& options) {
  const auto all = editableOptions(options);
  // The argument wins over both spellings of the option, because optionBool looks at
  // kVLImageFlipped first. The caller's dictionary stays as it was, since the change is made to a
  // copy.
  all->set(kVLImageFlipped, flipped);
  return imageWithTexture(name, size, all);
}

Ref<VLImage> VLImage::imageWithTexture(uint32_t name, LXSize size, bool flipped, const Ref<LXColorSpace>& space) {
  // matchingSpace reads BWNull as an explicit wish for no colour matching.
  const Ref<BWObject> value = space ? Ref<BWObject>(space) : Ref<BWObject>(BWNull::null());
  return imageWithTexture(name, size, flipped, BWDictionary::of({{kVLImageColorSpace, value}}));
}
