// Images from surfaces, video buffers and memory.
#include <cmath>
#include <cstring>

#include "Basework/Null.h"
#include "Dequel/TextureBuffer.h"
#include "Pixway/Half.h"
#include "Plexa/Keeping.h"
#include "Plexa/SurfaceLock.h"
#include "Velorin/image/leaf-options.h"
#include "color/color-tags.h"
#include "core/host.h"
#include "core/settings.h"
#include "format/pixel-format-type.h"
#include "format/platform-format.h"
#include "image/pixel-images.h"
#include "image/source-images.h"
#include "surface/surface.h"

using enum VL::AlphaMode;

Ref<VLImage> VLImage::imageWithPlexa(const Ref<Plexa>& surface, const Ref<BWDictionary>& options) {
  return _withPlexa(surface, options, nullptr);
}

// Ignores its arguments; callers get a logged refusal.
Ref<VLImage> VLImage::imageWithPlexa(const Ref<Plexa>&, size_t, VLFormat, const Ref<BWDictionary>&) {
  return refuse("%{public}s is no longer supported.", "-[VLImage initWithPlexa:plane:format:options:]");
}

// Later tests override earlier ones: first the format, then the options for premultiplied alpha,
// then skipped alpha, and at last opaque, which also holds for every YCC format.
static VL::AlphaMode surfaceAlpha(VL::PixelFormat format, const BWDictionary* options, bool clearEdges) {
  // Unpremultiplied formats must be asked for first, since they have alpha too and the second test
  // would take them.
  VL::AlphaMode mode = VL::format_has_unpremul_alpha(format) ? Unpremultiplied
                       : VL::format_has_alpha(format)        ? Premultiplied
                       : VL::format_has_x(format)            ? Ignored
                                                             : Opaque;
  // Asks twice with opposite defaults to tell a missing option from a given one. An explicit false
  // fails the first call, an explicit true passes the second, and a missing option changes
  // nothing, so the format decides.
  if (!optionBool(options, {kVLImagePremultiplied, kVLImagePremultiplied_Pell}, true))
    mode = Unpremultiplied;
  else if (optionBool(options, {kVLImagePremultiplied, kVLImagePremultiplied_Pell}, false))
    mode = Premultiplied;
  if (optionBool(options, {kAlphaSkip}, false)) mode = Ignored;
  if (optionBool(options, {kVLImageAlphaOne}, false) || VL::format_is_ycc(format)) mode = Opaque;
  return alphaMode(mode, clearEdges);
}

// Interleaves separate planes for red, green and blue into the tiles that a render asks for, since no render node reads
// such planes.
static void copyPlanes(const Ref<Plexa>& surface, bool floats, void* memory, size_t rowBytes, size_t x, size_t y,
                       size_t width, size_t height) {
  // The target has four half floats per pixel, as in kVLFormatRGBAh, which _withPlexa() declares
  // for this block.
  const auto row = [&](size_t r) { return reinterpret_cast<uint16_t*>(static_cast<uint8_t*>(memory) + r * rowBytes); };
  // Sets every channel to one. Alpha keeps this value, as the planes fill only the first three
  // channels, and so does the colour of a plane that has no address.
  for (size_t r = 0; r < height; ++r) std::fill_n(row(r), width * 4, kPixwayHalfOne);
  // Held until the function returns, so the addresses are fetched and the three planes read under
  // one lock.
  const SurfaceLock lock(surface, kPlexaLockReadOnly);
  for (size_t p = 0; p < 3; ++p) {
    const auto* plane = static_cast<const uint8_t*>(PlexaGetBaseAddressOfPlane(surface, p));
    const PlexaPlane& layout = PlexaGetPlane(surface, p);
    for (size_t r = 0; plane && r < height; ++r) {
      // The origin of the tile counts in the surface only; the target memory starts with the
      // tile's first pixel.
      const uint8_t* from = plane + (y + r) * layout.bytesPerRow;
      for (size_t i = 0; i < width; ++i) {
        float value;
        uint16_t half;
        if (floats) {
          // Copying bytes makes no demand on the alignment of the plane's memory.
          std::memcpy(&value, from + (x + i) * sizeof value, sizeof value);
          half = PixwayHalfFromFloat(value);
        } else {
          std::memcpy(&half, from + (x + i) * sizeof half, sizeof half);
        }
        // Planes 0, 1 and 2 become red, green and blue. Pixel 2 of plane 1, for example, goes to
        // index 9 of the row.
        row(r)[i * 4 + p] = half;
      }
    }
  }
}

// Both have three planes: copyPlanes() reads 32-bit floats for 'rg3f' and half floats for 'rg3h'.
static bool isInThreePlanes(uint32_t code) { return code == 'rg3h' || code == 'rg3f'; }
// Shared by the entries for surfaces, pixel buffers and bitmaps, so what one of the latter two
// lets through isn't refused by _withPlexa() for its format.
static bool isReadable(uint32_t code) { return isInThreePlanes(code) || VL::PixelFormatType_is_source_supported(code); }

// Returns the name of a surface's format. Some codes are small numbers, the others four characters.
static std::string nameOfCode(uint32_t code) {
  // Code 40 becomes "40", and 0x42475241 becomes "BGRA", with the highest byte first.
  if (code < 41) return std::to_string(code);
  return {static_cast<char>(code >> 24), static_cast<char>(code >> 16), static_cast<char>(code >> 8),
          static_cast<char>(code)};
}

// Takes one of two ways: surfaces with three separate planes become provider images filled by
// copyPlanes(), and the others become leaves that refer to the surface itself.
Ref<VLImage> VLImage::_withPlexa(const Ref<Plexa>& surface, const Ref<BWDictionary>& options,
                                 const Ref<BWObject>& owner) {
  if (!surface) return nullptr;
  const uint32_t code = PlexaGetPixelFormat(surface);
  const size_t width = PlexaGetWidth(surface), height = PlexaGetHeight(surface);
  // Stands in if the options don't settle the colour space. A surface without one counts as device
  // RGB.
  const auto ownSpace = [&] {
    const auto space = CopySurfaceColorSpace(surface);
    return space ? space : LXColorSpaceCreateDeviceRGB();
  };

  if (!isReadable(code))
    return refuse("[VLImage initWithPlexa:options:] failed because surface format was %{public}s.", nameOfCode(code));
  LeafOptions o(options.get(), "initWithPlexa:options:");
  // The headroom from the options wins. That of the surface counts only if the options left it at
  // 0 and it is at least 1.
  if (const float own = PlexaCopyValue(surface, kPlexaContentHeadroom)->floatValue(); o.headroom == 0 && own >= 1)
    o.headroom = own;
  // Comes after the headroom is settled, as o goes along to providedImage(), which works out the
  // alpha mode itself.
  if (isInThreePlanes(code)) {
    // copyPlanes() asks for planes 0 to 2 without checking their number.
    if (PlexaGetPlaneCount(surface) < 3) return nullptr;
    // Holds the surface, whose pixels are read when a render asks for a tile and not now.
    const auto block = [surface, code](void* memory, size_t rowBytes, size_t x, size_t y, size_t w, size_t h) {
      copyPlanes(surface, code == 'rg3f', memory, rowBytes, x, y, w, h);
    };
    return providedImage(block, {width, height}, kVLFormatRGBAh, matchingSpace(options.get(), ownSpace), options, o);
  }

  VL::PixelFormat format = VL::format_from_Plexa(surface);
  // Reads the same bits as another format, so both must take equally many bits per pixel.
  // imageWithBitmapData() uses this where no surface code matches its format exactly.
  if (const auto given = (*options)[kSurfaceFormat]) {
    const auto asked = static_cast<VL::PixelFormat>(given->integerValue());
    if (VL::format_bits_per_pixel(asked) != VL::format_bits_per_pixel(format))
      return refuse(
          "[VLImage initWithPlexa:options:] kVLImageSurfaceFormat option value is not compatable with actual format of "
          "surface.");
    format = asked;
  }

  const auto space = matchingSpace(options.get(), ownSpace);
  // Has to follow the change of format above, since the alpha mode depends on the format that is
  // finally used.
  o.modes.alpha = surfaceAlpha(format, options.get(), o.clearEdges);
  auto leaf = make<VL::SurfaceImage>(surface, o.digest, VL::format_for_codes_of(space, format), o.headroom,
                                     (*options)[kVLImageYCCMatrix]->intValue(), o.properties, o.modes);
  if (owner) leaf->set_owner(owner);
  return finishedLeaf(VL::with_codes_for(space, leaf, VL::Curve::Encode, format), {width, height}, space, o);
}

// Translates what the buffer says about its pixels into options and leaves the rest to
// _withPlexa(). The caller's own options, without these additions, go to withOriginal().
Ref<VLImage> VLImage::imageWithDQPixelBuffer(const Ref<DQPixelBuffer>& buffer, const Ref<BWDictionary>& options) {
  constexpr const char* kMethod = "-[VLImage initWithDQPixelBuffer:options:]";
  const auto& surface = buffer->plexa();
  if (!surface) return refuse("%{public}s failed because the buffer is nil.", kMethod);
  // _withPlexa() makes the same test, but its message would name another method than the one that
  // was called.
  if (const uint32_t code = PlexaGetPixelFormat(surface); !isReadable(code))
    return refuse("%{public}s failed because its pixel format %{public}s is not supported.", kMethod, nameOfCode(code));
  const auto own = editableOptions(options);
  // A matrix of 0 counts as none. Any other replaces the one that the caller gave, as do the alpha
  // settings below.
  if (const int32_t matrix = SurfaceGetYCCMatrix(surface)) own->set(kVLImageYCCMatrix, matrix);
  const auto mode = as<BWString>(buffer->attachment(kDQImageBufferAlphaChannelModeKey));
  if (mode->str() == kDQImageBufferAlphaChannelMode_StraightAlpha) own->set(kVLImagePremultiplied, false);
  // Leads to ignored alpha in surfaceAlpha(), where it overrides the setting for straight alpha
  // above.
  if (buffer->attachment(kDQImageBufferAlphaChannelIsOpaque) == BWNumber::yes()) own->set(kAlphaSkip, true);
  return withOriginal(_withPlexa(surface, own, buffer), buffer, options.get());
}

// Picks the factory by the class of the buffer.
Ref<VLImage> VLImage::imageWithDQImageBuffer(const Ref<BWObject>& buffer, const Ref<BWDictionary>& options) {
  constexpr const char* kMethod = "-[VLImage initWithDQImageBuffer:options:]";
  if (!buffer) return refuse("%{public}s failed because the buffer is nil.", kMethod);
  if (const auto pixels = as<DQPixelBuffer>(buffer)) return imageWithDQPixelBuffer(pixels, options);
  if (const auto frame = as<DQQuarnTexture>(buffer)) return imageWithQRNTexture(frame->texture(), options);
  // On hosts other than the desktop, such a texture goes on to the refusal at the end.
  if (const auto frame = as<DQOpenGLTexture>(buffer); frame && VL::host().desktop) {
    const auto all = editableOptions(options);
    // imageWithTexture() has no parameter for the target, so it travels in the options.
    all->set(kVLImageTextureTarget, frame->target);
    return imageWithTexture(frame->name, frame->size, frame->flipped, all);
  }
  return refuse("%{public}s failed because the type of buffer is not yet supported.", kMethod);
}

Ref<DQPixelBuffer> VLImage::pixelBuffer() const {
  // Null also if the image's base object isn't a pixel buffer.
  return image_ ? Ref<DQPixelBuffer>(bwCast<DQPixelBuffer>(image_->base_obj())) : nullptr;
}

// Whether the data is large enough, computed without overflow. The last row needs no padding, as it may end a larger
// image.
static bool holds(const Ref<BWData>& data, size_t bytesPerRow, size_t rows, size_t pixelsOfRow) {
  // Rows must be at least 1. A result above 0 also means that bytesPerRow isn't 0, so the division
  // below is valid. With 100 bytes per row, of which pixels take 80, three rows need 280 bytes:
  // (280 - 80) / 100 is 2, while 279 bytes give 1 and fail.
  const size_t last = std::min(pixelsOfRow, bytesPerRow);
  return last && last <= data->length() && rows - 1 <= (data->length() - last) / bytesPerRow;
}

// Returns a surface over the data's memory, or over a copy if that isn't aligned as surfaces are. Nil if no surface has
// such pixels.
static Ref<Plexa> surfaceOver(Ref<BWData> data, size_t width, size_t height, size_t bytesPerRow, uint32_t code) {
  constexpr size_t kAlignment = 16;
  if (reinterpret_cast<uintptr_t>(data->bytes()) % kAlignment) {
    uint8_t* bytes = nullptr;
    const auto copy = BWData::withLength(data->length(), &bytes);
    // The caller then falls back to copying rows on demand, which needs no second copy of the
    // data.
    if (!copy) return nullptr;
    std::memcpy(bytes, data->bytes(), data->length());
    // From here on, both the surface and the reference it keeps must mean the copy, not the
    // caller's data.
    data = copy;
  }
  auto surface = CreateSurfaceWrapped(width, height, code, bytesPerRow, const_cast<uint8_t*>(data->bytes()));
  // The surface merely points to the bytes. Tying the data to it keeps them in memory for as long
  // as the surface exists.
  if (surface) PlexaKeep(surface, std::make_shared<const Ref<BWData>>(data));
  return surface;
}

// Makes an image that copies the rows that a render asks for. The default colour space is that of a surface without
// one.
static Ref<VLImage> providedBitmap(const Ref<BWData>& data, size_t bytesPerRow, LXSize size, VL::PixelFormat format,
                                   uint32_t surfaceCode, const Ref<BWDictionary>& options) {
  // Cuts fractions, while the caller rounds up for its check of the data. A width of 10.5 is
  // checked as 11 and delivered as 10, so the copies stay within the checked rows. A side below 1
  // gives null.
  const auto width = static_cast<size_t>(size.width), height = static_cast<size_t>(size.height);
  if (!width || !height) return nullptr;
  // Needed in addition to holds(), which cuts the pixels of a row to bytesPerRow and so accepts
  // rows that are too short.
  if (VL::format_bytes_per_row(format, width) > bytesPerRow)
    return refuse("[VLImage initWithBitmapData:] failed because bytesPerRow was less than the pixels of a row take.");
  const auto pixel = static_cast<size_t>(VL::format_bytes_per_pixel(format));
  LeafOptions o(options.get(), "initWithBitmapData:");
  // A bare pointer, which stays valid because the block below captures the data by value.
  o.memory = {data->bytes(), data->length(), bytesPerRow, pixel};
  // The surface of 1 by 1 pixel is made just to ask for the colour space that goes with such a
  // code.
  return providedImage(
      [=](void* memory, size_t rowBytes, size_t x, size_t y, size_t w, size_t h) {
        // Goes row by row because the target's rows and the data's may differ in length. With 4
        // bytes per pixel and 400 per row, a tile at 10,2 starts at byte 2 * 400 + 10 * 4 = 840.
        for (size_t r = 0; r < h; ++r)
          std::memcpy(static_cast<uint8_t*>(memory) + r * rowBytes, data->bytes() + (y + r) * bytesPerRow + x * pixel,
                      w * pixel);
      },
      {width, height}, format,
      matchingSpace(options.get(), [&] { return CopySurfaceColorSpace(CreateSurface(1, 1, 0, surfaceCode, false)); }),
      options, o);
}

// Prefers a surface over the data's memory and otherwise delivers the rows by a block. Both ways
// rely on the check of the length made here.
Ref<VLImage> VLImage::imageWithBitmapData(const Ref<BWData>& data, size_t bytesPerRow, LXSize size, VLFormat code,
                                          const Ref<BWDictionary>& options) {
  constexpr double kLargest = UINT32_MAX;
  constexpr int32_t kMostSurfaces = 257;  // with more surfaces, pixels are copied when a render needs them
  // Written as a negated condition so that NaN, for which each comparison is false, is turned away
  // too.
  if (!(size.width > 0 && size.width <= kLargest && size.height > 0 && size.height <= kLargest) || !data->length())
    return nullptr;
  // A partly covered column or row needs its full pixels in the data, so the check counts it as a
  // whole one.
  const auto width = static_cast<size_t>(std::ceil(size.width)), height = static_cast<size_t>(std::ceil(size.height));
  const VL::PixelFormat format =
      VL::format_modernize(code, "-[VLImage initWithBitmapData:bytesPerRow:size:format:options:]");
  if (!VL::format_is_supported_source_bitmap(format))
    return refuse("[VLImage initWithBitmapData:] failed because the format '%{public}s' is not supported.",
                  VL::name_for_format(format));
  // Has to come before both ways below, as neither compares the data's length with the size again.
  if (!holds(data, bytesPerRow, height, VL::format_bytes_per_row(format, width)))
    return refuse("[VLImage initWithBitmapData:] failed because data length was less than height times bytesPerRow.");

  const uint32_t exact = VL::PixelFormatType_from_format(format);
  const uint32_t nearest = VL::PixelFormatType_approx_from_format(format);
  // A format that a provider can't deliver has to be wrapped whatever the setting and the number
  // of surfaces. For the others, wrapping stops once 257 surface images are alive.
  const bool wraps = !VL::format_is_supported_source_provider(format) ||
                     (VL_PLEXA_WRAPPING(1) && VL::Object::liveCount(VL::Type::SurfaceImage) < kMostSurfaces);
  if (wraps && bytesPerRow % 4 == 0 && isReadable(nearest)) {
    // If no surface can be made, the rows are copied on demand instead.
    if (const auto surface = surfaceOver(data, width, height, bytesPerRow, nearest)) {
      Ref<BWDictionary> o = options;
      // The surface carries the nearest code, and the option tells _withPlexa() which format the
      // bits really have. The options are copied first, so the caller's dictionary stays as it
      // was.
      if (exact != nearest) {
        o = o ? as<BWDictionary>(o->copy()) : make<BWDictionary>();
        o->set(kSurfaceFormat, format);
      }
      return _withPlexa(surface, o, nullptr);
    }
  }
  return providedBitmap(data, bytesPerRow, size, format, nearest, options);
}

// A null space is passed as BWNull, which switches colour matching off. Leaving the entry out
// would select the default colour space instead.
Ref<VLImage> VLImage::imageWithBitmapData(const Ref<BWData>& data, size_t bytesPerRow, LXSize size, VLFormat format,
                                          const Ref<LXColorSpace>& space) {
  return imageWithBitmapData(data, bytesPerRow, size, format,
                             BWDictionary::of({{kVLImageColorSpace, space ? Any(space) : Any(BWNull::null())}}));
}
