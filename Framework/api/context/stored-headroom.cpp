#include "Velorin/context/stored-headroom.h"

#include <algorithm>

#include "Velorin/image/measured-headroom.h"
#include "image/image.h"

float storedHeadroom(VLContext& context, const Ref<VLImage>& image, const Ref<LXColorSpace>& space,
                     const Ref<VLImage>& stored) {
  const float known = image->contentHeadroom();
  if (!LXColorSpaceIsHDR(space)) return known;
  // A stored frame of a video gets the video's headroom, so that displays show both equally bright.
  const bool isFilm = image->_internalRepresentation()->bright_light().space;
  const float room = isFilm ? image->_light() : known;
  if (known > 0) return room;
  // If a step may have made the image brighter, its headroom is unknown and must be measured.
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearITUR_2020);
  return std::max(
      room, measuredHeadroom(context, (stored ? stored : image)->imageByColorMatchingWorkingSpaceToColorSpace(linear)));
}
