// Contexts on the device: which renderer is chosen, textures in and out, and work that is done later.
#include <thread>

#include "Dequel/PixelBuffer.h"
#include "Dequel/TextureBuffer.h"
#include "Plexa/Plexa.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLColorKernel.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "core/settings.h"
#include "support/device.h"
#include "support/log-capture.h"
#include "support/software-context.h"
#include "surface/surface.h"

namespace {

using VL::testColor;
constexpr int kWidth = 64, kHeight = 48;
const LXRect kAll{0, 0, kWidth, kHeight};

bool describes(const Ref<VLContext>& c, const char* text) { return c->description().find(text) != std::string::npos; }
Ref<VLContext> exactContext(const Ref<BWDictionary>& more = nullptr) {
  return VLContext::contextWithOptions(exactOptions(more));
}
// Halves the colours, in a pass of its own.
Ref<VLImage> halved(const Ref<VLImage>& image) {
  return image->_imageByApplyingColorMatrixRed({0.5, 0, 0}, {0, 0.5, 0}, {0, 0, 0.5}, {})
      ->_imageByRenderingToIntermediate();
}
// What halved should give: each colour is multiplied by 0.5 and alpha is kept, so half(half(c))
// has a quarter of the colour. The lambda holds its own copy of colors, since results are often
// used after the argument is gone.
VL::Colors half(VL::Colors colors) {
  return [=](int x, int y) { return colors(x, y) * vec4{0.5, 0.5, 0.5, 1}; };
}
VL::Colors plain(vec4 c) {
  return [=](int, int) { return c; };
}
Ref<VLImage> filled(vec4 c) { return VL::picture(kWidth, kHeight, plain(c)); }
Ref<Plexa> newSurface() { return CreateSurface(kWidth, kHeight, 0, 'RGfA', true); }
Ref<QRNTexture> textureOver(const Ref<Plexa>& surface) {
  return device()->newTextureWithDescriptor({.pixelFormat = QRNPixelFormatRGBA32Float,
                                             .width = kWidth,
                                             .height = kHeight,
                                             .usage = QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite},
                                            surface, 0);
}
// The lock also waits for work of the device that writes to the surface, which SurfacesWaitForIt
// relies on. Pass false for topFirst after writing through a texture, where the first row in
// memory is the bottom of the picture.
void expectSurface(const Ref<Plexa>& s, const VL::Colors& expected, bool topFirst = true) {
  PlexaLock(s, kPlexaLockReadOnly);
  expectFloats(PlexaGetBaseAddress(s), PlexaGetBytesPerRow(s), kWidth, kHeight, topFirst, expected);
  PlexaUnlock(s, kPlexaLockReadOnly);
}
void finish(const Ref<QRNCommandBuffer>& commands) {
  commands->commit();
  commands->waitUntilCompleted();
}

TEST(ContextChoice, FollowsOptionsAndSettings) {
  constexpr const char *kSoftware = kVLContextUseSoftwareRenderer, *kQuarn = kVLContextUseQuarnRenderer;
  // A number is not the same as true: with VL_USE_SW at N, true loses to the setting and the
  // device is used, while 2 still gives a context that is not on the device. If both priorities
  // are asked for, high wins.
  const struct {
    Ref<BWDictionary> options;
    const char* useSW;
    bool onDevice;
    const char* line;
  } cases[] = {
      {nullptr, nullptr, true, "priority: default"},
      {{{kSoftware, true}}, nullptr, false, ""},
      {{{kSoftware, 2}}, "N", false, ""},
      {{{kSoftware, 3}}, nullptr, true, "priority: default"},
      {{{kSoftware, true}}, "N", true, "priority: low"},
      {nullptr, "Y", false, ""},
      {{{kQuarn, false}}, nullptr, false, ""},
      {{{kQuarn, true}}, nullptr, true, "QRNDevice="},
      {{{kVLContextPriorityRequestLow, true}, {kVLContextPriorityRequestHigh, true}}, nullptr, true, "priority: high"},
      {{{"Skinframe", true}}, nullptr, true, "name: Skinframe"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.options->description());
    const VL::SettingOverride setting("VL_USE_SW", c.useSW);
    const auto context = VLContext::contextWithOptions(c.options);
    EXPECT_EQ(context->isQuarnBased(), c.onDevice);
    EXPECT_EQ(context->device(), c.onDevice ? device() : nullptr);
    EXPECT_TRUE(describes(context, c.line)) << context->description();
  }
}

TEST(ContextChoice, TakesTheCallersDeviceOrQueue) {
  const auto queue = device()->newCommandQueue();
  const auto onQueue = VLContext::contextWithQRNCommandQueue(queue);
  const auto onDevice = VLContext::contextWithQRNDevice(device());
  EXPECT_EQ(onQueue->clientCommandQueue(), queue);
  EXPECT_EQ(onQueue->_createClone()->internalCommandQueue(), queue);
  EXPECT_TRUE(onDevice->internalCommandQueue());
  EXPECT_FALSE(onDevice->clientCommandQueue());
  EXPECT_FALSE(VLContext::contextWithQRNDevice(nullptr));
  EXPECT_FALSE(VLContext::contextWithQRNCommandQueue(nullptr));
  EXPECT_FALSE(VLContext::contextWithQRNDevice(device(), {{kVLContextWorkingColorSpace, "sRGB"}}));

  // The shadow is the same context for the CPU: it takes over options set so far, here the
  // quality. A shadow is its own shadow, so asking one again makes no further context.
  onDevice->setObject(0.5, kVLContextQuality);
  const auto shadow = onDevice->_CPUShadow();
  EXPECT_FALSE(shadow->isQuarnBased());
  EXPECT_EQ(shadow->objectForKey(kVLContextQuality)->doubleValue(), 0.5);
  EXPECT_EQ(shadow->_CPUShadow(), shadow);
}

TEST(ContextChoice, UsesTheCPUWhereItIsFaster) {
  // White comes from the device and black from the CPU, so one pixel of the result tells which of
  // them rendered. Both colours are endless and even, so blurring and smoothing don't change them.
  const auto telling =
      VLImage::imageForRenderingWithQuarn(VLImage::withColorR(1, 1, 1, 1), VLImage::withColorR(0, 0, 0, 1));
  // True and false fix the renderer, while 2 lets the amount of work decide. 512 * 512 = 262144
  // pixels stay on the CPU, 600 * 600 = 360000 and 40000 * 20 = 800000 go to the device. 40 * 40
  // pixels are few, but a blur radius of 200 draws in hundreds of pixels on each side, so they go
  // there too.
  const struct {
    Any software;
    size_t width, height;
    bool onDevice;
    double blur = 0;       // needs far more pixels than are requested
    double smoothing = 0;  // needs few more, but reads dozens for each
  } cases[] = {{2, 512, 512, false},       {2, 600, 600, true},       {true, 600, 600, false}, {2, 40000, 20, true},
               {false, 8, 8, true},        {false, 40000, 2, true},   {2, 40, 40, false, 5},   {2, 40, 40, true, 200},
               {2, 400, 400, false, 0, 3}, {2, 400, 400, true, 0, 25}};
  for (const auto& c : cases) {
    Pixels p(c.width, c.height, kVLFormatRGBA8);
    p.render(exactContext({{kVLContextUseSoftwareRenderer, c.software}}),
             telling->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", c.blur}})
                 ->imageByCroppingToRect({0, 0, static_cast<double>(c.width), static_cast<double>(c.height)})
                 ->imageByApplyingFilter("VLCheapBilateral", {{"inputSigmaSpace", c.smoothing}}));
    EXPECT_EQ(p.at<uint8_t>(c.width / 2, c.height / 2)[0], c.onDevice ? 255 : 0)
        << c.width << " " << c.blur << " " << c.smoothing;
  }

  // The CPU's context gets the current settings.
  const auto context = VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, 2}});
  const auto gray = VLImage::imageWithColor(VLColor::colorWithRed(0.5, 0.5, 0.5));
  Pixels p(600, 600, kVLFormatRGBA8);
  EXPECT_NEAR(p.render(context, gray).bytes[0], 55, 1);
  // Gray 0.5 is 0.214 in a linear working space, which gives 55 of 255. After the change to sRGB
  // it stays 0.5 and gives 128. A CPU context that kept the settings from the first render would
  // give 55 again.
  context->setObject(Ref<BWObject>(LXColorSpaceCreateWithName(kLXColorSpaceSRGB)), kVLContextWorkingColorSpace);
  EXPECT_NEAR(p.render(context, gray).bytes[0], 128, 1);
}

TEST(DeviceRender, WritesToMemoryThatNoSurfaceCanWrap) {
  const auto context = exactContext();
  // A row holds 8 * 16 = 128 bytes of pixels, but the rows are kPlexaMaximumBytesPerRow apart. The
  // render has to respect that distance although the memory can't be used as a surface.
  Pixels p(8, 2, kVLFormatRGBAf, kPlexaMaximumBytesPerRow);
  expectFloats(p.render(context, VL::testPicture()).bytes.data(), p.rowBytes, 8, 2, true, testColor);
  const auto before = p.bytes;
  const auto destination = VLRenderDestination::withBitmapData(p.bytes.data(), 8, 2, p.rowBytes, p.format);
  EXPECT_TRUE(context->prepareRender(filled({1, 1, 1, 1}), kAll, destination, {}));
  EXPECT_TRUE(p.bytes == before);
}

TEST(Textures, AreWrittenAndRead) {
  const auto context = exactContext();
  // The second texture is 4 by 2 smaller, so a render that starts at (4, 2) ends exactly at the
  // first one's edge: 4 + 60 = 64 and 2 + 46 = 48.
  const auto first = newTexture(kWidth, kHeight), second = newTexture(kWidth - 4, kHeight - 2);
  const auto commands = context->internalCommandQueue()->commandBuffer();
  const auto image = VLImage::imageWithQRNTexture(first);
  context->render(VL::testPicture(), first, commands, kAll, nullptr);
  context->render(halved(halved(image)), second, commands, {4, 2, kWidth, kHeight}, nullptr);
  expectTexture(second, plain({}));  // nothing runs before the commit
  finish(commands);
  expectTexture(first, testColor);
  expectTexture(second, half(half([](int x, int y) { return testColor(x + 4, y + 2); })));
  EXPECT_EQ(image->quarnTexture(), first);

  // Each render sees what the texture holds then.
  context->render(filled({1, 0, 0, 1}), first, nullptr, kAll, nullptr);
  // These are the same passes of the same image as before. Intermediates cached from the earlier
  // contents would show the test picture instead of red.
  expectRendered(context, halved(halved(image)), kWidth, kHeight, half(half(plain({1, 0, 0, 1}))));
}

TEST(Textures, ShowImagesBetweenPixelsAtTheirPosition) {
  const auto moved = VL::testPicture()->imageByApplyingTransform({1, 0, 0, 1, 3.6, 1.4});
  for (const auto& context : {exactContext(), softwareContext(exactOptions())}) {
    const auto alone = newSurface(), full = newSurface();
    const auto write = [&](const Ref<VLImage>& image, const Ref<Plexa>& surface) {
      context->startTaskToRender(image, VLRenderDestination::withQRNTexture(textureOver(surface)))
          ->waitUntilCompleted();
    };
    // The same picture is written once alone and once over an endless clear image. Both ways must
    // sample it at the fractions of 3.6 and 1.4; if one rounded to whole pixels, the two surfaces
    // would differ.
    write(moved, alone);
    write(moved->imageByCompositingOverImage(VLImage::clearImage()), full);
    expectSurface(
        alone,
        [&](int x, int y) {
          vec4 c{};
          std::memcpy(
              &c, static_cast<const char*>(PlexaGetBaseAddress(full)) + y * PlexaGetBytesPerRow(full) + x * sizeof c,
              sizeof c);
          return c;
        },
        false);
  }
}

TEST(ContextChoice, SetsNoLimitForALargestTextureOfZero) {
  for (const char* largest : {"0", "-1"}) {
    // Zero and negative numbers mean no limit. Taken as a size, they would leave tiles without
    // pixels, and no renderer could finish the image.
    const VL::SettingOverride size("VL_MAX_TEXTURE_SIZE", largest);
    for (const auto& context : {exactContext(), exactContext({{kVLContextUseSoftwareRenderer, true}}),
                                exactContext({{kVLContextUseQuarnRenderer, false}})})
      expectRendered(context, VL::testPicture(), kWidth, kHeight, testColor);
  }
}

TEST(Textures, AreTimedWithoutWaitingForTheApplicationsCommands) {
  const VL::SettingOverride file("VL_LOG_FILE", "oslog"), tree("VL_PRINT_TREE", "dump-timing");
  const LogCapture log;
  const auto context = exactContext();
  const auto texture = newTexture(kWidth, kHeight);
  const auto commands = context->internalCommandQueue()->commandBuffer();
  context->render(VL::testPicture(), texture, commands, kAll, nullptr);
  // The test commits the commands itself, further down. If the render waited for them in order to
  // measure its time, it would not return, so the timing has to be in the log before the commit.
  EXPECT_TRUE(log.has("executionTime="));
  finish(commands);
  expectTexture(texture, testColor);
}

TEST(Textures, AreReadAsTheOptionsSay) {
  const Ref<BWDictionary> inFloats = {{kVLContextWorkingFormat, kVLFormatRGBAf}};
  const Ref<BWObject> srgb = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  // The byte 51 is 51 / 255 = 0.2, and kDecoded is 0.2 after the sRGB curve: ((0.2 + 0.055) /
  // 1.055)^2.4.
  constexpr float kFifth = 0.2f, kDecoded = 0.0331048f;
  // Where a colour space is given as an option, the curve applies to the colour without its alpha:
  // 0.2 with alpha 0.2 is 1, stays 1 and is multiplied back to 0.2. An sRGB pixel format decodes
  // the stored number itself, so the same bytes give 0.033. Texels that are not premultiplied are
  // multiplied after that: 0.2 * 0.2 = 0.04.
  const struct {
    uint32_t format;
    Ref<BWDictionary> options;
    vec4 bottom, top;
  } cases[] = {
      {QRNPixelFormatRGBA8Unorm, nullptr, {kFifth, 0, 0, 1}, {0, 0, kFifth, kFifth}},
      {QRNPixelFormatBGRA8Unorm, {{kVLImageFlipped, true}}, {kFifth, 0, 0, kFifth}, {0, 0, kFifth, 1}},
      {QRNPixelFormatRGBA8Unorm, {{kVLImagePremultiplied, false}}, {kFifth, 0, 0, 1}, {0, 0, 0.04f, kFifth}},
      {QRNPixelFormatRGBA8Unorm, {{kVLImageColorSpace, srgb}}, {kDecoded, 0, 0, 1}, {0, 0, kFifth, kFifth}},
      {QRNPixelFormatRGBA8Unorm_sRGB, nullptr, {kDecoded, 0, 0, 1}, {0, 0, kDecoded, kFifth}},
      {QRNPixelFormatRGBA8Unorm_sRGB,
       {{kVLImagePremultiplied, false}},
       {kDecoded, 0, 0, 1},
       {0, 0, kDecoded / 5, kFifth}},
      {QRNPixelFormatR8Unorm, nullptr, {kFifth, 0, 0, 1}, {0, 0, 0, 1}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(bwFormat("%d %@", c.format, c.options));
    // The first texel is opaque, the second has alpha 0.2. Row 0 is the bottom of the image unless
    // the option flips it. In BGRA the first byte is blue, which swaps red and blue. R8 takes one
    // byte per row, 51 and then 0.
    const uint8_t bytes[] = {51, 0, 0, 255, 0, 0, 51, 51};
    const auto texture = device()->newTextureWithDescriptor({.pixelFormat = c.format, .width = 1, .height = 2},
                                                            CreateSurface(1, 2, 0, 'BGRA', true), 0);
    texture->replaceRegion({{}, {1, 2, 1}}, bytes, 4);
    // Transparent beside the texture, whether it has alpha or not.
    for (const auto& context : {VLContext::contextWithOptions(inFloats), softwareContext(inFloats)})
      expectRendered(context, VLImage::imageWithQRNTexture(texture, c.options), 2, 2, [&](int x, int y) {
        return x ? vec4{} : y ? c.top : c.bottom;
      });
  }
}

// Frames of videos and windows often have 0 in place of alpha.
TEST(Destination, KeepsTheColorsOfFramesWithoutAlpha) {
  const auto context = VLContext::context();
  const auto surface = CreateSurface(4, 4, 0, 'BGRA', true);
  const auto texture =
      device()->newTextureWithDescriptor({.pixelFormat = QRNPixelFormatBGRA8Unorm,
                                          .width = 4,
                                          .height = 4,
                                          .usage = QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite},
                                         surface, 0);
  auto* bytes = static_cast<uint8_t*>(PlexaGetBaseAddress(surface));
  const size_t rowBytes = PlexaGetBytesPerRow(surface);
  const auto mark = VLImage::whiteImage()
                        ->imageByCroppingToRect({0, 0, 1, 4})
                        ->imageByCompositingOverImage(VLImage::clearImage()->imageByCroppingToRect({0, 0, 4, 4}));
  for (const auto& d : {VLRenderDestination::withBitmapData(bytes, 4, 4, rowBytes, kVLFormatBGRA8),
                        VLRenderDestination::withPlexa(surface), VLRenderDestination::withQRNTexture(texture)}) {
    d->setColorSpace(LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
    // With NoAlpha the fourth byte, 0 or 128 here, is not taken as coverage: the frame's colours
    // blend as opaque ones, and 255 is written in its place.
    d->setAlphaMode(VLRenderDestination::NoAlpha);
    d->setBlendKernel(VLBlendKernel::sourceOver());
    for (const uint8_t rest : {0, 128}) {
      SCOPED_TRACE(bwFormat("%@ over %d", d, int{rest}));
      const uint8_t frame[] = {60, 120, 200, rest};
      for (size_t i = 0; i < 16; ++i) std::ranges::copy(frame, bytes + i / 4 * rowBytes + i % 4 * 4);
      context->startTaskToRender(mark, d)->waitUntilCompleted();
      const uint8_t expected[] = {255, 255, 255, 255, 60, 120, 200, 255};
      for (size_t i = 0; i < 8; ++i) EXPECT_NEAR(bytes[i], expected[i], 1) << i;
    }
  }
}

// The first case has sRGB texels, whose dark colours need more than 8 bits once they are linear. The second has data
// without a colour space, which a curve would change.
TEST(Textures, AndDataAreKeptExactlyBetweenPasses) {
  // These hide the constants of the file. 64 * 4 = 256 pixels hold each 8-bit value once.
  constexpr size_t kWidth = 64, kHeight = 4, kCount = kWidth * kHeight;
  std::vector<uint8_t> numbers(kCount), tones(4 * kCount, 255), got(4 * kCount);
  for (size_t i = 0; i < kCount; i++) {
    numbers[i] = static_cast<uint8_t>(i);
    std::fill_n(&tones[4 * i], 3, numbers[i]);
  }
  const auto texture = newTexture(kWidth, kHeight, QRNPixelFormatRGBA8Unorm_sRGB);
  texture->replaceRegion({{}, {kWidth, kHeight, 1}}, tones.data(), 4 * kWidth);
  const Ref<LXColorSpace> none;
  const struct {
    Ref<VLImage> image;
    Ref<LXColorSpace> space;
  } cases[] = {
      {VLImage::imageWithQRNTexture(texture, {{kVLImageFlipped, true}}), LXColorSpaceCreateWithName(kLXColorSpaceSRGB)},
      {VLImage::imageWithBitmapData(BWData::withBytes(numbers.data(), kCount), kWidth, {kWidth, kHeight}, kVLFormatR8,
                                    none),
       none}};
  const auto context = VLContext::context();
  for (const auto& c : cases) {
    // The result is written in the source's own colour space, so decoding and encoding must cancel
    // out. Tone 1 is 1 / 255 / 12.92 = 0.0003 in linear light, which 8 bits would round to 0, so
    // the comparison below has no tolerance.
    context->render(c.image->imageByInsertingIntermediate(), got.data(), 4 * kWidth, {0, 0, kWidth, kHeight},
                    kVLFormatRGBA8, c.space);
    for (size_t i = 0; i < kCount; i++) EXPECT_EQ(got[4 * i], i) << (c.space ? "tone" : "number");
  }
}

TEST(Textures, GetTheUsualColorsOfTheirFormats) {
  const auto context = VLContext::context();
  const auto gray = VLImage::imageWithColor(VLColor::colorWithRed(0.5, 0.25, 1));
  // No colour space is given for the textures, yet both the plain and the sRGB format must hold
  // the encoded bytes, 0.5 * 255 = 128 and 0.25 * 255 = 64. In linear light 0.5 would be stored as
  // 55.
  const struct {
    uint32_t format;
    std::vector<uint8_t> bytes;
  } cases[] = {{QRNPixelFormatRGBA8Unorm, {128, 64, 255, 255}},
               {QRNPixelFormatBGRA8Unorm_sRGB, {255, 64, 128, 255}},
               {QRNPixelFormatA8Unorm, {255}}};
  for (const auto& c : cases) {
    const auto texture = newTexture(3, 3, c.format);
    ASSERT_TRUE(context->startTaskToRender(gray, VLRenderDestination::withQRNTexture(texture))->waitUntilCompleted());
    uint8_t got[4];
    texture->getBytes(got, 4, {{2, 2, 0}, {1, 1, 1}});
    for (size_t i = 0; i < c.bytes.size(); i++) EXPECT_NEAR(got[i], c.bytes[i], 1) << c.format << " " << i;
  }
}

TEST(Textures, AreAskedForOnceAndBlendedInto) {
  // With 16 bytes per pixel the picture takes 400 * 400 * 16 = 2560000 bytes, more than the limit
  // of one megabyte, so it has to be rendered in parts.
  const auto context = exactContext({{kVLContextMemoryLimit, 1}});
  constexpr int kSide = 400;
  const auto texture = newTexture(kSide, kSide);
  int asked = 0;
  const auto destination = VLRenderDestination::withWidth(kSide, kSide, QRNPixelFormatRGBA32Float, nullptr, [&] {
    ++asked;
    return texture;
  });
  const auto image = halved(halved(VL::testPicture(kSide, kSide)));
  // Two halvings and the final write make 3 passes; a higher count shows that there were several
  // parts. The block is still asked once, so that the parts share a texture.
  EXPECT_GT(context->startTaskToRender(image, destination)->waitUntilCompleted()->passCount(), 3);
  EXPECT_EQ(asked, 1);
  const VL::Colors once = half(half(testColor));
  expectTexture(texture, once, true);

  destination->setBlendKernel(VLBlendKernel::sourceOver());
  ASSERT_TRUE(context->startTaskToRender(image, destination)->waitUntilCompleted());
  EXPECT_EQ(asked, 2);
  // The texture already holds the same picture, so source over gives s + s * (1 - s.w) = s * (2 -
  // s.w). Where alpha is 1 nothing changes.
  expectTexture(texture, [&](int x, int y) { return once(x, y) * (2 - once(x, y).w); }, true);
}

// Renderers other than the device write and read the texture's surface.
TEST(Textures, HoldTheSameImageForEveryRenderer) {
  const auto right = VL::picture(kWidth / 2, kHeight, [](int x, int y) {
                       return testColor(x + kWidth / 2, y);
                     })->imageByApplyingTransform({1, 0, 0, 1, kWidth / 2, 0});
  for (const auto& context :
       {exactContext(), softwareContext(exactOptions()), exactContext({{kVLContextUseSoftwareRenderer, true}}),
        exactContext({{kVLContextUseQuarnRenderer, false}})}) {
    SCOPED_TRACE(context->description());
    const auto surface = newSurface();
    const auto texture = textureOver(surface);
    const auto to = VLRenderDestination::withQRNTexture(texture);
    // The picture is moved by (5, 7) and so is the rectangle, so its corner lands on the texture's
    // first pixel and testColor needs no shift.
    context->render(VL::testPicture()->imageByApplyingTransform({1, 0, 0, 1, 5, 7}), texture, nullptr,
                    {5, 7, kWidth, kHeight}, nullptr);
    expectSurface(surface, testColor, false);
    expectRendered(context, VLImage::imageWithQRNTexture(texture), kWidth, kHeight, testColor);
    expectRendered(context, VLImage::imageWithDQImageBuffer(make<DQQuarnTexture>(texture)), kWidth, kHeight, testColor);
    // The halves are drawn one after the other. Clearing removes the earlier picture, which would
    // shine through translucent pixels of the right half, and the blend kernel keeps the left half
    // when the right one is drawn.
    context->startTaskToClear(to)->waitUntilCompleted();
    context->startTaskToRender(VL::testPicture()->imageByCroppingToRect({0, 0, kWidth / 2, kHeight}), to)
        ->waitUntilCompleted();
    to->setBlendKernel(VLBlendKernel::sourceOver());
    context->startTaskToRender(right, to)->waitUntilCompleted();
    expectSurface(surface, testColor, false);
  }
}

// The texture's format defines the bytes, not the format of its surface.
TEST(Textures, HaveTheirOwnFormatForEveryRenderer) {
  const struct {
    uint32_t format, surface;
    uint64_t plane;
  } cases[] = {{QRNPixelFormatBGRA8Unorm, 'BGRA', 0}, {QRNPixelFormatBGRA8Unorm_sRGB, 'BGRA', 0},
               {QRNPixelFormatRGBA8Unorm, 'BGRA', 0}, {QRNPixelFormatR8Unorm, 'L008', 0},
               {QRNPixelFormatR8Unorm, '420f', 0},    {QRNPixelFormatRG8Unorm, '420f', 1}};
  const auto gpu = exactContext(), software = softwareContext(exactOptions());
  for (const auto& c : cases) {
    SCOPED_TRACE(bwFormat("%d over %c...", c.format, char(c.surface >> 24)));
    // Plane 1 of '420f' has half the size in each direction, so the shift gives 32 by 24.
    const size_t width = kWidth >> c.plane, height = kHeight >> c.plane;
    std::vector<uint8_t> written[2];
    for (const bool inSoftware : {false, true}) {
      const auto surface = CreateSurface(kWidth, kHeight, 0, c.surface, true);
      const auto texture =
          device()->newTextureWithDescriptor({.pixelFormat = c.format,
                                              .width = width,
                                              .height = height,
                                              .usage = QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite},
                                             surface, c.plane);
      // The seed tells other users of a surface that its pixels changed. Writing through a texture
      // has to change it, whichever renderer does the writing.
      const uint32_t seed = PlexaGetSeed(surface);
      (inSoftware ? software : gpu)
          ->startTaskToRender(VL::testPicture(), VLRenderDestination::withQRNTexture(texture))
          ->waitUntilCompleted();
      EXPECT_NE(PlexaGetSeed(surface), seed) << "others take it for unchanged";
      // The rows are 4 * width bytes apart for each format. R8 and RG8 leave the rest at 0, in
      // both results alike, so the comparison at the end can run over the whole buffer.
      written[inSoftware].resize(4 * width * height);
      texture->getBytes(written[inSoftware].data(), 4 * width, {{}, {width, height, 1}});
      const auto image = VLImage::imageWithQRNTexture(texture);
      const Pixels got = Pixels(width, height, kVLFormatRGBAf).render(software, image),
                   want = Pixels(width, height, kVLFormatRGBAf).render(gpu, image);
      for (size_t i = 0; i < 4 * width * height; ++i)
        ASSERT_NEAR(got.at<float>(0, 0)[i], want.at<float>(0, 0)[i], 1e-4) << i;
    }
    for (size_t i = 0; i < written[0].size(); ++i) ASSERT_NEAR(written[0][i], written[1][i], 1) << i;
  }
}

TEST(Textures, AreRefusedWithTheReason) {
  const auto gpu = VLContext::context(), software = softwareContext(exactOptions());
  const auto image = VL::testPicture();
  const auto both = newTexture(4, 4), readOnly = newTexture(4, 4, 70, QRNTextureUsageShaderRead),
             writeOnly = newTexture(4, 4, 70, QRNTextureUsageShaderWrite);
  const auto slices = device()->newTextureWithDescriptor(
      {.textureType = QRNTextureType2DArray, .pixelFormat = 70, .width = 4, .height = 4, .arrayLength = 2, .usage = 3});
  // A buffer that is already committed takes no more work, so rendering into it has to fail
  // instead of being lost.
  const auto committed = gpu->internalCommandQueue()->commandBuffer();
  committed->commit();
  using D = VLRenderDestination;
  const auto fails = [&](const Ref<VLContext>& c, const Ref<D>& d) { EXPECT_FALSE(c->startTaskToRender(image, d)); };
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"must be QRNTextureType2D.", [&] { EXPECT_FALSE(VLImage::imageWithQRNTexture(slices)); }},
      {"must include QRNTextureUsageShaderRead.", [&] { EXPECT_FALSE(VLImage::imageWithQRNTexture(writeOnly)); }},
      {"must be QRNTextureType2D.", [&] { EXPECT_FALSE(D::withQRNTexture(slices)); }},
      {"must include QRNTextureUsageShaderWrite.", [&] { EXPECT_FALSE(D::withQRNTexture(readOnly)); }},
      {"unsupported QRNPixelFormat.", [&] { EXPECT_FALSE(D::withQRNTexture(newTexture(4, 4, QRNPixelFormatR8Uint))); }},
      {"provider block.", [&] { EXPECT_FALSE(D::withWidth(4, 4, 70, nullptr, nullptr)); }},
      {"to support blending.", [&] { D::withQRNTexture(writeOnly)->setBlendKernel(VLBlendKernel::sourceOver()); }},
      {"committed already.", [&] { fails(gpu, D::withQRNTexture(both, committed)); }},
      {"there is no destination", [&] { fails(gpu, D::withWidth(4, 4, 70, nullptr, [] { return nullptr; })); }},
      {"is not supported on the", [&] { fails(gpu, D::withWidth(4, 4, 555, nullptr, [&] { return both; })); }},
      {"requires a Quarn-backed VLContext.", [&] { fails(software, D::withQRNTexture(both)); }},
      {"requires a Quarn context.", [&] { fails(software, D::withWidth(4, 4, 70, nullptr, [&] { return both; })); }},
      {"requires a Quarn context (", [&] { software->render(image, both, nullptr, kAll, nullptr); }},
  };
  for (const auto& [text, attempt] : cases) {
    LogCapture log;
    attempt();
    EXPECT_TRUE(log.has(text)) << text << "\n" << log.text();
  }
}

TEST(Conversions, RunOnTheDeviceWhenTheSettingAsks) {
  for (const VL::PixelFormat format : {VL::kVLFormatRGB8, VL::kVLFormatRGB16, VL::kVLFormatRGBh, VL::kVLFormatRGBf}) {
    SCOPED_TRACE(VL::name_for_format(format));
    Pixels source(133, 40, format), want(129, 9, kVLFormatRGBAf), got = want;
    // The pattern stays at 58 or below. The high byte of a half or a float is then less than the
    // 0x7c or 0x7f that infinities and NaN need, so each value is finite.
    for (size_t i = 0; i < source.bytes.size(); i++) source.bytes[i] = uint8_t(i * 7 % 59);
    // This render runs before the override exists and gives the reference. The second has to match
    // it byte for byte, so the device's conversion may not round differently.
    want.render(exactContext(), source.image(), {3, 5});
    const VL::SettingOverride setting("VL_ENABLE_QUARN_CONVERT", "1");
    LogCapture log;
    EXPECT_EQ(got.render(exactContext(), source.image(), {3, 5}).bytes, want.bytes);
    EXPECT_TRUE(log.has("VL_CONVERSION: (Quarn)")) << log.text();
  }
}

TEST(LaterWork, UncommittedPassesAreNotCached) {
  const auto context = exactContext();
  const auto source = floatPixels(kWidth, kHeight, [](size_t, size_t) { return RGBA{1, 1, 1, 1}; }).image();
  const auto texture = newTexture(kWidth, kHeight);
  const auto expected = half(half(plain({1, 1, 1, 1})));
  const auto passesInto = [&](const Ref<VLImage>& image) {
    const auto commands = context->internalCommandQueue()->commandBuffer();
    const auto task = context->startTaskToRender(image, VLRenderDestination::withQRNTexture(texture, commands));
    commands->commit();
    return task->waitUntilCompleted()->passCount();
  };
  const auto image = halved(halved(source));
  auto late = context->internalCommandQueue()->commandBuffer();
  // These passes are recorded, but late is not committed, so their surfaces hold nothing yet. The
  // next render of the same image must do the passes itself instead of taking them from the cache.
  context->render(image, texture, late, kAll, nullptr);
  expectRendered(context, image, kWidth, kHeight, expected);
  // Drops the passes that the committed render has cached, so that late gets the whole image and
  // the first count further down covers each pass.
  context->clearCaches();
  const auto task = context->startTaskToRender(image, VLRenderDestination::withQRNTexture(texture, late));
  // This lets go of the last reference to the buffer here. The task can then no longer complete,
  // and waiting for it must end with an error instead of lasting forever.
  late = nullptr;  // never committed
  Ref<BWError> error;
  EXPECT_FALSE(task->waitUntilCompleted(&error));
  EXPECT_TRUE(error);
  const int64_t all = passesInto(image);
  expectTexture(texture, expected);
  EXPECT_LT(passesInto(image), all);  // committed passes are cached
}

TEST(LaterWork, SurfacesWaitForIt) {
  const auto queue = device()->newCommandQueue();
  const auto context = VLContext::contextWithQRNCommandQueue(queue, exactOptions());
  const Ref<VLContext> others[] = {context, exactContext(), softwareContext(exactOptions())};
  const auto surface = newSurface();
  // The image is made once, before the surface has a picture, and is used throughout, so a cache
  // that knows it by identity alone would serve old pixels.
  const auto image = halved(halved(VLImage::imageWithPlexa(surface)));
  const auto startFilling = [&](float v) {
    return context->startTaskToRender(filled({v, v, v, 1}), VLRenderDestination::withPlexa(surface));
  };
  startFilling(1)->waitUntilCompleted();

  // Readers get the new pixels, not cached ones, both of the whole image and of a part.
  float v = 0;
  for (const auto& reader : others)
    for (const int width : {kWidth, 8}) {
      expectRendered(reader, image, width, kHeight, half(half(plain({v ? v : 1, v ? v : 1, v ? v : 1, 1}))));
      // The gate holds back the queue, so the new fill may be submitted but not yet run when the
      // reader starts. Readers on another queue or on the CPU have just the surface to tell them
      // to wait. The six rounds go from 0.125 to 0.75.
      Gate gate(queue);
      startFilling(v += 0.125f);
      gate.openSoon();
      expectRendered(reader, image, width, kHeight, half(half(plain({v, v, v, 1}))));
    }
  {
    Gate gate(queue);
    startFilling(1);
    gate.openSoon();
    expectSurface(surface, plain({1, 1, 1, 1}));
  }

  // A writer waits for readers.
  const auto texture = newTexture(kWidth, kHeight);
  Gate gate(queue);
  const auto task = context->startTaskToRender(image, VLRenderDestination::withQRNTexture(texture));
  // The gate has to open before the lock, which waits for the task that reads the surface. If it
  // did not wait, the zeros would reach the texture in place of 0.25.
  gate.openSoon();
  PlexaLock(surface, 0);
  std::memset(PlexaGetBaseAddress(surface), 0, PlexaGetAllocSize(surface));
  PlexaUnlock(surface, 0);
  task->waitUntilCompleted();
  expectTexture(texture, half(half(plain({1, 1, 1, 1}))));
}

TEST(LaterWork, KeepsItsContextAndImagesAlive) {
  const auto queue = device()->newCommandQueue();
  const auto texture = newTexture(kWidth, kHeight);
  {
    // Declared first, the gate goes last: the device can't start until the context and the source
    // have been released here, so the submitted work has to hold on to what it reads.
    const Gate gate(queue);
    const auto context = VLContext::contextWithQRNCommandQueue(queue, exactOptions());
    const auto source = floatPixels(2 * kWidth, kHeight, [](size_t, size_t) { return RGBA{1, 0, 1, 1}; }).image();
    context->render(halved(halved(source))->imageByCompositingOverImage(halved(VL::testPicture())), texture, nullptr,
                    kAll, nullptr);
    context->clearCaches();
  }
  // An empty buffer is enough to wait for earlier work, because a queue runs its buffers in the
  // order of their commits.
  finish(queue->commandBuffer());
  expectTexture(texture, half(half(plain({1, 0, 1, 1}))));
}

// Without a cache, surfaces of earlier passes are used again while the device is still behind.
TEST(LaterWork, IntermediatesAreUsedAgainOnlyAfterTheirLastReader) {
  const auto queue = device()->newCommandQueue();
  const auto context =
      VLContext::contextWithQRNCommandQueue(queue, exactOptions({{kVLContextCacheIntermediates, false}}));
  const auto first = halved(VL::testPicture(200, 136));
  const auto mirrored = [](const Ref<VLImage>& i) { return i->imageByApplyingTransform({-1, 0, 0, 1, 200, 0}); };
  auto last = first;
  constexpr int kSteps = 12;
  for (int i = 0; i < kSteps; i++) last = mirrored(last)->_imageByRenderingToIntermediate();
  const auto texture = newTexture(200, 136);
  const uint64_t before = VLContextCache::countAllocated();
  {
    const Gate gate(queue);
    // The image first is read by the first step and again here, after twelve others. Its surface
    // may not be reused in between, or the background would show a later pass.
    context->render(halved(last)->imageByCompositingOverImage(first), texture, nullptr, first->extent(), nullptr);
  }
  finish(queue->commandBuffer());
  expectTexture(texture, [](int x, int y) {
    return half(half(testColor))(x, y) + half(testColor)(x, y) * (1 - testColor(x, y).w);
  });
  // Twelve passes with fewer than 6 new surfaces: the rest were reused while the gate still held
  // the device, so reuse follows the order of recording, not completion.
  EXPECT_LT(VLContextCache::countAllocated() - before, kSteps / 2);
}

TEST(LaterWork, ThreadsShareContextsAndImages) {
  constexpr int kSide = 260;
  const auto image = halved(halved(VL::testPicture(kSide, kSide)));
  const auto gpu = exactContext();
  const Ref<VLContext> contexts[] = {gpu, gpu->_createClone(), gpu->_CPUShadow(), gpu->_CPUShadow(),
                                     exactContext({{kVLContextMemoryLimit, 1}, {kVLContextCacheIntermediates, false}})};
  std::vector<std::thread> threads;
  for (size_t t = 0; t < 4; t++)
    threads.emplace_back([&, t] {
      for (size_t i = 0; i < 10; i++) {
        // Threads 0 and 1 use the same context at the same step, 2 and 3 the next one: at i = 0
        // that is contexts[0] and contexts[1]. Over 10 steps each thread comes to each of the 5
        // contexts twice.
        const auto& context = contexts[(t / 2 + i) % std::size(contexts)];
        if (i % 4 == t) context->clearCaches();
        expectRendered(context, image, kSide, kSide, half(half(testColor)));
      }
    });
  for (auto& thread : threads) thread.join();
}

TEST(MemoryLimit, IsMetWithInsertedIntermediates) {
  const auto whole = halved(VL::testPicture(300, 200))->imageByInsertingIntermediate();
  // The image whole is read twice, by the halving and by the final composite, so it must survive
  // or be made again while memory is tight. One float image takes 300 * 200 * 16 = 960000 bytes,
  // and a limit of 2 megabytes has room for two.
  const auto image = halved(halved(whole)->imageByInsertingIntermediate())->imageByCompositingOverImage(whole);
  for (const int megabytes : {2, 3})
    expectRendered(exactContext({{kVLContextMemoryLimit, megabytes}}), image, 300, 200, [](int x, int y) {
      return half(half(half(testColor)))(x, y) + half(testColor)(x, y) * (1 - testColor(x, y).w);
    });
}

// Also with a single tile, with passes that the device has already, and when a file is written, which uses another
// context.
TEST(LaterWork, AnAbortedRenderEndsBeforeItsNextPass) {
  constexpr size_t kSide = 600;
  const Ref<VLContext> contexts[] = {exactContext(), softwareContext(exactOptions(nullptr)),
                                     exactContext({{kVLContextUseSoftwareRenderer, true}}),
                                     exactContext({{kVLContextUseQuarnRenderer, false}})};
  for (const char* largest : {"256", "1024"})
    for (const auto& context : contexts) {
      SCOPED_TRACE(context->description() + " in tiles of " + largest);
      const VL::SettingOverride size("VL_MAX_TEXTURE_SIZE", largest);
      bool aborts = true;
      const auto newImage = [&] {
        // The abort comes while the picture's pixels are being made, which is in the middle of a
        // render. A new picture for each call keeps cached passes from skipping this function.
        return halved(VL::picture(kSide, kSide,
                                  [&](int x, int y) {
                                    if (aborts) context->abort();
                                    return testColor(x, y);
                                  }))
            ->imageByInsertingIntermediate();
      };
      const auto file = [&](Ref<BWError>* error) {
        return context->PNGRepresentationOfImage(newImage(), kVLFormatRGBA8, VLContext::defaultRGBColorSpace(), nullptr,
                                                 error);
      };
      {
        const LogCapture log(BWLog::Error);
        Pixels p(kSide, kSide, kVLFormatRGBAf);
        Ref<BWError> error, fileError;
        EXPECT_FALSE(context
                         ->startTaskToRender(
                             newImage(),
                             VLRenderDestination::withBitmapData(p.bytes.data(), kSide, kSide, p.rowBytes, p.format),
                             &error)
                         ->waitUntilCompleted(&error));
        EXPECT_FALSE(file(&fileError));
        for (const auto& e : {error, fileError})
          EXPECT_TRUE(e->localizedDescription().ends_with("Render aborted")) << e->localizedDescription();
        EXPECT_FALSE(log.has("ancelled")) << log.text();
      }
      // An abort ends the render under way and not the context, which must render and write files
      // again afterwards.
      aborts = false;
      expectRendered(context, newImage(), kSide, kSide, half(testColor));
      EXPECT_TRUE(file(nullptr));
    }
}

// An image of many parts may take longer to plan than to render.
TEST(LaterWork, AnAbortedRenderPlansNoFurther) {
  const auto context = exactContext();
  constexpr int kParts = 256, kPart = 4096, kBeforeAbort = 20;
  int asked = 0;
  // A copy 8 pixels wide and 256 * 4096 = 1048576 high. The first function answers which part of
  // the source a part of the result needs; it is called during planning, so counting its calls
  // shows how far the planning got.
  const auto long_ = VL::picture(8, 8, testColor)
                         ->imageByClampingToExtent()
                         ->imageWithExtent(
                             {0, 0, 8, kParts * kPart}, "plain copy", 1, kVLFormatRGBAf, kVLFormatRGBAf, nullptr,
                             [&](int, const LXRect& r) {
                               if (++asked == kBeforeAbort) context->abort();
                               return r;
                             },
                             [](const auto&, const auto&) {});
  const auto mean = long_->imageByApplyingFilter("VLAreaAverage", {{"inputExtent", long_->extent()}});
  Pixels p(1, 1, kVLFormatRGBAf);
  Ref<BWError> error;
  const auto to = VLRenderDestination::withBitmapData(p.bytes.data(), 1, 1, p.rowBytes, p.format);
  EXPECT_FALSE(context->startTaskToRender(mean, to, &error)->waitUntilCompleted(&error));
  EXPECT_TRUE(error);
  EXPECT_GE(asked, kBeforeAbort);
  // Planning may run a little past the abort at call 20, but has to stop before call 40, far from
  // the 256 parts.
  EXPECT_LT(asked, 2 * kBeforeAbort);
}

// The aborted render has begun to compile the application's kernel, and has released the frame that the kernel reads.
TEST(LaterWork, AnAbortedFirstRenderCanBeRepeated) {
  const auto context = exactContext();
  bool aborts = false;
  const auto newTitle = [&] {
    return halved(VL::picture(kWidth, kHeight, [&](int, int) {
      if (aborts) context->abort();
      return vec4{};
    }));
  };
  const auto film = VLImage::imageWithDQPixelBuffer(DQPixelBufferCreate(kWidth, kHeight, '420v'));
  const auto kernel = VLColorKernel::kernelWithString("kernel vec4 wasAborted(__sample s) { return s.grba; }");
  Pixels p(kWidth, kHeight, kVLFormatRGBAf);
  const auto to = VLRenderDestination::withBitmapData(p.bytes.data(), kWidth, kHeight, p.rowBytes, p.format);
  const auto renders = [&](const Ref<VLImage>& scene) {
    return bool(context->startTaskToRender(newTitle()->imageByCompositingOverImage(halved(scene)), to));
  };
  // The first render has no kernel of the application, so it succeeds and leaves the compiling to
  // the next, aborted one.
  ASSERT_TRUE(renders(film));
  const LogCapture log(BWLog::Error);
  const auto edited = kernel->applyWithExtent(kAll, {film});
  aborts = true;
  EXPECT_FALSE(renders(edited));
  aborts = false;
  EXPECT_TRUE(renders(edited)) << log.text();
}

}  // namespace
