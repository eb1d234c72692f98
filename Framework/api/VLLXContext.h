#pragma once
#include "Velorin/VLContext.h"

// Another name of VLContext, for contexts that draw into a bitmap of the 2-D graphics layer: see
// contextWithLXContext().
using VLLXContext = VLContext;
