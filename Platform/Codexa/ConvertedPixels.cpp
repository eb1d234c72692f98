#include "Codexa/ConvertedPixels.h"

#include "Lattix/ForeignColors.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"

// Without a profile each ink takes its share of sRGB's light away.
static void convertPlainInks(uint16_t* p, size_t count) {
  for (const uint16_t* end = p + 4 * count; p != end; p += 4)
    for (int c = 0; c < 3; c++) p[c] = static_cast<uint16_t>((0xffffu - p[c]) * (0xffffu - p[3]) / 0xffffu);
}

Ref<LXColorSpace> LXConvertStoredColors(const LXDecodedPixels& pixels, const LXFileInfo& info) {
  if (info.colors == LXStoredColors::GrayOrRGB) return info.colorSpace;
  auto space = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2020);  // print has colours that sRGB lacks
  const bool inks = info.colors == LXStoredColors::Inks;
  LXForeignConversion convert = inks ? LXConversionFromInks(info.colorSpace, space) : LXConversionFromLab(space);
  if (!convert && !inks) return nullptr;
  if (!convert) convert = convertPlainInks, space = LXUntaggedColorSpace(false);
  work::forEach(pixels.height(), work::processorCount(),
                [&](size_t y) { convert(reinterpret_cast<uint16_t*>(pixels.row(y)), pixels.width()); });
  return space;
}
