// Renders as images of the 2-D graphics layer and as files.
#include <gtest/gtest.h>

#include "Basework/Null.h"
#include "Codexa/ImageSource.h"
#include "Plexa/Plexa.h"
#include "Velorin/VLColor.h"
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

}  // namespace
