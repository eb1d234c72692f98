// The OpenGL backend: how it is chosen, what it caches, and how it treats the process.
#include <sys/wait.h>

#include <csignal>
#include <fstream>
#include <numeric>
#include <sstream>
#include <thread>

#include "Velorin/Velorin.h"
#include "WrapGL/Wrapper.h"
#include "core/settings.h"
#include "device/surface-cache.h"
#include "opengl/gl-context.h"
#include "support/log-capture.h"
#include "support/pictures.h"
#include "surface/planes.h"
#include "surface/surface.h"

namespace VL {
namespace {

constexpr LXRect kAll{0, 0, 64, 48};

// Turning Quarn off is what leads to OpenGL. The result is null if the options can't be met, as
// the first test shows.
Ref<VLContext> onOpenGL(Ref<BWDictionary> options = make<BWDictionary>()) {
  options->set(kVLContextUseQuarnRenderer, false);
  return VLContext::contextWithOptions(options);
}
// Returns an empty string if the pixels are within the tolerance, and otherwise tells of the first
// that isn't. Tests compare it with "" so that a failure prints that pixel.
std::string wrongIn(const Ref<VLContext>& context, const Ref<VLImage>& image, const Colors& expected,
                    float tolerance = 2e-3f) {
  const Picture p = blankPicture(kAll);
  context->render(image, p.bitmap->pixels, ptrdiff_t(p.bitmap->rowBytes), kAll, ::kVLFormatRGBAf, nullptr);
  return differences(p, expected, tolerance).first;
}
// Linux lists the files mapped into the process there, so a part of the library's name is enough.
bool isLoaded(const char* library) {
  return (std::stringstream() << std::ifstream("/proc/self/maps").rdbuf()).str().find(library) != std::string::npos;
}

TEST(GLContext, ReportsItsBackend) {
  const auto context = onOpenGL({{kVLContextPriorityRequestLow, true}});
  EXPECT_TRUE(context->isOpenGLBased() && !context->isQuarnBased() && !context->isOpenCLBased());
  for (const char* part : {"(opengl ", "priority: low"})
    EXPECT_TRUE(context->description().find(part) != std::string::npos) << context->description();
  EXPECT_TRUE(context->_createClone()->isOpenGLBased());
  // The option takes a colour space. A mere name gives no context, rather than one with a default.
  EXPECT_FALSE(onOpenGL({{kVLContextWorkingColorSpace, "sRGB"}}));
  // Indices start at 0, so the count itself is the first index without a device.
  EXPECT_FALSE(VLContext::contextForOfflineGPUAtIndex(VLContext::offlineGPUCount()));

  // No context is known yet when the image is made, so the choice falls during the render. Each
  // candidate has its own colour, and green tells that the second was taken.
  const auto choice =
      VLImage::imageForRenderingWithQuarnContext(VLImage::redImage(), VLImage::greenImage(), VLImage::blueImage());
  EXPECT_EQ(wrongIn(context, choice, [](int, int) { return vec4{0, 1, 0, 1}; }), "");
}

TEST(GLContext, KeepsTheBrightnessThroughManyPasses) {
  const auto scaled =
      VLColorKernel::kernelWithString("kernel vec4 scaled(__sample s, float by) { return vec4(s.rgb * by, s.a); }");
  Ref<VLImage> image = testPicture();
  // Even passes multiply by 1.07 and odd ones divide by it, eight of each, so the picture ends as
  // it began. The intermediates keep the passes apart, so their errors can add up. They must also
  // hold values above 1: if 1.07 were clipped to 1, the next pass would give 0.93.
  for (int i = 0; i < 16; ++i)
    image = scaled->applyWithExtent(image->extent(), {image, i % 2 ? 1 / 1.07 : 1.07})->imageByInsertingIntermediate();
  EXPECT_EQ(wrongIn(onOpenGL({{kVLContextWorkingColorSpace, BWNull::null()}}), image, testColor), "");
}

// If memory is short, tiles reuse textures for other results.
TEST(GLContext, DoesntTakeOldContentOfATextureForAResult) {
  constexpr int kSide = 500;
  const auto colors = [](int x, int y) { return vec4{float(x % 50) / 50, float(y) / kSide, float(x * y % 7) / 7, 1}; };
  // Clamping repeats the edge pixels outwards, so the blur doesn't mix in transparency at the
  // border. The crop makes the extent finite again for the render.
  const auto image = picture(kSide, kSide, colors)
                         ->imageByClampingToExtent()
                         ->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 20}})
                         ->imageByApplyingFilter("VLMedianFilter")
                         ->imageByCroppingToRect({0, 0, kSide, kSide});
  const auto shown = [&](const Ref<VLContext>& context) {
    std::vector<uint8_t> pixels(size_t{4} * kSide * kSide);
    context->render(image, pixels.data(), ptrdiff_t{4} * kSide, image->extent(), ::kVLFormatRGBA8, nullptr);
    return pixels;
  };
  // The same image without a limit is the reference for the one made in tiles.
  const auto whole = shown(onOpenGL()), tiles = shown(onOpenGL({{kVLContextMemoryLimit, 1}}));
  const auto isFar = [](uint8_t a, uint8_t b) { return std::abs(a - b) > 2; };
  // Adds up isFar over pairs of bytes, so the result is the number of bytes that differ by more
  // than 2: 10 and 12 pass, 10 and 13 count. The subtraction is done in int and can't wrap.
  EXPECT_EQ(std::inner_product(whole.begin(), whole.end(), tiles.begin(), 0, std::plus(), isFar), 0);
}

TEST(GLContext, LendsItsProcessorsAContextOnTheDevice) {
  // Runs in the midst of an OpenGL render, yet gets its input and output as Quarn textures. The
  // picture it copies must come out unchanged.
  const auto rendering = [](const Ref<VLImageProcessorInput>& in, const Ref<VLImageProcessorOutput>& out) {
    const auto inner = out->quarnContext();
    ASSERT_TRUE(inner->isQuarnBased());
    // Asking again must return the same context, not a new one.
    EXPECT_EQ(inner, out->quarnContext());
    const auto image = VLImage::imageWithQRNTexture(in->quarnTexture());
    // The work goes into the command buffer of the output. The processor neither commits it nor
    // waits for it.
    inner->render(image, out->quarnTexture(), out->quarnCommandBuffer(), image->extent(), nullptr);
  };
  const auto image = testPicture()->imageWithExtent(kAll, "rendering", 1, ::kVLFormatRGBAf, ::kVLFormatRGBAf, nullptr,
                                                    nullptr, rendering);
  EXPECT_EQ(wrongIn(onOpenGL(), image, testColor), "");
}

TEST(GLContext, RendersOnTheRequestedRenderer) {
  const Ref<LXLContext> first = VLLXLContextForRendererIDAndDisplayMask(0, nullptr);
  ASSERT_TRUE(first);
  EXPECT_EQ(wrongIn(VLContext::contextWithLXLContext(first, LXLGetPixelFormat(first)), testPicture(), testColor), "");
  // No renderer has such a number, and the answer is null instead of some other renderer.
  EXPECT_FALSE(VLLXLContextForRendererIDAndDisplayMask(1000, nullptr));
}

// Each in a process of its own.
TEST(GLContextDeathTest, IsLoadedOnlyOnRequestAndLeavesSignalsAlone) {
  // In this style the child starts the test program anew. A plain fork would inherit a libWrapGL
  // that an earlier test had loaded, and the first check would fail.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto handlers = [] {
    std::vector<void (*)(int)> all;
    for (int signal = 1; signal < SIGSYS; ++signal) {
      struct sigaction action = {};
      // Without a new action, sigaction only reports the present one.
      sigaction(signal, nullptr, &action);
      all.push_back(action.sa_handler);
    }
    return all;
  };
  // The exit code tells what failed: 1 if the default context drew wrongly or loaded OpenGL, 2 if
  // the OpenGL context drew wrongly or its library isn't there, 3 if a signal handler changed.
  const auto run = [&] {
    if (!wrongIn(VLContext::context(), testPicture(), testColor).empty() || isLoaded("libWrapGL")) return 1;
    // Noted after the first render, so that handlers set by the default backend aren't blamed on
    // OpenGL.
    const auto before = handlers();
    if (!wrongIn(onOpenGL(), testPicture(), testColor).empty() || !isLoaded("libWrapGL")) return 2;
    return handlers() == before ? 0 : 3;
  };
  // _Exit skips destructors and exit handlers, so nothing can replace the code from run().
  EXPECT_EXIT(std::_Exit(run()), testing::ExitedWithCode(0), "");
}

TEST(GLContextDeathTest, IsUsedIfThereIsNoOtherBackend) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The variables are set in the child, before it makes its first context. The parent's
  // environment stays as it was, so the second case doesn't inherit anything from the first.
  const auto run = [](bool withDriver) {
    setenv("VL_ENABLE_QUARN_GPU", "0", true);
    setenv("VL_ENABLE_CL_CPU", "0", true);
    // With an empty list of vendors EGL finds no driver. The context must then be of another kind
    // and still draw correctly.
    if (!withDriver) setenv("__EGL_VENDOR_LIBRARY_FILENAMES", "/dev/null", true);
    const auto context = VLContext::context();
    // The code is 0 if OpenGL is used exactly when there is a driver and the picture is right.
    std::_Exit(context->isOpenGLBased() != withDriver || !wrongIn(context, testPicture(), testColor).empty());
  };
  EXPECT_EXIT(run(true), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(run(false), testing::ExitedWithCode(0), "");
}

// The child has none of the driver's threads.
TEST(GLContext, FailsInAChildOfForkWhichGetsAnotherRenderer) {
  const auto context = onOpenGL();
  // The driver has to be at work before the fork, or the child would start it afresh and the test
  // would miss its case.
  ASSERT_EQ(wrongIn(context, testPicture(), testColor), "");
  const pid_t child = fork();
  if (child == 0) {
    // A child that waits for a thread it doesn't have would hang. The alarm ends it, and the
    // status is then not 0.
    alarm(120);
    // The code is 0 only if the inherited context fails and a new one draws correctly. _Exit also
    // keeps the child from going on with the other tests.
    std::_Exit(wrongIn(context, testPicture(), testColor).empty() ||
               !wrongIn(onOpenGL(), testPicture(), testColor).empty());
  }
  // Starts as a failure, in case waitpid doesn't write a status.
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST(GLContext, TellsOnceWhyTheDriverRefusesAKernel) {
  std::string parameters, sum;  // more parameters than a program may have
  VLKernel::Arguments arguments{testPicture()};
  const double matrix[16] = {};
  for (int i = 0; i < 1100; ++i) {
    parameters += ", mat4 m" + std::to_string(i);
    // Each matrix adds to the result, so the driver can't drop any as unused. Together they take
    // 1100 * 16 = 17600 floats.
    sum += "s += m" + std::to_string(i) + "[0]; ";
    arguments.push_back(VLVector::vectorWithValues(matrix, 16));
  }
  const auto image =
      VLColorKernel::kernelWithString("kernel vec4 f(__sample s" + parameters + ") { " + sum + "return s; }")
          ->applyWithExtent(kAll, arguments);
  const auto context = onOpenGL();
  const Picture p = blankPicture(kAll);
  const LogCapture log;
  // The second attempt must fail with the same reason, even though the log isn't written again.
  for (int again = 0; again < 2; ++again) {
    Ref<BWError> error;
    // A row has 64 pixels of four floats, 16 bytes each.
    const auto to = VLRenderDestination::withBitmapData(p.bitmap->pixels, 64, 48, 64 * 16, ::kVLFormatRGBAf);
    EXPECT_FALSE(context->startTaskToRender(image, to, &error));
    EXPECT_TRUE(error->localizedDescription().find("uniform") != std::string::npos) << error->description();
  }
  // The first and the last occurrence must be the same place, so a second message fails here.
  EXPECT_EQ(log.text().find("OpenGL refuses"), log.text().rfind("OpenGL refuses"));
  // The refusal must not spoil the context for other images.
  EXPECT_EQ(wrongIn(context, testPicture(), testColor), "");
}

TEST(GLContext, CachesASourceOnlyUntilItsPixelsChange) {
  for (const bool hint : {false, true}) {
    const Ref<Plexa> surface = CreateSurface(64, 48, 0, 'BGRA', true);
    const auto image =
        VLImage::imageWithPlexa(surface, {{kVLImageCacheHint, hint}, {kVLImageColorSpace, BWNull::null()}});
    const auto context = onOpenGL();
    // The first round shows 51, the second shows it again from an untouched surface, and the third
    // must notice the new 255. A cache that ignored the change would still give 51 / 255 = 0.2
    // instead of 1.
    for (const uint8_t level : {uint8_t{51}, uint8_t{51}, uint8_t{255}}) {
      // Writes if the first byte is still zero, as in the first round, or if the level is 255. The
      // second round leaves the surface alone, so that its cached copy stays valid.
      if (level == 255 || !*static_cast<uint8_t*>(PlexaGetBaseAddress(surface)))
        SurfaceApplyPlaneBlock(surface, [&](uint8_t* base, size_t, uint64_t, uint64_t height, uint64_t rowBytes) {
          std::fill_n(base, height * rowBytes, level);
        });
      EXPECT_EQ(wrongIn(context, image, [&](int, int) { return vec4{1, 1, 1, 1} * (level / 255.f); }), "");
    }
  }
}

TEST(GLContext, CachesTheLastSourcesWithTheCacheHint) {
  const auto context = onOpenGL();
  // Draws twice as many surfaces as the cache holds, each a new one, so the earlier half has to
  // give way.
  for (int i = 0; i < 2 * VL_INPUT_CACHE_SIZE(); ++i) {
    const auto image = VLImage::imageWithPlexa(CreateSurface(64, 48, 0, 'BGRA', true),
                                               {{kVLImageCacheHint, true}, {kVLImageColorSpace, BWNull::null()}});
    EXPECT_EQ(wrongIn(context, image, [](int, int) { return vec4{0, 0, 0, 0}; }), "");
  }
  // Counts only what belongs to this context, so contexts of other tests don't matter.
  const auto bytes = [&] { return GetSurfaceCacheNonVolatileSizeForContext(context->_internalContext()->index()); };
  EXPECT_EQ(bytes(), uint64_t(VL_INPUT_CACHE_SIZE()) * CreateSurfaceMemorySize(64, 48, 0, 'BGRA'));
  context->clearCaches();
  EXPECT_EQ(bytes(), 0u);
}

TEST(GLContext, ReadsAnImageOnceForManyFrames) {
  constexpr size_t kSide = 32;
  int reads = 0;
  // Counts how often the pixels are asked for. The provider fills as many bytes as requested and
  // reports them as delivered.
  const auto white =
      LXDataProviderCreateDirect(kSide * kSide * 4, {.getBytesAtPosition = [&](void* to, size_t, size_t count) {
                                   ++reads;
                                   std::memset(to, 255, count);
                                   return count;
                                 }});
  LXImageDescription d{.width = kSide, .height = kSide, .bytesPerRow = kSide * 4};
  d.colorSpace = LXColorSpaceCreateDeviceRGB();
  d.bitmapInfo = kLXImageAlphaPremultipliedLast;
  const auto image = VLImage::imageWithLXImage(LXImageCreate(d, white), {{kVLImageColorSpace, BWNull::null()}});
  const auto context = onOpenGL();
  for (int i = 0; i < 5; ++i) {
    // Every frame is a new image with the same source, so the cache must go by the source and not
    // by the whole image.
    const auto moved = image->imageByApplyingTransform(LXAffineTransformMakeTranslation(i, 0));
    const auto isInside = [i](int x, int y) { return x >= i && x < i + int(kSide) && y < int(kSide); };
    EXPECT_EQ(wrongIn(context, moved, [&](int x, int y) { return vec4{1, 1, 1, 1} * float(isInside(x, y)); }), "") << i;
  }
  // A read for each frame would make this 5. A source read in several portions would fail too.
  EXPECT_EQ(reads, 1);
}

// A square moves over a blurred image, and then the image moves out of sight.
TEST(GLContext, ReusesIntermediatesOfEarlierFrames) {
  const auto soft = testPicture()->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 8}});
  const auto square = VLImage::redImage()->imageByCroppingToRect({0, 0, 9, 9});
  // In frames 0 to 3 the square steps right by 5 pixels over a blurred image at rest. From frame 4
  // on the square rests at the left, and the image is shifted by -20, -25, -30 and -35.
  const auto frame = [&](int i) {
    const auto moved = LXAffineTransformMakeTranslation(i < 4 ? 5 * i : 0, 7);
    return square->imageByApplyingTransform(moved)->imageByCompositingOverImage(
        soft->imageByInsertingIntermediate()->imageByApplyingTransform(
            LXAffineTransformMakeTranslation(i < 4 ? 0 : -5 * i, 0)));
  };
  // Also returns the number of passes, which shows whether an intermediate was made again.
  const auto render = [](const Ref<VLContext>& context, const Ref<VLImage>& image, int64_t& passes) {
    const Picture p = blankPicture(kAll);
    const auto to = VLRenderDestination::withBitmapData(p.bitmap->pixels, 64, 48, 64 * 16, ::kVLFormatRGBAf);
    passes = context->startTaskToRender(image, kAll, to, {0, 0})->waitUntilCompleted()->passCount();
    return p;
  };
  const auto context = onOpenGL();
  for (int i = 0; i < 8; ++i) {
    if (i == 7) context->clearCaches();
    int64_t passes = 0, fromScratch = 0;
    // The reference comes from a new context each time, which has nothing to reuse.
    const Picture want = render(onOpenGL(), frame(i), fromScratch), got = render(context, frame(i), passes);
    // Frames 1 to 6 find the blurred image ready and need just the final pass. Frame 0 has no
    // intermediates yet and frame 7 has lost them, so both need as many passes as a new context.
    EXPECT_EQ(passes, i % 7 ? 1 : fromScratch) << i;
    // The tolerance is 0, since reuse must not change a pixel at all.
    EXPECT_EQ(differences(got, want, 0).first, "") << i;
  }
}

TEST(GLContext, LetsTexturesApplyTheSRGBCurveOnRequest) {
  const SettingOverride setting("VL_DISABLE_WORKAROUND", "19818492");
  const auto context = onOpenGL({{kVLContextWorkingFormat, ::kVLFormatRGBA8}});
  // Without this support the render would take another path, and the test would say nothing about
  // the curve.
  ASSERT_TRUE(context->_internalContext()->supports_sRGB_texture_for_format(VL::kVLFormatBGRA8, Context::kSRGBRead));
  // Too dark for 8 bits without the curve.
  const Colors dark = [](int x, int y) { return vec4{float(x) / 6400, float(y) / 4800, 0, 1}; };
  // The picture reaches only 63 / 6400, or about 0.0098. Plain 8 bits have steps of 0.0039 and
  // could be off by 0.002, four times the tolerance below. The sRGB curve has much finer steps in
  // the dark.
  const auto stored = context->createLXImage(picture(64, 48, dark)->imageByInsertingIntermediate(), kAll);
  EXPECT_EQ(wrongIn(context, VLImage::imageWithLXImage(stored), dark, 5e-4f), "");
}

TEST(GLContext, IsUsedByManyThreadsAndFromTheProvidersOfAnother) {
  // Threads 0 and 2 draw with the inner context directly, while 1 and 3 reach it through the
  // provider in the midst of a render by the outer one. A lock held around providers could
  // deadlock here.
  const auto inner = onOpenGL(), outer = onOpenGL();
  const auto image = VLImage::withImageProvider(
      [&](void* memory, size_t rowBytes, size_t x, size_t y, size_t w, size_t h) {
        // The provider counts rows from the top and the render from the bottom. A block of 16 rows
        // at y = 0 is therefore the rectangle at 48 - 0 - 16 = 32.
        inner->render(testPicture(), memory, ptrdiff_t(rowBytes), {double(x), double(48 - y - h), double(w), double(h)},
                      ::kVLFormatRGBAf, nullptr);
      },
      64, 48, ::kVLFormatRGBAf, nullptr);
  // Declared last and so destroyed first: the threads are joined while the image and both contexts
  // still exist.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([&, i] {
      for (int n = 0; n < 5; ++n)
        EXPECT_EQ(i % 2 ? wrongIn(outer, image, testColor) : wrongIn(inner, testPicture(), testColor), "");
    });
}

}  // namespace
}  // namespace VL
