// An OpenCL context reads an application's texture through the OpenGL context that is current.
#include "client.h"

namespace {

using ReadByOpenCL = GLClient;

// Renders application textures with an OpenCL-based context, first wrapped as an image, then as
// the image representation of a destination, and compares both with computed colours. After each
// format, the application's texture binding and pixel-store setting must be what they were.
// Textures that can't be read must give an error text.
TEST_F(ReadByOpenCL, TexturesOfEveryKindLeaveTheApplicationsStateAlone) {
  const auto context = VLContext::contextWithOptions(unmanaged({{kVLContextUseSoftwareRenderer, true}}));
  ASSERT_TRUE(context->isOpenCLBased());
  const VL::Colors intensity = [](int x, int y) { return vec4{1, 1, 1, 1} * VL::testColor(x, y).x; };
  const VL::Colors light = [](int x, int y) {
    // The sRGB decoding curve, so 0.5 becomes about 0.214. Alpha is not encoded and passes
    // through.
    const auto decoded = [](float v) { return v < 0.04045f ? v / 12.92f : std::pow((v + 0.055f) / 1.055f, 2.4f); };
    const vec4 c = VL::testColor(x, y);
    return vec4{decoded(c.x), decoded(c.y), decoded(c.z), c.w};
  };
  const struct {
    GLenum target;
    GLint format;
    VL::Colors stored;
    float tolerance;
    // Falls back to `stored` if a row leaves it out. Only the sRGB row expects an image to show
    // other values than the destination's representation does.
    VL::Colors read = stored;
  } cases[] = {{GL_TEXTURE_RECTANGLE, GL_RGBA32F, VL::testColor, 1e-6f},
               {GL_TEXTURE_2D, GL_RGBA8, VL::testColor, 0.6f / 255},
               {GL_TEXTURE_2D, GL_SRGB8_ALPHA8, VL::testColor, 1.5f / 255, light},
               {GL_TEXTURE_2D, GL_INTENSITY8, intensity, 0.6f / 255}};
  for (const auto& c : cases) {
    // `bound` is made last and has to be the bound texture again once `name` has been read twice.
    const GLuint name = newTexture(c.target, c.stored, c.format), bound = newTexture(c.target, plain({}));
    // Left in force during the reads, this would shift rows that are read back; reset for good, it
    // would fail the check below.
    glPixelStorei(GL_PACK_SKIP_ROWS, 3);
    const auto image = VLImage::imageWithTexture(name, {kWidth, kHeight}, {{kVLImageTextureTarget, int(c.target)}});
    const VL::Picture p = VL::blankPicture(kAll);
    EXPECT_EQ(VL::renderInto(p, context->_internalContext(), image), "");
    EXPECT_EQ(VL::differences(p, c.read, c.tolerance).first, "") << c.format;
    const auto destination = VLRenderDestination::withGLTexture(name, c.target, kWidth, kHeight);
    destination->setFlipped(false);
    EXPECT_EQ(VL::renderInto(p, context->_internalContext(), destination->imageRepresentation()), "");
    EXPECT_EQ(VL::differences(p, c.stored, c.tolerance).first, "") << c.format;

    GLint texture = 0, skipped = 0;
    glGetIntegerv(c.target == GL_TEXTURE_2D ? GL_TEXTURE_BINDING_2D : GL_TEXTURE_BINDING_RECTANGLE, &texture);
    glGetIntegerv(GL_PACK_SKIP_ROWS, &skipped);
    EXPECT_EQ(GLuint(texture), bound);
    EXPECT_EQ(skipped, 3);
  }
  for (const GLuint name : {GLuint{4711}, newTextureOfIntegers(GL_TEXTURE_RECTANGLE)}) {
    const auto image = VLImage::imageWithTexture(name, {kWidth, kHeight});
    EXPECT_NE(VL::renderInto(VL::blankPicture(kAll), context->_internalContext(), image), "");
  }
}

}  // namespace
