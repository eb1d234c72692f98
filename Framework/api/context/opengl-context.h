// Makes contexts that render with OpenGL.
#pragma once
#include "Basework/Dictionary.h"
#include "WrapGL/Context.h"
#include "device/context.h"

bool canUseOpenGL();  // loads the driver to find out

// Makes a context with or without one of the application's. Nil if the options or that context aren't supported.
Ref<VL::Context> openGLContext(const Ref<LXLContext>&, const Ref<LXLPixelFormat>&, const BWDictionary& options,
                               const char* method);
