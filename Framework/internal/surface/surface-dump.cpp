/*
 * Writes the top left part of a surface to a file in one of three ways: as an encoded image, as
 * the bare bytes of its planes, or as a header with the rows of a texture. Each way first gathers
 * the whole file in memory and then hands it to `writePrivately`, so a surface that can't be
 * locked leads to no write. The raw ways read the planes through the read-only block, while the
 * image goes through `SurfaceCreateLXImage`.
 */
#include "surface/surface-dump.h"

#include <algorithm>

#include "Codexa/ImageDestination.h"
#include "Plexa/Layout.h"
#include "Quarn/Types.h"
#include "core/private-file.h"
#include "surface/planes.h"
#include "surface/surface-image.h"

namespace {

// The limit is applied as a double, before the conversion, so a huge or infinite crop gives the
// full size. Fractions are dropped, 2.7 giving 2, and anything below 1, or NaN, gives 0.
uint64_t cropped(uint64_t size, double crop) {
  return crop >= 1 ? static_cast<uint64_t>(std::min(static_cast<double>(size), crop)) : 0;
}

// Formats that `SurfaceCroppedWriteBqrnToFile` accepts, with the texture format that goes into the
// header.
constexpr struct {
  uint32_t code;
  QRNPixelFormat format;
} textures[] = {
    {'L008', QRNPixelFormatA8Unorm},     {'1C08', QRNPixelFormatR8Unorm},     {'1C16', QRNPixelFormatR16Unorm},
    {'1C0h', QRNPixelFormatR16Float},    {'2C08', QRNPixelFormatRG8Unorm},    {'1C0f', QRNPixelFormatR32Float},
    {'2C16', QRNPixelFormatRG16Unorm},   {'2C0h', QRNPixelFormatRG16Float},   {'RGBA', QRNPixelFormatRGBA8Unorm},
    {'BGRA', QRNPixelFormatBGRA8Unorm},  {'2C0f', QRNPixelFormatRG32Float},   {'l64r', QRNPixelFormatRGBA16Unorm},
    {'RGhA', QRNPixelFormatRGBA16Float}, {'RGfA', QRNPixelFormatRGBA32Float},
};

}  // namespace

bool WriteLXImageToFile(const Ref<LXImage>& image, const std::string& path) {
  const auto names = [&](const char* ending) { return path.find(ending) != std::string::npos; };
  const auto file = LXImageDestinationCreate(names(".jpg")   ? "public.jpeg"
                                             : names(".png") ? "public.png"
                                                             : "public.tiff");
  if (!image || !file) return false;
  LXImageDestinationAddImage(file, image, nullptr);
  return VL::writePrivately(LXImageDestinationFinalize(file)->text(), path);
}

bool SurfaceCroppedWriteToFile(const Ref<Plexa>& surface, const Ref<LXColorSpace>& space, const std::string& path,
                               double width, double height) {
  const auto image = SurfaceCreateLXImage(surface, space);
  // A format that can't be shown gives no image and so false. A null result of the crop is caught
  // in `WriteLXImageToFile`.
  return image && WriteLXImageToFile(LXImageCreateWithImageInRect(image, {0, 0, width, height}), path);
}

bool SurfaceCroppedWriteRawToFile(const Ref<Plexa>& surface, const char* path, double width, double height) {
  const uint32_t code = PlexaGetPixelFormat(surface);
  std::string pixels;
  const auto status = SurfaceApplyPlaneReadOnlyBlock(surface, [&](const uint8_t* row, size_t plane, uint64_t w,
                                                                  uint64_t h, uint64_t bytesPerRow) {
    // The bytes that the pixels need, without padding, and never more than the row has.
    const uint64_t bytes = std::min(bytesPerRow, min_bytes_per_row(format_for_plane(code, plane), cropped(w, width)));
    for (uint64_t rows = cropped(h, height); rows; rows--, row += bytesPerRow) pixels.append(row, row + bytes);
  });
  return !status && VL::writePrivately(pixels, path);
}

bool SurfaceCroppedWriteBqrnToFile(const Ref<Plexa>& surface, const char* path, double cropWidth, double cropHeight) {
  const uint32_t code = PlexaGetPixelFormat(surface);
  const auto* texture = std::find_if(std::begin(textures), std::end(textures), [&](auto& t) { return t.code == code; });
  const auto width = static_cast<uint32_t>(cropped(PlexaGetWidth(surface), cropWidth));
  const auto height = static_cast<uint32_t>(cropped(PlexaGetHeight(surface), cropHeight));
  // Checked before anything is read, since the header needs a known format and a size that isn't
  // zero.
  if (texture == std::end(textures) || !width || !height) return false;
  const uint64_t bytesPerRow = PlexaGetBytesPerRow(surface);
  // The width is the cropped one but the row length is the surface's own, because rows are written
  // whole. A reader must use both to skip what was cropped.
  const uint32_t header[] = {
      'NRQB', 2, 2, 48, 2, width, height, 1, 1, texture->format, static_cast<uint32_t>(bytesPerRow), code};
  static_assert(sizeof header == 48);
  std::string file(reinterpret_cast<const char*>(header), sizeof header);
  const auto status =
      SurfaceApplyPlaneReadOnlyBlock(surface, [&](const uint8_t* base, size_t, uint64_t, uint64_t, uint64_t) {
        // Wrapped memory may end with the last pixel, before the end of its row.
        file.append(base, base + std::min(bytesPerRow * height, PlexaGetAllocSize(surface)));
      });
  return !status && VL::writePrivately(file, path);
}
