// Images of the 2-D graphics layer that are rendered when someone reads their pixels.
#include <sys/mman.h>
#include <unistd.h>

#include <mutex>
#include <numeric>
#include <utility>

#include "Velorin/context/requested-picture.h"
#include "core/log.h"
#include "core/queue.h"
#include "device/context.h"
#include "device/surface-cache.h"
#include "format/pixel-format-type.h"
#include "image/image.h"
#include "render/tiles/parts.h"
#include "surface/surface.h"

namespace {

// Images that are rendered on demand support fewer formats: returns the one that is used, or Nil.
VL::PixelFormat formatOnDemand(VL::PixelFormat f) {
  // The choice keeps the kind of number and whether there is alpha: RGB8 becomes RGBX8 and ARGB8
  // becomes RGBA8, while 10 and 12 bits of luminance widen to L16. Formats that aren't listed give
  // Nil, on which renderedOnDemand() gives up.
  switch (f) {
    case VL::kVLFormatL10:
    case VL::kVLFormatL12: return VL::kVLFormatL16;
    case VL::kVLFormatRGB8:
    case VL::kVLFormatXRGB8:
    case VL::kVLFormatBGRX8:
    case VL::kVLFormatXBGR8: return VL::kVLFormatRGBX8;
    case VL::kVLFormatARGB8:
    case VL::kVLFormatBGRA8:
    case VL::kVLFormatABGR8: return VL::kVLFormatRGBA8;
    case VL::kVLFormatRGB16: return VL::kVLFormatRGBX16;
    case VL::kVLFormatARGB16: return VL::kVLFormatRGBA16;
    case VL::kVLFormatRGBh: return VL::kVLFormatRGBXh;
    case VL::kVLFormatRGBf: return VL::kVLFormatRGBXf;
    case VL::kVLFormatARGBf: return VL::kVLFormatRGBAf;
    case VL::kVLFormatL8:
    case VL::kVLFormatLA8:
    case VL::kVLFormatRGBA8:
    case VL::kVLFormatRGBX8:
    case VL::kVLFormatRGB10:
    case VL::kVLFormatL16:
    case VL::kVLFormatLA16:
    case VL::kVLFormatRGBA16:
    case VL::kVLFormatRGBX16:
    case VL::kVLFormatLh:
    case VL::kVLFormatLAh:
    case VL::kVLFormatRGBAh:
    case VL::kVLFormatRGBXh:
    case VL::kVLFormatLf:
    case VL::kVLFormatLAf:
    case VL::kVLFormatRGBAf:
    case VL::kVLFormatRGBXf: return f;
    default: return VL::kVLFormatNil;
  }
}

// The last line only tells deep formats from others, so floats and the packed 10-bit format must
// be picked out before it.
LXImageComponentType componentType(VL::PixelFormat f) {
  if (VL::format_is_half_float(f)) return LXImageComponentType::Float16;
  if (VL::format_is_full_float(f)) return LXImageComponentType::Float32;
  if (f == VL::kVLFormatRGB10) return LXImageComponentType::Packed10;
  return VL::format_is_deep(f) ? LXImageComponentType::Integer16 : LXImageComponentType::Integer8;
}

// Adding step - 1 before the division makes it round up: 1000 with a step of 64 gives 1063 / 64 =
// 16 steps, or 1024. The step must not be 0.
size_t roundedUp(size_t value, size_t step) { return (value + step - 1) / step * step; }
size_t pageSize() { return static_cast<size_t>(sysconf(_SC_PAGESIZE)); }

// Answers the requests of an image's provider, from any thread, one render after the other.
class Renderer {
 public:
  explicit Renderer(RequestedPicture picture) : p_(std::move(picture)) {}

  // Renders a block of pixels. `asked` counts rows from the top of the picture.
  Ref<LXImageBlockSet> block(const LXRect& asked, const BWDictionary& options) const {
    // Blocks come in the picture's own format and colour space, so a request for another one gets
    // nil.
    if (options[kLXImageBlockFormatRequest] || options[kLXImageBlockColorSpaceRequest]) return nullptr;
    const auto address = static_cast<size_t>(options[kLXImageBlockBaseAddressAlignmentRequest]->integerValue());
    // mmap() returns memory at the start of a page, which satisfies any alignment that divides the
    // page size. With pages of 4096 bytes, 64 is fine and 8192 is refused. 0 must be tested first,
    // as it can't divide.
    if (address && pageSize() % address) return nullptr;
    const LXRect whole{0, 0, static_cast<double>(p_.width()), static_cast<double>(p_.height())};
    const LXRect area = LXRectIntersection(LXRectIntegral(asked), whole);
    if (LXRectIsEmpty(area)) return nullptr;

    const auto width = static_cast<size_t>(area.width), height = static_cast<size_t>(area.height);
    const size_t wanted = rowAlignment(options, context().surface_rowbytes_alignment_for_output(p_.format));
    const size_t needed =
        std::max<size_t>(VL::format_destination_rowbytes_requirement(p_.format), p_.format == VL::kVLFormatL8 ? 4 : 8);
    // A common multiple satisfies both alignments at once. If 12 is wanted and 8 needed, the step
    // is 24, and a row of 100 bytes takes 120.
    const size_t rowBytes = roundedUp(VL::format_bytes_per_row(p_.format, width), std::lcm(wanted, needed));
    // A spare row, for applications that read past the last pixel.
    const size_t length = roundedUp((height + 1) * rowBytes, pageSize());
    // Anonymous memory starts as zeros, so pixels that the render doesn't reach are transparent
    // and the spare row holds no stray values.
    void* memory = mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) return nullptr;
    // This is only a hint, so its result can be ignored.
    madvise(memory, length, MADV_HUGEPAGE);
    // From here on the block owns the memory and unmaps it when released. That is why the return
    // after a failed render below needs no munmap().
    const auto block =
        make<LXImageBlock>(area, static_cast<const uint8_t*>(memory), rowBytes, [=] { munmap(memory, length); });
    // The area counts from the corner of the picture, the render from the origin of the image.
    // With a picture at (100, 50), row 256 of the area is row 306 of the image.
    const LXRect part = LXRectOffset(area, p_.rect.x, p_.rect.y);
    const auto wrapped = surfaceOver(memory, width, height, rowBytes);
    // Without a surface, the pixels go straight to memory, where a part that is too large for one
    // render is split.
    if (!(wrapped ? render(part, wrapped) : render(part, memory, rowBytes))) return nullptr;
    // The memory can be locked only after the render has written it. If that fails, the block is
    // still returned, but stays writable.
    if (options[kLXImageBlockMarkAsReadOnlyRequest]->boolValue() && mprotect(memory, length, PROT_READ))
      vl_logger_render().log(BWLog::Error, "failed mprotect\n");
    return make<LXImageBlockSet>(area, std::vector{block});
  }

  Ref<Plexa> surface(const BWDictionary& options) const {
    // A surface is rendered in one go, so unlike a block it can't be larger than a texture.
    if (std::max(p_.width(), p_.height()) > context().max_texture_size()) return nullptr;
    auto code = static_cast<uint32_t>(options[kLXImageSurfaceFormatRequest]->integerValue());
    if (!VL::format_from_PixelFormatType(code)) code = VL::PixelFormatType_approx_from_format(p_.format);
    const VL::PixelFormat format = VL::format_from_PixelFormatType(code);
    if (!VLRenderDestination::_canHaveSurfaceFormat(format) || code >> 24 == 'c') return nullptr;
    // Beyond the extent of the image nothing is drawn. So an opaque image makes an opaque surface
    // only if it covers the whole rectangle, which the test for kPlexaAlphaIsOpaque relies on.
    const bool covered = LXRectContainsRect(p_.mirrored->extent(), p_.rect);
    const auto surface = CreateSurface(p_.width(), p_.height(), rowAlignment(options, 16), code, !covered);
    if (!surface) return nullptr;
    PlexaSetValue(surface, kPlexaColorSpace, LXColorSpaceCopyPropertyList(p_.taggedSpace()));
    if (VL::format_has_x(p_.format) || (covered && p_.mirrored->isOpaque() && VL::format_has_alpha(format)))
      PlexaSetValue(surface, kPlexaAlphaIsOpaque, true);
    return render(p_.rect, VLRenderDestination::withPlexa(surface)) ? surface : nullptr;
  }

  float headroom() const {
    // Measuring may need a render, so it waits until someone asks and then happens once. Other
    // threads that ask meanwhile wait for the same value.
    std::call_once(measured_, [&] { headroom_ = p_.headroom(); });
    return headroom_;
  }

 private:
  const VL::Context& context() const { return *p_.context->_internalContext(); }

  static size_t rowAlignment(const BWDictionary& options, size_t standard) {
    const int32_t asked = options[kLXImageBlockBytesPerRowAlignmentRequest]->intValue();
    return asked > 0 ? static_cast<size_t>(asked) : standard;
  }

  // Returns a destination that is a surface over the memory. Nil if the settings forbid that, or no surface can be
  // made.
  Ref<VLRenderDestination> surfaceOver(void* memory, size_t width, size_t height, size_t rowBytes) const {
    const uint32_t code = VL::PixelFormatType_from_format(p_.format);
    // The caller may have asked for a row alignment that surfaces don't support. For example, rows
    // of 48 bytes don't fit an alignment of 64, and block() then renders to plain memory.
    if (!VL_PLEXA_WRAPPING(2) || !code || std::max(width, height) > context().max_texture_size() ||
        rowBytes % context().surface_rowbytes_alignment_for_output(p_.format))
      return nullptr;
    const auto wrapped = CreateSurfaceWrapped(width, height, code, rowBytes, memory);
    return wrapped ? VLRenderDestination::withPlexa(wrapped) : nullptr;
  }

  // Passes on either a destination or memory with its row length, which selects the matching
  // RequestedPicture::render().
  template <class... Destination>
  bool render(const LXRect& part, const Destination&... destination) const {
    bool done = false;
    // sync() returns after the function has run, so capturing local variables by reference is
    // fine. Idle entries are forgotten within the same turn, before the next render of this image
    // can start.
    queue_->sync([&] {
      done = p_.render(part, destination...);
      // Applications read an image part by part. Intermediates that the last two parts didn't both need won't be needed
      // again.
      VL::ForgetIdleEntriesForContext(context().index());
    });
    return done;
  }

  // Constant, because several threads read it without a lock.
  const RequestedPicture p_;
  const VL::Queue queue_ = work::Queue::create("VL_LXImageProviderCallbackQueue");
  mutable std::once_flag measured_;
  mutable float headroom_ = 0;
};

// Luminance without alpha gets no options at all; other formats without alpha are declared opaque.
Ref<BWDictionary> alphaOptions(const RequestedPicture& p) {
  if (p.alpha == VLRenderDestination::Premultiplied) return {{kLXImageProviderAlphaIsPremultiplied, true}};
  if (p.alpha == VLRenderDestination::Unpremultiplied) return {{kLXImageProviderAlphaIsNotPremultiplied, true}};
  if (!VL::format_is_luminance(p.format)) return {{kLXImageProviderAlphaIsOne, true}};
  return nullptr;
}

// Returns the number of rows that are best requested at once. A render needs several times their memory, so the bands
// of a large image are low. But each band computes again what it reads beyond its edges, which must be little in
// comparison.
size_t bandHeight(const RequestedPicture& p, size_t rowBytes) {
  constexpr uint64_t kMostBytes = 64 << 20;
  constexpr size_t kFewestPixels = 2 << 20;
  constexpr double kMostRepeated = 2;
  const uint64_t bytes = std::min(p.context->_internalContext()->max_render_load_bytes() / 2, kMostBytes);
  // With rows of 32768 bytes and the full 64 MB, a band has at most 2048 rows. A picture that
  // isn't higher than this limit is a single band.
  const size_t most = std::max<size_t>(bytes / rowBytes, 1);
  if (most >= p.height()) return p.height();
  const auto image = p.mirrored->_internalRepresentation();
  // Returns how many pixels all steps compute per row of a band. The band lies in the middle of
  // the picture, where it has neighbours on both sides to read from.
  const auto madeForRow = [&](size_t rows) {
    const auto height = static_cast<double>(rows);
    return VL::pixels_made(*image, {p.rect.x, LXRectGetMidY(p.rect) - height / 2, p.rect.width, height}).all / height;
  };
  const double least = madeForRow(p.height());
  // Starts with about two million pixels, which is 256 rows at a width of 8192, and doubles until
  // the repeated work is acceptable or the limit is reached.
  size_t rows = std::max<size_t>(kFewestPixels / p.width(), 1);
  while (rows < most && madeForRow(rows) > kMostRepeated * least) rows *= 2;
  // Doubling can overshoot: from 256 rows with a limit of 1500 it ends at 2048.
  return std::min(rows, most);
}

}  // namespace

Ref<LXImage> renderedOnDemand(RequestedPicture p) {
  const VL::PixelFormat format = formatOnDemand(p.format);
  if (!format) {
    vl_logger_render().log(BWLog::Error, "Cannot create a LXImageProvider for %{public}s\n",
                           VL::name_for_format(p.format));
    return nullptr;
  }
  p.format = format;
  if (!p.context->_internalContext()->abortsForGood()) {  // otherwise the context already serves this image alone
    const Ref<VLContext> asked =
        std::exchange(p.context, p.context->_createClone());  // a clone needn't wait for other renders
    if (!p.context) return nullptr;
    p.context->_internalContext()->abortWith(*asked->_internalContext(), false);
  }
  // The renderer copies the picture, so the format and the context must be final by now. The three
  // callbacks share it and keep it alive as long as the provider holds them.
  const auto renderer = std::make_shared<const Renderer>(p);
  const auto provider = LXImageProviderCreate(
      {static_cast<double>(p.width()), static_cast<double>(p.height())}, componentType(format), p.taggedSpace(),
      {.copyImageBlockSet = [renderer](auto&, const LXRect& r, auto& options) { return renderer->block(r, *options); },
       .copyPlexa = [renderer](auto&, auto& options) { return renderer->surface(*options); },
       .headroom = [renderer] { return renderer->headroom(); }},
      alphaOptions(p));
  if (!provider) return nullptr;
  provider->setProperty(kLXImageProviderPrefersBandedDecoding, true);
  provider->setProperty(kLXImageProviderPreferedBandHeight, bandHeight(p, VL::format_bytes_per_row(format, p.width())));
  return LXImageCreateWithImageProvider(provider);
}
