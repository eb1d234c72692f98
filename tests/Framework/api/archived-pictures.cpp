// Images come out of archives as they went in.
#include "Basework/Coder.h"
#include "Basework/Null.h"
#include "Basework/PropertyList.h"
#include "Lattix/Color/CodedSpaces.h"
#include "Tintwell/Profile.h"
#include "known-pictures.h"
#include "support/folder.h"
#include "support/software-context.h"

namespace {

TEST(Archives, HoldPixels) {
  const auto allowed = BWClassSet{&VLImage::class_};
  const auto image = VLImage::imageWithLXImage(picture());
  const auto archive = bwArchivedData(image->imageByApplyingTransform({1, 0, 0, 1, 7, 9}));
  ASSERT_TRUE(archive);
  expectPicture(as<VLImage>(bwUnarchivedObject(allowed, *archive))->imageByApplyingTransform({1, 0, 0, 1, -7, -9}),
                "archive");
  // Values that 8-bit device RGB can't hold.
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
    EXPECT_NEAR(firstValue(back), wanted, 4e-6 * wanted) << space;  // one step of a float, enlarged by PQ
    EXPECT_EQ(back->contentHeadroom(), one->contentHeadroom()) << space;
    // Displays of standard range show HDR light tone-mapped, also after archiving.
    const auto shown = [](const Ref<VLImage>& i) {
      return Pixels(1, 1, kVLFormatRGBA8).render(context(), i, {}, sRGB()).at<uint8_t>(0, 0)[0];
    };
    EXPECT_NEAR(shown(back), shown(one), 1) << space;
  }
  EXPECT_FALSE(bwArchivedData(VLImage::redImage()));
  // Archives omit metadata, such as where a photo was taken.
  const auto described = image->imageBySettingProperties(BWDictionary::of({{kLXImagePropertyOrientation, 6}}));
  const auto back = as<VLImage>(bwUnarchivedObject(allowed, *bwArchivedData(described)));
  EXPECT_FALSE((*back->properties())[kLXImagePropertyOrientation]);
  EXPECT_LT(archive->length(), 4 * 4 / 3 * kWidth * kHeight + 3000);  // as Base64 text
  // An sRGB profile isn't equal to the named space, but its values are. Those of Display P3 need floats.
  for (const auto& [primaries, areBytes] : {std::pair{1, true}, {12, false}}) {
    auto tagged = description();
    tagged.colorSpace = LXColorSpaceCreateWithICCData(
        TintwellMakeProfile({.primaries = *LXPrimariesWithCode(primaries), .sRGBCurve = true, .name = "camera"}));
    const auto photo = bwArchivedData(VLImage::imageWithLXImage(picture(tagged)));
    EXPECT_EQ(photo->length() < 2 * archive->length(), areBytes) << primaries;
  }
  // Empty images are archived, too, or a document with an empty layer would be lost.
  const auto empty = as<VLImage>(bwUnarchivedObject(allowed, *bwArchivedData(VLImage::emptyImage())));
  ASSERT_TRUE(empty);
  EXPECT_TRUE(LXRectIsEmpty(empty->extent()));
  // The data is too short for this height.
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

// Masks and data maps have no colour space: their values are the same in every working space, and where alpha is 0.
TEST(Archives, KeepValuesWithoutAColorSpace) {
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
  // Once matched to sRGB, the values count as numbers. The colour itself has other values in each working space.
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

// OpenEXR files store flames and glows as colours with an alpha of 0, beside opaque pixels.
TEST(Archives, HoldEditedLightWithoutAlpha) {
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  const Pixels light = floatPixels(
      8, 3, [](size_t x, size_t y) { return y == 2 ? RGBA{0.5, 0, 0.5, 1} : RGBA{0.2 * x, 0.1, 0.05, y ? -0.5 : 0}; });
  const auto edited =
      light.image({{kVLImageColorSpace, linear}})->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 1}});
  for (const auto& image : {edited, edited->imageByCroppingToRect({1.5, 0, 5, 2.5})}) {
    const auto back = as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *bwArchivedData(image)));
    const auto show = [&](const Ref<VLImage>& i) {
      return Pixels(8, 3, kVLFormatRGBAf).render(context(), i, {}, linear);
    };
    const Pixels wanted = show(image), got = show(back);
    for (size_t i = 0; i < 4 * wanted.width * wanted.height; ++i)
      EXPECT_NEAR(*got.at<float>(i, 0, 1), *wanted.at<float>(i, 0, 1), 2e-3) << i;
  }
}

}  // namespace
