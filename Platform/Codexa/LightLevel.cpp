#include "Codexa/LightLevel.h"

#include <algorithm>

#include "Lattix/Color/FilmLight.h"

// Whether a file's light level is plausible. Some programs always write the curve's maximum, others the reference white
// with some average. Too low a value clips the highlights, which is worse than a white that is a little too dark.
static bool isBelievable(const LXLightLevel& level, const Ref<LXColorSpace>& space) {
  const double most = LXColorSpaceIsPQBased(space) ? kLXPQPeak : kLXHLGPeak;
  return level.brightest < most && level.mean <= level.brightest &&
         (level.brightest > kLXFilmWhite || (level.brightest == kLXFilmWhite && level.mean == 0));
}

Ref<LXImage> LXImageWithLightLevel(const Ref<LXImage>& image, const LXLightLevel& level) {
  if (!image || !LXColorSpaceIsHDR(image->colorSpace()) || !isBelievable(level, image->colorSpace())) return image;
  return LXImageCreateCopyWithHeadroom(image, static_cast<float>(level.brightest / kLXFilmWhite));
}

LXLightLevel LXLightLevelForFile(const Ref<LXImage>& image) {
  if (!LXColorSpaceIsHDR(image->colorSpace())) return {};
  return {std::min(double{LXImageGetHeadroomInfo(image).value_or(0)} * kLXFilmWhite, kLXPQPeak)};
}
