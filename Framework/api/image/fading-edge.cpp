/*
 * Asks the recipe behind an image about its edge; a null image gives false or LXRectNull.
 */
#include "Velorin/image/fading-edge.h"

#include "image/image.h"

bool fadesAtEdge(const Ref<VLImage>& image) { return image && image->_internalRepresentation()->fades_at_edge(); }

LXRect extentBetweenPixels(const Ref<VLImage>& image) {
  return image ? image->_internalRepresentation()->extent() : LXRectNull;
}
