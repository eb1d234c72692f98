#include "Velorin/context/stored-headroom.h"

#include <algorithm>

#include "Velorin/image/measured-headroom.h"
#include "image/image.h"

float storedHeadroom(VLContext& context, const Ref<VLImage>& image, const Ref<LXColorSpace>& space,
                     const Ref<VLImage>& stored) {
  const float known = image->contentHeadroom();
  if (!LXColorSpaceIsHDR(space)) return known;
  // Displays make as much room for what is stored of a film as for the film itself.
  const bool isFilm = image->_internalRepresentation()->bright_light().space;
  const float room = isFilm ? image->_light() : known;
  if (known > 0) return room;
  // After steps that may have made it brighter, only the pixels tell.
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearITUR_2020);
  return std::max(
      room, measuredHeadroom(context, (stored ? stored : image)->imageByColorMatchingWorkingSpaceToColorSpace(linear)));
}
