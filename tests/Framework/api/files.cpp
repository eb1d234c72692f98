// Renders as images of the 2-D graphics layer and as files.
#include <gtest/gtest.h>

#include "Basework/Null.h"
#include "Codexa/ImageSource.h"
#include "Lattix/BitmapContext.h"
#include "Plexa/Plexa.h"
#include "Velorin/VLBitmapContext.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLImageRepresentation.h"
#include "support/folder.h"
#include "support/log-capture.h"
#include "support/pixels.h"

namespace {

const Ref<LXColorSpace> sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
const Ref<LXColorSpace> gray = LXColorSpaceCreateWithName(kLXColorSpaceGenericGrayGamma2_2);

// Red counts columns, green rows from the top; the values are sRGB.
Ref<VLImage> positions(size_t w, size_t h, uint8_t alpha = 255) {
  Pixels p(w, h, kVLFormatRGBA8);
  for (size_t y = 0; y < h; ++y)
    for (size_t x = 0; x < w; ++x) {
      const uint8_t c[] = {uint8_t(x * alpha / 255), uint8_t(y * alpha / 255), 0, alpha};
      std::copy_n(c, 4, p.row<uint8_t>(y) + 4 * x);
    }
  return p.image({{kVLImageColorSpace, Ref<BWObject>(sRGB)}, {kVLImageAlphaOne, alpha == 255}});
}
std::vector<int> pixel(const Ref<LXImage>& image, size_t x, size_t y) {
  const size_t bytes = image->bitsPerPixel() / 8;
  if (image->imageProvider()) {
    const LXRect one{double(x), double(y), 1, 1};
    const auto block = LXImageBlockSetGetImageBlock(LXImageProviderCopyImageBlockSet(image->imageProvider(), one), 0);
    return block ? std::vector<int>(block->data(), block->data() + bytes) : std::vector<int>();
  }
  const auto data = LXDataProviderCopyData(image->dataProvider());
  const uint8_t* at = data->bytes() + y * image->bytesPerRow() + x * bytes;
  return std::vector<int>(at, at + bytes);
}
using Values = std::vector<int>;

TEST(LXImageOutput, RendersNowOrWhenPixelsAreRead) {
  const auto context = VLContext::context();
  const auto image = positions(200, 100);
  const LXRect part{10, 20, 100, 50};  // its top row is row 30 of the image
  std::vector<LXRect> rendered;
  const auto note = [&](const LXRect& r, const Ref<BWError>& e) { rendered.push_back(e ? LXRectNull : r); };
  for (const bool deferred : {false, true}) {
    rendered.clear();
    const auto made = context->createLXImage(image, part, kVLFormatRGBA8, true, sRGB, deferred, note);
    ASSERT_TRUE(made);
    EXPECT_EQ(made->width(), 100u);
    EXPECT_EQ(made->alphaInfo(), kLXImageAlphaNoneSkipLast);  // the image is opaque
    EXPECT_EQ(rendered.size(), deferred ? 0u : 1u);
    const Values got = pixel(made, 5, 7);
    EXPECT_NEAR(got[0], 15, 1);
    EXPECT_NEAR(got[1], 37, 1);
    ASSERT_EQ(rendered.size(), 1u);
    EXPECT_EQ(rendered[0], deferred ? (LXRect{15, 62, 1, 1}) : part);
  }
  const auto provider = context->createLXImage(image, part, kVLFormatRGBA8, sRGB, true)->imageProvider();
  EXPECT_TRUE(LXImageProviderCopyPlexa(provider, nullptr));
  EXPECT_FALSE(LXImageProviderCopyImageBlockSetWithOptions(provider, part, {{kLXImageBlockFormatRequest, 1}}));

  const auto wide = VLImage::redImage()->imageByCroppingToRect({0, 0, 5000, 10});
  EXPECT_TRUE(context->createLXImage(wide, wide->extent())->imageProvider());
  EXPECT_FALSE(context->createLXImage(wide, wide->extent(), kVLFormatRGBA8, sRGB, false)->imageProvider());
  EXPECT_FALSE(context->createLXImage(wide, wide->extent(), kVLFormatA2RGB10, sRGB, true)->imageProvider());

  LogCapture log;
  EXPECT_FALSE(context->createLXImage(VLImage::redImage(), LXRectInfinite));
  EXPECT_FALSE(context->createLXImage(image, {300, 0, 10, 10}));
  EXPECT_FALSE(context->createLXImage(image, part, kVLFormatRGBA8, gray));
  EXPECT_FALSE(context->createLXImage(image, part, kVLFormatR8, sRGB));
}

TEST(FileOutput, ReadsBackAsItWasWritten) {
  const auto context = VLContext::context();
  const struct {
    Ref<BWData> file;
    double tolerance;
    size_t bits;
  } cases[] = {
      {context->PNGRepresentationOfImage(positions(200, 100, 204), kVLFormatRGBA8, sRGB), 1, 8},
      {context->PNGRepresentationOfImage(positions(200, 100), kVLFormatRGBA16, sRGB), 1, 16},
      {context->JPEGRepresentationOfImage(positions(200, 100), sRGB), 12, 8},
      {context->TIFFRepresentationOfImage(positions(200, 100), kVLFormatRGBA8, sRGB), 1, 8},
      {context->HEIFRepresentationOfImage(positions(200, 100), kVLFormatRGBA8, sRGB), 12, 8},
  };
  for (const auto& c : cases) {
    const auto read = LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(c.file), 0);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->bitsPerComponent(), c.bits);
    EXPECT_TRUE(LXColorSpaceEqualToColorSpace(read->colorSpace(), sRGB)) << read->colorSpace()->description();
    const Values got = pixel(read, 150, 90);
    const size_t high = c.bits == 16 ? 1 : 0, step = c.bits / 8;  // little-endian samples
    EXPECT_NEAR(got[high], 150, c.tolerance);
    EXPECT_NEAR(got[high + step], 90, c.tolerance);
  }
}

TEST(FileOutput, LeavesNoHalfFiles) {
  const auto context = VLContext::context();
  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "picture.png");
  const auto nowhere = BWURL::fileURLWithPath(folder / "no/such/folder/picture.png");
  Ref<BWError> error;
  LogCapture log;
  EXPECT_TRUE(context->writePNGRepresentationOfImage(positions(20, 10), url, kVLFormatRGBA8, sRGB));
  EXPECT_TRUE(LXImageSourceCreateWithURL(url));
  const struct {
    Ref<VLImage> image;
    Ref<BWURL> url;
    VLFormat format;
    int64_t code;
  } cases[] = {
      {VLImage::redImage(), url, kVLFormatRGBA8, 1},   {nullptr, url, kVLFormatRGBA8, 1},
      {positions(20, 10), url, kVLFormatL8, 2},        {positions(20, 10), url, kVLFormatR8, 2},
      {positions(20, 10), nowhere, kVLFormatRGBA8, 3},
  };
  for (const auto& c : cases) {
    EXPECT_FALSE(context->writePNGRepresentationOfImage(c.image, c.url, c.format, sRGB, nullptr, &error));
    EXPECT_EQ(error->code(), c.code) << error->localizedDescription();
  }
  EXPECT_TRUE(LXImageSourceCreateWithURL(url));  // the old one is still whole
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path), {}), 1);
}

TEST(FileOutput, CarriesOtherPictures) {
  const auto context = VLContext::context();
  const auto level = [](double v) {
    const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
    return Ref<BWObject>(
        VLImage::imageWithColor(VLColor::colorWithRed(v, v, v, 1, linear))->imageByCroppingToRect({100, 50, 17, 9}));
  };
  LogCapture log;
  const auto file = context->JPEGRepresentationOfImage(positions(64, 48), sRGB,
                                                       {{kVLImageRepresentationHDRGainMapImage, level(0.5)},
                                                        {kVLImageRepresentationHDRGainMapHeadroom, 2.5},
                                                        {kVLImageRepresentationSemanticSegmentationSkyMatteImage, 7},
                                                        {kVLImageRepresentationDisparityImage, level(3)},
                                                        {kVLImageRepresentationDepthImage, level(1)}});
  const auto source = LXImageSourceCreateWithData(file);
  const auto info = [&](const char* type) { return LXImageSourceCopyAuxiliaryDataInfoAtIndex(source, 0, type); };
  const auto gain = info(kLXImageAuxiliaryDataTypeHDRGainMap), disparity = info(kLXImageAuxiliaryDataTypeDisparity);
  ASSERT_TRUE(gain);
  const auto size = as<BWDictionary>((*gain)[kLXImageAuxiliaryDataInfoDataDescription]);
  EXPECT_EQ((*size)["Width"]->intValue(), 17);
  EXPECT_NEAR(as<BWData>((*gain)[kLXImageAuxiliaryDataInfoData])->bytes()[0], 128, 2);
  const auto metadata = as<LXImageMetadata>((*gain)[kLXImageAuxiliaryDataInfoMetadata]);
  EXPECT_EQ(LXImageMetadataCopyTagWithPath(metadata, "HDRGainMap:HDRGainMapHeadroom")->text(), "2.5");
  ASSERT_TRUE(disparity);
  constexpr uint16_t kThree = 0x4200;  // as a half float
  EXPECT_NEAR(*reinterpret_cast<const uint16_t*>(as<BWData>((*disparity)[kLXImageAuxiliaryDataInfoData])->bytes()),
              kThree, 1);
  EXPECT_FALSE(info(kLXImageAuxiliaryDataTypeDepth));
  EXPECT_TRUE(log.has("requires a VLImage object"));
}

TEST(FileOutput, HasTenBitsInPhotographs) {
  const auto context = VLContext::context();
  Ref<BWError> error;
  for (const auto& image : {positions(64, 48), positions(64, 48, 128)}) {
    const auto file = context->HEIF10RepresentationOfImage(image, sRGB, nullptr, &error);
    ASSERT_TRUE(file) << error->localizedDescription();
    const auto read = LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(file), 0);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->width(), 64u);
    EXPECT_EQ(read->bitsPerComponent(), 16u);
    const Values got = pixel(read, 50, 30);
    EXPECT_NEAR(got[1], 50, 8);
    EXPECT_NEAR(got[3], 30, 8);
  }
  LogCapture log;
  EXPECT_FALSE(context->HEIF10RepresentationOfImage(VLImage::redImage(), sRGB, nullptr, &error));
  EXPECT_EQ(error->code(), 4);
}

TEST(Drawing, GoesIntoTheContextsOwnBitmap) {
  const auto image = positions(10, 10, 255)->imageByApplyingTransform({1, 0, 0, 1, 100, 100});
  // A bitmap of the client's, in gray: what isn't drawn becomes clear.
  LogCapture log;
  Pixels p(100, 100, kVLFormatL8);
  const auto own = VLBitmapContext::contextWithBitmap(p.bytes.data(), static_cast<ptrdiff_t>(p.rowBytes),
                                                      {0, 0, 100, 100}, p.format);
  ASSERT_TRUE(own);
  own->drawImage(VLImage::whiteImage(), {40, 40, 20, 20}, {0, 0, 10, 10});
  EXPECT_TRUE(log.has("Using default grayscale output colorspace instead."));
  EXPECT_EQ(*p.at<uint8_t>(50, 50, 1), 255);
  EXPECT_FALSE(own->setBitmap(p.bytes.data(), 16, {0, 0, 1e6, 1}, p.format));
  EXPECT_TRUE(own->setBitmap(nullptr, 0, {}, p.format));

  // One of the 2-D graphics layer: the image goes over what is there.
  std::vector<uint8_t> pixels(64 * 48 * 4, 77);
  const auto drawing = LXBitmapContextCreate(pixels.data(), {.width = 64,
                                                             .height = 48,
                                                             .bytesPerRow = 64 * 4,
                                                             .colorSpace = sRGB,
                                                             .bitmapInfo = kLXImageAlphaPremultipliedLast});
  const auto context = VLContext::contextWithLXContext(drawing);
  EXPECT_EQ(context->bounds(), (LXRect{0, 0, 64, 48}));
  context->drawImage(image, {20, 10, 10, 10}, {100, 100, 10, 10});
  const auto at = [&](size_t x, size_t y) { return Values(&pixels[(y * 64 + x) * 4], &pixels[(y * 64 + x) * 4] + 4); };
  EXPECT_EQ(at(19, 30), Values(4, 77));
  EXPECT_NEAR(at(25, 30)[0], 5, 1);  // the sixth column, the third row from the top
  EXPECT_NEAR(at(25, 30)[1], 2, 1);
  context->setCTM(LXAffineTransformMakeTranslation(-100, -100));
  context->render(image);
  EXPECT_EQ(at(5, 47)[3], 255);
  EXPECT_NEAR(at(5, 47)[1], 9, 1);
  VLContext::context()->drawImage(image, LXPoint{0, 0}, {100, 100, 10, 10});
  EXPECT_TRUE(log.has("requires a VLContext created with a GL context or a LX context."));
}

}  // namespace
