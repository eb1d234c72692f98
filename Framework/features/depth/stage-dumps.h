#pragma once
#include "Velorin/VLImage.h"

// While "VL_SAVE_IMAGES" is set, renders a stage of the effect into a TIFF file of floats. Failures are silent.
void saveImage(const Ref<VLImage>&, std::string_view path, bool grey);
