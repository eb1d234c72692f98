// Auxiliary images of JPEG and HEIF files, such as gain maps, depth and mattes: written by a context, and read again.
#include "Basework/Null.h"
#include "Codexa/ImageDestination.h"
#include "Codexa/ImageSource.h"
#include "Mediary/DepthData.h"
#include "Mediary/Mattes.h"
#include "Velorin/VLImageRepresentation.h"
#include "support/log-capture.h"
#include "support/pixels.h"
#include "support/renderers.h"

namespace {

// Files are written in Display P3, but test pictures and measurements use linear light, where a
// stop is a plain factor of two. The extended space keeps the values above 1 that HDR images have.
const Ref<LXColorSpace> displayP3 = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
const Ref<LXColorSpace> linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);

// The colours are a function of the position, from 0 to 1 across and down.
using Colors = std::function<RGBA(double u, double v)>;
Ref<VLImage> picture(size_t width, size_t height, const Colors& colors, float headroom = 0) {
  // Colours are taken at pixel centres: the first of 161 columns has u = 0.5 / 161. Since
  // positions are relative, pictures of different sizes show the same scene. The shift by (100,
  // -50) keeps the origin away from zero, so code that ignores where an image lies gives wrong
  // results. A headroom of 0 leaves it to be measured.
  return floatPixels(width, height, [&](size_t x, size_t y) { return colors((x + 0.5) / width, (y + 0.5) / height); })
      .image({{kVLImageColorSpace, linear}, {kVLImageAlphaOne, true}, {kVLImageContentHeadroom, headroom}})
      ->imageByApplyingTransform({1, 0, 0, 1, 100, -50});
}
// One gray everywhere, so a value that is read back doesn't depend on position or scaling.
Ref<VLImage> level(double value) {
  return picture(17, 9, [=](double, double) { return RGBA{value, value, value, 1}; });
}
// The values stay between 0.3 and 0.9. Below 1 they fit the SDR image, and far from 0 they keep
// relative errors meaningful.
RGBA scene(double u, double v) { return {0.3 + 0.6 * u, 0.3 + 0.5 * v, 0.5, 1}; }
// The scene, unchanged at the left and four times as bright at the right. Blue may get fewer stops.
Colors brightened(double blue) {
  return [=](double u, double v) {
    // The stops are 0 up to u = 0.25, 1 at u = 0.5 and 2 from u = 0.75 on. With blue = 0.5 the
    // right end has four times the red and green, but only twice the blue.
    const double stops = std::clamp(4 * u - 1, 0.0, 2.0);
    const RGBA c = scene(u, v);
    return RGBA{c[0] * std::exp2(stops), c[1] * std::exp2(stops), c[2] * std::exp2(blue * stops), 1};
  };
}

// The result is null if the file has no such image, and HaveAGainMapOnlyForBrightImages relies on
// that.
Ref<BWDictionary> info(const Ref<BWData>& file, const char* type) {
  return LXImageSourceCopyAuxiliaryDataInfoAtIndex(LXImageSourceCreateWithData(file), 0, type);
}
// The information must not be null and must hold metadata, since both are used unchecked. A path
// can also reach into lists, as "ChannelMetadata[0].GainMapMin" does.
std::string tag(const Ref<BWDictionary>& info, const char* path) {
  return LXImageMetadataCopyTagWithPath(as<LXImageMetadata>((*info)[kLXImageAuxiliaryDataInfoMetadata]), path)->text();
}

struct AuxiliaryFiles : OnBothRenderers {
  Ref<BWData> jpeg(const Ref<BWDictionary>& options, const Ref<VLImage>& image = picture(64, 48, scene)) const {
    return context->JPEGRepresentationOfImage(image, displayP3, options);
  }
  // Eight bits per channel, as in a JPEG file, so the tests can use the same tolerances for both.
  Ref<BWData> heif(const Ref<BWDictionary>& options, const Ref<VLImage>& image = picture(64, 48, scene)) const {
    return context->HEIFRepresentationOfImage(image, kVLFormatRGBA8, displayP3, options);
  }
  // Returns a value of the auxiliary image that `option` selects.
  double valueIn(const Ref<BWData>& file, const char* option) const {
    // The null colour space turns off colour conversion, so the stored number arrives as it is.
    const auto image = VLImage::imageWithData(file, {{option, true}, {kVLImageColorSpace, BWNull::null()}});
    // Every picture in these tests contains the pixel at (3, 3); the smallest is 17 × 9. If there
    // is no image, NAN makes each EXPECT_NEAR fail, whatever it expects.
    return image ? Pixels(1, 1, kVLFormatRGBAf).render(context, image, {3, 3}).at<float>(0, 0)[0] : NAN;
  }
  // Returns the largest relative error.
  double largestError(const Ref<VLImage>& image, const Colors& expected) const {
    Pixels p(size_t(image->extent().width), size_t(image->extent().height), kVLFormatRGBAf);
    p.render(context, image, {}, linear);
    double largest = 0;
    for (size_t y = 0; y < p.height; ++y)
      for (size_t x = 0; x < p.width; ++x)
        for (size_t c = 0; c < 3; ++c) {
          // The error is relative, so 0.53 instead of 0.5 counts as 0.06. The expected colour must
          // not be 0 in any channel.
          const double error =
              std::fabs(p.at<float>(x, y)[c] / expected((x + 0.5) / p.width, (y + 0.5) / p.height)[c] - 1);
          if (!(error <= largest)) largest = error;
        }
    return largest;
  }
};
VL_ON_BOTH_RENDERERS(AuxiliaryFiles);

TEST_P(AuxiliaryFiles, RestoreTheHDRImage) {
  // With one factor everywhere, the least and the greatest gain are equal, and the map has no
  // range over which to spread its values.
  const auto fourfold = [](double u, double v) {
    const RGBA c = scene(u, v);
    return RGBA{4 * c[0], 4 * c[1], 4 * c[2], 1};
  };
  // Each channel is mixed with 40 % of the brightest one and then multiplied by 4. From (0.3, 0.3,
  // 0.5), blue becomes 2, but red becomes 4 × (0.2 + 0.18) = 1.52, about five times its old value.
  // The channels thus need different gains although the brightest one always gets 4.
  const auto paler = [](double u, double v) {
    const RGBA c = scene(u, v);
    const double most = std::max({c[0], c[1], c[2]});
    const auto fourfold = [&](double value) { return 4 * (0.4 * most + 0.6 * value); };
    return RGBA{fourfold(c[0]), fourfold(c[1]), fourfold(c[2]), 1};
  };
  const struct {
    const char* name;
    size_t width, height;  // of the HDR image; the SDR image is 161 × 121
    Colors colors;
    bool asRGB;
    // With 0 the picture doesn't state its headroom, and the writer has to find it from the
    // pixels.
    float headroom;
    // The map is as wide as the HDR image, but no wider than the SDR image: 80 stays 80, and 322
    // becomes 161.
    int mapWidth;
  } cases[] = {
      {"one gain", 161, 121, brightened(1), false, 4, 161},
      {"a gain for each colour", 161, 121, brightened(0.5), true, 4, 161},
      {"paler, but as much brighter everywhere", 161, 121, paler, true, 4, 161},
      {"measured headroom", 161, 121, brightened(1), false, 0, 161},
      {"smaller", 80, 60, brightened(1), false, 4, 80},
      {"larger", 322, 242, brightened(1), false, 4, 161},
      {"the same gain everywhere", 161, 121, fourfold, false, 4, 161},
  };
  for (const auto& c : cases) {
    // The best quality keeps the loss from compression below the tolerances.
    const Ref<BWDictionary> options = {
        {kVLImageRepresentationHDRImage, picture(c.width, c.height, c.colors, c.headroom)},
        {kVLImageRepresentationHDRGainMapAsRGB, c.asRGB},
        {kLXImageDestinationLossyCompressionQuality, 1}};
    for (const auto& file : {jpeg(options, picture(161, 121, scene)), heif(options, picture(161, 121, scene))}) {
      SCOPED_TRACE(bwFormat("%s in %s", c.name, LXImageSourceCreateWithData(file)->type()));
      const auto map = info(file, kLXImageAuxiliaryDataTypeISOGainMap);
      EXPECT_EQ((*as<BWDictionary>((*map)[kLXImageAuxiliaryDataInfoDataDescription]))["Width"]->intValue(), c.mapWidth);
      // Without an option, the file has to show the SDR scene, untouched by the gain map.
      EXPECT_LT(largestError(VLImage::imageWithData(file), scene), 0.06);  // three 8-bit steps
      const auto bright = VLImage::imageWithData(file, {{kVLImageExpandToHDR, true}});
      EXPECT_LT(largestError(bright, c.colors), 0.06);
      // The brightest value is red at the right edge, nearly 0.9 × 4 = 3.6. The last column's
      // centre gives about 3.59, hence the wider tolerance for a measured headroom.
      EXPECT_NEAR(bright->contentHeadroom(), c.headroom ? c.headroom : 4 * 0.9, c.headroom ? 1e-4 : 0.1);
    }
  }
}

// A photo and its gain map are cropped and written to another file. Callers needn't know whether the map has colours.
TEST_P(AuxiliaryFiles, KeepTheMapOfAnotherFile) {
  for (const bool asRGB : {false, true}) {
    // Makes a new dictionary for each call, so the entry that is added to ofFile below doesn't
    // reach the others.
    const auto with = [&](const char* key, const Ref<VLImage>& image) {
      return Ref<BWDictionary>{{key, image}, {kLXImageDestinationLossyCompressionQuality, 1}};
    };
    const Colors bright = brightened(asRGB ? 0.5 : 1);
    const auto ofFile = with(kVLImageRepresentationHDRImage, picture(160, 120, bright, 4));
    ofFile->set(kVLImageRepresentationHDRGainMapAsRGB, asRGB);
    const auto file = heif(ofFile, picture(160, 120, scene));
    // The same rectangle fits the photo and its map, because the HDR image is as large as the main
    // one and the map takes its size. Both halves begin at x = 80, not at 0.
    const auto rightHalf = [&](const Ref<BWDictionary>& options) {
      return VLImage::imageWithData(file, options)->imageByCroppingToRect({80, 0, 80, 120});
    };
    const auto map = rightHalf({{kVLImageAuxiliaryHDRGainMap, true}});
    // The half's u = 0 is the whole picture's 0.5, where the gain is already one stop. The map's
    // range must come along from the first file for the gains to stay right.
    const auto expected = [&](double u, double v) { return bright(0.5 + u / 2, v); };
    for (const auto& half : {jpeg(with(kVLImageRepresentationISOGainMapImage, map), rightHalf(nullptr)),
                             heif(with(kVLImageRepresentationISOGainMapImage, map), rightHalf(nullptr))})
      EXPECT_LT(largestError(VLImage::imageWithData(half, {{kVLImageExpandToHDR, true}}), expected), 0.08) << asRGB;
  }
}

// The still of an HDR video is written with itself as the HDR image. The main image is tone-mapped, which compresses
// its highlights.
TEST_P(AuxiliaryFiles, RestoreTheHDRStillOfAVideo) {
  constexpr size_t kWidth = 160;
  const auto pq = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ);
  const auto video = floatPixels(kWidth, 16, [](size_t x, size_t) {
                       // Reference white, 203 nits, is near the PQ code 0.58, so a ramp from 0.4
                       // to almost 0.7 has light on both sides of it.
                       const double code = 0.4 + 0.3 * x / kWidth;
                       return RGBA{code, code, code, 1};
                     }).image({{kVLImageColorSpace, pq}, {kVLImageAlphaOne, true}});
  // The expectation is the renderer's own reading of the video before it is written. The test thus
  // measures the way through the file, not the PQ curve.
  const auto light = Pixels(kWidth, 16, kVLFormatRGBAf).render(context, video, {}, linear);
  const Ref<BWDictionary> options = {{kVLImageRepresentationHDRImage, video},
                                     {kLXImageDestinationLossyCompressionQuality, 1}};
  const auto expected = [&](double u, double) {
    // For column x, u × 160 is x + 0.5, which truncates to x again. All rows are equal, so row 8
    // speaks for each.
    const double gray = *light.at<float>(size_t(u * kWidth), 8);
    return RGBA{gray, gray, gray, 1};
  };
  for (const auto& file : {jpeg(options, video), heif(options, video)})
    EXPECT_LT(largestError(VLImage::imageWithData(file, {{kVLImageExpandToHDR, true}}), expected), 0.06);
}

TEST_P(AuxiliaryFiles, KeepTheLightOfSmallLamps) {
  for (const double radius : {1.1, 2.0, 4.0, 12.0})
    for (const float headroom : {0.0f, 8.0f}) {
      const Colors night = [=](double u, double v) {
        // The subtraction gives the distance from the centre of pixel (80, 60). A radius of 1.1
        // lights that pixel and its four direct neighbours, but not the diagonal ones at 1.41. A
        // map that is averaged or made smaller would dim such a lamp.
        const double value = std::hypot(161 * (u - 0.5), 121 * (v - 0.5)) < radius ? 8 : 0.1;
        return RGBA{value, value, value, 1};
      };
      const auto bright = picture(161, 121, night, headroom);
      // The main image is the clamped copy, so the light it has lost can come back only from the
      // gain map.
      const auto file =
          heif({{kVLImageRepresentationHDRImage, bright}, {kLXImageDestinationLossyCompressionQuality, 1}},
               bright->imageByApplyingFilter("VLColorClamp"));
      const auto again = VLImage::imageWithData(file, {{kVLImageExpandToHDR, true}});
      // The image from the file begins at (0, 0), unlike the picture, so the lamp's centre is at
      // (80, 60). That is the middle of 161 × 121, whichever way the rows run.
      const auto at = [&](double x, double y) {
        return Pixels(1, 1, kVLFormatRGBAf).render(context, again, {x, y}, linear).at<float>(0, 0)[1];
      };
      EXPECT_NEAR(at(80, 60), 8, 0.5) << radius << " pixels, headroom " << headroom;
      EXPECT_NEAR(at(20, 20), 0.1, 0.01) << radius << " pixels, headroom " << headroom;
    }
}

TEST_P(AuxiliaryFiles, HaveAGainMapOnlyForBrightImages) {
  // Writes both images and returns the information about the gain map, or null if the file has
  // none.
  const auto mapFor = [&](const Ref<VLImage>& standard, const Ref<VLImage>& bright) {
    const auto file =
        jpeg({{kVLImageRepresentationHDRImage, bright}, {kVLImageRepresentationDepthImage, level(2)}}, standard);
    EXPECT_NEAR(valueIn(file, kVLImageAuxiliaryDepth), 2, 0.01);  // files have depth with and without a gain map
    return info(file, kLXImageAuxiliaryDataTypeISOGainMap);
  };
  constexpr const char *kLeast = "HDRToneMap:ChannelMetadata[0].GainMapMin",
                       *kMost = "HDRToneMap:ChannelMetadata[0].GainMapMax";
  // White is twice as bright as the gray image, but not brighter than SDR white, so there is no
  // map.
  EXPECT_FALSE(mapFor(level(0.5), level(1)));
  // The clamped image has light above 1 but extends without end, and no map is written for it.
  EXPECT_FALSE(mapFor(level(0.5), level(3)->imageByClampingToExtent()));
  // The stated headroom of 2 asks for a map although no pixel exceeds 1. The gain is slightly
  // below one, log2(0.995) ≈ -0.007, and its least value has to be written as 0.
  EXPECT_EQ(tag(mapFor(level(1), picture(
                                     17, 9, [](double, double) { return RGBA{0.995, 0.995, 0.995, 1}; }, 2)),
                kLeast),
            "0");
  // The ratio of 3 to 0 has no finite logarithm, so the greatest gain is held at 16.
  EXPECT_NEAR(bwDoubleFromText(tag(mapFor(level(0), level(3)), kMost)), 16, 0.01);  // not infinite
}

TEST_P(AuxiliaryFiles, TellTheHeadroomOfAGainMap) {
  // A map that was opened from a file brings along the headroom stated there, here 2.5.
  const auto own = VLImage::imageWithData(
      jpeg({{kVLImageRepresentationHDRGainMapImage, level(0.5)}, {kVLImageRepresentationHDRGainMapHeadroom, 2.5}}),
      {{kVLImageAuxiliaryHDRGainMap, true}});
  const auto plain = picture(64, 48, scene);
  // With these two entries in the photo's properties, the fourth case expects a headroom of 8.
  const auto noted = plain->imageBySettingProperties(
      BWDictionary::of({{kLXImagePropertyMakerTavrinDictionary, BWDictionary::of({{"33", 2}, {"48", 0}})}}));
  const struct {
    Ref<VLImage> image, map;
    // A null value means that the caller states no headroom. Then the map's own headroom is used,
    // and after that the photo's properties: the last three cases give 8, 2.5 and 3 in turn. A
    // stated 0.5 is below 1 and isn't written, and the version differs.
    Any headroom;
    const char *version, *written;
  } cases[] = {
      {plain, level(0.5), 2, "131072", "2"},  {plain, level(0.5), 0.5, "65536", ""},
      {plain, level(0.5), nullptr, "", ""},   {noted, level(0.5), nullptr, "131072", "8"},
      {noted, own, nullptr, "131072", "2.5"}, {noted, own, 3, "131072", "3"},
  };
  for (const auto& c : cases) {
    const auto file =
        jpeg({{kVLImageRepresentationHDRGainMapImage, c.map}, {kVLImageRepresentationHDRGainMapHeadroom, c.headroom}},
             c.image);
    // The headroom describes the map and must not change its pixels.
    EXPECT_NEAR(valueIn(file, kVLImageAuxiliaryHDRGainMap), 0.5, 0.01);
    const auto map = info(file, kLXImageAuxiliaryDataTypeHDRGainMap);
    // The pointer difference is the index of the case, for the failure message.
    EXPECT_EQ(tag(map, "HDRGainMap:HDRGainMapVersion"), c.version) << &c - cases;
    EXPECT_EQ(tag(map, "HDRGainMap:HDRGainMapHeadroom"), c.written) << &c - cases;
  }
}

TEST_P(AuxiliaryFiles, TakeDepthAndMattesFromRed) {
  // A conversion to gray would give about 0.17 instead of 0.8, because red has only about a fifth
  // of the luminance.
  const auto red = picture(17, 9, [](double, double) { return RGBA{0.8, 0, 0, 1}; });
  const auto file = jpeg({{kVLImageRepresentationDisparityImage, red},
                          {kVLImageRepresentationPortraitEffectsMatteImage, red},
                          {kVLImageRepresentationSemanticSegmentationHairMatteImage, red}});
  for (const char* option : {kVLImageAuxiliaryDisparity, kVLImageAuxiliaryPortraitEffectsMatte,
                             kVLImageAuxiliarySemanticSegmentationHairMatte})
    EXPECT_NEAR(valueIn(file, option), 0.8, 0.01) << option;
}

TEST_P(AuxiliaryFiles, HoldDepthAndMattesOfImagesAndOfObjects) {
  LogCapture log;
  // The number 7 is no image. It is reported and left out, and the rest of the file is still
  // written.
  const auto first = heif({{kVLImageRepresentationSemanticSegmentationSkyMatteImage, 7},
                           {kVLImageRepresentationSemanticSegmentationHairMatteImage, level(0.25)},
                           {kVLImageRepresentationPortraitEffectsMatteImage, level(0.75)},
                           {kVLImageRepresentationDisparityImage, level(4)},
                           {kVLImageRepresentationDepthImage, level(1)}});
  EXPECT_TRUE(log.has("SkyMatteImage option requires a VLImage object"));
  // The disparity and the depth were both given, and the file has only the disparity.
  EXPECT_FALSE(info(first, kLXImageAuxiliaryDataTypeDepth));

  const auto read = [&](const char* option) { return VLImage::imageWithData(first, {{option, true}}); };
  const auto disparity = read(kVLImageAuxiliaryDisparity);
  const auto hair = read(kVLImageAuxiliarySemanticSegmentationHairMatte)->semanticSegmentationMatte();
  // Writes the same content from the objects that the read images carry. The string among the
  // mattes has to be skipped without losing the hair matte.
  const auto second = jpeg({{kVLImageRepresentationRQDepthData, disparity->depthData()},
                            {kVLImageRepresentationRQPortraitEffectsMatte,
                             read(kVLImageAuxiliaryPortraitEffectsMatte)->portraitEffectsMatte()},
                            {kVLImageRepresentationRQSemanticSegmentationMattes, BWArray::of(hair, "no matte")}});
  // Both ways of writing must give the same values.
  for (const auto& file : {first, second}) {
    EXPECT_NEAR(valueIn(file, kVLImageAuxiliaryDisparity), 4, 0.01);
    EXPECT_NEAR(valueIn(file, kVLImageAuxiliarySemanticSegmentationHairMatte), 0.25, 0.01);
    EXPECT_NEAR(valueIn(file, kVLImageAuxiliaryPortraitEffectsMatte), 0.75, 0.01);
  }

  // An edited map replaces the one in the depth data.
  const auto halved = disparity->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -1}})
                          ->imageByApplyingTransform({1, 0, 0, 1, 500, 0});
  // The edited image still carries depth data, so the two options below contradict each other: 2
  // in the image and 4 in the object. The image has to win.
  ASSERT_TRUE(halved->depthData());
  const auto third = jpeg(
      {{kVLImageRepresentationDisparityImage, halved}, {kVLImageRepresentationRQDepthData, disparity->depthData()}});
  EXPECT_NEAR(valueIn(third, kVLImageAuxiliaryDisparity), 2, 0.01);
}

// Depth and mattes that were opened upright match a photo that was opened upright, also if they are written as objects.
TEST_P(AuxiliaryFiles, MatchAnUprightImage) {
  // The slopes across and down differ, so the corners are near 0.2, 0.5, 0.6 and 0.9. Any wrong
  // turn or reflection changes the values.
  const auto ramp = [](double u, double v) { return RGBA{0.2 + 0.3 * u + 0.4 * v, 0, 0, 1}; };
  // These are all the EXIF orientations. From 5 on, width and height change places.
  for (int orientation = 1; orientation <= 8; orientation++) {
    const auto map = picture(40, 24, ramp);
    const auto photo = picture(80, 48, scene)
                           ->imageBySettingProperties(BWDictionary::of({{kLXImagePropertyOrientation, orientation}}));
    const auto first = jpeg(
        {{kVLImageRepresentationDisparityImage, map}, {kVLImageRepresentationPortraitEffectsMatteImage, map}}, photo);
    // The option selects the auxiliary image. Passing the orientation key itself selects none, and
    // the photo is opened upright, as for the second file below.
    const auto open = [](const Ref<BWData>& file, const char* option) {
      return VLImage::imageWithData(
          file, {{option, true}, {kVLImageApplyOrientationProperty, true}, {kVLImageColorSpace, BWNull::null()}});
    };
    const auto disparity = open(first, kVLImageAuxiliaryDisparity),
               matte = open(first, kVLImageAuxiliaryPortraitEffectsMatte);
    // The image and its depth data share one pixel buffer, so the object is upright too.
    EXPECT_EQ(disparity->pixelBuffer(), RQFDepthDataMap(disparity->depthData()));
    // Photo, depth and matte are all upright now. If the objects were turned again, they would no
    // longer match the photo.
    const auto second = jpeg({{kVLImageRepresentationRQDepthData, disparity->depthData()},
                              {kVLImageRepresentationRQPortraitEffectsMatte, matte->portraitEffectsMatte()}},
                             open(first, kVLImageApplyOrientationProperty));
    for (const auto& [option, before] :
         {std::pair{kVLImageAuxiliaryDisparity, disparity}, {kVLImageAuxiliaryPortraitEffectsMatte, matte}}) {
      const auto after = open(second, option);
      ASSERT_TRUE(LXRectEqualToRect(after->extent(), before->extent())) << option << orientation;
      // The map is 40 × 24 or, turned, 24 × 40, and the points lie within both. They aren't on one
      // line, so together they tell turns and reflections apart.
      for (const LXPoint at : {LXPoint{2, 3}, {20, 3}, {3, 20}}) {
        const auto value = [&](const Ref<VLImage>& image) {
          return Pixels(1, 1, kVLFormatRGBAf).render(context, image, at).at<float>(0, 0)[0];
        };
        EXPECT_NEAR(value(after), value(before), 0.02) << option << orientation;
      }
    }
  }
}

}  // namespace
