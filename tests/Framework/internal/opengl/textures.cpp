// Applications' textures, as sources and as destinations.
#include <cmath>
#include <limits>
#include <thread>

#include "client.h"
#include "core/host.h"
#include "core/settings.h"

namespace {

using Textures = GLClient;
using VL::testColor;
// Reads and writes an application's OpenGL textures through VLContext and compares the outcome
// with colours computed for each pixel. The usual path is that newTexture makes a source and a
// result, the source is wrapped as a VLImage, a context renders it into the result, and
// expectTexture checks that. Where stored values matter, drawInto and expectFramebuffer look at
// the texture instead. Other tests cover error texts, log messages, use from several threads and
// the deletion of GL objects.
constexpr vec4 kGreen{0, 1, 0, 1}, kClear{0, 0, 0, 0};

Ref<BWDictionary> ofTarget(GLenum target) { return {{kVLImageTextureTarget, target}}; }

TEST_F(Textures, OfEitherTargetAreReadAndWritten) {
  const auto context = newContext();
  for (const GLenum from : {GL_TEXTURE_2D, GL_TEXTURE_RECTANGLE})
    for (const GLenum to : {GL_TEXTURE_2D, GL_TEXTURE_RECTANGLE}) {
      const GLuint source = newTexture(from, testColor), result = newTexture(to, plain(kGreen));
      const auto image = VLImage::imageWithTexture(source, {kWidth, kHeight}, ofTarget(from));
      // The corner of the bounds lands on the first pixel; what the image doesn't cover stays.
      context->render(image->imageByInsertingIntermediate(), result, to, {10, -4, 60, 30}, nullptr);
      // The bounds begin at (10, -4), so result pixel (0, 4) shows image pixel (10, 0). Rows 0 to
      // 3, rows from 30 and columns from 54 stay green.
      expectTexture(to, result,
                    [](int x, int y) { return x < 54 && y >= 4 && y < 30 ? testColor(x + 10, y - 4) : kGreen; });

      // The same image shows what the application has drawn since.
      drawInto(from, source);
      // Clears the source texture itself, which drawInto has made the target of drawing. The image
      // was already rendered once, so pixels kept from that render would show up as a wrong result
      // below.
      glClearColor(0.25, 0.5, 0, 0.5);
      glClear(GL_COLOR_BUFFER_BIT);
      context->render(image->imageByInsertingIntermediate(), result, to, kAll, nullptr);
      expectTexture(to, result, plain({0.25, 0.5, 0, 0.5}));
    }
}

// Preparing draws with the program of each pass, over no pixels.
TEST_F(Textures, StayAsTheyAreWhileARenderIsPrepared) {
  const auto context = newContext();
  for (const GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_RECTANGLE}) {
    const GLuint source = newTexture(target, testColor), result = newTexture(target, plain(kGreen));
    const auto image =
        VLImage::imageWithTexture(source, {kWidth, kHeight}, ofTarget(target))->imageByInsertingIntermediate();
    const auto to = VLRenderDestination::withGLTexture(result, target, kWidth, kHeight);
    // Destinations start out flipped, which would turn the rows upside down compared with
    // testColor.
    to->setFlipped(false);
    const LogCapture log;
    EXPECT_TRUE(context->prepareRender(image, kAll, to, {}));
    EXPECT_EQ(log.text(), "");
    expectTexture(target, source, testColor);
    expectTexture(target, result, plain(kGreen));
    // The same image and destination are now really rendered, which shows that the preparation
    // left both usable.
    context->startTaskToRender(image, kAll, to, {})->waitUntilCompleted();
    expectTexture(target, result, testColor);
  }
}

TEST_F(Textures, AreReadAsTheOptionsSay) {
  const GLuint name = newTexture(GL_TEXTURE_RECTANGLE, testColor), flat = newTexture(GL_TEXTURE_2D, testColor);
  const auto with = [&](const Ref<BWDictionary>& o) { return VLImage::imageWithTexture(name, {kWidth, kHeight}, o); };
  // Row 0 of the result comes from the last row of the texture.
  const VL::Colors upsideDown = [](int x, int y) { return testColor(x, kHeight - 1 - y); };
  // Shifts the image to the right. With nearest sampling, a shift of 0.25 makes the pixel centre x
  // + 0.5 read at x + 0.25, still in the same texel, so nothing changes. A shift of 3 uncovers
  // three columns, which are clear, or repeat column 0 if the image is clamped to its edge.
  const auto moved = [](const Ref<VLImage>& i, double by) { return i->imageByApplyingTransform({1, 0, 0, 1, by, 0}); };
  const std::pair<Ref<VLImage>, VL::Colors> cases[] = {
      {VLImage::imageWithTexture(name, {kWidth, kHeight}, true, Ref<LXColorSpace>()), upsideDown},
      {VLImage::imageWithDQImageBuffer(make<DQOpenGLTexture>(flat, GL_TEXTURE_2D, LXSize{kWidth, kHeight}, true)),
       upsideDown},
      {VLImage::imageWithTexture(newTexture(GL_TEXTURE_2D, plain(kGreen), GL_COMPRESSED_RGBA), {kWidth, kHeight},
                                 ofTarget(GL_TEXTURE_2D)),
       plain(kGreen)},
      {with({{kVLImagePremultiplied, false}}),
       [](int x, int y) {
         // The texture is declared as not premultiplied, so reading multiplies the colours by
         // alpha and leaves alpha alone: (0.5, 0.5, 0.5, 0.5) becomes (0.25, 0.25, 0.25, 0.5).
         const vec4 c = testColor(x, y);
         return c * vec4{c.w, c.w, c.w, 1};
       }},
      {moved(with({{kVLImageNearestSampling, 1}}), 0.25), testColor},
      {moved(with(nullptr), 3), [](int x, int y) { return x < 3 ? kClear : testColor(x - 3, y); }},
      {moved(with({{kVLImageClampToEdge, true}}), 3), [](int x, int y) { return testColor(std::max(x - 3, 0), y); }},
  };
  const auto context = newContext();
  for (const auto& [image, expected] : cases) {
    SCOPED_TRACE(image->description());
    const GLuint result = newTexture(GL_TEXTURE_2D, plain(kClear));
    context->render(image, result, kAll, nullptr);
    expectTexture(GL_TEXTURE_2D, result, expected);
  }
}

// Some applications store gray images in one channel, or blue before red.
TEST_F(Textures, AreReadThroughTheirSwizzles) {
  const auto openCL = VLContext::contextWithOptions(unmanaged({{kVLContextUseSoftwareRenderer, true}}));
  const Ref<VLContext> contexts[] = {newContext(), openCL};
  // Pairs a swizzle with the colours that reading must give. With blue and red exchanged, a texel
  // (0.1, 0.2, 0.3, 1) reads as (0.3, 0.2, 0.1, 1). The last row is the identity, which must
  // change nothing.
  const struct {
    GLint swizzle[4];
    VL::Colors read;
  } cases[] = {{{GL_RED, GL_RED, GL_RED, GL_ONE},
                [](int x, int y) {
                  const float gray = testColor(x, y).x;
                  return vec4{gray, gray, gray, 1};
                }},
               {{GL_BLUE, GL_GREEN, GL_RED, GL_ALPHA},
                [](int x, int y) {
                  const vec4 c = testColor(x, y);
                  return vec4{c.z, c.y, c.x, c.w};
                }},
               {{GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}, testColor}};
  for (const auto& c : cases)
    for (const GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_RECTANGLE}) {
      const GLuint source = newTexture(target, testColor);
      // Acts on whichever texture is bound to `target`, so it relies on newTexture leaving
      // `source` bound.
      glTexParameteriv(target, GL_TEXTURE_SWIZZLE_RGBA, c.swizzle);
      const auto image = VLImage::imageWithTexture(source, {kWidth, kHeight}, ofTarget(target));
      for (const auto& context : contexts) {
        const VL::Picture p = VL::blankPicture(kAll);
        EXPECT_EQ(VL::renderInto(p, context->_internalContext(), image), "");
        EXPECT_EQ(VL::differences(p, c.read, 1e-6f).first, "") << target << " " << context->description();
      }
    }
}

// Only the texture itself tells whether it holds floats.
TEST_F(Textures, MayHoldValuesThatOnlyFloatsCan) {
  constexpr float kEndless = std::numeric_limits<float>::infinity();
  const auto context = newContext();
  const auto read = [](const vec4& c) {
    return VLImage::imageWithTexture(newTexture(GL_TEXTURE_2D, plain(c), GL_RGBA16F), {kWidth, kHeight},
                                     ofTarget(GL_TEXTURE_2D));
  };
  const auto green = VL::picture(kWidth, kHeight, plain(kGreen));
  const GLuint result = newTexture(GL_TEXTURE_2D, plain(kClear));
  // Opaque green covers the infinity and the NaN completely. Plain source-over arithmetic would
  // multiply them by 1 - alpha = 0, which gives NaN and not 0, so the render has to keep them out
  // of the result.
  context->render(green->imageByCompositingOverImage(read({kEndless, std::nanf(""), 0.5, 1})), result, kAll, nullptr);
  expectTexture(GL_TEXTURE_2D, result, plain(kGreen));

  // Copying from one texture to another keeps all values.
  context->render(read({3, -1, 0.25, 0.5}), result, kAll, nullptr);
  expectTexture(GL_TEXTURE_2D, result, plain({3, -1, 0.25, 0.5}));

  // Rendering keeps all values of floats, if the colour space has room for them. Values of bytes are limited to alpha.
  const auto bright = VL::picture(kWidth, kHeight, plain({1, -0.25, 0.1f, 0.4f}))
                          ->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 2}});
  const GLuint bytes = newTexture(GL_TEXTURE_2D, plain(kClear), GL_RGBA8);
  // An exposure of 2 multiplies colours by 4 and keeps alpha: (1, -0.25, 0.1, 0.4) becomes (4, -1,
  // 0.4, 0.4). The float texture holds that as it is. In the byte texture 4 is cut to the alpha of
  // 0.4, and -1 to 0.
  for (const auto& [texture, expected] :
       {std::pair(result, vec4{4, -1, 0.4f, 0.4f}), {bytes, vec4{0.4f, 0, 0.4f, 0.4f}}}) {
    newContext(nullptr)->render(bright, texture, kAll, LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB));
    expectTexture(GL_TEXTURE_2D, texture, plain(expected));
  }
}

// Colours are encoded for textures that decode them when they are read, unless the application passes a colour space.
TEST_F(Textures, ReturnTheColorsThatWereWritten) {
  const auto context = newContext(nullptr);
  // Linear 0.214 is about 0.5 once it is encoded as sRGB. The sRGB texture must store 0.5 both
  // when its format alone calls for encoding and when a colour space is passed, so the value may
  // not be encoded twice. The float texture doesn't decode and keeps 0.214.
  const auto gray = VL::picture(kWidth, kHeight, plain({0.214f, 0.214f, 0.214f, 1}));
  const struct {
    GLint format;
    Ref<LXColorSpace> space;
    float stored;
  } cases[] = {{GL_SRGB8_ALPHA8, nullptr, 0.5f},
               {GL_RGBA16F, nullptr, 0.214f},
               {GL_SRGB8_ALPHA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB), 0.5f}};
  for (const auto& c : cases) {
    const GLuint name = newTexture(GL_TEXTURE_2D, plain(kClear), c.format);
    context->render(gray, name, kAll, c.space);
    // Looks at the values as stored. Sampling the sRGB texture would decode them and hide whether
    // they had been encoded.
    drawInto(GL_TEXTURE_2D, name);
    expectFramebuffer(plain({c.stored, c.stored, c.stored, 1}));
  }
}

TEST_F(Textures, HaveWholeSizesAndKnownTargets) {
  EXPECT_EQ(VLImage::imageWithTexture(1, {100.4, 50})->extent(), (LXRect{0, 0, 101, 50}));
  EXPECT_EQ(VLImage::imageWithTexture(1, {100.0000005, 50})->extent(), (LXRect{0, 0, 100, 50}));
  const LogCapture log;
  EXPECT_FALSE(VLImage::imageWithTexture(1, {8, 8}, ofTarget(GL_TEXTURE_3D)));
  // 32879 is GL_TEXTURE_3D in decimal.
  EXPECT_TRUE(log.has("kVLImageTextureTarget option value is not supported. Value was 32879"));
  EXPECT_FALSE(VLRenderDestination::withGLTexture(1, GL_TEXTURE_3D, 8, 8));
  EXPECT_TRUE(log.has("target must be GL_TEXTURE_2D or GL_TEXTURE_RECTANGLE_EXT."));
  EXPECT_FALSE(VLRenderDestination::withGLTexture(1, GL_TEXTURE_2D, 0, 8));
  const auto destination = VLRenderDestination::withGLTexture(7, GL_TEXTURE_2D, 8, 8);
  EXPECT_TRUE(destination->isFlipped() && destination->isClamped() && !destination->format());
  EXPECT_EQ(destination->alphaMode(), VLRenderDestination::Premultiplied);

  // From here on the host doesn't count as a desktop, so this block has to stay last: rectangle
  // targets and newContext(), which work in the other tests, must now give null.
  VL::HostOverride tablet;
  tablet->desktop = false;
  EXPECT_FALSE(VLImage::imageWithTexture(1, {8, 8}, ofTarget(GL_TEXTURE_RECTANGLE)));
  EXPECT_FALSE(VLRenderDestination::withGLTexture(1, GL_TEXTURE_RECTANGLE, 8, 8));
  EXPECT_FALSE(newContext());
}

TEST_F(Textures, MayBeReadWhileTheyAreWritten) {
  const VL::SettingOverride pieces("VL_SUBDIVIDE_QUADS", "16");
  const auto context = newContext();
  for (const GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_RECTANGLE}) {
    const GLuint name = newTexture(target, testColor);
    const auto image = VLImage::imageWithTexture(name, {kWidth, kHeight}, ofTarget(target));
    // Mirrors the texture into itself: pixel x needs the old pixel kWidth - 1 - x. Drawn piece by
    // piece without a copy of the source, the later pieces would read pixels that the earlier ones
    // had already replaced.
    context->render(image->imageByApplyingTransform({-1, 0, 0, 1, kWidth, 0}), name, target, kAll, nullptr);
    expectTexture(target, name, [](int x, int y) { return testColor(kWidth - 1 - x, y); });
  }
}

TEST_F(Textures, AreBlendedInto) {
  // Source over for premultiplied colours: the source plus green times what the source's alpha
  // leaves. An alpha of 0.25 lets 0.75 of the green through.
  const VL::Colors overGreen = [](int x, int y) { return testColor(x, y) + kGreen * (1 - testColor(x, y).w); };
  // Blends once with a kernel set on the destination and once with the context's own blending.
  // Just one of them is on at a time, since both together would blend twice and neither would
  // replace the green.
  for (const bool byKernel : {true, false}) {
    const GLuint name = newTexture(GL_TEXTURE_2D, plain(kGreen));
    const auto destination = VLRenderDestination::withGLTexture(name, GL_TEXTURE_2D, kWidth, kHeight);
    destination->setFlipped(false);
    destination->setClamped(false);
    if (byKernel) destination->setBlendKernel(VLBlendKernel::sourceOver());
    const auto context = newContext(unmanaged({{kVLContextEnableBlending, !byKernel}}));
    EXPECT_TRUE(context->startTaskToRender(VL::testPicture(), destination)->waitUntilCompleted());
    expectTexture(GL_TEXTURE_2D, name, overGreen);
  }
}

// With a colour space, values are stored in that space, even if the texture decodes them when it is read.
TEST_F(Textures, HoldTheSameBytesWhetherTheyDecodeThemOrNot) {
  const auto context = newContext(nullptr);
  const auto red = VL::picture(kWidth, kHeight, plain({0.5, 0, 0, 0.5}));
  for (const GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_RECTANGLE})
    for (const GLint format : {GL_RGBA8, GL_SRGB8_ALPHA8}) {
      SCOPED_TRACE(testing::Message() << target << " " << format);
      const GLuint name = newTexture(target, plain({0.5, 0.5, 0.5, 1}), format);
      const GLuint light = newTexture(GL_TEXTURE_2D, plain(kClear));
      const auto destination = VLRenderDestination::withGLTexture(name, target, kWidth, kHeight);
      context->render(destination->imageRepresentation(), light, kAll, nullptr);
      // The stored 0.5 reads as 0.214 for both formats, so the byte texture, which doesn't decode
      // by itself, has to be converted by the library.
      expectTexture(GL_TEXTURE_2D, light, plain({0.214f, 0.214f, 0.214f, 1}));

      destination->setBlendKernel(VLBlendKernel::sourceOver());
      EXPECT_TRUE(context->startTaskToRender(red, destination)->waitUntilCompleted());
      drawInto(target, name);
      // Blending happens on decoded values. The grey gives 0.214 * (1 - 0.5) = 0.107, which is
      // encoded as 0.361, and red gives 0.5 + 0.107 = 0.607, which is encoded as 0.802.
      expectFramebuffer(plain({0.802f, 0.361f, 0.361f, 1}));
    }
}

TEST_F(Textures, KeepTheirColorsIfAlphaIsIgnored) {
  const GLuint name = newTexture(GL_TEXTURE_2D, plain({0.2f, 0.4f, 0.6f, 0}));
  const auto destination = VLRenderDestination::withGLTexture(name, GL_TEXTURE_2D, kWidth, kHeight);
  destination->setAlphaMode(VLRenderDestination::NoAlpha);
  destination->setBlendKernel(VLBlendKernel::sourceOver());
  // A clear source leaves source over with the old colour times 1 - 0, so the colours must come
  // back unchanged. They would be lost if the texture's alpha of 0 were applied to them. As alpha
  // is ignored, the result is opaque.
  const auto nothing = VL::picture(kWidth, kHeight, plain(kClear));
  EXPECT_TRUE(newContext()->startTaskToRender(nothing, destination)->waitUntilCompleted());
  expectTexture(GL_TEXTURE_2D, name, plain({0.2f, 0.4f, 0.6f, 1}));
}

TEST_F(Textures, AreKnownToContextsThatShareThemOnAnyThread) {
  const auto sharing = VLContext::contextWithOptions(
      unmanaged({{kVLContextUseQuarnRenderer, false}, {kVLContextOpenGLShareContext, client}}));
  // It was given a share context and still doesn't count as GL-backed, yet it must render into the
  // texture like the other two.
  EXPECT_FALSE(sharing->_isGLBackedContext());
  const auto image = VLImage::imageWithTexture(newTexture(GL_TEXTURE_RECTANGLE, testColor), {kWidth, kHeight});
  for (const auto& context : {sharing, newContext(), newContext()->_createClone()}) {
    const GLuint result = newTexture(GL_TEXTURE_2D, plain(kGreen));
    // GL gives no order between the commands of different contexts, so the textures have to be
    // finished before another thread uses them.
    glFinish();
    // The new thread starts without a current context, so the library has to make one current by
    // itself.
    std::jthread([&] {
      context->render(image, result, kAll, nullptr);
      // A context can be current on one thread at a time. If render() left its own current here,
      // other threads couldn't use it.
      EXPECT_EQ(eglGetCurrentContext(), EGL_NO_CONTEXT);
    }).join();
    expectTexture(GL_TEXTURE_2D, result, testColor);
  }
}

TEST_F(Textures, ThatDontExistFailTheRender) {
  const GLuint good = newTexture(GL_TEXTURE_2D, testColor), none = 999;
  const auto context = newContext();
  // Gives the error text of a render, or an empty string if the task started without an error.
  const auto failure = [](const Ref<VLContext>& c, const Ref<VLImage>& image, GLuint name, GLenum target) {
    Ref<BWError> error;
    c->startTaskToRender(image, VLRenderDestination::withGLTexture(name, target, kWidth, kHeight), &error);
    return error ? error->localizedDescription() : "";
  };
  const LogCapture log;
  EXPECT_EQ(failure(context, VL::testPicture(), none, GL_TEXTURE_2D), "Failed to set texture destination.");
  // `good` exists, but as a 2D texture, and a GL texture can't change its target.
  EXPECT_EQ(failure(context, VL::testPicture(), good, GL_TEXTURE_RECTANGLE), "Failed to set texture destination.");
  const GLuint integers = newTextureOfIntegers(GL_TEXTURE_RECTANGLE);
  EXPECT_EQ(failure(context, VL::testPicture(), integers, GL_TEXTURE_RECTANGLE), "Failed to set texture destination.");
  // Without a target option, a name is read as a rectangle texture, so the 2D texture at the end
  // of the list fails as well.
  for (const GLuint name : {none, integers, newTexture(GL_TEXTURE_2D, testColor)})
    EXPECT_TRUE(failure(context, VLImage::imageWithTexture(name, {8, 8}), good, GL_TEXTURE_2D)
                    .starts_with("Render failed because no pixels from"));
  // Binding an unused name can create a texture, so the failed attempts must not have brought this
  // one into being.
  EXPECT_FALSE(glIsTexture(none));
  EXPECT_EQ(failure(VLContext::context(), VL::testPicture(), good, GL_TEXTURE_2D),
            "Render to GL texture requires a GL-backed VLContext.");
  // This form of render() returns no error, so the log is the only place that tells of the
  // failure.
  VLContext::context()->render(VL::testPicture(), good, kAll, nullptr);
  EXPECT_TRUE(log.has("requires a GL or CL context!"));
  expectTexture(GL_TEXTURE_2D, good, testColor);
  // The same context must still work after all the failures above.
  EXPECT_EQ(failure(context, VL::testPicture(), good, GL_TEXTURE_2D), "");
}

TEST_F(Textures, OfTheLibraryAreDeletedWithItsContext) {
  // Probes the names 1 to 99 as seen from the current context. Textures, programs and samplers are
  // numbered separately, so one name can count up to three times.
  const auto objects = [] {
    int count = 0;
    for (GLuint name = 1; name < 100; ++name) count += glIsTexture(name) + glIsProgram(name) + glIsSampler(name);
    return count;
  };
  auto context = newContext();
  context->drawImage(VL::testPicture()->imageByInsertingIntermediate(), kAll, kAll);
  EXPECT_GT(objects(), 0);
  // The objects were visible to the application's context, so they could outlive the library's
  // context unless it deletes them when its last reference goes.
  context = nullptr;
  EXPECT_EQ(objects(), 0);
}

}  // namespace
