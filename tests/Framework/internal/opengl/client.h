// The OpenGL context of an application, with a framebuffer like that of a window. It is current while the test runs.
#pragma once
#define EGL_NO_X11
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <gtest/gtest.h>

#include "Velorin/Velorin.h"
#include "WrapGL/Commands.h"
#include "support/log-capture.h"
#include "support/pictures.h"

// The constructor makes the context current, and the destructor checks that the test and the
// library left it so. A test that provokes an OpenGL error has to read it itself, or the
// destructor reports it.
class GLClient : public testing::Test {
 protected:
  static constexpr int kWidth = 64, kHeight = 48;
  static constexpr LXRect kAll{0, 0, kWidth, kHeight};

  // ASSERT macros can't be used in a constructor, so a failure here is reported and the test still
  // runs.
  GLClient() {
    // The bound API decides which kind of context eglCreateContext makes, so it must be bound
    // before that call.
    EXPECT_TRUE(eglInitialize(display, nullptr, nullptr) && eglBindAPI(EGL_OPENGL_API));
    const EGLint wanted[] = {
        EGL_SURFACE_TYPE, EGL_PBUFFER_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_RED_SIZE, 8, EGL_ALPHA_SIZE, 8,
        EGL_NONE};
    const EGLint size[] = {EGL_WIDTH, kWidth, EGL_HEIGHT, kHeight, EGL_NONE};
    EGLint count = 0;
    eglChooseConfig(display, wanted, &config, 1, &count);
    window = eglCreatePbufferSurface(display, config, size);
    egl = eglCreateContext(display, config, EGL_NO_CONTEXT, nullptr);
    EXPECT_TRUE(eglMakeCurrent(display, window, window, egl));
    client = LXLGetCurrentContext();
    // One unit is one pixel, with the origin at the bottom left. The model-view matrix stays
    // selected, so a glTranslatef in a test acts on that one.
    glMatrixMode(GL_PROJECTION);
    glOrtho(0, kWidth, 0, kHeight, -1, 1);
    glMatrixMode(GL_MODELVIEW);
  }
  ~GLClient() override {
    EXPECT_EQ(eglGetCurrentContext(), egl);
    EXPECT_EQ(eglGetCurrentSurface(EGL_DRAW), window);
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
    // EGL puts off destroying what is still current, so context and surface are released first.
    eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglDestroyContext(display, egl);
    eglDestroySurface(display, window);
  }

  // Turns colour management off.
  static Ref<BWDictionary> unmanaged(Ref<BWDictionary> options = make<BWDictionary>()) {
    // The key goes into the caller's dictionary, which is then returned.
    options->set(kVLContextWorkingColorSpace, Ref<BWObject>(BWNull::null()));
    return options;
  }
  Ref<VLContext> newContext(const Ref<BWDictionary>& options = unmanaged()) const {
    return VLOpenGLContext::contextWithLXLContext(client, LXLGetPixelFormat(client), options);
  }

  // Rows count from the bottom, as in images.
  static GLuint newTexture(GLenum target, const VL::Colors& colors, GLint format = GL_RGBA32F) {
    std::vector<vec4> pixels;
    // Pixel 65 is x = 1 in row 1, since 65 % 64 = 1 and 65 / 64 = 1.
    for (int i = 0; i < kWidth * kHeight; ++i) pixels.push_back(colors(i % kWidth, i / kWidth));
    GLuint name = 0;
    glGenTextures(1, &name);
    glBindTexture(target, name);
    glTexImage2D(target, 0, format, kWidth, kHeight, 0, GL_RGBA, GL_FLOAT, pixels.data());
    return name;
  }
  // Only storage is made and its content is undefined. An integer format needs GL_RGBA_INTEGER, as
  // OpenGL rejects GL_RGBA for it.
  static GLuint newTextureOfIntegers(GLenum target) {
    GLuint name = 0;
    glGenTextures(1, &name);
    glBindTexture(target, name);
    glTexImage2D(target, 0, GL_RGBA8UI, kWidth, kHeight, 0, GL_RGBA_INTEGER, GL_UNSIGNED_BYTE, nullptr);
    return name;
  }
  // The new framebuffer stays bound, so later draws and expectFramebuffer use it. Texture 0
  // attaches nothing and leaves it incomplete.
  static void drawInto(GLenum target, GLuint texture) {
    GLuint framebuffer = 0;
    glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, target, texture, 0);
  }
  // Reads whichever framebuffer is bound. The default tolerance is one step of 8 bits.
  static void expectFramebuffer(const VL::Colors& expected, float tolerance = 1.f / 255) {
    const VL::Picture p = VL::blankPicture(kAll);
    glReadPixels(0, 0, kWidth, kHeight, GL_RGBA, GL_FLOAT, p.bitmap->pixels);
    expectUpsideDown(p, expected, tolerance);
  }
  static void expectTexture(GLenum target, GLuint name, const VL::Colors& expected) {
    const VL::Picture p = VL::blankPicture(kAll);
    glBindTexture(target, name);
    glGetTexImage(target, 0, GL_RGBA, GL_FLOAT, p.bitmap->pixels);
    expectUpsideDown(p, expected, 2e-3f);
  }
  static VL::Colors plain(vec4 c) {
    return [=](int, int) { return c; };
  }

  const EGLDisplay display = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, nullptr, nullptr);
  EGLConfig config = nullptr;
  EGLSurface window = nullptr;
  EGLContext egl = nullptr;
  Ref<LXLContext> client;

 private:
  // OpenGL stores the bottom row first, where a picture has its top row. What the comparison calls
  // row 47 is therefore row 0 of OpenGL, and 48 - 1 - 47 = 0 asks for that colour.
  static void expectUpsideDown(const VL::Picture& p, const VL::Colors& expected, float tolerance) {
    const auto d = VL::differences(p, [&](int x, int y) { return expected(x, kHeight - 1 - y); }, tolerance);
    EXPECT_EQ(d.count, 0) << "counted from the top, " << d.first;
  }
};
