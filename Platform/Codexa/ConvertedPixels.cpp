#include "Codexa/ConvertedPixels.h"

#include "Lattix/ForeignColors.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"

Ref<LXColorSpace> LXConvertStoredColors(const LXDecodedPixels& pixels, const LXFileInfo& info) {
  if (info.colors == LXStoredColors::GrayOrRGB) return info.colorSpace;
  const LXForeignColors colors = info.colors == LXStoredColors::Inks
                                     ? LXForeignColorsFromInks(info.colorSpace, pixels.width() * pixels.height())
                                     : LXForeignColorsFromLab(info.white);
  if (!colors.convert) return nullptr;
  work::forEach(pixels.height(), work::processorCount(),
                [&](size_t y) { colors.convert(reinterpret_cast<uint16_t*>(pixels.row(y)), pixels.width()); });
  return colors.rgb;
}
