#pragma once
#include "Velorin/VLImage.h"

// Whether it is a photo that isn't decoded yet, however it lies, and is then decoded as small as it is drawn.
bool comesSmaller(const Ref<VLImage>&);
