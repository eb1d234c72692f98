#pragma once
#include "Velorin/VLContext.h"

// Another name for those who make contexts that draw into a bitmap of the 2-D graphics layer: its
// contextWithLXContext() is that of VLContext, and gives a plain VLContext.
using VLLXContext = VLContext;
