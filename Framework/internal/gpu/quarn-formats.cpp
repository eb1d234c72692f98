/*
 * Translates between pixel formats and the device's format numbers with one table, used in both
 * directions, and asks the device what it can do with a number. Going to the device, an unlisted
 * format gives 0; coming back, an unknown number gives kVLFormatNil.
 */
#include "gpu/quarn-formats.h"

#include <string_view>

using namespace VL;

namespace {

// kBoth: the pair also translates from the device's format. kHasSRGB: the next number is its sRGB variant. kIsSRGB: the
// format itself is encoded.
enum : uint8_t { kBoth = 1, kHasSRGB = 2, kIsSRGB = 4 };
struct FormatRow {
  PixelFormat format;
  uint32_t quarn;
  uint8_t flags;
};
// Numbers such as 240 stand for two formats, so these rows lack kBoth and are skipped on the way
// back. Among the rows with kBoth, no number occurs twice, sRGB variants included; a new row has
// to keep it so.
constexpr FormatRow kFormats[] = {
    {kVLFormatA8, 1, kBoth},
    {kVLFormatR8, 10, kBoth | kHasSRGB},
    {kVLFormatRG8, 30, kBoth | kHasSRGB},
    {kVLFormatRGBA8, 70, kBoth | kHasSRGB},
    {kVLFormatBGRA8, 80, kBoth | kHasSRGB},
    {kVLFormatR16, 20, kBoth},
    {kVLFormatRG16, 60, kBoth},
    {kVLFormatRGBA16, 110, kBoth},
    {kVLFormatRh, 25, kBoth},
    {kVLFormatRGh, 65, kBoth},
    {kVLFormatRGBAh, 115, kBoth},
    {kVLFormatRf, 55, kBoth},
    {kVLFormatRGf, 105, kBoth},
    {kVLFormatRGBAf, 125, kBoth},
    {kVLFormatA2BGR10, 90, kBoth},
    {kVLFormatA2RGB10, 94, kBoth},
    {kVLFormatARGB10WideLinear, 552, kBoth},
    {kVLFormatARGB10WideGamut, 553, kBoth | kIsSRGB},
    {kVLFormatRGB10WideLinear, 554, kBoth},
    {kVLFormatRGB10WideGamut, 555, kBoth | kIsSRGB},
    {kVLFormatR10, 576, 0},
    {kVLFormatRG10, 578, 0},
    {kVLFormatR12, 577, 0},
    {kVLFormatRG12, 579, 0},
    {kVLFormatR10p, 588, 0},
    {kVLFormatRG10p, 589, 0},
    {kVLFormatYCbYCr8f, 240, 0},
    {kVLFormatYCbYCr8, 240, 0},
    {kVLFormatCbYCrY8f, 241, 0},
    {kVLFormatCbYCrY8, 241, 0},
    {kVLFormatYCC420f, 540, 0},
    {kVLFormatYCC420v, 540, 0},
    {kVLFormatYCC422f, 541, 0},
    {kVLFormatYCC422v, 541, 0},
    {kVLFormatYCC444f, 542, 0},
    {kVLFormatYCC444v, 542, 0},
    {kVLFormatYCC422f10, 544, 0},
    {kVLFormatYCC422v10, 544, 0},
    {kVLFormatYCC444f10, 545, 0},
    {kVLFormatYCC444v10, 545, 0},
    {kVLFormatYCC420f10Packed, 546, 0},
    {kVLFormatYCC420v10Packed, 546, 0},
    {kVLFormatYCC422f10Packed, 547, 0},
    {kVLFormatYCC422v10Packed, 547, 0},
    {kVLFormatYCC444f10Packed, 548, 0},
    {kVLFormatYCC444v10Packed, 548, 0},
};

}  // namespace

// The condition adds 1 for the sRGB variant: kVLFormatRGBA8 gives 70 or 71. Where there is no
// variant, srgb is ignored, so kVLFormatR16 stays 20.
uint32_t VLQuarnFormatForFormat(PixelFormat f, bool srgb) {
  for (const FormatRow& row : kFormats)
    if (row.format == f) return row.quarn + (srgb && row.flags & kHasSRGB);
  return 0;
}

uint32_t VLQuarnFormatForSource(const TextureDescriptor& d) {
  // kUnderAlpha must be told apart first, because as a bool it would pass for ordinary sRGB. Only
  // two formats have such a variant.
  if (d.srgb != TextureDescriptor::kUnderAlpha) return VLQuarnFormatForFormat(d.format, d.srgb);
  return d.format == kVLFormatRGBA8   ? QRNPixelFormatRGBA8Unorm_sRGBUnderAlpha
         : d.format == kVLFormatBGRA8 ? QRNPixelFormatBGRA8Unorm_sRGBUnderAlpha
                                      : QRNPixelFormatInvalid;
}

PixelFormat VLFormatFromVLQuarnTextureFormat(uint32_t format, bool* srgb) {
  if (srgb) *srgb = false;
  for (const FormatRow& row : kFormats) {
    // 71 is one above the row with 70, so it gives kVLFormatRGBA8 with *srgb true. 553 matches its
    // row directly and is reported as sRGB because of kIsSRGB.
    const bool encoded = row.flags & kHasSRGB && format == row.quarn + 1;
    if (!(row.flags & kBoth) || (format != row.quarn && !encoded)) continue;
    if (srgb) *srgb = encoded || row.flags & kIsSRGB;
    return row.format;
  }
  return kVLFormatNil;
}

// Bit 1 of the flags stands for reading, bit 2 for writing. Without a device both answers are
// false.
bool formatIsReadable(const Ref<QRNDevice>& device, uint32_t format) {
  return device && QRNPixelFormatGetInfoForDevice(device.get(), format).flags & 1;
}
bool formatIsWritable(const Ref<QRNDevice>& device, uint32_t format) {
  return device && QRNPixelFormatGetInfoForDevice(device.get(), format).flags & 2;
}

const char* stringForQuarnTextureFormat(uint32_t format) {
  constexpr std::string_view kPrefix = "QRNPixelFormat";
  const char* name = QRNPixelFormatGetInfoForDevice(nullptr, format).name;
  // The result points into the device library's own string, past the prefix, so it mustn't be
  // freed.
  return name && std::string_view(name).size() > kPrefix.size() ? name + kPrefix.size() : "Unknown";
}
