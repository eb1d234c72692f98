// Pictures come out of archives as they went in.
#include "Basework/Coder.h"
#include "Basework/Null.h"
#include "Basework/PropertyList.h"
#include "Codexa/Metadata.h"
#include "Mediary/DepthData.h"
#include "Mediary/Mattes.h"
#include "Mediary/PicturePixels.h"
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

}  // namespace
