// Contexts: their options and settings, what calls and destinations refuse, and where pixels land.
#include <gtest/gtest.h>

#include <cfenv>
#include <thread>

#include "Basework/Coder.h"
#include "Basework/Null.h"
#include "Dequel/PixelBuffer.h"
#include "Lattix/Image.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLColorKernel.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/VLUsageEvents.h"
#include "core/settings.h"
#include "support/log-capture.h"
#include "support/pixels.h"

namespace {

const Ref<BWNull>& null = BWNull::null();
// Each call asks for the space by name again, so comparisons such as the one with
// workingColorSpace() rely on equal spaces comparing equal, not on sharing one variable.
Ref<LXColorSpace> named(const char* name) { return LXColorSpaceCreateWithName(name); }
// Options that turn colour matching off.
const Ref<BWDictionary> asTheyAre = {{kVLImageColorSpace, Ref<BWObject>(null)}};

// Covers both ways of changing a context: options at creation and setObject() later. A value of
// the wrong type usually falls back to the default or is ignored, whereas an unusable colour space
// makes creation fail.
TEST(Context, TakesOptionsAndSettings) {
  const struct {
    // What objectForKey() must answer, which isn't always what was passed in: the string "0.5"
    // isn't parsed as a number and reads back as the default 0.0, while the number 2 reads back as
    // true for a switch.
    Ref<BWDictionary> options;
    const char* key;
    Any value;
  } cases[] = {
      {nullptr, kVLContextQuality, 0.0},
      {nullptr, kVLContextAllowClampToAlpha, true},
      {{{kVLContextQuality, 0.5}}, kVLContextQuality, 0.5},
      {{{kVLContextQuality, "0.5"}}, kVLContextQuality, 0.0},
      {{{kVLContextAllowClampToAlpha, 0}}, kVLContextAllowClampToAlpha, false},
      {{{kVLContextAllowClampToAlpha, 2}}, kVLContextAllowClampToAlpha, true},
      {{{kVLContextHLGOpticalScale, 2}}, kVLContextHLGOpticalScale, 2.0},
      {{{kVLContextHLGOpticalScale, "2"}}, kVLContextHLGOpticalScale, 0.0},
      {{{kVLContextWorkingColorSpace, Ref<BWObject>(null)}}, kVLContextWorkingColorSpace, Ref<BWObject>(null)},
      {{{kVLContextWorkingColorSpace, Ref<BWObject>(named(kLXColorSpaceDisplayP3))}},
       kVLContextWorkingColorSpace,
       Ref<BWObject>(named(kLXColorSpaceDisplayP3))},
      {{{kVLContextOutputColorSpace, Ref<BWObject>(named(kLXColorSpaceLinearGray))}},
       kVLContextOutputColorSpace,
       Ref<BWObject>(named(kLXColorSpaceLinearGray))},
  };
  for (const auto& c : cases) {
    const auto found = VLContext::contextWithOptions(c.options)->objectForKey(c.key);
    // Descriptions are compared because the rows mix numbers, booleans, the null object and colour
    // spaces.
    EXPECT_EQ(found->description(), c.value->description()) << c.options->description();
  }
  // Colour spaces are stricter than the other options: a CMYK output space, or a string in place
  // of a colour space object, yields no context at all.
  EXPECT_FALSE(
      VLContext::contextWithOptions({{kVLContextOutputColorSpace, Ref<BWObject>(LXColorSpaceCreateDeviceCMYK())}}));
  EXPECT_FALSE(VLContext::contextWithOptions({{kVLContextWorkingColorSpace, "sRGB"}}));

  // Has to exist before the contexts below are made, since the messages checked are logged during
  // their creation.
  LogCapture log;
  EXPECT_EQ(VLContext::contextWithOptions({{kVLContextWorkingFormat, kVLFormatRGBA16}})->workingFormat(),
            kVLFormatRGBAh);
  EXPECT_TRUE(log.has("Ignoring request for RGBA16."));
  // Four values of the wrong kind at once. The context must still be created, because the
  // setObject() calls below work on it.
  const auto context = VLContext::contextWithOptions({{kVLContextHighQualityDownsample, 2},
                                                      {kVLContextEnableBlending, "on"},
                                                      {kVLContextHLGOpticalScale, "3"},
                                                      {kVLContextName, 5}});
  EXPECT_TRUE(log.has("Unsupported object 2 for key high_quality_downsample."));
  EXPECT_TRUE(log.has("Unsupported object on for key kVLContextEnableBlending."));
  EXPECT_TRUE(log.has("unsupported object 3 for key kVLContextHLGOpticalScale."));
  // A bad name among the options is dropped silently. The same mistake through setObject() is
  // logged, as the check for object 7 below shows. This check has to come before that call, as the
  // log keeps growing.
  EXPECT_FALSE(log.has("kVLContextName"));
  context->setObject("night", kVLContextName);
  // Refused, so "night" from the call before stays; the description is searched for it below.
  context->setObject(7, kVLContextName);
  context->setObject(7, "no such key");
  context->setObject(Ref<BWObject>(named(kLXColorSpaceDisplayP3)), kVLContextWorkingColorSpace);
  EXPECT_TRUE(log.has("unsupported object 7 for key kVLContextName."));
  EXPECT_TRUE(log.has("unsupported key no such key."));
  EXPECT_TRUE(context->description().find("name: night") != std::string::npos) << context->description();
  EXPECT_EQ(context->workingColorSpace(), named(kLXColorSpaceDisplayP3));
}

// One thread reads the colour space and the description while this one replaces both. A reader
// must get either the old or the new value, whole and still alive, even if the context has dropped
// it in the meantime.
TEST(Context, AnswersWhileAnotherThreadChangesIt) {
  const auto context = VLContext::contextWithOptions({{kVLContextName, "n"}});
  std::atomic<bool> done{false};
  std::thread reader([&] {
    while (!done) {
      EXPECT_TRUE(LXColorSpaceSupportsOutput(context->workingColorSpace()));
      // Holds at every moment because the names consist of one or more letters n, so the old and
      // the new name both match.
      EXPECT_NE(context->description().find("name: n"), std::string::npos);
    }
  });
  for (int i = 0; i < 60000; i++) {
    // Built anew in each round, so the change to gamma doesn't add up: it runs from 2 to 2.59999,
    // and each round has a colour space of its own. Replacing it in the context can therefore free
    // the previous one while the reader is using it.
    LXCalibratedRGBData own{{0.95, 1, 1.09}, {}, {2, 2, 2}, {0.41, 0.21, 0.02, 0.36, 0.72, 0.12, 0.18, 0.07, 0.95}};
    own.gamma[0] += i * 1e-5;  // only the context references this colour space
    context->setObject(LXColorSpaceCreateCalibratedRGB(own), kVLContextWorkingColorSpace);
    // The length goes from 1 to 40 and starts over: i = 39 stores 40 letters, i = 40 a single one.
    // The stored name thus both grows and shrinks under the reader.
    context->setObject(std::string(1 + i % 40, 'n'), kVLContextName);
  }
  // Must come before join(), as the reader loops until it sees the flag. The join in turn must
  // come before the end of the test, because the reader uses local variables by reference.
  done = true;
  reader.join();
}

// The same name gives the same context and another name a different one. A clone is a context in
// its own right, with its own identifier.
TEST(Context, IsSharedByName) {
  const auto context = VLContext::_cachedContext("shared by name", nullptr);
  EXPECT_EQ(VLContext::_cachedContext("shared by name", nullptr), context);
  EXPECT_NE(VLContext::_cachedContext("another", nullptr), context);
  EXPECT_EQ(VLContext::_singletonContext(), VLContext::_singletonContext());
  EXPECT_NE(context->_createClone()->identifier(), context->identifier());
}

TEST(Context, ReportsTheMemoryOfItsIntermediates) {
  // 64 by 64 pixels with 8 bytes each, 32768 bytes in all.
  constexpr uint64_t kBytes = 64 * 64 * 8;
  const auto context = VLContext::context();
  // The crop gives the intermediate a known size, from which the lower bound for the peak follows.
  const auto image = VLFilter::filterWithName("VLRandomGenerator")
                         ->outputImage()
                         ->imageByCroppingToRect({0, 0, 64, 64})
                         ->imageByInsertingIntermediate(true);
  // Kept in a variable so that it lasts until the end of the test, through the render and the
  // reading of the list.
  const VL::SettingOverride listed("VL_TRACE_PEAK_SURFACE_CACHE", "1");
  // Without this, the peak of an earlier test could satisfy the checks below.
  VLContextCache::resetStatistics();
  Pixels(64, 64, kVLFormatRGBA8).render(context, image->imageByApplyingFilter("VLColorInvert"));
  // A lower bound only, since other surfaces may count towards the peak as well.
  EXPECT_GE(VLContextCache::peakNonVolatileSize(), kBytes);
  EXPECT_LE(VLContextCache::currentNonVolatileSize(), VLContextCache::peakNonVolatileSize());
  EXPECT_GE(VLContextCache::peakNonVolatileList()->count(), 1u);
}

// First checks what the hook is told, then that a hook may remove itself and throw without
// disturbing the creation of contexts.
TEST(Context, ReportsItsCreationToTheUsageHook) {
  std::string text;
  VLSetUsageEventHook([&](const std::string& name, const Ref<BWDictionary>& details) {
    text = name + " " + (*details)["contextMethod"]->description() + " " + (*details)["backing"]->description();
  });
  VLContext::context();
  // The hook writes to a local string by reference, so it must be gone before the string is.
  VLSetUsageEventHook(nullptr);
  EXPECT_EQ(text, "org.velorin.CreateVLContext initWithOptions quarn");
  std::atomic<int> calls{0};
  VLSetUsageEventHook([&](const std::string&, const Ref<BWDictionary>&) {
    // Replaces the hook while it is running, so the setter has to be callable from inside a hook.
    // Only the first of the two contexts below then reports, which is why one call is counted.
    VLSetUsageEventHook(nullptr);
    calls++;
    // The exception must not get out of VLContext::context(), or it would end this test as a
    // failure.
    throw std::runtime_error("mine");
  });
  for (int i = 0; i < 2; i++) VLContext::context();
  // Clears the hook even if its own removal didn't work; otherwise later tests would call it with
  // a dangling reference to the counter.
  VLSetUsageEventHook(nullptr);
  EXPECT_EQ(calls, 1);
}

// Red counts the columns, green the rows from the bottom.
Ref<VLImage> positions(size_t side) {
  // Every pixel carries its own coordinates, so a test can tell from the bytes which image pixel
  // landed where. The values fit in a byte up to a side of 256.
  Pixels p(side, side, kVLFormatRGBA8);
  for (size_t y = 0; y < side; ++y)
    for (size_t x = 0; x < side; ++x) {
      // Memory starts with the top row while image coordinates start at the bottom: with side 20,
      // row 0 gets green 19 and row 19 gets green 0.
      const uint8_t c[] = {uint8_t(x), uint8_t(side - 1 - y), 0, 255};
      std::copy_n(c, 4, p.row<uint8_t>(y) + 4 * x);
    }
  // Colour matching would alter the bytes, and they would no longer be coordinates.
  return p.image(asTheyAre);
}
using Bytes = std::vector<uint8_t>;
// Takes y from the top, as rows lie in memory, and expects four bytes per pixel.
Bytes pixel(const Pixels& p, size_t x, size_t y) { return Bytes(p.at<uint8_t>(x, y), p.at<uint8_t>(x, y) + 4); }

// Renders the same image to memory, to memory from the bottom up and to a surface. The first two
// take the lower left corner of the bounds to the lower left of the memory; the surface keeps
// positions as they are.
TEST(ContextRender, PutsPixelsWhereTheyBelong) {
  const auto context = VLContext::context();
  const auto image = positions(20);
  // The top row comes first. The bounds are rounded down, and pixels that the image doesn't cover are transparent.
  Pixels p(10, 10, kVLFormatRGBA8, 16);
  // The bounds become {15, 12, 10, 10}, of which the image covers 5 columns and 8 rows. Row 9 is
  // the lowest and shows y = 12. Row 2 shows y = 19, the last row of the image, and column 4 shows
  // x = 19, its last column. Column 5 and row 1 are just outside.
  context->render(image, p.bytes.data(), static_cast<ptrdiff_t>(p.rowBytes), {15.5, 12.5, 10.9, 10.9}, p.format,
                  nullptr);
  EXPECT_EQ(pixel(p, 0, 9), (Bytes{15, 12, 0, 255}));
  EXPECT_EQ(pixel(p, 4, 2), (Bytes{19, 19, 0, 255}));
  EXPECT_EQ(pixel(p, 5, 2), (Bytes{0, 0, 0, 0}));
  EXPECT_EQ(pixel(p, 0, 1), (Bytes{0, 0, 0, 0}));
  // The pixels of the first row end at byte 40, so byte 48 lies in the gap before the second row
  // and must not be written.
  EXPECT_EQ(p.bytes[10 * 4 + 8], Pixels::kUntouched);  // between the rows

  // The same image from the bottom up.
  Pixels up(10, 10, kVLFormatRGBA8, 16);
  // With a negative row length, the address is that of the row that is last in memory. Rendering
  // starts there with the top row and steps backwards, so row 9 - y here equals row y above.
  context->render(image, up.row<uint8_t>(9), -static_cast<ptrdiff_t>(up.rowBytes), {15, 12, 10, 10}, up.format,
                  nullptr);
  for (size_t y = 0; y < 10; ++y)
    EXPECT_EQ(Bytes(up.row<uint8_t>(9 - y), up.row<uint8_t>(9 - y) + 40),
              Bytes(p.row<uint8_t>(y), p.row<uint8_t>(y) + 40));

  // The bounds are positions in the image and in the surface.
  const auto buffer = DQPixelBufferCreate(10, 10, 'BGRA');
  // Unlike in memory, the image pixel (2, 3) goes to position (2, 3) of the surface. Counted from
  // the top of 10 rows that is row 10 - 1 - 3 = 6, and in BGRA order its bytes are 0, 3, 2, 255.
  // Column 1 is left of the bounds and stays clear.
  context->render(image, buffer, {2, 3, 4, 4}, nullptr);
  const auto* pixels = static_cast<const uint8_t*>(PlexaGetBaseAddress(buffer->plexa()));
  const auto at = [&](size_t x, size_t y) { return pixels + y * PlexaGetBytesPerRow(buffer->plexa()) + 4 * x; };
  EXPECT_EQ(Bytes(at(2, 6), at(2, 6) + 4), (Bytes{0, 3, 2, 255}));
  EXPECT_EQ(Bytes(at(1, 6), at(1, 6) + 4), (Bytes{0, 0, 0, 0}));
}

// Renders once in the usual mode and once with another rounding mode and trapping exceptions. The
// results must be identical, and the mode of the caller must survive the render.
TEST(ContextRender, IgnoresTheFloatingPointModeOfTheApplication) {
  // The kernel depends on rounding in sin and sqrt and, with zero = 0, provokes both exceptions:
  // p.x / 0 is infinite, so min() gives 3, and sqrt(-1) is NaN, so the comparison is false and
  // alpha is 1. No NaN reaches the pixels, which matters because a NaN would never compare equal.
  const auto image =
      VLColorKernel::kernelWithString(
          "kernel vec4 f(float zero) {\n"
          "  vec2 p = destCoord();\n"
          "  return vec4(sin(p.x), sqrt(p.y / 7.0), min(p.x / zero, 3.0), sqrt(zero - 1.0) > 0.0 ? 2.0 : 1.0);\n}")
          ->applyWithExtent({0, 0, 300, 200}, {0})
          ->imageByApplyingGaussianBlurWithSigma(2);
  for (const auto& options : {Ref<BWDictionary>(), Ref<BWDictionary>({{kVLContextUseSoftwareRenderer, 2}})}) {
    const auto pixels = [&] {
      std::vector<float> all(4 * 300 * 200);
      // A row has 300 pixels of four floats, 300 * 16 = 4800 bytes.
      VLContext::contextWithOptions(options)->render(image, all.data(), 4800, {0, 0, 300, 200}, kVLFormatRGBAf,
                                                     nullptr);
      return all;
    };
    const auto usual = pixels();
    std::fenv_t before;
    std::fegetenv(&before);
    std::fesetround(FE_UPWARD);
    // From here on, a division by zero or an invalid operation on this thread raises SIGFPE
    // instead of quietly giving infinity or NaN. If the render kept this mode, the kernel would
    // end the process.
    feenableexcept(FE_DIVBYZERO | FE_INVALID);
    const auto hosts = pixels();
    EXPECT_EQ(std::fegetround(), FE_UPWARD);
    // Brings back rounding and exceptions together, before the comparison and the next round,
    // whose usual render needs the normal mode.
    std::fesetenv(&before);
    // The comparison is exact, without a tolerance. EXPECT_TRUE keeps a failure from printing
    // 240000 floats twice.
    EXPECT_TRUE(hosts == usual);
  }
}

// A cancellation that is pending during a render must neither cut it short nor get lost: the pixel
// has to be complete, and the thread still has to end as cancelled.
TEST(ContextRender, IsFinishedByAThreadThatIsCancelled) {
  // Belongs to the test and not to the thread, so it outlives the cancellation and the result can
  // be read after the join.
  struct {
    Ref<VLContext> context = VLContext::context();
    Ref<VLImage> image = VLColorKernel::kernelWithString("kernel vec4 cancelled(float x) { return vec4(x * 5.0); }")
                             ->applyWithExtent({0, 0, 4, 4}, {0.5});  // the compiler waits for files and threads
    float pixel[4] = {};
  } job;
  const auto run = [](void* given) -> void* {
    auto& j = *static_cast<decltype(job)*>(given);
    // By default, cancellation is deferred: this only leaves a request pending, which takes effect
    // at the next cancellation point. Any such point that acted on it inside render() would leave
    // the pixel unfinished.
    pthread_cancel(pthread_self());
    j.context->render(j.image, j.pixel, sizeof j.pixel, {0, 0, 1, 1}, kVLFormatRGBAf, nullptr);
    // Acts on the request now. Had render() swallowed it, the thread would go on and return
    // nullptr instead of PTHREAD_CANCELED.
    pthread_testcancel();
    return nullptr;
  };
  pthread_t thread;
  void* result = nullptr;
  ASSERT_EQ(pthread_create(&thread, nullptr, run, &job), 0);
  pthread_join(thread, &result);
  EXPECT_EQ(result, PTHREAD_CANCELED);
  // The kernel multiplies its argument by 5: 0.5 * 5 = 2.5.
  EXPECT_EQ(job.pixel[0], 2.5f);
}

// Every row of the table must leave the whole buffer as it was. The first two have nothing to
// draw: no image, or bounds that begin at x = 4, where an image of width 4 ends. The others are
// refused with a message: 62 isn't a multiple of 4, and 60 is less than the 4 * 16 = 64 bytes that
// four float pixels take.
TEST(ContextRender, LeavesMemoryAloneWhenItCannotRender) {
  const auto context = VLContext::context();
  const auto gray = named(kLXColorSpaceLinearGray);
  const struct {
    Ref<VLImage> image;
    ptrdiff_t rowBytes;
    LXRect bounds;
    VLFormat format;
    Ref<LXColorSpace> space;
    const char* message;
  } cases[] = {
      {nullptr, 64, {0, 0, 4, 4}, kVLFormatRGBA8, nullptr, ""},
      {positions(4), 64, {4, 0, 4, 4}, kVLFormatRGBA8, nullptr, ""},
      {positions(4), 64, {0, 0, 4, 4}, kVLFormatYCC420f, nullptr, "format YCC420f is unsupported."},
      {positions(4), 64, {0, 0, 4, 4}, kVLFormatRGBA8, gray, "unsupported colorspace."},
      {positions(4), 62, {0, 0, 4, 4}, kVLFormatRGBA8, nullptr, "rowBytes must be a multiple of 4."},
      {positions(4), 60, {0, 0, 4, 4}, kVLFormatRGBAf, nullptr, "greater than or equal to width times"},
  };
  for (const auto& c : cases) {
    // A new capture for each row, so that a message of an earlier row can't count for this one.
    LogCapture log;
    // Four rows of 64 bytes, the largest area that a row of the table describes.
    Bytes memory(256, Pixels::kUntouched);
    context->render(c.image, memory.data(), c.rowBytes, c.bounds, c.format, c.space);
    EXPECT_TRUE(log.has(c.message)) << c.message << log.text();
    EXPECT_EQ(memory, Bytes(256, Pixels::kUntouched)) << c.message;
  }
}

// With such widths, the number of bytes in a row overflows.
TEST(ContextRender, RefusesImagesBeyondAllMemory) {
  const auto context = VLContext::context();
  // Wrapped around, such a size can look harmless: 2^62 + 2^16 pixels of 4 bytes are 2^64 + 2^18
  // bytes, of which 64 bits keep 262144. Sizes must therefore be checked before they are
  // multiplied. 1e300 doesn't even fit in a 64-bit integer.
  for (const double width : {0x1p59 + 0x1p16, 0x1p60 + 0x1p16, 0x1p62 + 0x1p16, 1e300}) {
    const LogCapture log;
    // Clamping extends the small image without end, and the crop then sets the width, so no large
    // memory is needed to get here.
    const auto image = positions(4)->imageByClampingToExtent()->imageByCroppingToRect({0, 0, width, 1});
    EXPECT_FALSE(context->createLXImage(image, image->extent(), kVLFormatRGBA8, nullptr, false)) << width;
    EXPECT_FALSE(bwArchivedData(image)) << width;
  }
}

// Asks which part of each given image a draw would need. The bounds are divided by the scale of 2,
// giving 50 by 25 in user space. The sheet was moved 30 to the right, so columns 30 to 50 of that
// area show its columns 0 to 20, and the answer is {0, 0, 20, 25}.
TEST(ContextRender, MeasuresWhatItWouldRead) {
  const auto context = VLContext::context();
  const auto sheet = VLImage::redImage()->imageByCroppingToRect({0, 0, 100, 100});
  const auto moved = sheet->imageByApplyingTransform({1, 0, 0, 1, 30, 0});
  context->setBounds({0, 0, 100, 50});
  context->setCTM({2, 0, 0, 2, 0, 0});
  const auto rects = context->measureRequirementsOf(moved, {sheet, VLImage::blueImage()});
  // The answer has an entry for each image asked about, in the same order. The blue one isn't part
  // of the drawing and gets an empty rectangle instead of being left out.
  ASSERT_EQ(rects.size(), 2u);
  EXPECT_TRUE(LXRectEqualToRect(rects[0], {0, 0, 20, 25})) << rects[0].x << " " << rects[0].width;
  EXPECT_TRUE(LXRectIsEmpty(rects[1]));
  EXPECT_TRUE(context->measureRequirementsOf(nullptr, {sheet}).empty());
}

// An abort with nothing running must not be remembered and stop the next render.
TEST(ContextRender, OneAbortDoesNotBlockTheContext) {
  const auto context = VLContext::context();
  context->abort();
  Pixels p(4, 4, kVLFormatRGBA8);
  p.render(context, positions(4));
  EXPECT_EQ(pixel(p, 3, 0), (Bytes{3, 3, 0, 255}));
}

TEST(ContextRender, TasksTellWhyTheyFailAndWhatTheyCost) {
  const auto context = VLContext::context();
  Pixels p(8, 8, kVLFormatRGBA8);
  const auto destination = VLRenderDestination::withBitmapData(p.bytes.data(), 8, 8, p.rowBytes, p.format);
  // Expects no task and a filled-in error. The context may be null too: the call must then still
  // report an error instead of crashing.
  const auto failure = [&](const Ref<VLContext>& c, const Ref<VLImage>& image, const Ref<VLRenderDestination>& d) {
    Ref<BWError> error;
    EXPECT_FALSE(c->startTaskToRender(image, d, &error));
    return error->localizedDescription();
  };
  LogCapture log;
  EXPECT_EQ(failure(nullptr, positions(4), destination), "The VLContext is invalid.");
  EXPECT_EQ(failure(context, positions(4), nullptr), "The destination is nil.");
  // A missing image counts as one with an empty extent, hence this message and not one about the
  // image.
  EXPECT_EQ(failure(context, nullptr, destination), "The image extent and destination extent do not intersect.");

  // Preparing must succeed without touching the pixels of the destination.
  EXPECT_TRUE(context->prepareRender(positions(8), {0, 0, 8, 8}, destination, {}));
  EXPECT_EQ(p.bytes[0], Pixels::kUntouched);
  const auto render = [&] {
    // Takes the 4 by 4 pixels from (2, 2) and puts their lower left corner at (1, 0). They land in
    // columns 1 to 4 of the lowest four rows, so pixel (1, 7) is written and (0, 7) beside it
    // isn't.
    return context->startTaskToRender(positions(8), {2, 2, 4, 4}, destination, {1, 0})->waitUntilCompleted();
  };
  const auto info = render();
  ASSERT_TRUE(info);
  EXPECT_GT(info->kernelCompileTime(), 0);
  // The image is made anew for each render, so the program has to be found again by what it does,
  // not by the image object.
  EXPECT_EQ(render()->kernelCompileTime(), 0) << "its program was there";
  EXPECT_EQ(info->pixelsProcessed(), 16);
  EXPECT_EQ(info->passCount(), 1);
  EXPECT_EQ(pixel(p, 1, 7)[3], 255);
  EXPECT_EQ(pixel(p, 0, 7), Bytes(4, Pixels::kUntouched));
  EXPECT_TRUE(context->startTaskToClear(destination)->waitUntilCompleted());
  EXPECT_EQ(pixel(p, 1, 7), Bytes(4, 0));
}

// Checks the defaults that a destination derives from its format, then the arguments it refuses.
// Creation with bad arguments gives null, while a setter ignores a bad value and keeps the
// previous one.
TEST(Destination, FollowsItsFormat) {
  std::vector<uint8_t> memory(4096);
  using D = VLRenderDestination;
  const struct {
    VLFormat format;
    D::AlphaMode alpha;
    bool clamped;
    const char* space;
  } cases[] = {
      {kVLFormatRGBA8, D::Premultiplied, true, kLXColorSpaceSRGB},
      {kVLFormatRGBX8, D::NoAlpha, true, kLXColorSpaceSRGB},
      {kVLFormatRGBAf, D::Premultiplied, false, kLXColorSpaceExtendedLinearSRGB},
      {kVLFormatL8, D::NoAlpha, true, kLXColorSpaceGenericGrayGamma2_2},
      {kVLFormatA8, D::Premultiplied, false, nullptr},
  };
  for (const auto& c : cases) {
    // 64 bytes per row are exactly enough for the widest format here, 4 pixels of four floats.
    const auto d = D::withBitmapData(memory.data(), 4, 4, 64, c.format);
    EXPECT_EQ(d->alphaMode(), c.alpha) << d->debugDescription();
    EXPECT_EQ(d->isClamped(), c.clamped) << d->debugDescription();
    EXPECT_EQ(d->colorSpace(), c.space ? named(c.space) : nullptr) << d->debugDescription();
  }
  LogCapture log;
  EXPECT_FALSE(D::withBitmapData(nullptr, 4, 4, 64, kVLFormatRGBA8));
  EXPECT_FALSE(D::withBitmapData(memory.data(), 0, 4, 64, kVLFormatRGBA8));
  EXPECT_FALSE(D::withBitmapData(memory.data(), 4, 1'000'001, 64, kVLFormatRGBA8));
  EXPECT_FALSE(D::withBitmapData(memory.data(), 4, 4, 4'000'001, kVLFormatRGBA8));
  const auto d = D::withBitmapData(memory.data(), 4, 4, 64, kVLFormatRGBA8);
  // A gray space doesn't suit an RGBA format, so sRGB remains; the alpha mode 3 is ignored
  // likewise.
  d->setColorSpace(named(kLXColorSpaceLinearGray));
  d->setAlphaMode(static_cast<D::AlphaMode>(3));
  EXPECT_EQ(d->colorSpace(), named(kLXColorSpaceSRGB));
  EXPECT_EQ(d->alphaMode(), D::Premultiplied);
}

TEST(Destination, OfAProviderOfSurfacesIsNotSupportedYet) {
  using D = VLRenderDestination;
  const auto provider = [] { return Ref<Plexa>(); };
  const LogCapture log;
  // Each of these four calls has one bad argument: no provider, no width, an unsuitable format, or
  // a gray space for a colour format. They must be refused for that reason, so the message about
  // missing support must not appear before the valid call below.
  EXPECT_FALSE(D::withPixelBufferProvider(4, 4, 'BGRA', nullptr, nullptr));
  EXPECT_FALSE(D::withSurfaceProvider(0, 4, 'BGRA', nullptr, provider));
  EXPECT_FALSE(D::withSurfaceProvider(4, 4, '2vuy', nullptr, provider));
  EXPECT_FALSE(D::withSurfaceProvider(4, 4, 'BGRA', named(kLXColorSpaceLinearGray), provider));
  EXPECT_FALSE(log.has("not supported yet."));

  const auto d = D::withSurfaceProvider(4, 4, 'BGRA', nullptr, provider);
  EXPECT_TRUE(log.has("not supported yet."));
  // The object that comes back is inert: it ignores setters and has no width. Using it gives an
  // error of its own, different from the one for a null destination.
  d->setFlipped(true);
  EXPECT_FALSE(d->isFlipped() || d->width());
  Ref<BWError> error;
  EXPECT_FALSE(VLContext::context()->startTaskToClear(d, &error));
  EXPECT_EQ(error->localizedDescription(), "The destination is invalid.");
}

// Reads a destination back as an image and draws that into a second buffer, which must end up with
// the same bytes. The colour space is removed so that no conversion changes them on the way.
TEST(Destination, ShowsWhatItHolds) {
  const auto context = VLContext::context();
  Pixels p(4, 4, kVLFormatRGBA8), again(4, 4, kVLFormatRGBA8);
  const auto destination = VLRenderDestination::withBitmapData(p.bytes.data(), 4, 4, p.rowBytes, p.format);
  destination->setColorSpace(nullptr);
  // The pixels must be complete before the destination is shown as an image.
  context->startTaskToRender(positions(4), destination)->waitUntilCompleted();
  again.render(context, destination->imageRepresentation());
  EXPECT_EQ(again.bytes, p.bytes);
}

// Checks the matrix, the range and the order of the planes. Red with the 709 matrix in video
// range: Y' = 16 + 219 * 0.2126, about 63; Cb = 128 - 224 * 0.2126 / 1.8556, about 102; Cr = 128 +
// 112 = 240. In full range, Cr for red would be 255.5 and is limited to 255.
TEST(Destination, StoresLumaAndChroma) {
  const struct {
    uint32_t code;
    const char* matrix;
    Ref<VLImage> color;
    Bytes expected;  // Y', Cb, Cr
  } cases[] = {
      {'420v', kDQImageBufferYCbCrMatrix_ITU_R_709_2, VLImage::redImage(), {63, 102, 240}},
      {'420f', kDQImageBufferYCbCrMatrix_ITU_R_601_4, VLImage::redImage(), {76, 85, 255}},
      {'420v', kDQImageBufferYCbCrMatrix_ITU_R_709_2, VLImage::blueImage(), {32, 240, 118}},
      {'444v', kDQImageBufferYCbCrMatrix_ITU_R_601_4, VLImage::whiteImage(), {235, 128, 128}},
  };
  for (const auto& c : cases) {
    const auto buffer = DQPixelBufferCreate(8, 6, c.code);
    buffer->setAttachment(kDQImageBufferYCbCrMatrixKey, c.matrix);
    VLContext::context()->render(c.color, buffer, {0, 0, 8, 6}, named(kLXColorSpaceSRGB));
    const auto* luma = static_cast<const uint8_t*>(PlexaGetBaseAddressOfPlane(buffer->plexa(), 0));
    // The second plane holds Cb and Cr in turn, so bytes 2 and 3 are its second pair. The colour
    // is uniform, so it doesn't matter which pixels share that pair.
    const auto* chroma = static_cast<const uint8_t*>(PlexaGetBaseAddressOfPlane(buffer->plexa(), 1));
    EXPECT_NEAR(luma[3], c.expected[0], 1) << c.matrix;
    EXPECT_NEAR(chroma[2], c.expected[1], 1) << c.matrix;
    EXPECT_NEAR(chroma[3], c.expected[2], 1) << c.matrix;
  }
}

// A recorder renders only what has changed on the screen. Pixels on both sides of an edge may share their chroma.
TEST(Destination, LooksTheSameWhenRenderedInParts) {
  const auto context = VLContext::context();
  // The edges are odd on purpose of the check: with chroma shared by two columns, columns 2 and 3
  // as well as 8 and 9 have a pair in common, but only 3 and 8 are inside the rectangle.
  const LXRect changed{3, 5, 6, 3}, all{0, 0, 13, 11};
  const auto before = VLImage::redImage()->imageByCroppingToRect(all);
  const auto after = VLImage::blueImage()->imageByCroppingToRect(changed)->imageByCompositingOverImage(before);
  for (const uint32_t code : {'420v', '420f', '422v', '444v'}) {
    const auto recorded = DQPixelBufferCreate(13, 11, code), whole = DQPixelBufferCreate(13, 11, code);
    // One buffer gets the old picture and then just the changed rectangle, the other the new
    // picture at once. Chroma at the edges must take the old pixels outside the rectangle into
    // account for the two to agree.
    context->render(before, recorded);
    context->render(after, recorded, changed, named(kLXColorSpaceSRGB));
    context->render(after, whole);
    for (const size_t p : {0, 1}) {
      const PlexaPlane& plane = PlexaGetPlane(whole->plexa(), p);
      const auto* a = static_cast<const uint8_t*>(PlexaGetBaseAddressOfPlane(recorded->plexa(), p));
      const auto* b = static_cast<const uint8_t*>(PlexaGetBaseAddressOfPlane(whole->plexa(), p));
      // Covers the visible samples without the padding at the end of rows. Plane 1 has two bytes
      // per sample, hence the factor p + 1.
      for (size_t y = 0; y < plane.height; y++)
        for (size_t x = 0; x < plane.width * (p + 1); x++)
          EXPECT_NEAR(a[y * plane.bytesPerRow + x], b[y * plane.bytesPerRow + x], 1)
              << code << p << " " << x << "," << y;
    }
  }
}

TEST(Destination, BlendsWithItsPreviousPixels) {
  const auto context = VLContext::context();
  const auto gray = [](double v) {
    const auto linear = named(kLXColorSpaceExtendedLinearSRGB);
    // Covers the left half of the 4 by 4 destination, so the right half shows what blending does
    // where the image is transparent.
    return VLImage::imageWithColor(VLColor::colorWithRed(v, v, v, 1, linear))->imageByCroppingToRect({0, 0, 2, 4});
  };
  for (const bool inOwnSpace : {false, true}) {
    Pixels p(4, 4, kVLFormatRGBA8);
    const auto d = VLRenderDestination::withBitmapData(p.bytes.data(), 4, 4, p.rowBytes, p.format);
    // The buffer starts with a filler value, which an adding kernel would otherwise include in the
    // sum.
    context->startTaskToClear(d)->waitUntilCompleted();
    d->setBlendKernel(VLBlendKernel::linearDodge());
    d->setBlendsInDestinationColorSpace(inOwnSpace);
    // Renders twice without clearing in between, so the gray is added two times. The compressed
    // destination takes one pass more, but must blend with the pixels already there just the same.
    for (const bool compressed : {false, true}) {
      d->setCompressed(compressed);
      const auto info = context->startTaskToRender(gray(0.1), d)->waitUntilCompleted();
      EXPECT_EQ(info->passCount(), compressed ? 2 : 1);
    }
    // 0.1 is 89 in sRGB, 0.2 is 124.
    EXPECT_NEAR(pixel(p, 1, 1)[0], inOwnSpace ? 2 * 89 : 124, 1);
    EXPECT_EQ(pixel(p, 3, 1), Bytes(4, 0));
    // Clearing doesn't go through the blend kernel: adding transparent black would leave the gray
    // as it is. The kernel stays set for later renders.
    context->startTaskToClear(d)->waitUntilCompleted();
    EXPECT_EQ(pixel(p, 1, 1), Bytes(4, 0));
    EXPECT_TRUE(d->blendKernel());
  }
  // An opaque image that becomes translucent is stored unpremultiplied, as the destination asks.
  Pixels p(1, 1, kVLFormatRGBA8);
  const auto d = VLRenderDestination::withBitmapData(p.bytes.data(), 1, 1, p.rowBytes, p.format);
  d->setAlphaMode(VLRenderDestination::Unpremultiplied);
  context->startTaskToRender(VLImage::withColorR(1, 1, 1, 0.5), d)->waitUntilCompleted();
  d->setBlendKernel(VLBlendKernel::sourceIn());
  context->startTaskToRender(VLImage::redImage(), d)->waitUntilCompleted();
  // sourceIn multiplies red by the alpha of 0.5 that was there. Premultiplied, the red byte would
  // be 128 too; unpremultiplied, it is divided by alpha again and stays 255.
  EXPECT_EQ(pixel(p, 0, 0), (Bytes{255, 0, 0, 128}));
}

// Kernels that return a colour for a transparent foreground, too, must not change pixels beside the rectangle.
TEST(Destination, BlendsOnlyInsideTheRectangle) {
  const auto context = VLContext::context();
  const auto red = VLImage::redImage()->imageByCroppingToRect({10, 10, 1, 1});
  for (const bool inOwnSpace : {false, true}) {
    Pixels p(6, 1, kVLFormatRGBA8);
    const auto d = VLRenderDestination::withBitmapData(p.bytes.data(), 6, 1, p.rowBytes, p.format);
    context->startTaskToRender(VLImage::blueImage(), d)->waitUntilCompleted();
    d->setBlendKernel(VLBlendKernel::source());
    d->setBlendsInDestinationColorSpace(inOwnSpace);
    // Three columns from x = 9 go to columns 1 to 3, so the red pixel from x = 10 lands in column
    // 2. Its transparent neighbours replace the blue in columns 1 and 3, while columns 0, 4 and 5
    // keep it.
    context->startTaskToRender(red, {9, 10, 3, 1}, d, {1, 0})->waitUntilCompleted();
    const Bytes blue{0, 0, 255, 255}, clear(4, 0);
    const Bytes expected[] = {blue, clear, {255, 0, 0, 255}, clear, blue, blue};
    for (size_t x = 0; x < 6; ++x) EXPECT_EQ(pixel(p, x, 0), expected[x]) << x;
    // All of an image, with its origin at the point.
    context->startTaskToRender(red, LXRectInfinite, d, {-6, -10})->waitUntilCompleted();
    EXPECT_EQ(pixel(p, 4, 0), (Bytes{255, 0, 0, 255}));
    EXPECT_EQ(pixel(p, 5, 0), clear);
  }
}

// '#' is opaque, '+' half transparent, 'x' between them and '.' transparent.
TEST(Destination, IsBlendedAsFarAsTheKernelsExtentReaches) {
  using Blend = VLBlendKernel;
  const auto context = VLContext::context();
  // Half transparent white in columns 2 and 3 of the six.
  const auto stamp = VLImage::withColorR(1, 1, 1, 0.5)->imageByCroppingToRect({2, 0, 2, 1});
  // Over opaque blue, the mean gives an alpha of (1 + 0.5) / 2 = 0.75 under the stamp, shown as
  // 'x'. Where the kernel also runs beside the stamp, it gives (1 + 0) / 2 = 0.5, shown as '+'.
  // The extent alone thus makes the last three rows differ.
  constexpr const char* kMean = "kernel vec4 f(__sample s, __sample b) { return mix(b, s, 0.5); }";
  const std::tuple<const char*, Ref<Blend>, const char*> cases[]{
      {"sourceIn", Blend::sourceIn(), "##++##"},
      {"sourceOut", Blend::sourceOut(), "##..##"},
      {"destinationIn", Blend::destinationIn(), "##++##"},
      {"componentMultiply", Blend::componentMultiply(), "##++##"},
      {"componentMin", Blend::componentMin(), "##++##"},
      {"source", Blend::source(), "..++.."},
      {"foreground's extent", Blend::kernelWithString(kMean, Blend::Foreground), "##xx##"},
      {"intersection", Blend::kernelWithString(kMean, Blend::Intersection), "##xx##"},
      {"union", Blend::kernelWithString(kMean), "++xx++"},
  };
  for (const auto& [name, blend, expected] : cases)
    for (const bool beside : {false, true}) {
      Pixels p(6, 1, kVLFormatRGBA8);
      const auto d = VLRenderDestination::withBitmapData(p.bytes.data(), 6, 1, p.rowBytes, p.format);
      context->startTaskToRender(VLImage::blueImage(), d)->waitUntilCompleted();
      d->setBlendKernel(blend);
      Ref<BWError> error;
      // Moved by 6, the stamp lies wholly outside the destination. Then nothing may change, even
      // with kernels that reach beyond the stamp, and error code 4 is reported.
      const auto task = context->startTaskToRender(stamp, LXRectInfinite, d, {beside ? 6. : 0, 0}, &error);
      task->waitUntilCompleted();
      std::string shown;
      // Sorts alpha into four steps: 0 gives index 0, 128 gives 160 / 85 = 1, 191 gives 223 / 85 =
      // 2 and 255 gives 287 / 85 = 3.
      for (size_t x = 0; x < 6; ++x) shown += ".+x#"[(pixel(p, x, 0)[3] + 32) / 85];
      EXPECT_EQ(shown, beside ? "######" : expected) << name;
      EXPECT_EQ(error ? error->code() : 0, beside ? 4 : 0) << name;
    }
}

// Swaps the noise for a known pattern, so the effect of dithering on single pixels can be
// predicted.
TEST(Destination, DithersBetweenItsSteps) {
  // Replaces the noise for dithering with alternating black and white columns.
  VLFilter::registerFilterName("VLRandomGenerator", [](std::string_view) -> Ref<VLFilter> {
    class Noise : public VLFilter {
      Ref<VLImage> output() override {
        return floatPixels(4, 4,
                           [](size_t x, size_t) {
                             const double v = x % 2;
                             return RGBA{v, v, v, v};
                           })
            .image(asTheyAre);
      }
    };
    return make<Noise>();
  });
  const auto context = VLContext::context();
  const double step = 1.0 / 255;
  // Red lies 0.4 of a step above 100, so plain rounding gives 100. With dithering, black noise
  // leaves it there and white noise lifts it to 101. The other channels sit exactly at 0 or 1 and
  // must not move in either case.
  const auto between = floatPixels(4, 4, [&](size_t, size_t) { return RGBA{100.4 * step, 0, 1, 1}; }).image(asTheyAre);
  for (const bool on : {false, true}) {
    Pixels p(4, 4, kVLFormatRGBA8);
    const auto d = VLRenderDestination::withBitmapData(p.bytes.data(), 4, 4, p.rowBytes, p.format);
    d->setColorSpace(nullptr);
    d->setDithered(on);
    context->startTaskToRender(between, d)->waitUntilCompleted();
    EXPECT_EQ(pixel(p, 0, 0), (Bytes{100, 0, 255, 255}));
    EXPECT_EQ(pixel(p, 1, 0), (Bytes{on ? uint8_t{101} : uint8_t{100}, 0, 255, 255}));
  }
  // The registration holds for the whole process, and other tests use the filter of this name.
  VLFilter::unregisterFilterName("VLRandomGenerator");
}

// Makes colours twice as bright.
class Brighter : public VLFilter {
  VL_FILTER(Brighter, VLFilter)
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override {
    return inputImage->_imageByApplyingColorMatrixRed({2, 0, 0}, {0, 2, 0}, {0, 0, 2}, {});
  }
};

// Runs a grid of colours through a chain of filters and returns it as RGBA bytes, with red
// changing fastest: at size 2 the first entries are black, red and green. Without filters the grid
// comes back unchanged.
TEST(ColorCube, RunsTheTableThroughTheFilters) {
  const auto context = VLContext::context();
  const auto linear = named(kLXColorSpaceLinearSRGB);
  const auto plain = context->createColorCubeDataForFilters({}, 2, linear);
  EXPECT_EQ(Bytes(plain->bytes(), plain->bytes() + 12), (Bytes{0, 0, 0, 255, 255, 0, 0, 255, 0, 255, 0, 255}));
  const auto middle = context->createColorCubeDataForFilters({}, 3, linear);
  // The middle of three steps is 0.5 * 255 = 127.5 and is stored as 127, not rounded up.
  EXPECT_EQ(Bytes(middle->bytes(), middle->bytes() + 8), (Bytes{0, 0, 0, 255, 127, 0, 0, 255}));
  const auto filter = make<Brighter>();
  filter->setValue(VLImage::redImage(), "inputImage");
  const auto cube = context->createColorCubeDataForFilters({filter}, 4, linear);
  // The four red steps are 0, 1/3, 2/3 and 1. Doubled, 1/3 becomes 2/3, stored as 170, and 2/3
  // becomes 4/3, which is limited to 255.
  EXPECT_EQ(Bytes(cube->bytes(), cube->bytes() + 12), (Bytes{0, 0, 0, 255, 170, 0, 0, 255, 255, 0, 0, 255}));
  // The filter was given the grid as its input for the calculation, so the input that the caller
  // had set must be back afterwards.
  EXPECT_EQ(as<VLImage>(filter->valueForKey("inputImage")), VLImage::redImage());
  // A single step can't span a range from 0 to 1, and a null entry among the filters is refused
  // rather than skipped.
  EXPECT_FALSE(context->createColorCubeDataForFilters({}, 1));
  EXPECT_FALSE(context->createColorCubeDataForFilters({nullptr}, 2));
}

}  // namespace
