/*
 * Describes where a render puts its pixels: memory, a surface, an OpenGL texture, or a Quarn
 * texture that is given or comes from a provider. The factories check their arguments, work out a
 * pixel format and a colour space, and refuse what doesn't fit. The constructor derives alpha mode
 * and clamping from the format, and some factories then correct these from tags or for formats
 * that aren't known. Setters change the same state later, and imageRepresentation reads it back to
 * make an image of the destination's contents. An object without an internal destination stands
 * for nil, and its setters do nothing.
 */
#include "Velorin/VLRenderDestination.h"

#include <algorithm>

#include "Basework/Null.h"
#include "Velorin/image/leaf-options.h"
#include "color/color-space.h"
#include "color/color-tags.h"
#include "core/complaints.h"
#include "format/pixel-format-type.h"
#include "format/platform-format.h"
#include "gpu/quarn-formats.h"
#include "gpu/texture-destination.h"
#include "opengl/gl-destination.h"
#include "values/bitmap.h"

BW_CLASS_IMPLEMENT(VLRenderDestination, BWObject)

static constexpr size_t kLongestSide = 1'000'000, kLongestRow = 4'000'000;
// Together with kLongestRow this keeps sizes in bytes small enough for 64-bit arithmetic:
// 1,000,000 rows of 4,000,000 bytes are 4 * 10^12.
static bool isPossible(size_t side) { return side >= 1 && side <= kLongestSide; }

// Leaves destination_ null. The methods below test for that before they use it.
VLRenderDestination::VLRenderDestination() = default;
VLRenderDestination::~VLRenderDestination() = default;

VLRenderDestination::VLRenderDestination(Ref<VL::RenderDestination> destination, size_t width, size_t height,
                                         VL::PixelFormat f, const Ref<LXColorSpace>& space)
    : destination_(std::move(destination)), width_(width), height_(height), format_(f), flipped_(true) {
  // The colour space lives in the internal destination, not in this object, so colorSpace and
  // setColorSpace go there too. The destination passed in must not be null.
  destination_->colorspace = space;
  const bool wide = f == VL::kVLFormatRGB10WideGamut || f == VL::kVLFormatARGB10WideGamut ||
                    f == VL::kVLFormatRGB10WideLinear || f == VL::kVLFormatARGB10WideLinear;
  const bool unpremultiplied = VL::format_has_unpremul_alpha(f);
  // Unpremultiplied is asked first, because having alpha alone doesn't tell which of the two modes
  // applies.
  alphaMode_ = unpremultiplied ? Unpremultiplied : VL::format_has_alpha(f) ? Premultiplied : NoAlpha;
  // Clamping starts off for the wide, float and alpha-only formats, unless the alpha is
  // unpremultiplied, which turns it on whatever else the format is. A float format with
  // unpremultiplied alpha is therefore clamped.
  clamped_ = unpremultiplied || (!wide && !VL::format_only_alpha(f) && !VL::format_is_float(f));
}

// Destinations in memory.

// The name of this function tells the cause of the crash in a crash report.
[[gnu::noinline]] static void crashed_because_nonaddressable_memory_was_passed_to_a_render(
    const volatile uint8_t* first, const volatile uint8_t* last) {
  // The results are unused, but reads through volatile pointers may not be optimized away, and
  // noinline keeps the function's name on the stack. Bad memory thus fails here, at the call that
  // passed it, and not later in the middle of a render.
  static_cast<void>(*first);
  static_cast<void>(*last);
}

// Float formats get extended linear spaces, others encoded ones. A texture that encodes sRGB
// itself must be given linear values, so it is treated like a float format in the RGB and YCC
// case. Formats that are neither colour nor luminance, such as alpha alone, get no space.
static Ref<LXColorSpace> usualColorSpace(VL::PixelFormat f, bool textureEncodes = false) {
  const bool linear = VL::format_is_float(f);
  if (VL::format_is_rgb(f) || VL::format_is_ycc_or_ycca(f))
    return LXColorSpaceCreateWithName(linear || textureEncodes ? kLXColorSpaceExtendedLinearSRGB : kLXColorSpaceSRGB);
  if (VL::format_is_luminance(f))
    return LXColorSpaceCreateWithName(linear ? kLXColorSpaceExtendedLinearGray : kLXColorSpaceGenericGrayGamma2_2);
  return nullptr;
}

Ref<VLRenderDestination> VLRenderDestination::withBitmapData(void* data, size_t width, size_t height,
                                                             size_t bytesPerRow, VLFormat format) {
  constexpr const char* kMethod = "withBitmapData";
  if (!data) return refuse("%{public}s requires a valid data argument.", kMethod);
  if (!isPossible(width) || !isPossible(height))
    return refuse("%{public}s requires a valid width and height.", kMethod);
  if (bytesPerRow > kLongestRow) return refuse("%{public}s requires a valid bytesPerRow.", kMethod);
  const VL::PixelFormat f = VL::format_modernize(format, kMethod);
  if (!VL::format_is_supported_render_to_bitmap(f))
    return refuse("%{public}s format %{public}s is unsupported.", kMethod, VL::name_for_format(f));
  const size_t row = VL::format_bytes_per_row(f, width);
  // The row must satisfy both measures, the format's own row length and width times bytes per
  // pixel, so the larger one counts.
  if (bytesPerRow < std::max(row, width * static_cast<size_t>(VL::format_bytes_per_pixel(f))))
    return refuse("%{public}s bytesPerRow must be greater than or equal to width times format's bytes per pixel .",
                  kMethod);
  // A row can be long enough and still be refused. If the format asked for multiples of 4 and
  // needed 400 bytes, 402 would fail and 404 would pass.
  if (const size_t step = VL::format_destination_rowbytes_requirement(f); bytesPerRow % step)
    return refuse("%{public}s rowBytes must be a multiple of %ld.", kMethod, step);
  const auto* first = static_cast<const uint8_t*>(data);
  // Finds the last byte of the last pixel, not of the last row's padding, so a buffer may end
  // right there. With 3 rows, bytesPerRow 416 and row 400, that is offset 2 * 416 + 400 - 1 =
  // 1231. The checks above must come first: a height of 0 would wrap around in height - 1.
  crashed_because_nonaddressable_memory_was_passed_to_a_render(first, first + (height - 1) * bytesPerRow + row - 1);

  const auto space = usualColorSpace(f);
  const auto bitmap = make<VL::Bitmap>(data, width, height, bytesPerRow, f, space);
  const auto made = make<VLRenderDestination>(make<VL::RenderToBitmap>(bitmap), width, height, f, space);
  // Kept because imageRepresentation needs it to compute the length of the buffer and to read its
  // rows.
  made->bytesPerRow_ = bytesPerRow;
  made->yccMatrix_ = VL::format_get_default_ycc_color_matrix(f);
  return made;
}

// Destinations in surfaces.

bool VLRenderDestination::_canHaveSurfaceFormat(VL::PixelFormat f) {
  // The named cases are exceptions that take precedence over the general rule under default. Both
  // surfaces and the provider factories ask here, so they accept the same formats.
  switch (f) {
    case VL::kVLFormatI8:
    case VL::kVLFormatI16:
    case VL::kVLFormatIh:
    case VL::kVLFormatIf:
    case VL::kVLFormatLAh:
    case VL::kVLFormatRGBh:
    case VL::kVLFormatRGBf:
    case VL::kVLFormatRGBA14:
    case VL::kVLFormatR10p:
    case VL::kVLFormatRG10p: return false;
    case VL::kVLFormatAYCbCr8: return true;
    default:
      // A format needs at least one component and something besides alpha, and if it is YCC it
      // must have two planes.
      return VL::format_component_count(f) && !VL::format_only_alpha(f) &&
             (VL::format_is_ycc_biplanar(f) || !VL::format_is_ycc(f));
  }
}

// Shared by withPlexa and withPixelBuffer, which differ in the words of their messages. The
// parameter what names the argument, and untagged is a format string that must take exactly one
// integer, the matrix.
Ref<VLRenderDestination> VLRenderDestination::withSurface(const char* method, const char* what, const char* untagged,
                                                          const Ref<Plexa>& surface) {
  if (!surface) return refuse("%{public}s requires a valid %s argument.", method, what);
  const size_t width = PlexaGetWidth(surface), height = PlexaGetHeight(surface);
  if (!isPossible(width) || !isPossible(height))
    return refuse("%{public}s requires a %s with valid width and height.", method, what);
  const VL::PixelFormat f = VL::format_from_Plexa(surface);
  if (!_canHaveSurfaceFormat(f)) return refuse("%{public}s unsupported %s format.", method, what);
  // Works both ways: a biplanar format needs two planes or more, and any other format must have
  // fewer than two.
  if (VL::format_is_ycc_biplanar(f) != (PlexaGetPlaneCount(surface) >= 2))
    return refuse("%{public}s unsupported %s plane count.", method, what);

  const auto made =
      make<VLRenderDestination>(make<VL::RenderToSurface>(surface), width, height, f, CopySurfaceColorSpace(surface));
  made->surface_ = surface;
  // A tag on the surface overrides the alpha mode that the constructor derived from the format.
  if (PlexaCopyValue(surface, kPlexaAlphaIsOpaque)->boolValue()) made->alphaMode_ = NoAlpha;
  if (VL::format_is_ycc_or_ycca(f)) {
    made->yccMatrix_ = SurfaceGetYCCMatrix(surface);
    // Zero means that the surface names no matrix. The format's default is used then and logged,
    // since a wrong guess would shift the colours.
    if (!made->yccMatrix_) {
      made->yccMatrix_ = VL::format_get_default_ycc_color_matrix(f);
      vl_logger_api().log(BWLog::Info, untagged, made->yccMatrix_);
    }
  }
  return made;
}

Ref<VLRenderDestination> VLRenderDestination::withPlexa(const Ref<Plexa>& surface) {
  return withSurface("withPlexa", "surface",
                     "Will use Rec. %d YCC Matrix because the Plexa was not tagged with a kPlexaYCbCrMatrix.", surface);
}

// A null buffer is passed on as a null surface, so withSurface refuses it with a message that
// speaks of a pixelBuffer.
Ref<VLRenderDestination> VLRenderDestination::withPixelBuffer(const Ref<DQPixelBuffer>& buffer) {
  auto made = withSurface("withPixelBuffer", "pixelBuffer",
                          "VLRenderDestination will use Rec. %d YCC Matrix because the DQPixelBuffer was not tagged "
                          "with a kDQImageBufferYCbCrMatrixKey.",
                          buffer ? buffer->plexa() : nullptr);
  // Only Premultiplied is changed, so a surface tagged as opaque stays at NoAlpha even if the
  // buffer claims straight alpha. A result also proves that buffer isn't null, which makes the
  // lookup of the attachment possible.
  if (made && made->alphaMode_ == Premultiplied &&
      buffer->attachment(kDQImageBufferAlphaChannelModeKey)->description() ==
          kDQImageBufferAlphaChannelMode_StraightAlpha)
    made->alphaMode_ = Unpremultiplied;
  return made;
}

static Ref<VLRenderDestination> withProvider(const char* method, const char* what, bool hasProvider, size_t width,
                                             size_t height, uint32_t code, const Ref<LXColorSpace>& space) {
  if (!hasProvider) return refuse("%{public}s requires a valid %s provider block.", method, what);
  if (!isPossible(width) || !isPossible(height)) return refuse("%{public}s requires a valid width and height.", method);
  const VL::PixelFormat f = VL::format_from_PixelFormatType(code);
  if (!VLRenderDestination::_canHaveSurfaceFormat(f))
    return refuse("%{public}s unsupported pixelBuffer format.", method);
  // No colour space is acceptable. One that is given must pass the same test as in setColorSpace.
  if (space && !VLRenderDestination::_canHoldColorSpace(f, space))
    return refuse("%{public}s unsupported colorspace.", method);
  refuse("%{public}s not supported yet.", method);
  return make<VLRenderDestination>();
}

Ref<VLRenderDestination> VLRenderDestination::withPixelBufferProvider(
    size_t width, size_t height, uint32_t code, const Ref<LXColorSpace>& space,
    const std::function<Ref<DQPixelBuffer>()>& provider) {
  return withProvider("withPixelBufferProvider", "pixelBuffer", provider != nullptr, width, height, code, space);
}

Ref<VLRenderDestination> VLRenderDestination::withSurfaceProvider(size_t width, size_t height, uint32_t code,
                                                                  const Ref<LXColorSpace>& space,
                                                                  const std::function<Ref<Plexa>()>& provider) {
  return withProvider("withSurfaceProvider", "surface", provider != nullptr, width, height, code, space);
}

Ref<Plexa> VLRenderDestination::surface() const { return as<Plexa>(surface_); }

// Destinations in textures.

Ref<VLRenderDestination> VLRenderDestination::withQRNTexture(const Ref<QRNTexture>& texture,
                                                             const Ref<QRNCommandBuffer>& commands) {
  constexpr const char* kMethod = "withQRNTexture";
  if (!texture) return refuse("%{public}s requires a valid QRNTexture argument.", kMethod);
  if (texture->textureType() != QRNTextureType2D)
    return refuse("%{public}s texture type must be QRNTextureType2D.", kMethod);
  // Only writing is required here. Reading from the texture matters for blending and for
  // imageRepresentation, which check for it themselves.
  if (!(texture->usage() & QRNTextureUsageShaderWrite))
    return refuse("%{public}s texture usage must include QRNTextureUsageShaderWrite.", kMethod);
  // Set by the format lookup below if the texture encodes sRGB on writing; usualColorSpace then
  // chooses a linear space.
  bool srgb = false;
  const VL::PixelFormat f = VLFormatFromVLQuarnTextureFormat(texture->pixelFormat(), &srgb);
  if (!f) return refuse("%{public}s unsupported QRNPixelFormat.", kMethod);
  const auto made = make<VLRenderDestination>(make<VL::RenderToQRNTexture>(texture, commands, f), texture->width(),
                                              texture->height(), f, usualColorSpace(f, srgb));
  made->flipped_ = false;
  return made;
}

// There is no texture yet, so the caller has to state size and format, and the type and usage that
// withQRNTexture checks can't be checked here. The provider is handed over without being called.
Ref<VLRenderDestination> VLRenderDestination::withWidth(size_t width, size_t height, uint32_t textureFormat,
                                                        const Ref<QRNCommandBuffer>& commands,
                                                        std::function<Ref<QRNTexture>()> provider) {
  constexpr const char* kMethod = "withWidth";
  if (!provider) return refuse("%{public}s requires a valid quarn texture provider block.", kMethod);
  if (!isPossible(width) || !isPossible(height))
    return refuse("%{public}s requires a valid width and height.", kMethod);
  bool srgb = false;
  const VL::PixelFormat f = VLFormatFromVLQuarnTextureFormat(textureFormat, &srgb);
  if (!f) return refuse("%{public}s unsupported QRNPixelFormat.", kMethod);
  return make<VLRenderDestination>(
      make<VL::RenderToQRNTextureProvider>(std::move(provider), commands, ISize{width, height}, textureFormat, f),
      width, height, f, usualColorSpace(f, srgb));
}

Ref<VLRenderDestination> VLRenderDestination::withGLTexture(uint32_t name, uint32_t target, size_t width,
                                                            size_t height) {
  constexpr const char* kMethod = "withGLTexture";
  if (!isPossible(width) || !isPossible(height))
    return refuse("%{public}s requires a valid width and height.", kMethod);
  if (!VL::check_gl_target(target, kMethod)) return nullptr;
  // The format of an OpenGL texture isn't known here and stays Nil. The alpha mode can't be
  // derived from it, so it is set outright below.
  const auto made = make<VLRenderDestination>(make<VL::RenderToGLTexture>(name, target, ISize{width, height}), width,
                                              height, VL::kVLFormatNil, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  made->alphaMode_ = Premultiplied;
  return made;
}

// Accepts null. The two types tested are those that can be cast to RenderToTexture; for all others
// the result is null, so callers can use this as a test.
static const VL::RenderToTexture* asTexture(const VL::RenderDestination* d) {
  const bool is = d && (d->type() == VL::Type::RenderToQRNTexture || d->type() == VL::Type::RenderToQRNTextureProvider);
  return is ? static_cast<const VL::RenderToTexture*>(d) : nullptr;
}

// Settings of destinations.

bool VLRenderDestination::_canHoldColorSpace(VL::PixelFormat f, const Ref<LXColorSpace>& space) {
  // Luminance formats need a monochrome space and all others an RGB one, including YCC formats and
  // the Nil of OpenGL textures.
  return LXColorSpaceSupportsOutput(space) &&
         LXColorSpaceGetModel(space) ==
             (VL::format_is_luminance(f) ? kLXColorSpaceModelMonochrome : kLXColorSpaceModelRGB);
}

Ref<LXColorSpace> VLRenderDestination::colorSpace() const { return destination_ ? destination_->colorspace : nullptr; }
void VLRenderDestination::setColorSpace(const Ref<LXColorSpace>& space) {
  if (!destination_ || space == destination_->colorspace) return;
  // Null is allowed and removes the colour space. A space that doesn't fit, such as a gray one for
  // an RGB format, is refused, and the old one stays.
  if (space && !_canHoldColorSpace(format_, space)) {
    refuse("%{public}s unsupported colorspace for this destination.", "setColorSpace");
    return;
  }
  destination_->colorspace = space;
}

// All threads share the object that stands for nil, so it is never changed.
void VLRenderDestination::set(bool& setting, bool on) {
  if (destination_) setting = on;
}

void VLRenderDestination::setAlphaMode(AlphaMode mode) {
  if (!destination_) return;
  // An enum can hold a number outside its names after a cast. Refusing those keeps the old mode
  // and also keeps the index into kAlphaModes in debugDescription within its three entries.
  if (mode >= NoAlpha && mode <= Unpremultiplied)
    alphaMode_ = mode;
  else
    refuse("%{public}s unsupported alpha mode.", "setAlphaMode");
}

void VLRenderDestination::setBlendKernel(const Ref<VLBlendKernel>& kernel) {
  if (!destination_) return;
  // Blending reads what the texture already holds, so it must allow reading. Only a texture given
  // directly can be checked now; one from a provider may not exist yet. A null kernel is accepted
  // and ends blending.
  if (kernel && destination_->type() == VL::Type::RenderToQRNTexture &&
      !(asTexture(destination_.get())->texture()->usage() & QRNTextureUsageShaderRead))
    refuse("%{public}s destination texture usage must include QRNTextureUsageShaderRead to support blending.",
           "setBlendKernel");
  else
    blendKernel_ = kernel;
}

uint32_t VLRenderDestination::ditherDepth() const {
  return static_cast<uint32_t>(VL::format_bits_per_component(format_));
}

std::string VLRenderDestination::label() const { return destination_ ? destination_->label : ""; }
void VLRenderDestination::setLabel(std::string_view label) {
  if (destination_) destination_->label = label;
}

// Tells the image how to read the stored pixels, using the settings that the render used to write
// them. Which source is taken depends on the kind of destination: a Quarn texture, an OpenGL
// texture, a surface, or else memory.
Ref<VLImage> VLRenderDestination::imageRepresentation() const {
  if (!destination_) return nullptr;
  Ref<BWDictionary> options = {{kVLImageFlipped, flipped_}};
  // A missing colour space is entered as BWNull instead of being left out, so the options say
  // outright that there is none.
  options->set(kVLImageColorSpace,
               colorSpace() ? Any(Ref<BWObject>(colorSpace())) : Any(Ref<BWObject>(BWNull::null())));
  // The entry is left out with NoAlpha, where the question of premultiplication doesn't arise.
  if (alphaMode_ != NoAlpha) options->set(kVLImagePremultiplied, alphaMode_ == Premultiplied);
  if (yccMatrix_) options->set(kVLImageYCCMatrix, yccMatrix_);
  // With NoAlpha, the values of the alpha channel are arbitrary, and colours aren't premultiplied. OpenGL textures,
  // whose format isn't known, may have such a channel.
  const bool alphaIsNone = alphaMode_ == NoAlpha && (VL::format_has_alpha(format_) || !format_);
  if (alphaIsNone) options->set(kAlphaSkip, true);
  Ref<VLImage> image;
  if (const VL::RenderToTexture* to = asTexture(destination_.get())) {
    // The image would read from the texture, so a texture that was made only for writing can't be
    // represented.
    if (!(to->texture()->usage() & QRNTextureUsageShaderRead))
      return refuse("Using a blend kernel is not supported for this VLRenderDestination%{public}s.",
                    " because the QRNTexture usage does not inlude QRNTextureUsageShaderRead");
    image = VLImage::imageWithQRNTexture(to->texture(), options);
  } else if (const auto* gl = object_cast<VL::RenderToGLTexture>(destination_.get())) {
    options->set(kVLImageTextureTarget, static_cast<uint32_t>(gl->texture.target));
    // Without a colour space, the texture holds linear values.
    options->set(kAsStored, static_cast<bool>(colorSpace()));
    image =
        VLImage::imageWithTexture(static_cast<uint32_t>(gl->texture.id), {double(width_), double(height_)}, options);
  } else if (surface_) {
    image = VLImage::imageWithPlexa(surface(), options);
  } else {
    // Reached only when the destination is neither a texture nor a surface, so it must be a
    // bitmap. That is the case for which withBitmapData stored bytesPerRow_.
    const size_t length = VL::buffer_size_for_format(format_, width_, height_, bytesPerRow_);
    image = VLImage::imageWithBitmapData(BWData::withBytes(destination_->pointer(), length), bytesPerRow_,
                                         {double(width_), double(height_)}, format_, options);
  }
  // Completes what kAlphaSkip begins: the arbitrary alpha from storage is replaced by one
  // throughout the extent, so the image is opaque.
  return alphaIsNone ? image->imageBySettingAlphaOneInExtent(image->extent()) : image;
}

std::string VLRenderDestination::description() const {
  if (!destination_) return BWObject::description();
  return bwFormat("<VLRenderDestination: %p%s format: %s size: %ux%u %s>", this,
                  label().empty() ? "" : " (" + label() + ")", VL::name_for_format(format_), width_, height_,
                  destination_->description());
}

std::string VLRenderDestination::debugDescription() const {
  if (!destination_) return BWObject::description();
  static constexpr const char* kAlphaModes[] = {"None", "Premultiplied", "Unpremultiplied"};
  std::string text = description() + "\n";
  const auto line = [&](const char* format, const auto& value) { text += "    " + bwFormat(format, value) + "\n"; };
  line("colorspace: %s", VL::description_cs(destination_->colorspace.get(), true));
  // The names must stay in the order of the AlphaMode values, because the mode is used directly as
  // the index.
  line("alphaMode: %s", kAlphaModes[alphaMode_]);
  // The blending space matters only with a kernel, so both lines are left out without one.
  if (blendKernel_) {
    line("blendKernel: %s", blendKernel_->description());
    line("blendsInDestinationColorSpace: %d", blendsInOwnSpace_);
  }
  line("flipped: %d", flipped_);
  line("dithered: %d", dithered_);
  line("clamped: %d", clamped_);
  // Every line was added with a line break at its end; the last one is removed.
  text.pop_back();
  return text;
}
