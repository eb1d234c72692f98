/*
 * Wraps pixel memory in OpenCL images, both for the intermediates of a render and for three kinds
 * of sources: surfaces, images and OpenGL textures. The three source methods take the same course:
 * build a key, look it up, and only on a miss make a CLSource, count it and append it to the LRU
 * list. A failed source is not appended, so the next request tries again. A Texture carries
 * nothing but the address of a CLImage, so the intermediate or source that contains the image has
 * to outlive each use of its Texture.
 */
#include "opencl/cl-texture-manager.h"

#include "Lattix/Image.h"
#include "Plexa/SurfaceLock.h"
#include "core/log.h"
#include "device/context.h"
#include "opencl/cl-formats.h"
#include "opencl/gl-readback.h"
#include "render/textures/sampler-binding.h"
#include "values/bitmap.h"

namespace VL {
namespace {

// `texture` is the address of the member `image`, so the object must stay where it was built.
// make_shared() in intermediate() gives it a fixed place on the heap.
struct CLIntermediate final : intermediate_t {
  CLIntermediate(const wrapcl::Device& device, const wrapcl::Pixels& pixels)
      : image(device, pixels, CL_MEM_READ_WRITE) {
    texture = image.as_texture();
  }
  CLImage image;
};

// `holder` keeps the pixels unchanged in memory, and is destroyed after the image.
template <class Holder>
struct CLSource final : source_info_t {
  template <class... A>
  CLSource(const wrapcl::Device& device, const wrapcl::Pixels& pixels, A&&... a)
      : holder{std::forward<A>(a)...}, image(device, pixels, CL_MEM_READ_ONLY) {
    texture = image.as_texture();
  }
  // Members are initialised in the order of declaration, so the holder exists before the image is
  // made over its pixels. Swapping these two would reverse that and the order of destruction as
  // well.
  Holder holder;
  CLImage image;
};

wrapcl::Pixels pixels_of(const Bitmap& b, PixelFormat format) {
  return {b.pixels, b.width, b.height, b.rowBytes, cl_image_format_for_format(format)};
}

// Counts pixels only, without the padding at the ends of rows: 100 x 50 pixels of 4 bytes are
// 20000 bytes, whatever the row length.
size_t size_of(const wrapcl::Pixels& p) { return p.width * p.height * wrapcl::bytesPerPixel(p.format); }

}  // namespace

void CLRenderStats::print() const {
  x_log("Render Stats { num images = %llu, num pixels rendered = %llu, num bytes uploaded = %llu }\n", images,
        pixelsRendered, bytesUploaded);
}

CLImage::CLImage(const wrapcl::Device& device, const wrapcl::Pixels& pixels, cl_mem_flags access)
    : Image(device, pixels, access) {}

// Only logs. The base class releases the memory object after this body has run, so the handle can
// still be queried here.
CLImage::~CLImage() {
  if (!handle() || !VL_DEBUG_MEM_OBJECTS()) return;
  // The second argument gives the type and size of the answer, and is also what comes back if the
  // query writes nothing.
  const auto told = [&]<class T>(cl_mem_info what, T value) {
    wrapcl::cl.GetMemObjectInfo(handle(), what, sizeof value, &value, nullptr);
    return value;
  };
  constexpr std::pair<cl_mem_flags, const char*> kFlags[] = {{CL_MEM_READ_WRITE, " CL_MEM_READ_WRITE"},
                                                             {CL_MEM_WRITE_ONLY, " CL_MEM_WRITE_ONLY"},
                                                             {CL_MEM_READ_ONLY, " CL_MEM_READ_ONLY"},
                                                             {CL_MEM_USE_HOST_PTR, " CL_MEM_USE_HOST_PTR"},
                                                             {CL_MEM_ALLOC_HOST_PTR, " CL_MEM_ALLOC_HOST_PTR"}};
  std::string flags;
  for (const auto& [flag, name] : kFlags)
    if (told(CL_MEM_FLAGS, cl_mem_flags{}) & flag) flags += name;
  x_log(
      "%s cl_mem = %p { %zu x %zu } -> ref count = %u, host ptr = %p, actual data size = %zu, render depth at which "
      "release occurred = 0\n",
      flags, handle(), pixels().width, pixels().height, told(CL_MEM_REFERENCE_COUNT, cl_uint{}), pixels().first,
      told(CL_MEM_SIZE, size_t{}));
}

// Loads on the first call and on the first one after pixels_changed(); calls in between return the
// handle alone. The flag is set before load() runs.
cl_mem CLImage::current() {
  if (!std::exchange(loaded_, true)) load();
  return handle();
}

wrapcl::Pixels cl_pixels_of(const Ref<Plexa>& surface, size_t plane, PixelFormat format, ISize size) {
  const PlexaPlane& p = PlexaGetPlane(surface, plane);
  // The width is checked in bytes, since `format` may divide the plane's rows differently from the
  // surface's own format. If a row of this size takes 400 bytes and the plane has 384, the result
  // gets an empty format instead of one that would reach past the row.
  const bool fits = size.height <= p.height && format_bytes_per_row(format, size.width) <= p.bytesPerRow;
  return {PlexaGetBaseAddressOfPlane(surface, plane), size.width, size.height, p.bytesPerRow,
          fits ? cl_image_format_for_format(format) : wrapcl::Format{}};
}

CLModernTextureManager::CLModernTextureManager(const Context& context, const wrapcl::Device& device,
                                               CLRenderStats& stats)
    : DeviceTextureManager(context), context_(context), device_(device), stats_(stats) {}

// False for an image that could not be made.
bool CLModernTextureManager::count(const CLImage& image, const char* what) {
  if (!image.handle()) return false;
  const wrapcl::Pixels& p = image.pixels();
  stats_.images++;
  stats_.bytesUploaded += size_of(p);
  if (VL_DEBUG_MEM_OBJECTS())
    x_log("Uploaded %s of size %zu x %zu (%zu bytes) at render depth 0\n", what, p.width, p.height, size_of(p));
  return true;
}

// A processor that reads or writes the intermediate gets exactly the format that it asked for.
// Otherwise only programs touch the pixels, and the device may have another format substituted.
PixelFormat CLModernTextureManager::stored_format(const IntermediateDescriptor& d) const {
  return d.readByProcessor || d.writtenByProcessor ? d.format : cl_intermediate_format(device_, d.format);
}

Intermediate CLModernTextureManager::intermediate(const wrapcl::Pixels& pixels) {
  const auto made = std::make_shared<CLIntermediate>(device_, pixels);
  if (count(made->image, "intermediate")) return made;
  vl_logger_render().log(BWLog::Error, "Unable to find intermediate for node\n");
  return nullptr;
}

Intermediate CLModernTextureManager::over(const Ref<Plexa>& surface, const IntermediateDescriptor& d, ISize size) {
  // Only image processors use intermediates with two planes, and they read the surface.
  if (format_is_ycc_biplanar(d.format)) return std::make_shared<intermediate_t>();
  return intermediate(cl_pixels_of(surface, 0, d.format, size));
}

Intermediate CLModernTextureManager::plain(const IntermediateDescriptor& d, ISize size) {
  // Gives no address and no row length, in contrast to over(), because no existing memory lies
  // behind this image.
  return intermediate({.width = size.width, .height = size.height, .format = cl_image_format_for_format(d.format)});
}

CLModernTextureManager::Source CLModernTextureManager::texture_for_Plexa(const Ref<Plexa>& surface, size_t plane,
                                                                         PixelFormat format) {
  // The seed changes with the surface's pixels: the cache may have given it new content since an earlier
  // program read it.
  const SourceKey key{surface.get(),
                      uint64_t{PlexaGetSeed(surface)} << 32 | static_cast<uint64_t>(format) << 1 | plane};
  if (Source known = lookup_texture(key)) return known;
  const PlexaPlane& p = PlexaGetPlane(surface, plane);
  // Covers the whole plane, whatever part a program reads, so one entry serves all requests with
  // the same key.
  const auto source = std::make_shared<CLSource<SurfaceLock>>(
      device_, cl_pixels_of(surface, plane, format, {p.width, p.height}), surface, uint32_t{kPlexaLockReadOnly});
  if (!count(source->image, "Plexa")) {
    vl_logger_render().log(BWLog::Error, "Unable to create OpenCL mem object from Plexa %p at plane %zu\n",
                           surface.get(), plane);
    return nullptr;
  }
  append_to_lru(key, source);
  return source;
}

CLModernTextureManager::Source CLModernTextureManager::texture_for_LXImage(const Ref<LXImage>& image,
                                                                           PixelFormat format) {
  // The key has the image's bare address. The source holds a reference to the image besides the
  // bitmap, so no other image can get that address while the entry exists.
  const SourceKey key{image.get(), static_cast<uint64_t>(format)};
  if (Source known = lookup_texture(key)) return known;
  const Ref<Bitmap> bitmap = pixels_for_texture(context_, image, format);
  if (!bitmap) return nullptr;
  const auto source = std::make_shared<CLSource<std::pair<Ref<LXImage>, Ref<Bitmap>>>>(
      device_, pixels_of(*bitmap, format), image, bitmap);
  if (!count(source->image, "texture")) {
    vl_logger_render().log(BWLog::Error, "Unable to create mem object. CL error = %d\n", source->image.error());
    return nullptr;
  }
  append_to_lru(key, source);
  return source;
}

CLModernTextureManager::Source CLModernTextureManager::texture_for_GL(const ClientTexture& texture) {
  // The null pointer keeps these keys apart from those of surfaces and images. The name fills the
  // low 32 bits, `asStored` is bit 32 and the target lies above: the decoded and the stored
  // reading of one texture differ in their pixels and need separate entries.
  const SourceKey key{nullptr, texture.id.target << 33 | uint64_t{texture.asStored} << 32 | texture.id.id};
  if (Source known = lookup_texture(key)) return known;
  const Ref<Bitmap> bitmap = readBackTexture(texture);
  // The readback chooses between bytes and floats, so the format comes from the bitmap and not
  // from the caller.
  const auto source =
      bitmap ? std::make_shared<CLSource<Ref<Bitmap>>>(device_, pixels_of(*bitmap, bitmap->format), bitmap) : nullptr;
  // Without a bitmap there is no source to ask for an error, hence the fixed code in the message.
  if (!source || !count(source->image, "texture via readback")) {
    vl_logger_render().log(BWLog::Error, "Error, unable to create CL mem object from GL texture (%d). Error = %d.\n",
                           texture.id.id, source ? source->image.error() : CL_INVALID_GL_OBJECT);
    return nullptr;
  }
  append_to_lru(key, source);
  return source;
}

}  // namespace VL
