/*
 * Converts decoded CMYK or L*a*b* rows to RGB where they lie, with one converter for all rows,
 * which may run in parallel since no row touches another.
 */
#include "Codexa/ConvertedPixels.h"

#include "Lattix/Color/ForeignColors.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"

static LXForeignColors foreignColorsOf(const LXFileInfo& info, size_t pixels) {
  return info.colors == LXStoredColors::Inks ? LXForeignColorsFromInks(info.colorSpace, pixels)
                                             : LXForeignColorsFromLab(info.white);
}

Ref<LXColorSpace> LXSpaceOfDecodedPixels(const LXFileInfo& info) {
  // Only the resulting space is wanted here and no pixel is converted, so a count of 1 will do.
  return info.colors == LXStoredColors::GrayOrRGB ? info.colorSpace : foreignColorsOf(info, 1).rgb;
}

Ref<LXColorSpace> LXConvertStoredColors(const LXDecodedPixels& pixels, const LXFileInfo& info) {
  if (info.colors == LXStoredColors::GrayOrRGB) return info.colorSpace;
  const LXForeignColors colors = foreignColorsOf(info, pixels.width() * pixels.height());
  if (!colors.convert) return nullptr;
  work::forEach(pixels.height(), work::processorCount(),
                [&](size_t y) { colors.convert(reinterpret_cast<uint16_t*>(pixels.row(y)), pixels.width()); });
  return colors.rgb;
}
