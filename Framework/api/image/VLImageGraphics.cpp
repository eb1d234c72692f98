// Makes images from those of the 2-D graphics layer.
#include <cmath>
#include <cstring>

#include "Lattix/BitmapContext.h"
#include "Plexa/SurfaceLock.h"
#include "Velorin/image/leaf-options.h"
#include "format/pixel-format-type.h"
#include "format/platform-format.h"
#include "image/source-images.h"
#include "surface/surface.h"

Ref<LXImage> VLImage::lxImage() const { return image_ ? Ref<LXImage>(bwCast<LXImage>(image_->base_obj())) : nullptr; }

// Whether the options leave the pixels as they are: they only concern metadata and decoding.
static bool changeNothing(const Ref<BWDictionary>& options) {
  return !options || std::all_of(options->begin(), options->end(), [](const auto& entry) {
    return entry.first == kVLImageProperties || entry.first.starts_with("kLXImageSource");
  });
}

// Returns the reason why the image must be redrawn before it can be read; null if there is none.
static const char* obstacle(const LXImage& image, VL::PixelFormat format) {
  if (image.mask() || !image.maskingColors().empty()) return "mask";
  const auto& limits = image.decode();
  for (size_t i = 0; i < limits.size(); ++i)
    if (limits[i] != static_cast<double>(i % 2)) return "decode array";
  return VL::format_is_supported_source_bitmap(format) ? nullptr : "pixel format that is unsupported";
}

// Draws the image into a format that can be read, in its own colour space if that is RGB.
static Ref<LXImage> redrawn(const Ref<LXImage>& image, const char* reason) {
  auto own = image->colorSpace();
  if (LXColorSpaceGetModel(own) == kLXColorSpaceModelIndexed) own = LXColorSpaceGetBaseColorSpace(own);
  const auto model = LXColorSpaceGetModel(own);
  const bool isRGB = model == kLXColorSpaceModelRGB;
  // CMYK and L*a*b* have colours outside device RGB, which only floats can hold.
  const bool isForeign = model == kLXColorSpaceModelCMYK || model == kLXColorSpaceModelLab;
  const bool deep = isForeign || image->bitsPerComponent() > 8 || (image->bitmapInfo() & kLXBitmapFloatComponents);
  vl_logger_performance().log(
      BWLog::Info,
      "%{public}s VL_CONVERSION: Rendered to intermediate %{public}s LXImage because the LXImage (bpc:%zu bpp:%zu "
      "info:0x%X) passed to Velorin has a %{public}s.",
      "-[VLImage initWithLXImage:options:]", deep ? "RGBAh" : "ABGR8", image->bitsPerComponent(), image->bitsPerPixel(),
      image->bitmapInfo(), reason);

  // Colours can't be converted into some RGB spaces. Their values are drawn unconverted.
  const auto retagged = isRGB && !LXColorSpaceSupportsOutput(own)
                            ? LXImageCreateCopyWithColorSpace(image, LXColorSpaceCreateDeviceRGB())
                            : nullptr;
  LXImageDescription d;
  d.width = image->width();
  d.height = image->height();
  d.bitsPerComponent = deep ? 16 : 8;
  d.bitsPerPixel = deep ? 64 : 32;
  d.colorSpace = isRGB && LXColorSpaceSupportsOutput(own) ? own : LXColorSpaceCreateDeviceRGB();
  d.bitmapInfo = deep ? kLXBitmapFloatComponents | kLXBitmapByteOrder16Little | kLXImageAlphaPremultipliedLast
                      : kLXBitmapByteOrder32Little | kLXImageAlphaPremultipliedFirst;
  const auto context = LXBitmapContextCreate(nullptr, d);
  const LXRect all{0, 0, static_cast<double>(d.width), static_cast<double>(d.height)};
  if (!context || !LXContextDrawImage(context, all, retagged ? retagged : image)) return nullptr;
  const auto drawn = LXBitmapContextCreateImage(context);
  return retagged ? LXImageCreateCopyWithColorSpace(drawn, own) : drawn;
}

static bool makesPixelsNow(const LXImage& image, const BWDictionary& options) {
  constexpr size_t kMostBytes = 128 << 20;
  constexpr int32_t kMostSurfaces = 257;
  if (!image.imageProvider() || image.height() > kPlexaMaximumHeight || image.width() > kPlexaMaximumWidth)
    return false;
  if (const auto asked = as<BWNumber>(options[kVLImageCacheImmediately])) return asked->boolValue();
  return VL::Object::liveCount(VL::Type::SurfaceImage) < kMostSurfaces &&
         image.bytesPerRow() <= kMostBytes / image.height();
}

// Asks the provider for the whole image in one block, with rows that suit a surface. Nil if it has no such block. The
// block lives as long as the returned set.
static Ref<LXImageBlockSet> wholeBlock(const LXImage& image) {
  const LXRect all{0, 0, static_cast<double>(image.width()), static_cast<double>(image.height())};
  const auto set =
      LXImageProviderCopyImageBlockSetWithOptions(image.imageProvider(), all,
                                                  BWDictionary::of({{kLXImageBlockSingletonRequest, true},
                                                                    {kLXImageBlockMarkAsReadOnlyRequest, true},
                                                                    {kLXImageBlockBytesPerRowAlignmentRequest, 16}}));
  const auto block = (*set)[0];
  const bool fits =
      set->count() == 1 && block->data() && block->rect() == all && block->bytesPerRow() <= kPlexaMaximumBytesPerRow;
  return fits ? set : nullptr;
}

// Returns the image's pixels in a surface: the provider's own, one over its memory, or a copy. Nil if none can be made.
static Ref<Plexa> surfaceOf(const Ref<LXImage>& image, BWDictionary& options) try {
  const auto& provider = image->imageProvider();
  Ref<Plexa> surface;
  if (const auto format = options[kRequestSurfaceFormat])
    surface = LXImageProviderCopyPlexa(provider, BWDictionary::of({{kLXImageSurfaceFormatRequest, format}}));
  if (!surface) surface = LXImageProviderCopyPlexa(provider, nullptr);
  if (surface) return surface;

  const VL::PixelFormat format = VL::format_from_LXImageProvider(provider);
  const uint32_t exact = VL::PixelFormatType_from_format(format);
  const uint32_t nearest = VL::PixelFormatType_approx_from_format(format);
  const auto set = format && nearest ? wholeBlock(*image) : nullptr;
  if (!set) return nullptr;
  const auto block = (*set)[0];
  const size_t rowBytes = block->bytesPerRow();
  constexpr size_t kAlignment = 16;
  // Rows with padding may belong to a larger image, whose memory can end right after the last pixel: they are copied.
  const size_t row = image->width() * provider->pixelSize();
  if (VL_PLEXA_WRAPPING(1) && rowBytes == row && rowBytes % 4 == 0 &&
      reinterpret_cast<uintptr_t>(block->data()) % kAlignment == 0) {
    surface =
        CreateSurfaceWrapped(image->width(), image->height(), nearest, rowBytes, const_cast<uint8_t*>(block->data()));
    if (surface) PlexaAddReleaseBlock(surface, [set] {});
  }
  if (!surface) {
    surface = CreateSurface(image->width(), image->height(), kAlignment, nearest, false);
    if (!surface) return nullptr;
    const SurfaceLock lock(surface, 0);
    auto* to = static_cast<uint8_t*>(PlexaGetBaseAddress(surface));
    for (size_t y = 0; y < image->height(); ++y)
      std::memcpy(to + y * PlexaGetBytesPerRow(surface), block->data() + y * rowBytes, row);
  }
  if (const auto space = image->colorSpace())
    PlexaSetValue(surface, kPlexaColorSpace, LXColorSpaceCopyPropertyList(space));
  const VL::AlphaMode alpha = VL::alpha_mode_from_LXImageProvider(provider);
  if (alpha == VL::AlphaMode::Opaque || alpha == VL::AlphaMode::Ignored)
    PlexaSetValue(surface, kPlexaAlphaIsOpaque, true);
  if (exact != nearest) options.set(kSurfaceFormat, format);
  return surface;
} catch (const std::bad_alloc&) {
  throw;
} catch (...) {
  return nullptr;  // the application's provider threw an exception; it is asked again when the image is rendered
}

// Returns the alpha mode of the image, unless the options override it.
static VL::AlphaMode alphaOf(const Ref<LXImage>& image, const BWDictionary* options) {
  using enum VL::AlphaMode;
  const VL::AlphaMode own = VL::alpha_mode_from_LXImage(image);
  if (own != Premultiplied && own != Unpremultiplied) return own;
  if (optionBool(options, {kVLImageAlphaOne}, false)) return Opaque;
  const bool multiplied =
      optionBool(options, {kVLImagePremultiplied, kVLImagePremultiplied_Pell}, own == Premultiplied);
  return multiplied ? Premultiplied : Unpremultiplied;
}

static Ref<VLImage> imageOverSurface(const Ref<Plexa>& surface, const Ref<LXImage>& image,
                                     const Ref<BWDictionary>& options) {
  if (!(*options)[kVLImageColorSpace]) options->set(kVLImageColorSpace, image->colorSpace());
  const VL::AlphaMode alpha = alphaOf(image, options.get());
  if (alpha == VL::AlphaMode::Opaque) options->set(kVLImageAlphaOne, true);
  if (alpha == VL::AlphaMode::Unpremultiplied) options->set(kVLImagePremultiplied, false);
  if (!getContentDigestFromOptions(options.get()))
    options->set(kVLImageContentDigest,
                 uint64_t{VL::pixelFormatType("lxid")} << 32 | uint64_t{LXImageGetIdentifier(image)});
  return VLImage::_withPlexa(surface, options, nullptr);
}

static Ref<VLImage> imageDecodedLater(const Ref<LXImage>& image, const BWDictionary* options) {
  LeafOptions o(options, "initWithLXImage:");
  o.modes.alpha = alphaMode(alphaOf(image, options), o.clearEdges);
  return finishedLeaf(make<VL::LXImageLeaf>(image, o.headroom, o.digest, o.properties, o.modes),
                      {image->width(), image->height()}, matchingSpace(options, [&] { return image->colorSpace(); }),
                      o);
}

Ref<VLImage> VLImage::imageWithLXImage(const Ref<LXImage>& image, const Ref<BWDictionary>& options) {
  constexpr const char* kMethod = "-[VLImage initWithLXImage:options:]";
  if (!image) return refuse("%{public}s failed because the LXImage is nil.", kMethod);
  const auto recipe = as<VLImage>(image->imageProvider()->property("VLImage"));
  if (recipe && changeNothing(options)) {
    const auto properties = (*options)[kVLImageProperties];
    return properties ? recipe->imageBySettingProperties(properties) : recipe;
  }
  if (!image->width() || !image->height()) return nullptr;
  if (const char* reason = obstacle(*image, VL::format_from_LXImage(image))) {
    if (const auto drawn = redrawn(image, reason)) {
      const auto others = options ? editableOptions(options) : nullptr;
      for (const char* key : {kVLImagePremultiplied, kVLImagePremultiplied_Pell}) others->set(key, nullptr);
      return imageWithLXImage(drawn, others);
    }
    return refuse(
        "%{public}s failed because the LXImage format is not supported and we failed to create a LXBitmapContext.",
        kMethod);
  }
  const auto own = editableOptions(options);
  if (!(*own)[kVLImageContentHeadroom])  // the headroom that the LXImage knows needn't be measured
    if (const auto known = LXImageGetHeadroomInfo(image)) own->set(kVLImageContentHeadroom, *known);
  const auto surface = makesPixelsNow(*image, *own) ? surfaceOf(image, *own) : nullptr;
  return withOriginal(surface ? imageOverSurface(surface, image, own) : imageDecodedLater(image, own.get()), image,
                      options.get());
}

Ref<VLImage> VLImage::imageWithLXLayer(const Ref<LXLayer>& layer, const Ref<BWDictionary>& options) {
  const auto drawn = LXBitmapContextCreateImage(LXLayerGetContext(layer));
  return drawn ? imageWithLXImage(drawn, options) : nullptr;
}
