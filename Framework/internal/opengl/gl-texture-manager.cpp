/*
 * Gives a render its OpenGL textures and keeps those that later renders can use again. Kept
 * textures are in a map by surface address, while the surface cache decides how long each one
 * stays. Sources go through copy(), which uploads only what isn't kept yet; intermediates over a
 * surface start without pixels and get them when they are first drawn or read. Freed surfaces are
 * reported on another queue, so the map is used only under the lock, and textures taken out of it
 * are destroyed after unlocking.
 */
#include "opengl/gl-texture-manager.h"

#include "Lattix/Image.h"
#include "Plexa/DeviceWork.h"
#include "core/log.h"
#include "format/pixel-format-type.h"
#include "opengl/gl-formats.h"
#include "render/textures/sampler-binding.h"
#include "values/bitmap.h"

namespace VL {
namespace {

// Tells apart the textures of one source: format 0x50 with sRGB, nearest sampling and plane 1
// gives "0050sn.1".
std::string form_of(const TextureDescriptor& d, size_t plane, SampleMode mode) {
  return bwFormat("%04X%s%s.%zu", d.format, d.srgb ? "s" : "", mode == SampleMode::Nearest ? "n" : "", plane);
}

std::shared_ptr<GLIntermediate> without_pixels(const IntermediateDescriptor& d, ISize size) {
  const auto made = std::make_shared<GLIntermediate>();
  // GLIntermediate::of() casts this number back, so it is valid only as long as the object lives.
  made->texture = {reinterpret_cast<uint64_t>(made.get())};
  made->format = gl_format_info_for_format({d.format, static_cast<uint8_t>(d.srgb & kSRGBTexture)});
  made->size = size;
  return made;
}

}  // namespace

GLTextureManager::GLTextureManager(const Context& context, std::shared_ptr<GLDevice> device)
    : DeviceTextureManager(context),
      context_(context),
      device_(std::move(device)),
      released_(work::Queue::create("VL::GLTextureManager")) {
  AddReleaseSurfaceBlock(released_, [this](const Ref<Plexa>& place) { keep(place, nullptr); });
}

GLTextureManager::~GLTextureManager() {
  RemoveReleaseSurfaceBlock(released_);
  // Waits until the blocks queued so far have run. They use lock_ and kept_, which are destroyed
  // before released_ is.
  released_->sync([] {});
}

void GLTextureManager::clear() {
  purge_intermediates(0);
  inputCache_.clear();
  // Declared before the guard, so that the textures are destroyed after the lock is released.
  decltype(kept_) all;
  const std::lock_guard guard(lock_);
  all.swap(kept_);
}

void GLTextureManager::end_render() {
  // The next render copies the clients' textures again, as their pixels may have changed.
  copies_.clear();
  while (inputCache_.size() > static_cast<size_t>(std::max(VL_INPUT_CACHE_SIZE(), 0))) inputCache_.pop_back();
  // Textures of emptied surfaces won't be found any more.
  std::vector<Kept> spent;
  const std::lock_guard guard(lock_);
  for (auto i = kept_.begin(); i != kept_.end();) {
    const auto entry = i++;
    if (SurfaceIsVolatileEmpty(entry->second.place)) spent.push_back(std::move(kept_.extract(entry).mapped()));
  }
}

GLTextureRef GLTextureManager::kept(const Ref<Plexa>& place) {
  const std::lock_guard guard(lock_);
  const auto found = kept_.find(place.get());
  return found == kept_.end() ? nullptr : found->second.pixels;
}

void GLTextureManager::keep(const Ref<Plexa>& place, GLTextureRef pixels) {
  if (!place) return;
  Kept last{place, std::move(pixels)};  // destroyed after the lock is released
  const std::lock_guard guard(lock_);
  // Either swap leaves the old texture in `last`. The extracted entry has none by then, so it may
  // go while the lock is held.
  if (last.pixels)
    std::swap(kept_[place.get()], last);
  else if (auto entry = kept_.extract(place.get()))
    std::swap(entry.mapped(), last);
}

// Makes no texture yet: texture_for_intermediate() loads the surface's pixels, or
// texture_to_draw() makes a new texture.
Intermediate GLTextureManager::over(const Ref<Plexa>&, const IntermediateDescriptor& d, ISize size) {
  return without_pixels(d, size);
}

// There is no surface to load from later, so the texture is made at once.
Intermediate GLTextureManager::plain(const IntermediateDescriptor& d, ISize size) {
  const auto made = without_pixels(d, size);
  made->pixels = device_->new_texture(made->format, size);
  return made->pixels ? made : nullptr;
}

// Copies the part out of a larger kept texture and gives it a place of its own in the cache. If
// the part is at {164, 50} and the larger content starts at {100, 50}, the copy is taken from {64,
// 0}.
SurfaceUse GLTextureManager::part_of_kept(const SurfaceContent& content) {
  if (!content.properties.withoutMemory) return DeviceTextureManager::part_of_kept(content);
  IRect held;
  const SurfaceUse around = GetFilledSurfaceAround(content, held);
  const GLTextureRef all = around ? kept(around.surface()) : nullptr;
  if (!all) return {};
  const IRect& r = content.rect;
  bool isNew = false;
  SurfaceUse place = GetSurfaceFromCache(content, {1, 1}, 1, isNew);
  keep(place.surface(), device_->copy_of_part(*all, {r.x - held.x, r.y - held.y, r.width, r.height}));
  // After a failed copy nothing is kept. The cache must then forget the content, or a later lookup
  // could take the place for a filled one.
  if (kept(place.surface())) return place;
  ForgetSurfaceContent(place.surface());
  return {};
}

// A surface with memory is uploaded; any other only stands for a kept texture. The result stays in
// the intermediate, so this is done once, but after a null it is tried again.
GLTextureRef GLTextureManager::texture_for_intermediate(GLIntermediate& i) {
  const Ref<Plexa>& surface = i.surface.surface();
  if (!i.pixels) i.pixels = PlexaGetBaseAddress(surface) ? upload(surface, 0, i.format, i.size) : kept(surface);
  return i.pixels;
}

GLTextureRef GLTextureManager::texture_to_draw(GLIntermediate& i) {
  if (i.pixels) return i.pixels;
  const Ref<Plexa>& surface = i.surface.surface();
  keep(surface, nullptr);  // releases the old texture, so that new_texture() can reuse it
  i.pixels = device_->new_texture(i.format, i.size);
  // Without memory, this entry is the only way for later renders to find the pixels.
  if (!PlexaGetBaseAddress(surface)) keep(surface, i.pixels);
  return i.pixels;
}

GLTextureRef GLTextureManager::upload(const Ref<Plexa>& surface, size_t plane, const GLFormatInfo& format, ISize size,
                                      SampleMode mode) {
  // The temporary keeps the surface locked until upload_texture() returns.
  return device_->upload_texture(format, size, LockedRows(surface, plane, kPlexaLockReadOnly), mode);
}

GLTextureRef GLTextureManager::copy(std::string identifier, const TextureDescriptor& d, ISize size,
                                    const std::function<GLTextureRef()>& make) {
  bool isNew = true;
  SurfaceUse place = GetSurfaceFromCache({.format = PixelFormatType_from_format(d.format),
                                          .rect = {0, 0, size.width, size.height},
                                          .identifier = std::move(identifier),
                                          .contextIndex = context_.index(),
                                          .contextLimit = context_.memoryLimitMB << 20,
                                          .properties = {.withoutMemory = true}},
                                         {1, 1}, context_.cacheVolatility(), isNew);
  // A surface that isn't new may still have no texture, for instance after clear(), so that case
  // needs make() as well.
  GLTextureRef pixels = isNew ? nullptr : kept(place.surface());
  if (!pixels) {
    keep(place.surface(), nullptr);
    pixels = make();
    pixels ? keep(place.surface(), pixels) : ForgetSurfaceContent(place.surface());
  }
  sourcesInUse_.push_back(std::move(place));
  return pixels;
}

// A part of a surface is a new object each time, but has the same memory. So textures are found by its address.
GLTextureRef GLTextureManager::attach_Plexa(const Ref<Plexa>& surface, const TextureDescriptor& d, size_t plane,
                                            bool stays, SampleMode mode) {
  const GLFormatInfo format = gl_format_info_for_format(d);
  if (!format) {
    vl_logger_render().log(BWLog::Error, "GLTextureManager::attach_Plexa unsupported format %s!\n",
                           name_for_format(d.format));
    return nullptr;
  }
  const PlexaPlane& p = PlexaGetPlane(surface, plane);
  const ISize size{p.width, p.height};
  // Lacks the seed, so that it stays the same when the pixels change. The identifier below adds
  // the seed, so that changed pixels are uploaded anew.
  const std::string source =
      bwFormat("surface %u %p %s", PlexaGetIDOfWhole(surface), PlexaGetBaseAddress(surface), form_of(d, plane, mode));
  const GLTextureRef texture = copy(bwFormat("%s %u", source, PlexaGetSeed(surface)), d, size,
                                    [&] { return upload(surface, plane, format, size, mode); });
  if (!texture) {
    vl_logger_render().log(BWLog::Error, "VLMBGLContextTexImagePlexa failed for %s!\n", name_for_format(d.format));
  } else if (stays) {
    // The texture kept so far may have older pixels.
    std::erase_if(inputCache_, [&](const auto& known) { return known.first == source; });
    // The last entry is the place that copy() has just added.
    inputCache_.emplace_front(source, RetainSurfaceFromCache(sourcesInUse_.back().surface()));
  }
  return texture;
}

GLTextureRef GLTextureManager::texture_for_LXImage(const Ref<LXImage>& image, const TextureDescriptor& d,
                                                   SampleMode mode) {
  return copy(bwFormat("image %u %s", LXImageGetIdentifier(image), form_of(d, 0, mode)), d,
              {image->width(), image->height()}, [&]() -> GLTextureRef {
                const Ref<Bitmap> bitmap = pixels_for_texture(context_, image, d.format);
                if (!bitmap) return nullptr;
                return device_->upload_texture(gl_format_info_for_format(d), {bitmap->width, bitmap->height},
                                               {static_cast<uint8_t*>(bitmap->pixels), bitmap->rowBytes}, mode);
              });
}

GLTextureRef GLTextureManager::copy_of(const Texture& clients) {
  // A failure leaves null in the map, so the next call tries again.
  GLTextureRef& copy = copies_[clients.id];
  if (!copy) copy = device_->rectTexture(clients);
  return copy;
}

}  // namespace VL
