#pragma once
#include "Velorin/VLContext.h"

// How many times brighter than white the image is once it is stored in that space; 0 when that isn't known. What has
// been stored already saves making the image again to measure it.
float storedHeadroom(VLContext&, const Ref<VLImage>&, const Ref<LXColorSpace>&, const Ref<VLImage>& stored = nullptr);
