// The framebuffer that an application's context draws to at the moment. Finding it out changes nothing in that context.
#pragma once
#include <optional>

#include "WrapGL/Context.h"
#include "format/pixel-format.h"

namespace VL {

struct GLDrawable {
  PixelFormat format = kVLFormatRGBA8;  // the nearest of RGBA8, RGBAh and RGBAf
  bool srgb = false;                    // OpenGL encodes what is drawn
};

// Nothing if the framebuffer is incomplete or the context can't be used.
std::optional<GLDrawable> check_user_destination(const LXLContext&);

}  // namespace VL
