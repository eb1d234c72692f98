// What a client's context draws into at the moment. Asking changes nothing in that context.
#pragma once
#include <optional>

#include "WrapGL/Context.h"
#include "format/pixel-format.h"

namespace VL {

struct GLDrawable {
  PixelFormat format = kVLFormatRGBA8;  // the nearest of RGBA8, RGBAh and RGBAf
  bool srgb = false;                    // OpenGL encodes what is drawn
};

// None when the framebuffer is incomplete, or the context can't be asked.
std::optional<GLDrawable> check_user_destination(const LXLContext&);

}  // namespace VL
