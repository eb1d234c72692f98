// Drawing into an application's framebuffer.
#include <cstring>
#include <thread>

#include "client.h"
#include "core/settings.h"

namespace {

using Drawables = GLClient;
using VL::testColor;
constexpr vec4 kBlue{0, 0, 1, 1};

// glClear obeys the scissor box, so a test that uses one must switch it off before it clears
// everything.
void clearTo(vec4 c) {
  glClearColor(c.x, c.y, c.z, c.w);
  glClear(GL_COLOR_BUFFER_BIT);
}
// The intermediate makes the library draw into a texture of its own first, and then find its way
// back to the application's framebuffer.
Ref<VLImage> inTwoPasses() { return VL::testPicture()->imageByInsertingIntermediate(); }

TEST_F(Drawables, FollowTheMatricesOfTheApplication) {
  const auto context = newContext();
  EXPECT_TRUE(context->description().find("withGLContext: ") != std::string::npos);
  clearTo(kBlue);
  glTranslatef(5, 2, 0);
  // With culling on, a quad wound the wrong way round would vanish.
  glEnable(GL_CULL_FACE);
  context->drawImage(inTwoPasses(), LXPoint{10, 20}, {4, 8, 30, 16});
  // The point (10, 20) moved by (5, 2) puts the corner at (15, 22), and the size of 30 by 16 ends
  // it at (45, 38). Pixel 15 shows column 4 of the image, hence x - 11, and row 22 shows row 8,
  // hence y - 14.
  expectFramebuffer(
      [](int x, int y) { return x >= 15 && x < 45 && y >= 22 && y < 38 ? testColor(x - 11, y - 14) : kBlue; });

  glLoadIdentity();
  // Enlarges 32 by 12 pixels to 64 by 48, so each covers 2 by 4. Sampling the nearest keeps them
  // whole, and the integer divisions below give the source pixel.
  context->drawImage(VL::testPicture()->imageBySamplingNearest(), kAll, {0, 0, kWidth / 2, kHeight / 4});
  expectFramebuffer([](int x, int y) { return testColor(x / 2, y / 4); });
}

TEST_F(Drawables, GetExactPixelsInAnyUnitsOfTheApplication) {
  const auto context = newContext();
  const struct {
    double left, right, bottom, top;
  } units[] = {{-1, 1, -1, 1}, {0, 1, 0, 1}, {-0.5, 0.5, 0, 3000}, {0, 10 * kWidth, 0, 10 * kHeight}};
  // The units differ in size and shape. In the third set a pixel is 1/64 wide and 62.5 high, so
  // the number of pixels must come from matrix and viewport, not from the rectangle.
  for (const auto& u : units) {
    glMatrixMode(GL_PROJECTION);
    glPushMatrix();
    glLoadIdentity();
    glOrtho(u.left, u.right, u.bottom, u.top, -1, 1);
    clearTo(kBlue);
    context->drawImage(inTwoPasses(), {u.left, u.bottom, u.right - u.left, u.top - u.bottom}, kAll);
    // Pops the stack of the current mode, so it must come before the switch to the model-view
    // matrix.
    glPopMatrix();
    glMatrixMode(GL_MODELVIEW);
    expectFramebuffer(testColor);
  }
}

// Each context is released before the next one draws.
TEST_F(Drawables, AreDrawnWithTheApplicationsBlendingScissorsAndClipPlanes) {
  // However the setting divides the quad, even if it is negative or a fraction, the picture must
  // be the same. With blending on, pieces that overlap would add up and gaps would stay blue.
  for (const char* side : {"", "-3", "0.5", "20"}) {
    const VL::SettingOverride pieces("VL_SUBDIVIDE_QUADS", side);
    // The scissor box of the previous round would otherwise limit the clear.
    glDisable(GL_SCISSOR_TEST);
    clearTo(kBlue);
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    glEnable(GL_SCISSOR_TEST);
    // The box reaches far beyond the framebuffer, so it has to be cut to size and can't be used as
    // the size of anything.
    glScissor(7, 0, 1 << 30, 33);
    // Keeps points with 50 - x >= 0. Pixel centres lie at halves, so column 49 at 49.5 is drawn
    // and column 50 at 50.5 isn't.
    const GLdouble leftOf50[] = {-1, 0, 0, 50};
    glClipPlane(GL_CLIP_PLANE0, leftOf50);
    glEnable(GL_CLIP_PLANE0);
    newContext(unmanaged({{kVLContextAllowClampToAlpha, false}}))->drawImage(inTwoPasses(), kAll, kAll);
    expectFramebuffer([](int x, int y) {
      const vec4 c = testColor(x, y);
      // The blend function puts premultiplied colours over the blue. Where alpha is 0.25, 0.75 of
      // the blue remains.
      return x >= 7 && x < 50 && y < 33 ? c + kBlue * (1 - c.w) : kBlue;
    });
  }
}

TEST_F(Drawables, GetColorsInTheirOwnEncoding) {
  // No options at all, so colour management stays on, unlike in the other tests.
  const auto context = newContext(nullptr);
  const auto gray = [](float v) { return VL::picture(kWidth, kHeight, plain({v, v, v, 1})); };
  const struct {
    GLint format;
    bool encodes;
    float linear, stored;
  } cases[] = {{GL_RGBA8, true, 0.214f, 0.5f},
               {GL_SRGB8_ALPHA8, false, 0.214f, 0.5f},
               {GL_SRGB8_ALPHA8, true, 0.214f, 0.5f},
               {GL_RGBA16F, false, 0.214f, 0.5f}};
  for (const auto& c : cases) {
    drawInto(GL_TEXTURE_2D, newTexture(GL_TEXTURE_2D, plain(kBlue), c.format));
    (c.encodes ? glEnable : glDisable)(GL_FRAMEBUFFER_SRGB);
    // If the format is sRGB and the switch is on, OpenGL applies the curve itself and must be
    // given 0.214. Given 0.5 it would store about 0.735. In the other cases the library has to
    // apply the curve.
    context->drawImage(gray(c.linear), kAll, kAll);
    glDisable(GL_FRAMEBUFFER_SRGB);
    expectFramebuffer(plain({c.stored, c.stored, c.stored, 1}));
  }
  // HDR colours are tone-mapped, as in a render into memory.
  const auto film =
      gray(0.7f)->imageByColorMatchingColorSpaceToWorkingSpace(LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ));
  // A render of a single pixel into memory gives the colour to expect.
  vec4 compressed{};
  context->render(film, &compressed, sizeof compressed, {0, 0, 1, 1}, kVLFormatRGBAf,
                  LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  context->drawImage(film, kAll, kAll);
  expectFramebuffer(plain(compressed));
  // A framebuffer of floats keeps colours brighter than white.
  newContext()->drawImage(gray(3), kAll, kAll);
  // The last case left a GL_RGBA16F texture bound, which can store 3. Without colour management no
  // curve is applied.
  expectFramebuffer(plain({3, 3, 3, 1}));
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceLinearSRGB);
  // The output space is linear here, so 0.25 is stored as it is and not encoded.
  VLContext::contextWithLXLContext(client, nullptr, linear, nullptr)->drawImage(gray(0.25), kAll, kAll);
  expectFramebuffer(plain({0.25, 0.25, 0.25, 1}));
}

std::vector<GLint> stateOfContext() {
  std::vector<GLint> state;
  // Adds four integers for every name, with zeroes where OpenGL returns fewer. Two snapshots thus
  // have the same layout and can be compared as a whole.
  const auto note = [&](GLenum name) {
    GLint values[4] = {};
    glGetIntegerv(name, values);
    state.insert(state.end(), values, values + 4);
  };
  for (const GLenum name :
       {GL_ACTIVE_TEXTURE, GL_CURRENT_PROGRAM, GL_ARRAY_BUFFER_BINDING, GL_VERTEX_ARRAY_BINDING,
        GL_DRAW_FRAMEBUFFER_BINDING, GL_READ_FRAMEBUFFER_BINDING, GL_VIEWPORT, GL_SCISSOR_BOX, GL_SCISSOR_TEST,
        GL_BLEND, GL_DITHER, GL_UNPACK_ROW_LENGTH, GL_PACK_ALIGNMENT, GL_PIXEL_UNPACK_BUFFER_BINDING})
    note(name);
  // The first value noted is that of GL_ACTIVE_TEXTURE, which must stay at the head of the list.
  const auto active = static_cast<GLenum>(state[0]);
  for (GLuint unit = 0; unit < 3; ++unit) {
    glActiveTexture(GL_TEXTURE0 + unit);
    for (const GLenum name : {GL_TEXTURE_BINDING_2D, GL_TEXTURE_BINDING_RECTANGLE, GL_SAMPLER_BINDING}) note(name);
    // The pointer into the vector is used within this call only, as the next insertion may move
    // the elements.
    glGetTexParameteriv(GL_TEXTURE_RECTANGLE, GL_TEXTURE_MAG_FILTER, &state.emplace_back());
    glGetVertexAttribiv(unit, GL_VERTEX_ATTRIB_ARRAY_ENABLED, &state.emplace_back());
  }
  // The loop has changed the active unit, and the snapshot itself must not alter the state.
  glActiveTexture(active);
  return state;
}

TEST_F(Drawables, DontChangeTheStateOfTheApplication) {
  // Sets up values that differ from the defaults, so a library that merely reset the state to the
  // defaults would be caught as well.
  const GLuint result = newTexture(GL_TEXTURE_2D, testColor), source = newTexture(GL_TEXTURE_RECTANGLE, testColor);
  glTexParameteri(GL_TEXTURE_RECTANGLE, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
  GLuint sampler = 0, array = 0, buffer = 0;
  glGenSamplers(1, &sampler);
  glBindSampler(1, sampler);
  glActiveTexture(GL_TEXTURE2);
  glGenVertexArrays(1, &array);
  glBindVertexArray(array);
  glGenBuffers(1, &buffer);
  glBindBuffer(GL_ARRAY_BUFFER, buffer);
  glVertexAttribPointer(1, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
  glEnableVertexAttribArray(1);
  // A bound unpack buffer turns the pointers of uploads into offsets, and the row length of 3
  // would skew their rows. The library must set both for its own uploads and then put them back.
  glBindBuffer(GL_PIXEL_UNPACK_BUFFER, buffer);
  glPixelStorei(GL_UNPACK_ROW_LENGTH, 3);
  const char* text = "void main() { gl_FragColor = vec4(1.0); }";
  glUseProgram(glCreateShaderProgramv(GL_FRAGMENT_SHADER, 1, &text));
  const std::vector<GLint> before = stateOfContext();
  glEnable(0);  // an error that the application has yet to read

  const VL::SettingOverride pieces("VL_SUBDIVIDE_QUADS", "40");
  const auto context = newContext();
  const auto image = VLImage::imageWithTexture(source, {kWidth, kHeight})
                         ->imageByApplyingFilter("VLMaximumCompositing", {{"inputBackgroundImage", inTwoPasses()}});
  context->_insertEventMarker("before the picture");
  context->prepareRender(image, kAll, VLRenderDestination::withGLTexture(result, GL_TEXTURE_2D, kWidth, kHeight), {});
  context->render(image, result, kAll, nullptr);
  context->drawImage(image, kAll, kAll);
  // The application must still find its own error, neither swallowed nor replaced by the library.
  // Reading it also clears it for the destructor's check.
  EXPECT_EQ(glGetError(), GLenum{GL_INVALID_ENUM});
  EXPECT_EQ(stateOfContext(), before);
  // The maximum of the picture and itself is the picture. Unlike in the blending test, clamping to
  // alpha isn't turned off, so a channel of 0.8 with an alpha of 0.5 becomes 0.5.
  expectFramebuffer([](int x, int y) {
    const vec4 c = testColor(x, y);
    return vec4{std::min(c.x, c.w), std::min(c.y, c.w), std::min(c.z, c.w), c.w};
  });
}

TEST_F(Drawables, AreNotDrawnWhileTheirContextIsCurrentOnAnotherThread) {
  const auto context = newContext();
  // The temporary thread is joined at the end of the statement, so the drawing is over when this
  // returns.
  const auto drawElsewhere = [&] { std::jthread([&] { context->drawImage(inTwoPasses(), kAll, kAll); }); };
  clearTo(kBlue);
  const LogCapture log;
  // A context can be current on one thread at a time, and this one still belongs to the test's
  // thread. The draw must give up and leave the blue.
  drawElsewhere();
  EXPECT_TRUE(log.has("Unable to get macro state for the GLContext: "));
  expectFramebuffer(plain(kBlue));

  // Once released, the context can be made current by the other thread for its draw. That thread
  // must let go of it again, or it can't be taken back below.
  eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
  EXPECT_FALSE(LXLGetCurrentContext());
  drawElsewhere();
  ASSERT_TRUE(eglMakeCurrent(display, window, window, egl));
  expectFramebuffer(testColor);
}

TEST_F(Drawables, GetImagesThatReleaseTheirContext) {
  auto context = newContext();
  const auto provider = [&](void* memory, size_t rowBytes, size_t, size_t, size_t, size_t height) {
    // Drops the test's only reference while drawImage is still running, so the render has to keep
    // the context alive by itself.
    context = nullptr;
    std::memset(memory, 255, rowBytes * height);
  };
  context->drawImage(VLImage::withImageProvider(provider, kWidth, kHeight, kVLFormatRGBA8, nullptr), kAll, kAll);
  EXPECT_FALSE(context);
  expectFramebuffer([](int, int) { return vec4{1, 1, 1, 1}; });
}

TEST_F(Drawables, ThatAreIncompleteGetNothing) {
  const auto context = newContext();
  // With nothing attached the framebuffer is incomplete. A draw into it would raise an OpenGL
  // error, so the library must notice beforehand.
  drawInto(GL_TEXTURE_2D, 0);
  context->drawImage(inTwoPasses(), kAll, kAll);
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
  const LogCapture log;
  // This context was made without one of the application's, so it has no framebuffer to draw into.
  VLContext::contextWithOptions({{kVLContextUseQuarnRenderer, false}})->drawImage(inTwoPasses(), kAll, kAll);
  EXPECT_TRUE(log.has("requires a VLContext created with a GL context or a LX context."));
}

TEST_F(Drawables, NeedACurrentContextAndSaySo) {
  const LogCapture log;
  // The fixture's context is current here, but what counts is the null that is passed.
  VLOpenGLContext::contextWithLXLContext(nullptr, nullptr);
  EXPECT_TRUE(log.has("none of EGL is current"));
}

TEST_F(Drawables, OfOtherProfilesAreRefused) {
  // Version 4 without a profile means the core profile, which lacks the fixed matrices that the
  // other tests use.
  const EGLint core[] = {EGL_CONTEXT_MAJOR_VERSION, 4, EGL_NONE}, embedded[] = {EGL_CONTEXT_MAJOR_VERSION, 2, EGL_NONE};
  const LogCapture log;
  for (const auto& [api, attributes] : {std::pair{EGL_OPENGL_API, core}, {EGL_OPENGL_ES_API, embedded}}) {
    eglBindAPI(static_cast<EGLenum>(api));
    // Made without a config, the context needs no surface to become current.
    const EGLContext other = eglCreateContext(display, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
    ASSERT_TRUE(eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, other));
    EXPECT_FALSE(VLContext::contextWithLXLContext(LXLGetCurrentContext(), nullptr));
    // Contexts that the library makes itself still work.
    const auto context = VLContext::contextWithOptions({{kVLContextUseQuarnRenderer, false}});
    EXPECT_TRUE(context->isOpenGLBased() && context->createLXImage(inTwoPasses(), kAll));
    // The library had to bind its own API and context for that image, and must put back those of
    // the application.
    EXPECT_EQ(eglQueryAPI(), static_cast<EGLenum>(api));
    EXPECT_EQ(eglGetCurrentContext(), other);
    // eglGetCurrentContext answers for the bound API, so the destructor's check needs OpenGL bound
    // again. The other context must no longer be current when it is destroyed.
    eglBindAPI(EGL_OPENGL_API);
    eglMakeCurrent(display, window, window, egl);
    eglDestroyContext(display, other);
  }
  EXPECT_TRUE(log.has("OpenGL profile 0x3200 of LXLContext"));
  EXPECT_TRUE(log.has("that of OpenGL ES can't be used"));
}

}  // namespace
