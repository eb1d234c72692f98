/*
 * Describes the framebuffer that the application's context draws to, using queries only. The draw
 * buffer is first mapped to a single attachment, whose component type, size and encoding then
 * choose the format and the sRGB flag.
 */
#include "opengl/gl-drawable.h"

#include "WrapGL/Wrapper.h"

namespace VL {

// The attachment that receives colours. GL_BACK and its like name the buffers of both eyes, and can't be queried.
static GLenum colour_attachment(const MacroContext& gl) {
  switch (const auto buffer = static_cast<GLenum>(gl.integer(GL_DRAW_BUFFER))) {
    case GL_BACK: return GL_BACK_LEFT;
    case GL_FRONT:
    case GL_LEFT:
    case GL_FRONT_AND_BACK: return GL_FRONT_LEFT;
    case GL_RIGHT: return GL_FRONT_RIGHT;
    default: return buffer;
  }
}

std::optional<GLDrawable> check_user_destination(const LXLContext& client) {
  const MacroContext gl(client);
  if (!gl || gl->CheckFramebufferStatus(GL_DRAW_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE) return {};
  const GLenum attachment = colour_attachment(gl);
  const auto parameter = [&](GLenum name) {
    GLint value = 0;
    gl->GetFramebufferAttachmentParameteriv(GL_DRAW_FRAMEBUFFER, attachment, name, &value);
    return value;
  };
  GLDrawable drawable;
  // With no buffer to draw to, the framebuffer is still usable, so the defaults are returned
  // rather than nothing.
  if (attachment == GL_NONE || parameter(GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE) == GL_NONE) return drawable;
  // Red channels of 16 bits give RGBAh and of 32 bits RGBAf; anything that isn't float stays
  // RGBA8.
  if (parameter(GL_FRAMEBUFFER_ATTACHMENT_COMPONENT_TYPE) == GL_FLOAT)
    drawable.format = parameter(GL_FRAMEBUFFER_ATTACHMENT_RED_SIZE) > 16 ? kVLFormatRGBAf : kVLFormatRGBAh;
  // OpenGL encodes only if the attachment is sRGB and the application has enabled the conversion.
  drawable.srgb = parameter(GL_FRAMEBUFFER_ATTACHMENT_COLOR_ENCODING) == GL_SRGB && gl->IsEnabled(GL_FRAMEBUFFER_SRGB);
  return drawable;
}

}  // namespace VL
