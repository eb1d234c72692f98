#pragma once
#include "Velorin/VLContext.h"

// Measures the peak brightness of an image in linear light, relative to white and without specks. 0 if the render
// fails.
float measuredHeadroom(VLContext&, const Ref<VLImage>&);
