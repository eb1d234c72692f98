#pragma once
#include "Velorin/VLImage.h"

// While "VL_SAVE_IMAGES" is set, these render a stage of the effect into a TIFF file of floats: a picture, or a map,
// which has red alone. Failures are silent.
void saveImage(const Ref<VLImage>&, std::string_view path);
void saveMap(const Ref<VLImage>&, std::string_view path);
