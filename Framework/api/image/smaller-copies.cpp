/*
 * Asks the image's recipe; nil gives false.
 */
#include "Velorin/image/smaller-copies.h"

#include "image/smaller-sources.h"

bool comesSmaller(const Ref<VLImage>& image) { return image && VL::comes_smaller(*image->_internalRepresentation()); }
