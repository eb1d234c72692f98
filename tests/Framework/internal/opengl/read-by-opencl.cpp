// An OpenCL context reads a client's texture through the OpenGL context that is current.
#include "client.h"

namespace {

using ReadByOpenCL = GLClient;

TEST_F(ReadByOpenCL, TexturesOfEveryKindLeaveTheClientsStateAlone) {
  const auto context = VLContext::contextWithOptions(unmanaged({{kVLContextUseSoftwareRenderer, true}}));
  ASSERT_TRUE(context->isOpenCLBased());
  const VL::Colors intensity = [](int x, int y) { return vec4{1, 1, 1, 1} * VL::testColor(x, y).x; };
  const struct {
    GLenum target;
    GLint format;
    VL::Colors colors;
    float tolerance;
  } cases[] = {{GL_TEXTURE_RECTANGLE, GL_RGBA32F, VL::testColor, 1e-6f},
               {GL_TEXTURE_2D, GL_RGBA8, VL::testColor, 0.6f / 255},
               {GL_TEXTURE_2D, GL_INTENSITY8, intensity, 0.6f / 255}};
  for (const auto& c : cases) {
    const GLuint name = newTexture(c.target, c.colors, c.format), bound = newTexture(c.target, plain({}));
    glPixelStorei(GL_PACK_SKIP_ROWS, 3);
    const auto image = VLImage::imageWithTexture(name, {kWidth, kHeight}, {{kVLImageTextureTarget, int(c.target)}});
    const VL::Picture p = VL::blankPicture(kAll);
    EXPECT_EQ(VL::renderInto(p, context->_internalContext(), image), "");
    EXPECT_EQ(VL::differences(p, c.colors, c.tolerance).first, "") << c.format;

    GLint texture = 0, skipped = 0;
    glGetIntegerv(c.target == GL_TEXTURE_2D ? GL_TEXTURE_BINDING_2D : GL_TEXTURE_BINDING_RECTANGLE, &texture);
    glGetIntegerv(GL_PACK_SKIP_ROWS, &skipped);
    EXPECT_EQ(GLuint(texture), bound);
    EXPECT_EQ(skipped, 3);
  }
  const auto missing = VLImage::imageWithTexture(4711, {kWidth, kHeight});
  EXPECT_NE(VL::renderInto(VL::blankPicture(kAll), context->_internalContext(), missing), "");
}

}  // namespace
