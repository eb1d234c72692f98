#pragma once
#include "Velorin/VLImage.h"

// While "VL_SAVE_IMAGES" is set, these functions write a stage of the effect into a TIFF file of floats: an image, or a
// map, which has a single channel. Nothing tells whether the file could be written.
void saveImage(const Ref<VLImage>&, std::string_view path);
void saveMap(const Ref<VLImage>&, std::string_view path);
