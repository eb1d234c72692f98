#pragma once
#include "Velorin/VLImage.h"

// Whether the image is a photo, possibly transformed, that isn't decoded yet. A render then decodes it only as large as
// it is drawn.
bool comesSmaller(const Ref<VLImage>&);
