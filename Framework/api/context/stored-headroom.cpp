#include "Velorin/context/stored-headroom.h"

#include "Velorin/image/measured-headroom.h"
#include "image/image.h"

float storedHeadroom(VLContext& context, const Ref<VLImage>& image, const Ref<LXColorSpace>& space,
                     const Ref<VLImage>& stored) {
  if (!LXColorSpaceIsHDR(space)) return image->contentHeadroom();
  // A stored HDR image is tone mapped like the image itself, so it has the same peak.
  const bool isFilm = image->_internalRepresentation()->bright_light().space;
  if (const float known = isFilm ? image->_light() : image->contentHeadroom(); known > 0) return known;
  // Displays tone map any image with PQ or HLG, unless it states that nothing is brighter than white. So if the peak
  // isn't known, as for composites, the pixels are measured.
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearITUR_2020);
  return measuredHeadroom(context, (stored ? stored : image)->imageByColorMatchingWorkingSpaceToColorSpace(linear));
}
