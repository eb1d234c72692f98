#include "opengl/gl-texture-manager.h"

#include "Lattix/Image.h"
#include "core/log.h"
#include "opengl/gl-formats.h"
#include "render/sampler-binding.h"
#include "values/bitmap.h"

namespace VL {
namespace {

struct GLSource final : source_info_t {
  Ref<BWObject> source;
  uint32_t seed = 0;  // of a surface, when it was copied
  GLTextureRef pixels;
};

uint64_t form_of(const TextureDescriptor& d, size_t plane) {
  return static_cast<uint64_t>(d.format) << 2 | plane << 1 | (d.srgb != 0);
}

std::shared_ptr<GLIntermediate> without_pixels(const IntermediateDescriptor& d, ISize size) {
  const auto made = std::make_shared<GLIntermediate>();
  made->texture = {reinterpret_cast<uint64_t>(made.get())};
  made->format = gl_format_info_for_format({d.format, static_cast<uint8_t>(d.srgb & kSRGBTexture)});
  made->size = size;
  return made;
}

}  // namespace

GLTextureManager::GLTextureManager(const Context& context, std::shared_ptr<GLDevice> device)
    : DeviceTextureManager(context), context_(context), device_(std::move(device)) {}

// Intermediates.

Intermediate GLTextureManager::over(const Ref<Plexa>&, const IntermediateDescriptor& d, ISize size) {
  return without_pixels(d, size);
}

Intermediate GLTextureManager::plain(const IntermediateDescriptor& d, ISize size) {
  const auto made = without_pixels(d, size);
  made->pixels = device_->new_texture(made->format, size);
  return made->pixels ? made : nullptr;
}

GLTextureRef GLTextureManager::texture_for_intermediate(GLIntermediate& i) {
  if (!i.pixels) i.pixels = upload(i.surface.surface(), 0, i.format, i.size);
  return i.pixels;
}

// Sources.

GLTextureRef GLTextureManager::upload(const Ref<Plexa>& surface, size_t plane, const GLFormatInfo& format, ISize size) {
  return device_->upload_texture(format, size, LockedRows(surface, plane, kPlexaLockReadOnly));
}

GLTextureRef GLTextureManager::remember(const SourceKey& key, Ref<BWObject> source, uint32_t seed, GLTextureRef pixels,
                                        bool keep) {
  if (!pixels) return nullptr;
  const auto entry = std::make_shared<GLSource>();
  entry->texture = pixels->texture();
  entry->source = std::move(source);
  entry->seed = seed;
  entry->pixels = pixels;
  if (!keep) ofThisTile_.push_back(key);
  append_to_lru(key, entry);
  return pixels;
}

GLTextureRef GLTextureManager::attach_Plexa(const Ref<Plexa>& surface, const TextureDescriptor& d, size_t plane,
                                            bool keep) {
  const SourceKey key{surface.get(), form_of(d, plane)};
  const uint32_t seed = PlexaGetSeed(surface);
  if (const auto known = std::static_pointer_cast<GLSource>(lookup_texture(key)); known && known->seed == seed)
    return known->pixels;
  const GLFormatInfo format = gl_format_info_for_format(d);
  if (!format) {
    vl_logger_render().log(BWLog::Error, "GLTextureManager::attach_Plexa unsupported format %s!\n",
                           name_for_format(d.format));
    return nullptr;
  }
  const PlexaPlane& p = PlexaGetPlane(surface, plane);
  const GLTextureRef made = upload(surface, plane, format, {p.width, p.height});
  if (!made)
    vl_logger_render().log(BWLog::Error, "VLMBGLContextTexImagePlexa failed for %s!\n", name_for_format(d.format));
  return remember(key, surface, seed, made, keep);
}

GLTextureRef GLTextureManager::texture_for_LXImage(const Ref<LXImage>& image, const TextureDescriptor& d) {
  const SourceKey key{image.get(), form_of(d, 0)};
  if (const auto known = std::static_pointer_cast<GLSource>(lookup_texture(key))) return known->pixels;
  const Ref<Bitmap> bitmap = pixels_for_texture(context_, image, d.format);
  if (!bitmap) return nullptr;
  const GLTextureRef made = device_->upload_texture(gl_format_info_for_format(d), {bitmap->width, bitmap->height},
                                                    {static_cast<uint8_t*>(bitmap->pixels), bitmap->rowBytes});
  return remember(key, image, 0, made, false);
}

GLTextureRef GLTextureManager::copy_of(const Texture& clients) {
  GLTextureRef& copy = copies_[clients.id];
  if (!copy) copy = device_->rectTexture(clients);
  return copy;
}

void GLTextureManager::end_tile() {
  for (const SourceKey& key : std::exchange(ofThisTile_, {})) remove_lru(key);
  remove_all(static_cast<uint64_t>(std::max(VL_INPUT_CACHE_SIZE(), 0)));
}

}  // namespace VL
