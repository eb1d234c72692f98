// An application that uses OpenGL itself. The library filters its texture into another texture, and draws into its
// framebuffer. The file shows the framebuffer: the two textures, drawn by the application, and on the right the
// library's drawing.
//   opengl-textures [file.png]
//
// Link it with -lEGL and -lGL, too.
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GL/gl.h>
#include <Velorin/Velorin.h>

#include <cmath>
#include <cstdio>
#include <vector>

constexpr int kSide = 400, kWidth = 3 * kSide;
constexpr LXRect kPicture{0, 0, kSide, kSide};

// An EGL buffer takes the place of a window, so that this runs without a display.
bool makeContextCurrent() {
  const EGLDisplay display = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, nullptr, nullptr);
  const EGLint wanted[] = {
      EGL_SURFACE_TYPE, EGL_PBUFFER_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_RED_SIZE, 8, EGL_ALPHA_SIZE, 8,
      EGL_NONE};
  const EGLint size[] = {EGL_WIDTH, kWidth, EGL_HEIGHT, kSide, EGL_NONE};
  EGLConfig config = nullptr;
  EGLint count = 0;
  if (!eglInitialize(display, nullptr, nullptr) || !eglBindAPI(EGL_OPENGL_API) ||
      !eglChooseConfig(display, wanted, &config, 1, &count) || !count)
    return false;
  const EGLSurface window = eglCreatePbufferSurface(display, config, size);
  return eglMakeCurrent(display, window, window, eglCreateContext(display, config, EGL_NO_CONTEXT, nullptr));
}

void drawColorWheel() {
  constexpr int kSpokes = 12;
  glClearColor(0.1f, 0.1f, 0.15f, 1);
  glClear(GL_COLOR_BUFFER_BIT);
  glBegin(GL_TRIANGLES);
  for (int i = 0; i < kSpokes; ++i) {
    const double angle = 2 * M_PI * i / kSpokes;
    glColor3d(1, 1, 1);
    glVertex2d(kSide / 2, kSide / 2);
    glColor3d(0.5 + 0.5 * std::cos(angle), 0.5 + 0.5 * std::cos(angle + 2.1), 0.5 + 0.5 * std::cos(angle + 4.2));
    for (const double a : {angle, angle + 0.4})
      glVertex2d(kSide * (0.5 + 0.45 * std::cos(a)), kSide * (0.5 + 0.45 * std::sin(a)));
  }
  glEnd();
}

// Makes a texture of the left part of the framebuffer. It stays bound.
GLuint newTexture() {
  GLuint name = 0;
  glGenTextures(1, &name);
  glBindTexture(GL_TEXTURE_2D, name);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 0, 0, kSide, kSide, 0);
  return name;
}

void drawBoundTexture(int left) {
  glBegin(GL_TRIANGLE_STRIP);
  for (int corner = 0; corner < 4; ++corner) {
    glTexCoord2i(corner % 2, corner / 2);
    glVertex2i(left + corner % 2 * kSide, corner / 2 * kSide);
  }
  glEnd();
}

int main(int argc, char** argv) {
  if (!makeContextCurrent()) {
    std::fprintf(stderr, "There is no OpenGL driver\n");
    return 1;
  }
  glMatrixMode(GL_PROJECTION);
  glOrtho(0, kWidth, 0, kSide, -1, 1);  // drawImage uses these matrices, too
  drawColorWheel();
  const GLuint original = newTexture(), filtered = newTexture();
  glColor3d(1, 1, 1);
  glEnable(GL_TEXTURE_2D);

  const auto own = LXLGetCurrentContext();
  const auto context = VLOpenGLContext::contextWithLXLContext(own, LXLGetPixelFormat(own));
  if (!context) return 1;
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto wheel = VLImage::imageWithTexture(original, {kSide, kSide},
                                               {{kVLImageTextureTarget, GL_TEXTURE_2D}, {kVLImageColorSpace, sRGB}});
  const auto twirled = wheel->imageByApplyingFilter(
      "VLTwirlDistortion", {{"inputCenter", LXPoint{kSide / 2, kSide / 2}}, {"inputRadius", kSide / 2}});
  context->render(twirled, filtered, kPicture, sRGB);
  context->drawImage(twirled->imageByClampingToExtent()->imageByApplyingFilter("VLBloom", {{"inputIntensity", 1}}),
                     LXPoint{2 * kSide, 0}, kPicture);
  drawBoundTexture(kSide);  // the library restores the state of OpenGL

  std::vector<uint32_t> pixels(size_t{kWidth} * kSide);
  glReadPixels(0, 0, kWidth, kSide, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
  const auto shown =
      VLImage::imageWithBitmapData(BWData::withBytes(pixels.data(), 4 * pixels.size()), 4 * kWidth, {kWidth, kSide},
                                   kVLFormatRGBA8, {{kVLImageFlipped, false}, {kVLImageColorSpace, sRGB}});
  const char* path = argc > 1 ? argv[1] : "opengl-textures.png";
  Ref<BWError> error;
  if (!context->writePNGRepresentationOfImage(shown, BWURL::fileURLWithPath(path), kVLFormatRGBX8, sRGB, nullptr,
                                              &error)) {
    std::fprintf(stderr, "%s\n", error->localizedDescription().c_str());
    return 1;
  }
  std::printf("%s\n", path);
}
