/*
 * Maps a surface's own pixel type to a PixelFormat, then switches to the opaque counterpart only
 * if one exists and the surface's alpha-is-opaque value matches yes.
 */
#include "Basework/Number.h"
#include "format/pixel-format-type.h"
#include "format/platform-format.h"

namespace VL {

PixelFormat format_from_Plexa_ignore_values(const Ref<Plexa>& surface) {
  return format_from_PixelFormatType(PlexaGetPixelFormat(surface));
}

PixelFormat format_from_Plexa(const Ref<Plexa>& surface) {
  const PixelFormat f = format_from_Plexa_ignore_values(surface), opaque = format_with_x_for_format(f);
  return opaque != f && PlexaCopyValue(surface, kPlexaAlphaIsOpaque) == Ref<BWObject>(BWNumber::yes()) ? opaque : f;
}

}  // namespace VL
