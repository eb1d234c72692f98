#pragma once
#include "Velorin/VLContext.h"

// How many times brighter than white a picture in linear light gets, but for specks; 0 when the render fails.
float measuredHeadroom(VLContext&, const Ref<VLImage>&);
