// Images of the 2-D graphics layer: rendered at once, or piece by piece when someone reads their pixels.
#include <cmath>

#include "Lattix/Image.h"
#include "Plexa/Plexa.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "core/log.h"
#include "format/pixel-format-type.h"
#include "render/context.h"
#include "surface/surface.h"
#include "values/bitmap.h"

namespace {

// Turns a rectangle of a VLImage into an LXImage, either rendered into a bitmap straight away or
// backed by a provider that renders when its pixels are read. The createLXImage overloads fill in
// format, space, alpha and deferral and end in makeLXImage, which checks them, gathers them in a
// Picture and picks one of the two ways. On demand, the provider's callbacks hold copies of that
// Picture and answer through block or wholeSurface. Both ways meet in Picture::render, where the
// caller's callback learns how each piece went.
constexpr const char* kMethod = "createLXImage";
constexpr const char* kDeferredKey = "org.velorin.deferred";

// A rectangle of a picture, how its pixels are stored, and who renders it.
struct Picture {
  Ref<VLContext> context;
  Ref<VLImage> image;
  LXRect rect;
  VLFormat format = 0;
  Ref<LXColorSpace> space;
  // Stays None for formats without alpha; makeLXImage changes it only after it has settled the
  // final format.
  VLRenderDestination::AlphaMode alpha = VLRenderDestination::None;
  VLContext::RenderCallback callback;

  // A fraction of a pixel still needs a whole one: a width of 100.2 gives 101.
  size_t width() const { return static_cast<size_t>(std::ceil(rect.width)); }
  size_t height() const { return static_cast<size_t>(std::ceil(rect.height)); }

  bool render(const LXRect& part, const Ref<VLRenderDestination>& destination) const {
    if (!destination) return false;
    destination->setColorSpace(space);
    destination->setAlphaMode(alpha);
    if (alpha == VLRenderDestination::Unpremultiplied) destination->setClamped(false);
    Ref<BWError> error;
    const auto task = context->startTaskToRender(image, part, destination, {}, &error);
    // Waits here, so the pixels are complete before bitmap or wholeSurface gives them out. The
    // callback runs after success too, with a null error, which lets its owner cancel an earlier
    // failure.
    const bool done = static_cast<bool>(task->waitUntilCompleted(&error));
    if (callback) callback(part, error);
    return done;
  }
  Ref<VL::Bitmap> bitmap(const LXRect& part, size_t rowAlignment) const {
    const auto w = static_cast<size_t>(std::ceil(part.width)), h = static_cast<size_t>(std::ceil(part.height));
    // Rounds the row up to a multiple of the alignment, which needn't be a power of two but must
    // not be 0. A row of 404 bytes aligned to 64 becomes (404 + 63) / 64 * 64 = 448.
    const size_t row = (VL::format_bytes_per_row(format, w) + rowAlignment - 1) / rowAlignment * rowAlignment;
    const auto b = make<VL::Bitmap>(w, h, format, alpha == VLRenderDestination::Premultiplied, space, row);
    if (!b->pixels) return nullptr;
    return render(part, VLRenderDestination::withBitmapData(b->pixels, w, h, row, format)) ? b : nullptr;
  }
};

// Used where the reader asks for no row alignment of its own; never less than 8 bytes.
size_t alignmentOf(const Picture& p) {
  return std::max<size_t>(p.context->_internalContext()->surface_rowbytes_alignment_for_output(p.format), 8);
}

// What is given out on demand is stored in one of fewer formats. 0 for those that can't be.
VLFormat formatOnDemand(VLFormat f) {
  // Other channel orders become RGBA or RGBX, three channels get an unused fourth, and 10 or 12
  // bit gray widens to 16. The pixels are rendered anew in the new format, so nothing has to be
  // converted.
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
    default: return 0;
  }
}

LXImageComponentType componentType(VLFormat f) {
  if (VL::format_is_half_float(f)) return LXImageComponentType::Float16;
  if (VL::format_is_full_float(f)) return LXImageComponentType::Float32;
  // Has to come before the test for deep formats, which can only answer with 8 or 16 bit integers.
  if (f == VL::kVLFormatRGB10) return LXImageComponentType::Packed10;
  return VL::format_is_deep(f) ? LXImageComponentType::Integer16 : LXImageComponentType::Integer8;
}

// The rectangle counts rows from the top of the picture.
Ref<LXImageBlockSet> block(const Picture& p, const LXRect& asked, const Ref<BWDictionary>& options) {
  // A block comes in the picture's own format and space or not at all.
  if ((*options)[kLXImageBlockFormatRequest] || (*options)[kLXImageBlockColorSpaceRequest]) return nullptr;
  constexpr int64_t kPage = 4096;  // at which memory of that size begins
  const int64_t address = (*options)[kLXImageBlockBaseAddressAlignmentRequest]->integerValue();
  // Only divisors of the page size can be promised: 64 passes, while 48 and 8192 are refused. 0
  // means no wish.
  if (address < 0 || (address && kPage % address)) return nullptr;
  const int64_t row = (*options)[kLXImageBlockBytesPerRowAlignmentRequest]->integerValue();
  const LXRect whole{0, 0, static_cast<double>(p.width()), static_cast<double>(p.height())};
  const LXRect area = LXRectIntersection(LXRectIntegral(asked), whole);
  if (LXRectIsEmpty(area)) return nullptr;
  // Rows count downwards in the request but upwards in the image, so y is flipped. For a picture
  // at y = 20 that is 50 high, the top 10 rows give 20 + 50 - 10 = 60, the part from 60 to 70.
  const LXRect part{p.rect.x + area.x, p.rect.y + whole.height - LXRectGetMaxY(area), area.width, area.height};
  const auto pixels = p.bitmap(part, row > 0 ? static_cast<size_t>(row) : alignmentOf(p));
  if (!pixels) return nullptr;
  const auto* first = static_cast<const uint8_t*>(pixels->pixels);
  // The empty release function captures the bitmap, which keeps the memory behind first alive as
  // long as the block holds that function.
  return make<LXImageBlockSet>(area, std::vector{make<LXImageBlock>(area, first, pixels->rowBytes, [pixels] {})});
}

Ref<Plexa> wholeSurface(const Picture& p, const Ref<BWDictionary>& options) {
  if (std::max(p.width(), p.height()) > p.context->_internalContext()->max_texture_size()) return nullptr;
  auto code = static_cast<uint32_t>((*options)[kLXImageSurfaceFormatRequest]->integerValue());
  // A requested surface format that VL doesn't know is replaced by one close to the picture's
  // format, not refused.
  if (!VL::format_from_PixelFormatType(code)) code = VL::PixelFormatType_approx_from_format(p.format);
  const int64_t row = (*options)[kLXImageBlockBytesPerRowAlignmentRequest]->integerValue();
  const auto surface = CreateSurface(p.width(), p.height(), row > 0 ? static_cast<uint64_t>(row) : 16, code, false);
  if (!surface) return nullptr;
  if (p.space) PlexaSetValue(surface, kPlexaColorSpace, Ref<BWObject>(p.space));
  if (p.image->isOpaque() || VL::format_has_x(p.format)) PlexaSetValue(surface, kPlexaAlphaIsOpaque, true);
  return p.render(p.rect, VLRenderDestination::withPlexa(surface)) ? surface : nullptr;
}

Ref<LXImage> renderedOnDemand(Picture p) {
  const VLFormat f = formatOnDemand(p.format);
  if (!f) {
    vl_logger_render().log(BWLog::Error, "Cannot create a LXImageProvider for %{public}s\n",
                           VL::name_for_format(p.format));
    return nullptr;
  }
  p.format = f;
  // Set before the lambdas below copy p, so that they render with the clone. Those copies also
  // keep the image and the caller's callback, which may therefore run long after makeLXImage has
  // returned.
  p.context = p.context->_createClone();  // its renders wait for nobody else's
  const char* alpha = p.alpha == VLRenderDestination::Premultiplied     ? kLXImageProviderAlphaIsPremultiplied
                      : p.alpha == VLRenderDestination::Unpremultiplied ? kLXImageProviderAlphaIsNotPremultiplied
                      : VL::format_is_luminance(f)                      ? nullptr
                                                                        : kLXImageProviderAlphaIsOne;
  const Ref<BWDictionary> options = alpha ? Ref<BWDictionary>({{alpha, true}}) : nullptr;
  const auto provider = LXImageProviderCreate(
      {static_cast<double>(p.width()), static_cast<double>(p.height())}, componentType(f), p.space,
      {[p](LXImageProvider&, const LXRect& r, const Ref<BWDictionary>& o) { return block(p, r, o); },
       [p](LXImageProvider&, const Ref<BWDictionary>& o) { return wholeSurface(p, o); }},
      options);
  if (!provider) return nullptr;
  constexpr size_t kMostBytes = 64 << 20;
  const size_t row = VL::format_bytes_per_row(f, p.width());
  const size_t load = std::min(p.context->_internalContext()->max_render_load_bytes() / 2, uint64_t{kMostBytes});
  provider->setProperty(kLXImageProviderPrefersBandedDecoding, true);
  // A band holds as many rows as fit in half the render load, at most 64 MiB. If that limit
  // applies, rows of 32000 bytes give 67108864 / 32000 = 2097. The lower bound of 1 serves rows
  // larger than the load, the upper one low pictures.
  provider->setProperty(kLXImageProviderPreferedBandHeight, std::clamp<size_t>(load / row, 1, p.height()));
  return LXImageCreateWithImageProvider(provider);
}

VLFormat withoutAlpha(VLFormat f) {
  // The distance from L8 to LA8 is applied to the deeper gray formats as well, so the format
  // constants must keep the same spacing for each such pair.
  constexpr VLFormat kGrayAndAlphaAfterGray = VL::kVLFormatLA8 - VL::kVLFormatL8;
  return VL::format_is_luminance(f) && VL::format_has_alpha(f) ? f - kGrayAndAlphaAfterGray
                                                               : VL::format_with_x_for_format(f);
}

// How much brighter than white the stored values can be.
float mostHeadroom(VLFormat f, const Ref<LXColorSpace>& space) {
  constexpr float kWhite = 203;  // candela per square metre
  // Gives about 49.3 for 10000 candela and 4.9 for 1000. PQ is asked about first, or a PQ space
  // that also counts as HDR would get the lower value.
  if (LXColorSpaceIsPQBased(space)) return 10000 / kWhite;
  if (LXColorSpaceIsHDR(space)) return 1000 / kWhite;
  return LXColorSpaceUsesExtendedRange(space) && VL::format_is_float(f) ? 10000 / kWhite : 1;
}

}  // namespace

Ref<LXImage> VLContext::makeLXImage(const Ref<VLImage>& image, const LXRect& asked, VLFormat code, bool premultiplied,
                                    const Ref<LXColorSpace>& space, Deferred deferred, const RenderCallback& callback) {
  const auto refuse = [](const char* format, const auto&... a) {
    vl_logger_api().log(BWLog::Error, format, kMethod, a...);
    return nullptr;
  };
  if (!canRender(kMethod) || !image) return nullptr;
  // Standardizing turns negative sizes into positive ones before width() and height() cast them to
  // unsigned numbers.
  Picture p{this, image, LXRectStandardize(asked), VL::format_modernize(code, kMethod), space};
  p.callback = callback;
  // The rectangle may reach beyond the image, but has to share some area with it.
  if (LXRectIsInfinite(p.rect) || LXRectIsEmpty(LXRectIntersection(p.rect, image->extent()))) return nullptr;
  if (VL::format_LXBitmapInfo(p.format, true) == VL::invalid_LXBitmapInfo)
    return refuse("%{public}s unsupported format %{public}s.", VL::name_for_format(p.format));
  if (space && !VLRenderDestination::_canHoldColorSpace(p.format, space))
    return refuse("%{public}s unsupported colorspace.");

  // Overrides even an explicit wish for deferral. It looks at the format before the next step can
  // take the alpha away.
  if (!context_->supportsDeferredLXImage() || VL::format_has_unpremul_alpha(p.format)) deferred = Deferred::No;
  // Opaque only where the image has pixels: if the rectangle sticks out of the extent, the rest is
  // transparent and alpha must stay.
  if (image->isOpaque() && LXRectContainsRect(image->extent(), p.rect)) p.format = withoutAlpha(p.format);
  if (VL::format_has_alpha(p.format))
    p.alpha = premultiplied && !VL::format_has_unpremul_alpha(p.format) ? VLRenderDestination::Premultiplied
                                                                        : VLRenderDestination::Unpremultiplied;
  constexpr size_t kLargestAtOnce = 4096;
  // Size decides only if the caller left it open: 4096 by 4096 is rendered at once, 4097 by 10 on
  // demand.
  if (deferred == Deferred::Unspecified && std::max(p.width(), p.height()) > kLargestAtOnce) deferred = Deferred::Yes;
  Ref<LXImage> result;
  if (deferred == Deferred::Yes) {
    result = renderedOnDemand(p);
  } else if (const auto pixels = p.bitmap(p.rect, alignmentOf(p))) {
    result = pixels->create_LXImage();
  }
  if (!result) return nullptr;
  // A headroom below 1 leaves the image untagged. Others are capped at what format and space can
  // store, so 8 in an ordinary 8 bit space becomes 1.
  if (const float headroom = image->contentHeadroom(); headroom >= 1)
    result = LXImageCreateCopyWithHeadroom(result, std::min(headroom, mostHeadroom(p.format, space)));
  result->setProperty(kDeferredKey, deferred == Deferred::Yes);
  return result;
}

Ref<LXImage> VLContext::createLXImage(const Ref<VLImage>& image, const LXRect& rect) {
  if (!context_) return nullptr;
  const Ref<LXColorSpace> space(context_->outputColorSpace());
  // Such spaces get half floats, as 8 bits would lose the values beyond the normal range. A space
  // that is neither RGB nor gray is replaced by the default RGB space.
  const bool bright = LXColorSpaceUsesExtendedRange(space) || LXColorSpaceIsHDR(space);
  switch (LXColorSpaceGetModel(space)) {
    case kLXColorSpaceModelRGB: return createLXImage(image, rect, bright ? kVLFormatRGBAh : kVLFormatRGBA8, space);
    case kLXColorSpaceModelMonochrome: return createLXImage(image, rect, kVLFormatLA8, space);
    default: return createLXImage(image, rect, kVLFormatRGBA8, defaultRGBColorSpace());
  }
}
Ref<LXImage> VLContext::createLXImage(const Ref<VLImage>& image, const LXRect& rect, VLFormat code) {
  if (!context_) return nullptr;
  const VLFormat format = VL::format_modernize(code, kMethod);
  const Ref<LXColorSpace> space(context_->outputColorSpace());
  // Tested with the modernized format, the one passed on. If the output space doesn't fit, say an
  // RGB space for a gray format, the default space of the format's own kind is used.
  const bool fits = VLRenderDestination::_canHoldColorSpace(format, space);
  return createLXImage(image, rect, format,
                       fits                              ? space
                       : VL::format_is_luminance(format) ? defaultGrayColorSpace()
                                                         : defaultRGBColorSpace());
}
Ref<LXImage> VLContext::createLXImage(const Ref<VLImage>& image, const LXRect& rect, VLFormat format,
                                      const Ref<LXColorSpace>& space) {
  // Without a context_ the flag falls back to true merely to avoid reading through null;
  // makeLXImage then asks canRender before it does anything else.
  return makeLXImage(image, rect, format, !context_ || context_->outputPremultiplied, space, Deferred::Unspecified, {});
}
Ref<LXImage> VLContext::createLXImage(const Ref<VLImage>& image, const LXRect& rect, VLFormat format,
                                      const Ref<LXColorSpace>& space, bool deferred) {
  return createLXImage(image, rect, format, !context_ || context_->outputPremultiplied, space, deferred, {});
}
Ref<LXImage> VLContext::createLXImage(const Ref<VLImage>& image, const LXRect& rect, VLFormat format,
                                      bool premultiplied, const Ref<LXColorSpace>& space, bool deferred,
                                      RenderCallback callback) {
  // The bool never becomes Unspecified, so with these overloads the size limit in makeLXImage has
  // no say.
  return makeLXImage(image, rect, format, premultiplied, space, deferred ? Deferred::Yes : Deferred::No, callback);
}
