// The OpenGL backend, for those who make contexts.
#pragma once
#include "Basework/Dictionary.h"
#include "WrapGL/Context.h"
#include "device/context.h"

bool canUseOpenGL();  // loads the driver

// With or without a context of the client's. None for options or a context that won't do.
Ref<VL::Context> openGLContext(const Ref<LXLContext>&, const Ref<LXLPixelFormat>&, const BWDictionary& options,
                               const char* method);
