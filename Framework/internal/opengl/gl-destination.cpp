/*
 * Makes an application's texture the destination of an OpenGL context and then runs the ordinary
 * image render into it. The steps depend on their order: the context's type is checked before the
 * cast to GLContext, and the flag for light is set on the destination that the context has just
 * been given.
 */
#include "opengl/gl-destination.h"

#include "WrapGL/Commands.h"
#include "core/host.h"
#include "core/log.h"
#include "device/context.h"
#include "image/image.h"
#include "opengl/gl-context.h"
#include "render/render-task.h"
#include "render/render.h"

namespace VL {

std::string RenderToGLTexture::description() const { return bwFormat("gltexture: %u", texture.id); }

Ref<RenderTask> RenderToGLTexture::render(const Ref<Image>& image, const LXRect&, const Ref<Context>& context) const {
  if (context->type() != Type::GLContext)
    return RenderTask::failed("Render to GL texture requires a GL-backed VLContext.");
  if (!context->set_texture_destination(texture, {static_cast<double>(width()), static_cast<double>(height())}))
    return RenderTask::failed("Failed to set texture destination.");
  // Without a colour space, shaders must read the rendered values back from the texture, even from an sRGB one.
  if (!colorspace) static_cast<GLContext&>(*context).set_texture_holds_light();
  // No rectangle goes to image_render(); the size of the destination was given to the context
  // above.
  return image_render("render_to_texture", context, image, this, {}, [] { return true; });
}

bool check_gl_target(uint32_t target, const char* method) {
  // Rectangle textures pass only where host().desktop holds, and the message below names the
  // targets by the same condition.
  if (target == GL_TEXTURE_2D || (target == GL_TEXTURE_RECTANGLE && host().desktop)) return true;
  vl_logger_api().log(BWLog::Error,
                      host().desktop ? "%{public}s target must be GL_TEXTURE_2D or GL_TEXTURE_RECTANGLE_EXT."
                                     : "%{public}s target must be GL_TEXTURE_2D.",
                      method);
  return false;
}

}  // namespace VL
