// Images from pictures, buffers and files: which pixels come out, and what is refused.
#include <gtest/gtest.h>

#include <future>
#include <stdexcept>

#include "Basework/Coder.h"
#include "Basework/Null.h"
#include "Basework/PropertyList.h"
#include "Codexa/FileFormat.h"
#include "Codexa/ImageDestination.h"
#include "Codexa/ImageSource.h"
#include "Dequel/PixelBuffer.h"
#include "Lattix/BitmapContext.h"
#include "Mediary/DepthData.h"
#include "Mediary/Mattes.h"
#include "Mediary/PicturePixels.h"
#include "Velorin/VLImageProcessorInOut.h"
#include "Velorin/VLImageRowReader.h"
#include "Velorin/VLKernel.h"
#include "Work/Queue.h"
#include "core/settings.h"
#include "support/folder.h"
#include "support/graphs.h"
#include "support/log-capture.h"
#include "support/pixels.h"
#include "support/software-context.h"

namespace {

const Ref<VLContext>& context() {
  static const Ref<VLContext> c = VLContext::context();
  return c;
}
Ref<LXColorSpace> sRGB() { return LXColorSpaceCreateWithName(kLXColorSpaceSRGB); }
std::string recipe(const Ref<VLImage>& i) { return i ? VL::in_words(i->_internalRepresentation()) : "nil"; }

// 8-bit pixels that tell their column in red and their row from the top in green.
Ref<BWData> bytes(size_t width, size_t height) {
  uint8_t* b;
  const auto data = BWData::withLength(width * height * 4, &b);
  for (size_t y = 0; y < height; ++y)
    for (size_t x = 0; x < width; ++x) {
      const uint8_t c[] = {static_cast<uint8_t>(10 * x), static_cast<uint8_t>(10 * y), 100, 255};
      std::copy_n(c, 4, b + 4 * (y * width + x));
    }
  return data;
}
constexpr size_t kWidth = 12, kHeight = 8;
LXImageDescription description() {
  return {.width = kWidth,
          .height = kHeight,
          .bytesPerRow = kWidth * 4,
          .colorSpace = sRGB(),
          .bitmapInfo = kLXImageAlphaPremultipliedLast};
}
Ref<LXImage> picture(LXImageDescription d = description()) {
  return LXImageCreate(d, LXDataProviderCreateWithData(bytes(kWidth, kHeight)));
}
Ref<LXImage> pictureOnDemand() {
  const auto pixels = bytes(kWidth, kHeight);
  return LXImageCreateWithImageProvider(LXImageProviderCreate(
      {kWidth, kHeight}, LXImageComponentType::Integer8, sRGB(),
      {.copyImageBlockSet =
           [pixels](LXImageProvider&, const LXRect& r, const Ref<BWDictionary>&) {
             const size_t at = 4 * (static_cast<size_t>(r.y) * kWidth + static_cast<size_t>(r.x));
             return make<LXImageBlockSet>(
                 r, std::vector{make<LXImageBlock>(r, pixels->bytes() + at, kWidth * 4, [pixels] {})});
           }},
      {{kLXImageProviderAlphaIsPremultiplied, true}}));
}

void expectPicture(const Ref<VLImage>& image, const char* what) {
  ASSERT_TRUE(image) << what;
  ASSERT_EQ(image->extent(), (LXRect{0, 0, kWidth, kHeight})) << what;
  const Pixels p = Pixels(kWidth, kHeight, kVLFormatRGBA8).render(context(), image, {}, sRGB());
  for (size_t y = 0; y < kHeight; ++y)
    for (size_t x = 0; x < kWidth; ++x) {
      const uint8_t* c = p.at<uint8_t>(x, y);
      ASSERT_NEAR(c[0], 10.0 * static_cast<double>(x), 1) << what << " " << x << " " << y;
      ASSERT_NEAR(c[1], 10.0 * static_cast<double>(y), 1) << what << " " << x << " " << y;
    }
}

TEST(Pictures, ShowTheirPixelsHoweverTheyAreRead) {
  const Ref<BWDictionary> now = {{kVLImageCacheImmediately, true}}, later = {{kVLImageCacheImmediately, false}};
  expectPicture(VLImage::imageWithLXImage(picture()), "in memory");
  expectPicture(VLImage::imageWithLXImage(pictureOnDemand(), now), "at once");
  expectPicture(VLImage::imageWithLXImage(pictureOnDemand(), later), "when rendered");
  {
    const VL::SettingOverride copied("VL_PLEXA_WRAPPING", "0");
    expectPicture(VLImage::imageWithLXImage(pictureOnDemand(), now), "copied");
  }
  EXPECT_NE(recipe(VLImage::imageWithLXImage(pictureOnDemand(), now)),
            recipe(VLImage::imageWithLXImage(pictureOnDemand(), later)));

  const LogCapture log;
  LXImageDescription inverted = description();
  inverted.decode = {1, 0, 0, 1, 0, 1};
  const auto drawn = VLImage::imageWithLXImage(picture(inverted));
  const Pixels p = Pixels(kWidth, kHeight, kVLFormatRGBA8).render(context(), drawn, {}, sRGB());
  EXPECT_NEAR(p.at<uint8_t>(3, 2)[0], 255 - 30, 1);
  EXPECT_NEAR(p.at<uint8_t>(3, 2)[1], 20, 1);

  EXPECT_FALSE(VLImage::imageWithLXImage(nullptr));
  EXPECT_TRUE(log.has("failed because the LXImage is nil."));
}

// Those without alpha repeat their edge by themselves, and what is left of their last pixels must still show only once.
TEST(Pictures, FadeOnceWhereTheyAreReadSmaller) {
  Pixels white(517, 389, kVLFormatRGBX8);
  std::ranges::fill(white.bytes, 255);
  const auto file = context()->PNGRepresentationOfImage(white.image(), kVLFormatRGBX8, sRGB());
  const auto photo = VLImage::imageWithData(file, {{kVLImageCacheImmediately, false}});
  for (const double shift : {0.0, 0.5}) {
    const auto small = photo->imageByApplyingTransform({0.25, 0, 0, 0.25, shift, shift}, true);
    const Pixels p = Pixels(130, 98, kVLFormatRGBAf).render(context(), small);
    EXPECT_NEAR(p.at<float>(0, 50)[3], 1 - shift, 0.002);
    EXPECT_NEAR(p.at<float>(50, 0)[3], 0.25 + shift, 0.002);
  }
  // The first transform gives just what was read, which ends between pixels as well.
  const auto fitted = photo->imageByApplyingTransform({0.5, 0, 0, 0.5, 0, 0}, true)
                          ->imageByApplyingTransform({0.8, 0, 0, 0.8, 0, 0}, true);
  const Pixels p = Pixels(207, 156, kVLFormatRGBAf).render(context(), fitted);
  EXPECT_NEAR(p.at<float>(206, 50)[3], 0.8, 0.002);
  EXPECT_NEAR(p.at<float>(50, 0)[3], 0.6, 0.002);
}

// In a file, in memory and with a mask, decoded at once or later.
TEST(Pictures, AreMultipliedWithAlphaOnceAtMost) {
  const uint8_t pixel[] = {64, 64, 64, 128};
  const auto drawing = [&](LXBitmapInfo alpha) {
    return LXImageCreate({.width = 1, .height = 1, .bytesPerRow = 4, .colorSpace = sRGB(), .bitmapInfo = alpha},
                         LXDataProviderCreateWithData(BWData::withBytes(pixel, 4)));
  };
  const auto multiplied = drawing(kLXImageAlphaPremultipliedLast), straight = drawing(kLXImageAlphaLast);
  const auto file = context()->PNGRepresentationOfImage(VLImage::imageWithLXImage(multiplied), kVLFormatRGBA8, sRGB());
  const auto masked = LXImageCreateWithMaskingColors(multiplied, std::vector<double>{1, 1, 1, 1, 1, 1});
  const struct {
    std::function<Ref<VLImage>(const Ref<BWDictionary>&)> image;
    int asItSays, multiplied, straight;
  } cases[] = {{[&](const auto& o) { return VLImage::imageWithLXImage(multiplied, o); }, 64, 64, 32},
               {[&](const auto& o) { return VLImage::imageWithLXImage(straight, o); }, 32, 64, 32},
               {[&](const auto& o) { return VLImage::imageWithLXImage(masked, o); }, 64, 64, 64},
               {[&](const auto& o) { return VLImage::imageWithData(file, o); }, 64, 128, 64}};
  for (const auto& c : cases)
    for (const bool now : {false, true}) {
      const auto red = [&](Ref<BWDictionary> options) {
        options->set(kVLImageCacheImmediately, now);
        options->set(kVLImageColorSpace, BWNull::null());
        return int(Pixels(1, 1, kVLFormatRGBA8).render(context(), c.image(options)).bytes[0]);
      };
      SCOPED_TRACE(bwFormat("case %d, %d", &c - cases, now));
      EXPECT_NEAR(red(make<BWDictionary>()), c.asItSays, 1);
      EXPECT_NEAR(red({{kVLImagePremultiplied, true}}), c.multiplied, 1);
      EXPECT_NEAR(red({{kVLImagePremultiplied, false}}), c.straight, 1);
    }
}

// A file whose pixels aren't kept is read as small as a render needs it, and nobody sees a difference.
TEST(Pictures, FromFilesAreReadAsSmallAsTheyAreDrawn) {
  constexpr size_t kWide = 1003, kHigh = 1549;
  uint8_t* b;
  const auto data = BWData::withLength(kWide * kHigh * 4, &b);
  for (size_t i = 0; i < kWide * kHigh; i++) {
    const size_t x = i % kWide, y = i / kWide;
    const bool line = x / 3 % 5 == 0 || y % 7 < 2;  // whose mean light differs from its mean value
    const uint8_t c[] = {static_cast<uint8_t>(line ? 0 : 255 - x / 5), static_cast<uint8_t>(line ? y / 7 : 250), 40, 0};
    std::copy_n(c, 4, b + 4 * i);
  }
  const auto image = LXImageCreate({.width = kWide,
                                    .height = kHigh,
                                    .bytesPerRow = kWide * 4,
                                    .colorSpace = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3),
                                    .bitmapInfo = kLXImageAlphaNoneSkipLast},
                                   LXDataProviderCreateWithData(data));
  const auto destination = LXImageDestinationCreate(kLXImageTypePNG);
  LXImageDestinationAddImage(destination, image, nullptr);
  const auto file = LXImageDestinationFinalize(destination);

  const struct {
    const char* what;
    LXAffineTransform transform;
    bool reads;  // fewer pixels
    bool rough = false;
    LXAffineTransform before = {}, after = {1, 0, 0, 1, 2, 1};
  } cases[] = {{"small", {0.06, 0, 0, 0.06, 3.25, 0.5}, true},
               {"narrow", {0.05, 0, 0, 0.2, 0, 0}, true},
               {"turned", {0.07, 0.04, -0.04, 0.07, 70, 0}, true},
               {"large", {0.6, 0, 0, 0.6, 0, 0}, false},
               {"small without care", {0.06, 0, 0, 0.06, 0, 0}, false, true},
               {"moved, then small", {0.06, 0, 0, 0.06, 0, 0}, true, false, {1, 0, 0, 1, 300, 150}},
               {"by its side, then small", {0.06, 0, 0, 0.06, 0, 0}, true, false, {0, 1, -1, 0, kHigh, 0}},
               {"about its centre", {0.05, 0, 0, 0.05, 60, 60}, true, false, {1, 0, 0, 1, kWide / -2.0, kHigh / -2.0}},
               {"small, then turned", {0.06, 0, 0, 0.06, 0, 0}, true, false, {}, {0.8, 0.6, -0.6, 0.8, 60, 1}},
               {"turned, then by its side", {0.05, 0.02, -0.02, 0.05, 0, 0}, true, false, {}, {0, 1, -1, 0, 100, 40}}};
  for (const auto& c : cases)
    for (const auto& [flipped, endless] : {std::pair(true, false), {false, false}, {true, true}}) {
      SCOPED_TRACE(bwFormat("%s %d %d", c.what, flipped, endless));
      const auto shown = [&](bool now) {
        const auto photo = VLImage::imageWithData(file, {{kVLImageCacheImmediately, now}, {kVLImageFlipped, flipped}});
        const auto placed = photo->imageByApplyingTransform(c.before);
        // How pixels are mixed is for the one to say who mixes them.
        const auto small = (endless ? placed->imageByClampingToExtent() : placed)
                               ->imageByApplyingTransform(c.transform, !c.rough)
                               ->imageByApplyingTransform(c.after);
        const uint64_t before = LXImageSourceGetBytesInUse();
        const Pixels p = Pixels(120, 120, kVLFormatRGBA8).render(context(), small, {}, sRGB());
        const bool repeatsParts = endless && c.before.tx != std::round(c.before.tx);  // of pixels, in halves
        if (!now) EXPECT_EQ(LXImageSourceGetBytesInUse() - before < kWide * kHigh, c.reads && !repeatsParts);
        return p;
      };
      const Pixels now = shown(true), later = shown(false);
      int worst = 0, seen = 0;
      for (size_t i = 0; i < now.bytes.size(); i++) {
        worst = std::max(worst, std::abs(now.bytes[i] - later.bytes[i]));
        seen += now.bytes[i] > 0;
      }
      EXPECT_LE(worst, 1);
      EXPECT_GT(seen, 4000);
    }

  // A Lanczos filter makes the last steps itself, up to the edge.
  const auto sharp = [&](bool now) {
    const auto photo = VLImage::imageWithData(file, {{kVLImageCacheImmediately, now}});
    const auto small = photo->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", 0.03}});
    const uint64_t before = LXImageSourceGetBytesInUse();
    const Pixels p = Pixels(31, 47, kVLFormatRGBA8).render(context(), small, {}, sRGB());
    if (!now) EXPECT_LT(LXImageSourceGetBytesInUse() - before, kWide * kHigh);
    return p;
  };
  const Pixels now = sharp(true), later = sharp(false);
  int worst = 0;
  for (size_t i = 0; i < now.bytes.size(); i++) worst = std::max(worst, std::abs(now.bytes[i] - later.bytes[i]));
  EXPECT_LE(worst, 16);  // of fine lines
}

TEST(Pictures, AreRememberedAndGiveTheirRecipeBack) {
  const auto source = picture();
  EXPECT_EQ(VLImage::imageWithLXImage(source)->lxImage(), source);
  EXPECT_EQ(VLImage::imageWithLXImage(source, {{kVLImageProperties, BWDictionary::of({{"a", 1}})}})->lxImage(), source);
  EXPECT_FALSE(VLImage::imageWithLXImage(source, {{kVLImageClampToEdge, true}})->lxImage());

  const auto made = pictureOnDemand();
  const auto image = VLImage::redImage()->imageByCroppingToRect({0, 0, kWidth, kHeight});
  made->imageProvider()->setProperty("VLImage", image);
  EXPECT_EQ(VLImage::imageWithLXImage(made), image);
  const auto described = VLImage::imageWithLXImage(made, {{kVLImageProperties, BWDictionary::of({{"a", 1}})}});
  EXPECT_EQ((*described->properties())["a"]->intValue(), 1);
  EXPECT_NE(VLImage::imageWithLXImage(made, {{kVLImageClampToEdge, true}}), image);
}

// The picture that the bytes of a pattern are in a format, whichever row comes first.
Ref<VLImage> patterned(VLFormat format, bool topFirst, const Ref<BWDictionary>& options) {
  Pixels p(24, 16, format);
  for (size_t y = 0; y < p.height; ++y)
    for (size_t i = 0; i < p.rowBytes; ++i)
      p.row<uint8_t>(topFirst ? y : p.height - 1 - y)[i] =
          format == kVLFormatRGBA8 && i % 4 == 3 ? 255 : static_cast<uint8_t>(10 * y + 7 * i);
  options->set(kVLImageFlipped, topFirst);
  return p.image(options);
}
void expectSame(const std::vector<uint8_t>& got, const std::vector<uint8_t>& want, VLFormat format, const Any& space) {
  int most = 0;
  for (size_t i = 0; i < want.size(); ++i) most = std::max(most, std::abs(got[i] - want[i]));
  EXPECT_LE(most, 1) << VL::name_for_format(static_cast<VL::PixelFormat>(format)) << " " << space->description();
}
constexpr VLFormat kFormatsOfBytes[] = {kVLFormatRGBA8, kVLFormatRGB8, kVLFormatR8, kVLFormatRG8};

// Processors, the library's and a client's, get a source as it is stored where they can.
TEST(Bitmaps, AreTheSamePictureWhicheverRowComesFirst) {
  const auto copied = [](const Ref<VLImage>& image) {
    return image->imageWithExtent(
        image->extent(), "copy", 0, 0, 0, nullptr, nullptr, [](const auto& in, const auto& out) {
          const auto *from = static_cast<const char*>(in->baseAddress()), *end = from + 16 * in->bytesPerRow();
          ASSERT_TRUE(from);
          std::copy(from, end, static_cast<char*>(out->baseAddress()));
        });
  };
  const auto filtered = [](const char* name) {
    return [name](const Ref<VLImage>& image) { return image->imageByApplyingFilter(name); };
  };
  const std::function<Ref<VLImage>(const Ref<VLImage>&)> readers[] = {copied, filtered("VLMedianFilter"),
                                                                      filtered("VLGaussianBlur")};
  for (const VLFormat working : {kVLFormatRGBAh, kVLFormatRGBA8})
    for (const VLFormat format : kFormatsOfBytes)
      for (const bool opaque : {false, true})
        for (const Any& space : {Any(sRGB()), Any(BWNull::null())})
          for (const auto& reader : readers) {
            const auto drawn = [&](bool topFirst) {
              const auto c = VLContext::contextWithOptions({{kVLContextWorkingFormat, working}});
              const auto image = patterned(format, topFirst, {{kVLImageAlphaOne, opaque}, {kVLImageColorSpace, space}});
              return Pixels(24, 16, kVLFormatRGBA8).render(c, reader(image)).bytes;
            };
            expectSame(drawn(false), drawn(true), format, space);
          }
}

TEST(Bitmaps, AreReadWithoutMixingTheirPixelsWhenTheyAskForIt) {
  const auto kernel = VLKernel::kernelWithString(
      "kernel vec4 beside(sampler s) { return sample(s, samplerTransform(s, destCoord() + vec2(0.3, -0.4))); }");
  for (const VLFormat format : kFormatsOfBytes)
    for (const Any& space : {Any(sRGB()), Any(BWNull::null())}) {
      const auto source = patterned(format, true, {{kVLImageNearestSampling, true}, {kVLImageColorSpace, space}});
      const auto drawn = [](const Ref<VLImage>& i) {
        return Pixels(24, 16, kVLFormatRGBA8).render(context(), i).bytes;
      };
      const auto region = [](int, const LXRect& r) { return LXRectInset(r, -1, -1); };
      for (const auto& image : {source, source->imageByApplyingFilter("VLPhotoEffectNoir")})
        for (const auto& read : {kernel->applyWithExtent(image->extent(), region, {image}),
                                 image->imageByApplyingTransform(LXAffineTransformMakeTranslation(-0.3, 0.4))})
          expectSame(drawn(read), drawn(image), format, space);
    }
}

TEST(PixelBuffers, SayHowTheirAlphaIsMeant) {
  const auto buffer = DQPixelBufferCreate(4, 4, 'BGRA');
  const auto image = VLImage::imageWithDQPixelBuffer(buffer);
  EXPECT_EQ(image->pixelBuffer(), buffer);
  EXPECT_FALSE(image->isOpaque());
  PlexaLock(buffer->plexa(), 0);
  auto* pixels = static_cast<uint8_t*>(PlexaGetBaseAddress(buffer->plexa()));
  std::fill_n(pixels, PlexaGetAllocSize(buffer->plexa()), uint8_t{128});
  PlexaUnlock(buffer->plexa(), 0);
  const Ref<BWDictionary> raw = {{kVLImageColorSpace, BWNull::null()}};
  const auto red = [&] {
    return Pixels(1, 1, kVLFormatRGBAf)
        .render(context(), VLImage::imageWithDQPixelBuffer(buffer, raw))
        .at<float>(0, 0)[0];
  };
  EXPECT_NEAR(red(), 128 / 255.0, 0.002);
  buffer->setAttachment(kDQImageBufferAlphaChannelModeKey, kDQImageBufferAlphaChannelMode_StraightAlpha);
  EXPECT_NEAR(red(), 128 / 255.0 * 128 / 255.0, 0.002);
  const LogCapture log;
  EXPECT_FALSE(VLImage::imageWithDQPixelBuffer(nullptr));
  EXPECT_TRUE(log.has("failed because the buffer is nil."));
}

Ref<BWData> file(const char* type, const Ref<BWDictionary>& properties = nullptr, const char* auxiliary = nullptr,
                 const Ref<BWDictionary>& info = nullptr) {
  const auto destination = LXImageDestinationCreate(type);
  LXImageDestinationAddImage(destination, picture(), properties);
  if (auxiliary) LXImageDestinationAddAuxiliaryDataInfo(destination, auxiliary, info);
  return LXImageDestinationFinalize(destination);
}

// Red beside green: two pixels share the chroma, and the last one has its own.
TEST(PixelBuffers, OfPairsEndWithTheirOwnColor) {
  for (const uint32_t code : {'2vuy', 'yuvs'})
    for (const uint64_t width : {1, 5}) {
      const auto buffer = DQPixelBufferCreate(width, 2, code);
      const bool lumaIsFirst = code == 'yuvs';
      PlexaLock(buffer->plexa(), 0);
      for (uint64_t y = 0; y < 2; y++)
        for (uint64_t x = 0; x < width; x += 2) {
          const uint8_t luma = 81, cb = 90, cr = x == width - 1 ? 240 : 34;
          const std::array<uint8_t, 4> pair =
              lumaIsFirst ? std::array{luma, cb, luma, cr} : std::array{cb, luma, cr, luma};
          auto* row =
              static_cast<uint8_t*>(PlexaGetBaseAddress(buffer->plexa())) + y * PlexaGetBytesPerRow(buffer->plexa());
          std::ranges::copy(pair, row + 2 * x);
        }
      PlexaUnlock(buffer->plexa(), 0);
      const auto image = VLImage::imageWithDQPixelBuffer(buffer);
      for (const bool software : {false, true}) {
        Pixels pixels(width, 2, kVLFormatRGBA8);
        pixels.render(softwareOrDefault(software), image);
        for (uint64_t x = 0; x < width; x++)
          EXPECT_EQ(pixels.at<uint8_t>(x, 1)[0] > 200, x == width - 1) << lumaIsFirst << width << software << x;
      }
    }
}

TEST(ImageFiles, BecomeImages) {
  const TestFolder folder;
  const auto png = file(kLXImageTypePNG, {{kLXImagePropertyOrientation, 6}});
  const std::string path = folder.write("a picture.png", png->text());
  const auto image = VLImage::imageWithContentsOfFile(path);
  expectPicture(image, "file");
  expectPicture(VLImage::imageWithData(png), "data");
  EXPECT_EQ(image->url()->path(), path);
  EXPECT_EQ((*image->properties())[kLXImagePropertyOrientation]->intValue(), 6);
  EXPECT_EQ(VLImage::imageWithData(png, {{kVLImageApplyOrientationProperty, true}})->extent(),
            (LXRect{0, 0, kHeight, kWidth}));
  EXPECT_EQ(VLImage::imageWithData(png, {{kLXImageSourceSubsampleFactor, 4}})->extent(), (LXRect{0, 0, 3, 2}));
  const Ref<BWDictionary> small = {{kLXImageSourceThumbnailMaxPixelSize, 6}, {kVLImageApplyOrientationProperty, true}};
  const auto whole = VLImage::imageWithData(png)->extent();
  EXPECT_EQ(VLImage::imageWithContentsOfFile(path, small)->extent(),
            (LXRect{0, 0, std::round(6 * whole.height / whole.width), 6}));

  const auto jpeg = VLImage::imageWithData(file(kLXImageTypeJPEG));
  ASSERT_TRUE(jpeg);
  EXPECT_FALSE((*jpeg->properties())[kLXImagePropertyJPEGDictionary]);

  EXPECT_FALSE(VLImage::imageWithContentsOfFile(folder / "nothing.png"));
  EXPECT_FALSE(VLImage::imageWithData(nullptr));
  for (const size_t length : {size_t{0}, size_t{7}, png->length() / 2})
    EXPECT_FALSE(VLImage::imageWithData(png->subdata(0, length))) << length;
}

Ref<DQPixelBuffer> buffer(uint32_t format, const std::vector<float>& values) {
  const auto b = DQPixelBufferCreate(values.size(), 1, format);
  PlexaLock(b->plexa(), 0);
  for (size_t i = 0; i < values.size(); ++i) {
    if (format == 'L008')
      static_cast<uint8_t*>(PlexaGetBaseAddress(b->plexa()))[i] = static_cast<uint8_t>(values[i]);
    else
      static_cast<float*>(PlexaGetBaseAddress(b->plexa()))[i] = values[i];
  }
  PlexaUnlock(b->plexa(), 0);
  return b;
}
float firstValue(const Ref<VLImage>& image, size_t x = 0) {
  return Pixels(x + 1, 1, kVLFormatRGBAf).render(context(), image).at<float>(x, 0)[0];
}

TEST(ImageFiles, GiveThePicturesBesideTheMainOne) {
  const auto depth = make<RQDepthData>(buffer(kRQDepthDataTypeDisparityFloat32, {0.25f, 0.5f, 2}), nullptr);
  std::string type;
  auto info = RQFDepthDataDictionaryRepresentation(depth, &type);
  EXPECT_EQ(type, kLXImageAuxiliaryDataTypeDisparity);
  const auto withDepth = file(kLXImageTypeJPEG, nullptr, type.c_str(), info);
  const auto disparity = VLImage::imageWithData(withDepth, {{kVLImageAuxiliaryDisparity, true}});
  ASSERT_TRUE(disparity);
  EXPECT_EQ(RQFDepthDataType(disparity->depthData()), kRQDepthDataTypeDisparityFloat16);
  EXPECT_NEAR(firstValue(disparity), 0.25, 0.01);
  // Depth is asked for before disparity, and made of it.
  const auto metres =
      VLImage::imageWithData(withDepth, {{kVLImageAuxiliaryDisparity, true}, {kVLImageAuxiliaryDepth, true}});
  EXPECT_NEAR(firstValue(metres), 4, 0.1);
  EXPECT_NEAR(firstValue(metres, 2), 0.5, 0.01);
  EXPECT_FALSE(VLImage::imageWithData(withDepth, {{kVLImageAuxiliaryPortraitEffectsMatte, true}}));

  const auto matte = make<RQSemanticSegmentationMatte>(kLXImageAuxiliaryDataTypeSemanticSegmentationSkyMatte,
                                                       buffer('L008', {255, 0}), nullptr);
  info = RQSemanticSegmentationMatteDictionaryRepresentationForAuxiliaryType(matte, &type);
  const auto sky = VLImage::imageWithData(file(kLXImageTypeJPEG, nullptr, type.c_str(), info),
                                          {{kVLImageAuxiliarySemanticSegmentationSkyMatte, true}});
  ASSERT_TRUE(sky);
  EXPECT_EQ(sky->semanticSegmentationMatte()->matteType(), type);
  EXPECT_NEAR(firstValue(sky), 1, 0.01);
  EXPECT_EQ(VLImage::imageWithDepthData(depth)->depthData(), depth);
  EXPECT_FALSE(VLImage::imageWithDepthData(make<RQDepthData>()));

  // A description that claims more than its data holds.
  const auto described = as<BWDictionary>((*info)[kLXImageAuxiliaryDataInfoDataDescription]);
  for (const char* key : {"Width", "Height", "BytesPerRow"}) {
    const auto value = (*described)[key];
    described->set(key, INT64_MAX);
    EXPECT_FALSE(RQPortraitEffectsMatteFromDictionary(info)) << key;
    described->set(key, value);
  }
  EXPECT_TRUE(RQPortraitEffectsMatteFromDictionary(info));
}

// The values of a gain map that are not those of a map from 1 to 4 times the light.
Ref<VLImage> gainMap(std::vector<std::pair<std::string, std::string>> other) {
  std::map<std::string, std::string> values = {{"Version", "1"},
                                               {"BaseHeadroom", "0"},
                                               {"AlternateHeadroom", "2"},
                                               {"ChannelMetadata[0].BaseOffset", "0"},
                                               {"ChannelMetadata[0].AlternateOffset", "0"},
                                               {"ChannelMetadata[0].GainMapMin", "0"},
                                               {"ChannelMetadata[0].GainMapMax", "2"},
                                               {"ChannelMetadata[0].Gamma", "1"}};
  for (auto& [key, value] : other) values[key] = value;
  std::erase_if(values, [](auto& v) { return v.second.empty(); });
  const auto metadata = LXImageMetadataCreateWithValues("http://hdr/", "HDRToneMap", {values.begin(), values.end()});
  return VLImage::imageWithDQPixelBuffer(
      buffer('L008', {255, 255}),
      {{kVLImageColorSpace, BWNull::null()},
       {kVLImageProperties, BWDictionary::of({{kLXImageAuxiliaryDataInfoMetadata, metadata}})}});
}

// A file for whose metadata there is no memory left.
TEST(ImageFiles, AreNeverReadWithoutTheirMetadata) {
  struct Reader : LXFileReader {
    Ref<BWDictionary> properties(size_t) const override { throw std::bad_alloc(); }
    Ref<LXImage> image(size_t, size_t, Ref<BWError>*) const override { return picture(); }
  };
  const auto source = make<LXImageSource>(kLXImageTypeJPEG, std::make_unique<Reader>(), nullptr);
  const LogCapture log;
  EXPECT_FALSE(VLImage::imageWithLXImageSource(source, 0));
  EXPECT_TRUE(log.has("There is no memory for the picture."));
}

// Who is told of a lack of memory tries again.
TEST(ImageFiles, ThatCantBeReadSayWhy) {
  struct Reader : LXFileReader {
    Ref<BWDictionary> properties(size_t) const override { return nullptr; }
    Ref<LXImage> image(size_t, size_t, Ref<BWError>* error) const override {
      return LXImageFail(error, kLXImageErrorUnsupported, "It is of an unknown kind.");
    }
  };
  const auto source = make<LXImageSource>(kLXImageTypeTIFF, std::make_unique<Reader>(), nullptr);
  const LogCapture log;
  EXPECT_FALSE(VLImage::imageWithLXImageSource(source, 0));
  EXPECT_TRUE(log.has("It is of an unknown kind."));
}

TEST(GainMaps, BrightenUpToAHeadroom) {
  const auto base = VLImage::withColorR(0.25, 0.25, 0.25, 1)->imageByCroppingToRect({0, 0, 8, 4});
  const struct {
    std::vector<std::pair<std::string, std::string>> values;
    float headroom, gain;
  } cases[] = {
      {{}, 0, 4},
      {{}, 2, 2},
      {{}, 8, 4},
      {{}, 0.5, 1},
      {{{"BaseHeadroom", "2"}, {"AlternateHeadroom", "0"}}, 1, 0.25},
      {{{"ChannelMetadata[0].GainMapMax", "1"}}, 0, 2},
  };
  for (const auto& c : cases) {
    const auto bright = base->imageByApplyingGainMap(gainMap(c.values), c.headroom);
    ASSERT_NE(bright, base);
    EXPECT_NEAR(firstValue(bright, 7), firstValue(base) * c.gain, 1e-3) << c.headroom;
  }
  EXPECT_FLOAT_EQ(base->imageByApplyingGainMap(gainMap({}), 2)->contentHeadroom(), 2);
  // No farther than light can be held.
  const auto glaring = gainMap({{"AlternateHeadroom", "200"}, {"ChannelMetadata[0].GainMapMax", "200"}});
  EXPECT_FLOAT_EQ(base->imageByApplyingGainMap(glaring)->contentHeadroom(), 65536);
  for (const auto& map : {glaring, gainMap({{"ChannelMetadata[0].BaseOffset", "3e38"}})})
    EXPECT_TRUE(std::isfinite(firstValue(base->imageByApplyingGainMap(map), 7)));

  LogCapture log;
  EXPECT_EQ(base->imageByApplyingGainMap(nullptr), base);
  EXPECT_EQ(base->imageByApplyingGainMap(gainMap({{"Version", ""}})), base);
  EXPECT_TRUE(log.has("no version tag was present."));
  EXPECT_EQ(base->imageByApplyingGainMap(gainMap({{"Version", "2"}})), base);
  EXPECT_TRUE(log.has("FlexRange version value was not supported."));
  EXPECT_EQ(base->imageByApplyingGainMap(gainMap({{"ChannelMetadata[0].GainMapMin", ""}})), base);
  EXPECT_TRUE(log.has("some of its values are missing."));
  EXPECT_EQ(base->imageByApplyingGainMap(gainMap({{"ChannelMetadata[0].Gamma", "-1"}})), base);
  EXPECT_TRUE(log.has("its gamma is no power that a curve can have."));
}

TEST(GainMaps, AreLaidOverThePhotoWhereverItIs) {
  const auto base = VLImage::withColorR(0.25, 0.25, 0.25, 1)->imageByCroppingToRect({0, 0, 8, 4});
  const auto map = gainMap({});
  const auto moved = [](const Ref<VLImage>& image, double x) {
    return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, 0));
  };
  const float bright = firstValue(base->imageByApplyingGainMap(map), 7);
  for (const auto& own : {map, moved(map, 30), map->imageByClampingToExtent()}) {
    EXPECT_FLOAT_EQ(firstValue(moved(moved(base, 50)->imageByApplyingGainMap(own), -50), 7), bright);
    EXPECT_FLOAT_EQ(firstValue(base->imageByClampingToExtent()->imageByApplyingGainMap(own), 7), bright);
  }
}

// What is clear stays so, though black gets light by the offsets, and the rim of a map that was turned counts whole.
TEST(GainMaps, GiveLightToWhatIsCoveredAlone) {
  const auto part = [](double gray, double alpha) {
    return VLImage::withColorR(gray, gray, gray, alpha)->imageByCroppingToRect({0, 0, 2, 1});
  };
  const auto flexible =
      gainMap({{"ChannelMetadata[0].BaseOffset", "0.5"}, {"ChannelMetadata[0].AlternateOffset", "0.25"}});
  const auto strong = flexible->imageBySettingProperties(BWDictionary::of(
      {{kLXImageAuxiliaryDataInfoMetadata,
        LXImageMetadataCreateWithValues("http://gain/", "HDRGainMap",
                                        {{"HDRGainMapVersion", "131072"}, {"HDRGainMapHeadroom", "3"}})}}));
  for (const auto& map : {flexible, strong}) {
    const float whole = firstValue(part(0.25, 1)->imageByApplyingGainMap(map));
    for (const double alpha : {0.0, 0.25, 0.75})
      EXPECT_NEAR(firstValue(part(0.25, alpha)->imageByApplyingGainMap(map)), alpha * whole, 2e-3) << alpha;
    const auto moved = [](const Ref<VLImage>& image) {
      return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(0.5, 0));
    };
    EXPECT_NEAR(firstValue(moved(part(0.25, 1))->imageByApplyingGainMap(moved(map))), whole / 2, 2e-3);
  }
}

TEST(GainMaps, OfOneStrengthTakeItFromTheCamera) {
  const auto base = VLImage::withColorR(0.25, 0.25, 0.25, 1)->imageByCroppingToRect({0, 0, 2, 1});
  const auto noted = [&](Any a, Any b) {
    return base->imageBySettingProperties(
        BWDictionary::of({{kLXImagePropertyMakerTavrinDictionary, BWDictionary::of({{"33", a}, {"48", b}})}}));
  };
  EXPECT_FLOAT_EQ(noted(0.5, 0.005)->_makernoteCindralHeadroom(), std::exp2(1.7f));
  EXPECT_FLOAT_EQ(noted(2, 0.5)->_makernoteCindralHeadroom(), std::exp2(2.1515f));
  EXPECT_TRUE(std::isnan(noted(2, nullptr)->_makernoteCindralHeadroom()));

  const auto map = [](std::vector<std::pair<std::string, std::string>> values) {
    return VLImage::imageWithDQPixelBuffer(
        buffer('L008', {255, 255}),
        {{kVLImageColorSpace, BWNull::null()},
         {kVLImageProperties,
          BWDictionary::of({{kLXImageAuxiliaryDataInfoMetadata,
                             LXImageMetadataCreateWithValues("http://gain/", "HDRGainMap", values)}})}});
  };
  const auto plain = map({{"HDRGainMapVersion", "65536"}});
  const auto photo = noted(0.5, 0.005);
  EXPECT_NEAR(firstValue(photo->imageByApplyingGainMap(plain)), firstValue(base) * std::exp2(1.7), 1e-3);
  EXPECT_NEAR(firstValue(photo->imageByApplyingGainMap(plain, 2)), firstValue(base) * 2, 1e-3);
  EXPECT_EQ(photo->imageByApplyingGainMap(plain, 0.5), photo);
  // Files without a camera's notes say it themselves.
  EXPECT_NEAR(
      firstValue(base->imageByApplyingGainMap(map({{"HDRGainMapVersion", "131072"}, {"HDRGainMapHeadroom", "3"}}))),
      firstValue(base) * 3, 1e-3);
  LogCapture log;
  EXPECT_EQ(base->imageByApplyingGainMap(plain), base);
  EXPECT_TRUE(log.has("no headroom metadata was present."));
  EXPECT_EQ(base->imageByApplyingGainMap(map({{"HDRGainMapVersion", "196608"}})), base);
  EXPECT_TRUE(log.has("GainMap version value was not supported."));
}

TEST(GainMaps, OfImageFilesExpandThePicture) {
  const auto metadata = LXImageMetadataCreateWithValues("http://gain/", "HDRGainMap",
                                                        {{"HDRGainMapVersion", "65536"}, {"HDRGainMapHeadroom", "4"}});
  const auto info = RQInfoWithPixelBuffer(buffer('L008', {255, 255}), metadata);
  const auto jpeg = file(kLXImageTypeJPEG, nullptr, kLXImageAuxiliaryDataTypeHDRGainMap, info);
  const auto plain = VLImage::imageWithData(jpeg);
  const auto bright = VLImage::imageWithData(jpeg, {{kVLImageExpandToHDR, true}});
  ASSERT_TRUE(plain && bright);
  EXPECT_NEAR(firstValue(bright, 10), 4 * firstValue(plain, 10), 0.02);
  EXPECT_EQ((*bright->properties())[kLXImagePropertyDepth]->intValue(), 10);
  EXPECT_TRUE(LXColorSpaceIsPQBased(bright->colorSpace()));
  expectPicture(VLImage::imageWithData(file(kLXImageTypePNG), {{kVLImageExpandToHDR, true}}), "without a gain map");
}

TEST(Archives, HoldPixels) {
  const auto allowed = BWClassSet{&VLImage::class_};
  const auto image = VLImage::imageWithLXImage(picture());
  const auto archive = bwArchivedData(image->imageByApplyingTransform({1, 0, 0, 1, 7, 9}));
  ASSERT_TRUE(archive);
  expectPicture(as<VLImage>(bwUnarchivedObject(allowed, *archive))->imageByApplyingTransform({1, 0, 0, 1, -7, -9}),
                "archive");
  // What bytes of device RGB can't hold.
  const struct {
    VLFormat format;
    const char* space;
    float red, headroom = 0;
  } deep[] = {{kVLFormatRGBAf, kLXColorSpaceExtendedLinearSRGB, 412},
              {kVLFormatRGBAf, kLXColorSpaceSRGB, 0.50001f},
              {kVLFormatRGBAf, kLXColorSpaceDisplayP3, 1},
              {kVLFormatRGBAf, kLXColorSpaceITUR_2100_PQ, 0.9f},
              {kVLFormatRGBAf, kLXColorSpaceITUR_2100_PQ, 0.5f, 1},
              {kVLFormatRGBAf, kLXColorSpaceITUR_2100_PQ, 0.5f, 2},
              {kVLFormatRGBAf, kLXColorSpaceITUR_2100_HLG, 0.9f}};
  for (const auto& [format, space, red, headroom] : deep) {
    const float pixel[] = {red, 0, 0, 1};
    const auto one = VLImage::imageWithBitmapData(
        BWData::withBytes(pixel, sizeof pixel), sizeof pixel, {1, 1}, format,
        {{kVLImageColorSpace, LXColorSpaceCreateWithName(space)}, {kVLImageContentHeadroom, headroom}});
    const float wanted = firstValue(one);
    const auto back = as<VLImage>(bwUnarchivedObject(allowed, *bwArchivedData(one)));
    EXPECT_NEAR(firstValue(back), wanted, 4e-6 * wanted) << space;  // a float's last step, as PQ enlarges it
    EXPECT_EQ(back->contentHeadroom(), one->contentHeadroom()) << space;
    EXPECT_EQ(back->_light(), one->_light()) << space << headroom;
    // By which an ordinary display compresses bright light.
    EXPECT_TRUE(LXColorSpaceEqualToColorSpace(back->colorSpace(), one->colorSpace())) << space;
  }
  EXPECT_FALSE(bwArchivedData(VLImage::redImage()));
  // What is known of them, without what an archive has no place for.
  const uint8_t note[] = {0, 255, 7};
  const auto known = BWDictionary::of(
      {{kLXImagePropertyOrientation, 6},
       {kLXImagePropertyExifDictionary, BWDictionary::of({{"LensModel", "Größer & <kleiner>"}, {"FNumber", 2.8}})},
       {"Notes", BWArray::of(BWData::withBytes(note, sizeof note), 1)}});
  const auto all = as<BWDictionary>(known->copy());
  all->set("Control", std::string("\1\2"));
  all->set("Object", image);
  const auto described = image->imageBySettingProperties(all);
  EXPECT_TRUE(as<VLImage>(bwUnarchivedObject(allowed, *bwArchivedData(described)))->properties()->isEqual(*known));
  // One that has no pixels is still one, or a document would be lost with its empty layer.
  const auto empty = as<VLImage>(bwUnarchivedObject(allowed, *bwArchivedData(VLImage::emptyImage())));
  ASSERT_TRUE(empty);
  EXPECT_TRUE(LXRectIsEmpty(empty->extent()));
  // Sizes that the data doesn't hold.
  std::string text(archive->text());
  const size_t height = text.find("<integer>8<", text.find("VLLXImageHeight"));
  ASSERT_NE(height, text.npos);
  text.replace(height, 10, "<integer>8000");
  EXPECT_FALSE(bwUnarchivedObject(allowed, *BWData::withBytes(text.data(), text.size())));

  expectPicture(VLImage::imageWithData(image->TIFFRepresentation()), "TIFF");
  EXPECT_FALSE(VLImage::emptyImage()->TIFFRepresentation());
  const TestFolder folder;
  ASSERT_TRUE(image->writeToTIFF(folder / "i.tiff"));
  expectPicture(VLImage::imageWithContentsOfFile(folder / "i.tiff"), "TIFF file");
}

// As files do, they leave out what no longer fits a picture that was cropped.
TEST(Archives, HoldTheMetadataOfFiles) {
  auto metadata = LXImageMetadataCreateWithValues("http://purl.org/dc/elements/1.1/", "dc", {{"title", "Größe"}});
  const auto edits =
      LXImageMetadataCreateWithValues("http://ns.adobe.com/camera-raw-settings/1.0/", "crs", {{"HasCrop", "True"}});
  for (const auto& tag : edits->tags()) metadata = LXImageMetadataCreateWithTag(metadata, tag);
  const auto told = VLImage::redImage()
                        ->imageByCroppingToRect({0, 0, 40, 20})
                        ->imageBySettingProperties(BWDictionary::of(
                            {{kLXImagePropertyMetadata, metadata},
                             {kLXImagePropertyExifDictionary,
                              BWDictionary::of({{"SubjectArea", BWArray::of(1, 2, 3, 4)}, {"FNumber", 2.8}})}}));
  const auto photo =
      VLImage::imageWithData(VLContext::context()->PNGRepresentationOfImage(told, kVLFormatRGBA8, sRGB()));
  for (const bool cropped : {false, true}) {
    const auto image = cropped ? photo->imageByCroppingToRect({10, 0, 20, 20}) : photo;
    // A map's metadata tell what its values mean.
    const auto own = image->properties();
    own->set("Map", edits);
    const auto back =
        as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *bwArchivedData(image->imageBySettingProperties(own))));
    const auto properties = back->properties();
    EXPECT_TRUE((*properties)[kLXImagePropertyFileRecord]);
    EXPECT_EQ((*properties)["Map"]->description(), edits->description());
    const auto exif = as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary]);
    EXPECT_EQ((*exif)["FNumber"]->doubleValue(), 2.8);
    EXPECT_EQ(static_cast<bool>((*exif)["SubjectArea"]), !cropped);
    const auto xmp = as<LXImageMetadata>((*properties)[kLXImagePropertyMetadata]);
    EXPECT_EQ(LXImageMetadataCopyTagWithPath(xmp, "dc:title")->text(), "Größe");
    EXPECT_EQ(static_cast<bool>(LXImageMetadataCopyTagWithPath(xmp, "crs:HasCrop")), !cropped);
  }
}

TEST(Archives, GiveBackPhotosThatAreWrittenAsBefore) {
  const struct {
    VLFormat format;
    const char* space;
  } photos[] = {{kVLFormatRGBX8, kLXColorSpaceSRGB},
                {kVLFormatRGBA16, kLXColorSpaceSRGB},
                {kVLFormatRGBX8, kLXColorSpaceDisplayP3},
                {kVLFormatL8, kLXColorSpaceGenericGrayGamma2_2},
                {kVLFormatLA8, kLXColorSpaceGenericGrayGamma2_2},
                {kVLFormatL16, kLXColorSpaceLinearGray}};
  const auto shapes = VLImage::imageWithLXImage(picture())->imageByApplyingFilter("VLOpacity", {{"inputOpacity", 0.7}});
  const auto expectSameFile = [](const Ref<BWData>& file) {
    const auto photo = VLImage::imageWithData(file);
    const auto back = as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *bwArchivedData(photo)));
    ASSERT_TRUE(back);
    const auto written = [](const Ref<VLImage>& image) {
      return context()->PNGRepresentationOfImage(image, kVLFormatNil, image->colorSpace());
    };
    EXPECT_TRUE(bwEqual(written(back).get(), written(photo).get()));
  };
  for (const auto& [format, name] : photos) {
    SCOPED_TRACE(name);
    expectSameFile(context()->PNGRepresentationOfImage(shapes, format, LXColorSpaceCreateWithName(name)));
  }
  // Some programs change the resolution in the tags, and leave that of the file.
  const auto dense = shapes->imageBySettingProperties(
      BWDictionary::of({{kLXImagePropertyDPIWidth, 300},
                        {kLXImagePropertyDPIHeight, 300},
                        {kLXImagePropertyTIFFDictionary, BWDictionary::of({{"Artist", "A"}})}}));
  std::string jpeg(context()->JPEGRepresentationOfImage(dense, sRGB())->text());
  const size_t density = jpeg.find("JFIF") + 8;
  ASSERT_EQ(jpeg.substr(density, 4), "\1\54\1\54");
  jpeg.replace(density, 4, {0, 96, 0, 96});
  expectSameFile(BWData::withBytes(jpeg.data(), jpeg.size()));
}

// Masks and maps are no colours: they are the same in every working space, and where alpha is 0.
TEST(Archives, HoldNumbersAsTheyAre) {
  const float wide[] = {-2, 0.1f, 412, 0, 1, 0, 0.3f, 0.5f};
  const uint16_t fine[] = {1, 32768, 65534, 7};
  const uint8_t mask[] = {0, 1, 128, 254}, packed[] = {200, 100, 50, 0, 3, 5, 7, 9};
  const struct {
    VLFormat format;
    const void* bytes;
    size_t rowBytes, width;
    bool premultiplied = true;
  } cases[] = {{kVLFormatL8, mask, 4, 4},
               {kVLFormatL16, fine, 8, 4},
               {kVLFormatRGBAf, wide, 32, 2},
               {kVLFormatRGBA8, packed, 8, 2},
               {kVLFormatRGBA8, packed, 8, 2, false}};
  std::vector<Ref<VLImage>> images;
  for (const auto& c : cases)
    images.push_back(VLImage::imageWithBitmapData(
        BWData::withBytes(c.bytes, c.rowBytes), c.rowBytes, {static_cast<double>(c.width), 1}, c.format,
        {{kVLImageColorSpace, BWNull::null()}, {kVLImagePremultiplied, c.premultiplied}}));
  const auto white = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 4, 1});
  images.push_back(images[0]->imageByCroppingToRect({0, 0, 2, 1})->imageByCompositingOverImage(white));
  // The codes of a colour are numbers too; the colour itself is another one in each space.
  const auto red = VLImage::withColorR(0.5, 0.2, 0.2, 1)->imageByCroppingToRect({0, 0, 4, 1});
  images.push_back(red->imageByColorMatchingWorkingSpaceToColorSpace(sRGB()));
  images.push_back(red);
  for (const Any& working : {Any(LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB)), Any(sRGB())}) {
    const auto context = VLContext::contextWithOptions(
        {{kVLContextWorkingColorSpace, working}, {kVLContextWorkingFormat, kVLFormatRGBAf}});
    for (const auto& image : images) {
      const auto back = as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *bwArchivedData(image)));
      ASSERT_TRUE(back);
      EXPECT_EQ(back->isOpaque(), image->isOpaque());
      const Pixels got = Pixels(4, 1, kVLFormatRGBAf).render(context, back, {}, nullptr),
                   wanted = Pixels(4, 1, kVLFormatRGBAf).render(context, image, {}, nullptr);
      for (size_t i = 0; i < 16; ++i)
        EXPECT_NEAR(*got.at<float>(i, 0, 1), *wanted.at<float>(i, 0, 1), &image > &images[5] ? 1e-4 : 1e-5)
            << &image - images.data() << " " << i;
    }
  }
  // A mask of one channel is stored as one, beside three for older readers; both as text, which takes a third more.
  constexpr size_t kSide = 200, kArea = kSide * kSide;
  const std::vector<uint8_t> grays(kArea, 7);
  for (const VLFormat format : {kVLFormatL8, kVLFormatR8}) {
    const auto one = VLImage::imageWithBitmapData(BWData::withBytes(grays.data(), kArea), kSide, {kSide, kSide}, format,
                                                  {{kVLImageColorSpace, BWNull::null()}});
    EXPECT_LT(bwArchivedData(one)->length(), 6 * kArea);
  }
  // Older readers find the picture that the usual working space shows.
  std::string text(bwArchivedData(images[0])->text());
  for (size_t at; (at = text.find("VLLXImagePlain")) != text.npos;) text[at] = 'X';
  const auto seen = as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *BWData::withBytes(text.data(), text.size())));
  EXPECT_NEAR(firstValue(seen, 2), 128 / 255.0, 0.004);
}

// Whoever enlarges, reduces or turns what comes back, or has no colour management, sees what the original would give.
TEST(Archives, HoldWhatIsMadeOfPicturesLater) {
  const auto in = [](const char* space, bool nearest, VLFormat format = kVLFormatRGBA8) {
    return VLImage::imageWithBitmapData(
        bytes(kWidth, kHeight), 4 * kWidth, {kWidth, kHeight}, format,
        {{kVLImageColorSpace, LXColorSpaceCreateWithName(space)}, {kVLImageNearestSampling, nearest}});
  };
  const auto plain = in(kLXColorSpaceSRGB, false), wide = in(kLXColorSpaceDisplayP3, false),
             bright = in(kLXColorSpaceITUR_2100_PQ, false);
  const auto gray = VLImage::imageWithBitmapData(bytes(kWidth, kHeight), 4 * kWidth, {4 * kWidth - 1, kHeight},
                                                 kVLFormatL8, LXColorSpaceCreateWithName(kLXColorSpaceLinearGray));
  const auto dim = [](const Ref<VLImage>& i) { return i->imageByApplyingFilter("VLGammaAdjust", {{"inputPower", 2}}); };
  const std::pair<const char*, Ref<VLImage>> images[] = {
      {"plain", plain},
      {"wide", wide},
      {"linear", in(kLXColorSpaceLinearSRGB, false)},
      {"bright", bright},
      {"gray", gray},
      {"source that is sampled nearest", in(kLXColorSpaceSRGB, true)},
      {"the same, wide", in(kLXColorSpaceDisplayP3, true)},
      {"nearest", plain->imageBySamplingNearest()},
      {"nearest, turned", plain->imageBySamplingNearest()->imageByApplyingOrientation(6)},
      {"nearest, mirrored", wide->imageBySamplingNearest()->imageByApplyingOrientation(2)},
      {"nearest, enlarged", plain->imageBySamplingNearest()->imageByApplyingTransform({4, 0, 0, 4, 0, 0})},
      {"nearest, stored", plain->imageBySamplingNearest()->imageByInsertingIntermediate()},
      {"mixed again", plain->imageBySamplingNearest()->imageBySamplingLinear()},
      {"edited by place", plain->imageBySamplingNearest()->imageByApplyingFilter("VLVignette", nullptr)},
      {"composite of nearest", plain->imageBySamplingNearest()->imageByCompositingOverImage(
                                   plain->imageByApplyingTransform({1, 0, 0, 1, 3, 3}))},
  };
  const auto expectSame = [](const Ref<VLContext>& context, const Ref<VLImage>& a, const Ref<VLImage>& b) {
    const LXRect all = LXRectIntegral(a->extent());
    const auto show = [&](const Ref<VLImage>& image) {
      return Pixels(static_cast<size_t>(all.width), static_cast<size_t>(all.height), kVLFormatRGBAf)
          .render(context, image, {all.x, all.y}, sRGB());
    };
    const Pixels wanted = show(a), got = show(b);
    double most = 0;
    for (size_t i = 0; i < 4 * wanted.width * wanted.height; ++i)
      most = std::max(most, std::fabs(double{*got.at<float>(i, 0, 1)} - *wanted.at<float>(i, 0, 1)));
    EXPECT_LT(most, 2e-3);
  };
  const auto unmanaged = VLContext::contextWithOptions({{kVLContextWorkingColorSpace, BWNull::null()}});
  for (const auto& [name, image] : images) {
    SCOPED_TRACE(name);
    const auto archive = bwArchivedData(image);
    const auto back = as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *archive));
    EXPECT_EQ(back->isOpaque(), image->isOpaque());
    // Nor does a document grow each time that it is saved.
    EXPECT_LE(bwArchivedData(back)->length(), archive->length() + 100);
    for (const LXAffineTransform& m :
         {LXAffineTransform{3, 0, 0, 3, 0, 0}, {0.5, 0, 0, 0.5, 0, 0}, {1, 0.5, 0, 1, 0, 0}})
      expectSame(context(), image->imageByApplyingTransform(m), back->imageByApplyingTransform(m));
    expectSame(unmanaged, image, back);
  }
  // An ordinary display compresses the light of an edited picture as it does that of the original.
  for (const auto& image :
       {dim(bright), bright->imageByApplyingTransform({2, 0, 0, 2, 0, 0}), in(kLXColorSpaceLinearGray, false)})
    expectSame(context(), image, as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *bwArchivedData(image))));
}

// Also once it was stored again. Those of before that was known end with whole pixels.
TEST(Archives, EndWhereThePictureDid) {
  const auto stored = [](const Ref<BWData>& archive) {
    return as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *archive));
  };
  const auto photo = VLImage::imageWithLXImage(picture());
  const struct {
    const char* name;
    Ref<VLImage> image;
  } pictures[] = {{"reduced", photo->imageByApplyingTransform({0.7, 0, 0, 0.7, 20.3, -7})},
                  {"cropped", photo->imageByCroppingToRect({1.4, 0, 9.2, 7.3})},
                  {"turned", photo->imageByApplyingTransform(LXAffineTransformMakeRotation(0.2))}};
  const std::function<Ref<VLImage>(const Ref<VLImage>&)> steps[] = {
      [](const auto& i) { return i; },
      [](const auto& i) { return i->imageByApplyingTransform({3.1, 0, 0, 3.1, 0, 0}); },
      [](const auto& i) { return i->imageByApplyingTransform({1, 0, 0, 1, 0.5, 0.5}); },
      [](const auto& i) {
        return i->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(2)->imageByCroppingToRect(
            i->extent());
      }};
  for (const auto& [name, image] : pictures) {
    const auto archive = bwArchivedData(image);
    const auto once = stored(archive), twice = stored(bwArchivedData(once));
    for (size_t step = 0; step < std::size(steps); ++step) {
      const auto wanted = steps[step](image->imageByInsertingIntermediate());
      const LXRect all = wanted->extent();
      const auto shown = [&](const Ref<VLImage>& i) {
        return Pixels(static_cast<size_t>(all.width), static_cast<size_t>(all.height), kVLFormatRGBA8)
            .render(context(), i, {all.x, all.y}, sRGB());
      };
      for (const auto& back : {once, twice}) {
        SCOPED_TRACE(std::string(name) + ", step " + std::to_string(step));
        EXPECT_EQ(steps[step](back)->extent(), all);
        const Pixels a = shown(wanted), b = shown(steps[step](back));
        for (size_t i = 0; i < a.bytes.size(); ++i) ASSERT_NEAR(a.bytes[i], b.bytes[i], 2) << i;
      }
    }
    std::string text(archive->text());
    for (size_t at; (at = text.find("VLLXImageEdge")) != text.npos;) text.replace(at, 13, "VLLXImageNone");
    const auto old = stored(BWData::withBytes(text.data(), text.size()));
    EXPECT_EQ(old->extent(), image->extent());
    EXPECT_EQ(old->imageByApplyingTransform({10, 0, 0, 10, 0, 0})->extent().width, 10 * image->extent().width);
  }
}

TEST(Archives, HoldColorsUnderALowAlpha) {
  const uint8_t faint[] = {250, 130, 10, 3};
  const auto image = VLImage::imageWithBitmapData(BWData::withBytes(faint, 4), 4, {1, 1}, kVLFormatRGBA8,
                                                  {{kVLImageColorSpace, sRGB()}, {kVLImagePremultiplied, false}});
  const auto back = as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *bwArchivedData(image)));
  const auto opaque = back->imageByUnpremultiplyingAlpha()->imageBySettingAlphaOneInExtent({0, 0, 1, 1});
  const Pixels p = Pixels(1, 1, kVLFormatRGBAf).render(context(), opaque, {}, sRGB());
  EXPECT_NEAR(p.at<float>(0, 0)[1], 130 / 255.0, 2e-3);
}

// Flames and glows in OpenEXR files, beside what covers what lies below.
TEST(Archives, HoldLightWithoutAlphaThatWasEdited) {
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  const Pixels light = floatPixels(
      8, 3, [](size_t x, size_t y) { return y == 2 ? RGBA{0.5, 0, 0.5, 1} : RGBA{0.2 * x, 0.1, 0.05, y ? -0.5 : 0}; });
  const auto edited =
      light.image({{kVLImageColorSpace, linear}})->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 1}});
  const auto unmanaged = VLContext::contextWithOptions({{kVLContextWorkingColorSpace, BWNull::null()}});
  for (const auto& image :
       {edited, edited->imageBySamplingNearest(), edited->imageByCroppingToRect({1.5, 0, 5, 2.5})}) {
    const auto archive = bwArchivedData(image);
    const auto back = as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *archive));
    EXPECT_FALSE(LXColorSpaceUsesExtendedRange(back->colorSpace()));  // as that of other edited pictures
    const auto again = bwArchivedData(back);
    EXPECT_LE(again->length(), archive->length() + 100);
    for (const auto& kept : {back, as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *again))})
      for (const auto& shown : {context(), unmanaged})
        for (const LXAffineTransform& m : {LXAffineTransform{}, {3, 0, 0, 3, 0, 0}}) {
          const auto show = [&](const Ref<VLImage>& i) {
            return Pixels(48, 18, kVLFormatRGBAf).render(shown, i->imageByApplyingTransform(m), {}, linear);
          };
          const Pixels wanted = show(image), got = show(kept);
          double most = 0;
          for (size_t i = 0; i < 4 * wanted.width * wanted.height; ++i)
            most = std::max(most, std::fabs(double{*got.at<float>(i, 0, 1)} - *wanted.at<float>(i, 0, 1)));
          EXPECT_LT(most, 2e-3) << recipe(image) << (shown == unmanaged) << m.a;
        }
  }
}

// Depth and mattes, from whichever source a picture has its pixels.
TEST(Archives, HoldWhatBelongsToAPicture) {
  const auto calibration = RQFDepthCameraCalibrationDataInitWithDictionary(BWDictionary::of(
      {{kRQCameraCalibrationIntrinsicMatrix, BWArray::of(3000.1, 0, 0, 0, 3000.5, 0, 2000.1, 1500.7, 1)}}));
  const auto depth =
      make<RQDepthData>(buffer(kRQDepthDataTypeDisparityFloat32, {0.25f, 0.5f, 2}), nullptr, calibration);
  const auto metadata = LXImageMetadataCreateWithValues("http://a/", "a", {{"b", "c"}});
  const auto person =
      make<RQPortraitEffectsMatte>(kLXImageAuxiliaryDataTypePortraitEffectsMatte, buffer('L008', {255, 7}), metadata);
  const auto sky = make<RQSemanticSegmentationMatte>(kLXImageAuxiliaryDataTypeSemanticSegmentationSkyMatte,
                                                     buffer('L008', {3, 2, 1}), nullptr);
  const auto options = BWDictionary::of({{kVLImageRQDepthData, depth},
                                         {kVLImageRQPortraitEffectsMatte, person},
                                         {kVLImageRQSemanticSegmentationMatte, sky}});
  const auto block = [](void* memory, size_t rowBytes, size_t, size_t, size_t, size_t height) {
    std::fill_n(static_cast<uint8_t*>(memory), rowBytes * height, uint8_t{255});
  };
  const Ref<VLImage> images[] = {
      VLImage::imageWithLXImage(picture(), options),
      VLImage::withImageProvider(block, 4, 4, kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3),
                                 options),
      VLImage::imageWithDepthData(depth, options)->imageByApplyingGaussianBlurWithSigma(1),
  };
  const auto values = [](const Ref<DQPixelBuffer>& b) {
    return std::string(as<BWData>((*RQInfoWithPixelBuffer(b, nullptr))[kLXImageAuxiliaryDataInfoData])->text());
  };
  for (const auto& image : images) {
    const auto back = as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *bwArchivedData(image)));
    EXPECT_EQ(values(RQFDepthDataMap(back->depthData())), values(depth->map()));
    EXPECT_TRUE(bwEqual(RQFDepthCameraCalibrationData(back->depthData()).get(), calibration.get()));
    EXPECT_EQ(values(back->portraitEffectsMatte()->mattingImage()), values(person->mattingImage()));
    EXPECT_EQ(back->portraitEffectsMatte()->metadata()->description(), metadata->description());
    EXPECT_EQ(values(back->semanticSegmentationMatte()->mattingImage()), values(sky->mattingImage()));
    EXPECT_EQ(back->semanticSegmentationMatte()->matteType(), sky->matteType());
  }
}

// A client's own code that fails must not end its program, and is asked again next time.
TEST(Pictures, WhoseProviderThrowsAreNotWritten) {
  const auto pixels = bytes(kWidth, kHeight);
  bool fails = true;
  const auto block = [&](LXImageProvider&, const LXRect& r, const Ref<BWDictionary>&) {
    if (fails) throw std::runtime_error("nobody answers");
    const size_t at = 4 * (static_cast<size_t>(r.y) * kWidth + static_cast<size_t>(r.x));
    return make<LXImageBlockSet>(r, std::vector{make<LXImageBlock>(r, pixels->bytes() + at, kWidth * 4, [] {})});
  };
  for (const bool now : {false, true}) {
    fails = true;
    const auto made = LXImageCreateWithImageProvider(
        LXImageProviderCreate({kWidth, kHeight}, LXImageComponentType::Integer8, sRGB(), {.copyImageBlockSet = block},
                              {{kLXImageProviderAlphaIsPremultiplied, true}}));
    const auto image = VLImage::imageWithLXImage(made, {{kVLImageCacheImmediately, now}});
    ASSERT_TRUE(image);
    Ref<BWError> error;
    EXPECT_FALSE(context()->PNGRepresentationOfImage(image, kVLFormatRGBA8, sRGB(), nullptr, &error));
    EXPECT_NE(error->localizedDescription().find("nobody answers"), std::string::npos);
    EXPECT_FALSE(bwArchivedData(image));
    fails = false;
    expectPicture(image, "afterwards");
    EXPECT_TRUE(bwArchivedData(image));
  }
}

// The library lets go of them in queues of its own, for which those may wait who hold their clients' locks.
TEST(Pictures, LetTheirClientsWaitForOthersAsTheyEnd) {
  using Call = std::function<void()>;
  constexpr size_t kSide = 4, kRow = 4 * kSide;
  static uint8_t bytes[kRow * kSide];
  const auto atEnd = [](const Call& call) { return std::shared_ptr<void>(nullptr, [call](void*) { call(); }); };
  const std::pair<const char*, std::function<Ref<VLImage>(const Call&)>> sources[] = {
      {"bitmap",
       [](const Call& call) {
         return VLImage::imageWithBitmapData(BWData::withBytesNoCopy(bytes, sizeof bytes, call), kRow, {kSide, kSide},
                                             kVLFormatRGBA8);
       }},
      {"surface",
       [](const Call& call) {
         const auto frame = DQPixelBufferCreate(kSide, kSide, 'BGRA');
         PlexaAddReleaseBlock(frame->plexa(), call);
         return VLImage::imageWithPlexa(frame->plexa());
       }},
      {"provider",
       [&](const Call& call) {
         return VLImage::withImageProvider([own = atEnd(call)](void*, size_t, size_t, size_t, size_t, size_t) {}, kSide,
                                           kSide, kVLFormatRGBA8, nullptr);
       }},
      {"processor", [&](const Call& call) {
         return VLImage::whiteImage()->imageWithExtent({0, 0, kSide, kSide}, "", 0, 0, 0, nullptr, nullptr,
                                                       [own = atEnd(call)](const auto&, const auto&) {});
       }}};
  for (const auto& [name, source] : sources) {
    SCOPED_TRACE(name);
    const auto queue = work::Queue::create("lets go");
    std::promise<void> ended;
    auto image = source([&] {
      queue->sync([] {});
      ended.set_value();
    });
    ASSERT_TRUE(image);
    queue->sync([&] { image = nullptr; });
    EXPECT_EQ(ended.get_future().wait_for(std::chrono::minutes(1)), std::future_status::ready);
  }
}

TEST(Layers, BecomeImages) {
  const auto context = LXBitmapContextCreate(nullptr, description());
  EXPECT_FALSE(LXLayerCreateWithContext(context, {0.4, 100}));
  EXPECT_FALSE(VLImage::imageWithLXLayer(nullptr));
  const auto layer = LXLayerCreateWithContext(context, {kWidth - 0.8, kHeight - 0.8});
  LXContextDrawImage(LXLayerGetContext(layer), {0, 0, kWidth, kHeight}, picture());
  expectPicture(VLImage::imageWithLXLayer(layer), "layer");

  const auto own = VLContext::context()->createLXLayerWithSize({3, 2});
  EXPECT_EQ(VLImage::imageWithLXLayer(own)->extent(), (LXRect{0, 0, 3, 2}));
}

TEST(RowReader, HoldsPlainPixels) {
  const auto image = VLImage::imageWithLXImage(picture())->imageByApplyingTransform({1, 0, 0, 1, 10, 20});
  const auto reader = VLImageRowReader::forImage(image, context(), sRGB());
  ASSERT_EQ(reader->width(), kWidth);
  ASSERT_EQ(reader->height(), kHeight);
  EXPECT_NEAR(reader->rowAtIndex(3)[4 * 5 + reader->red()], 50, 1);
  EXPECT_NEAR(reader->rowAtIndex(3)[4 * 5 + reader->green()], 30, 1);
  EXPECT_FALSE(reader->rowAtIndex(kHeight));
  EXPECT_EQ(VLImageRowReader::forImage(image, 6, sRGB(), context())->height(), 4u);
  EXPECT_EQ(VLImageRowReader::forImage(image, 600, sRGB(), context())->height(), kHeight);
  EXPECT_FALSE(VLImageRowReader::forImage(VLImage::redImage(), 6, sRGB(), context()));
  // No longer than asked, wherever the image lies, and full up to the edge.
  const auto red = VLImage::redImage()->imageByCroppingToRect({-10, 5, 400, 100});
  const auto small = VLImageRowReader::forImage(red, 50, sRGB(), context());
  ASSERT_EQ(small->width(), 50u);
  ASSERT_EQ(small->height(), 13u);
  for (const uint32_t y : {0, 12})
    for (const int x : {0, 49}) EXPECT_EQ(small->rowAtIndex(y)[4 * x + small->alpha()], 255) << x << " " << y;
  EXPECT_FALSE(VLImageRowReader::forImage(VLImage::redImage(), context())->rowAtIndex(0));

  const TestFolder folder;
  const auto drawn = VLImageRowReader::fromImageFile(folder.write("p.png", file(kLXImageTypePNG)->text()));
  ASSERT_TRUE(drawn);
  EXPECT_EQ(drawn->rowAtIndex(3)[4 * 5 + drawn->red()], 50);
  EXPECT_FALSE(VLImageRowReader::fromImageFile(folder / "none"));

  ASSERT_TRUE(drawn->dumpImageAsDict(folder / "dump"));
  const auto list = as<BWDictionary>(bwPropertyListFromData(*BWData::withContentsOfFile(folder / "dump")));
  const auto again = VLImageRowReader::withDictionary(list);
  ASSERT_TRUE(again);
  EXPECT_TRUE(std::equal(drawn->rowAtIndex(0), drawn->rowAtIndex(0) + kWidth * kHeight * 4, again->rowAtIndex(0)));
  for (const char* key : {"width", "height", "bpr", "green", "bytes"}) {
    const auto value = (*list)[key];
    list->set(key, INT64_MAX);
    EXPECT_FALSE(VLImageRowReader::withDictionary(list)) << key;
    list->set(key, value);
  }
}

}  // namespace
