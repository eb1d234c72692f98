// Where the pixels of a map or an aerial photo lie on the earth, as GeoTIFF files tell it. For this layer.
#pragma once
#include "Codexa/Metadata/ExifBlock.h"
#include "Lattix/Geometry.h"

// For a picture whose pixels are so many of the old ones wide and high, the first of which began at that place.
void LXMoveOnMap(LXTagDirectory& main, LXPoint first, LXSize pixel);
void LXForgetPlaceOnMap(LXTagDirectory& main);
