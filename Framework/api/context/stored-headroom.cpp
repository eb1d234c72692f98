#include "Velorin/context/stored-headroom.h"

#include "Velorin/image/measured-headroom.h"
#include "image/image.h"

float storedHeadroom(VLContext& context, const Ref<VLImage>& image, const Ref<LXColorSpace>& space,
                     const Ref<VLImage>& stored) {
  if (!LXColorSpaceIsHDR(space)) return image->contentHeadroom();
  // Displays make as much room for what is stored of a film as for the film itself.
  const bool isFilm = image->_internalRepresentation()->bright_light().space;
  if (const float known = isFilm ? image->_light() : image->contentHeadroom(); known > 0) return known;
  // They compress what is stored with PQ or HLG, unless it says that nothing in it is brighter than white. So where the
  // image itself doesn't know, as one that is laid over another, its pixels are asked.
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearITUR_2020);
  return measuredHeadroom(context, (stored ? stored : image)->imageByColorMatchingWorkingSpaceToColorSpace(linear));
}
