// RAW files of many kinds, and what they contain beside their pixels.
#include <malloc.h>

#include "Codexa/ImageSource.h"
#include "Work/Stack.h"
#include "hand-made-files.h"
#include "showcase/showcase.h"
#include "support/dice.h"
#include "support/log-capture.h"
#include "support/software-context.h"

namespace {

// The mean of the encoded differences over all pixels and channels, on a scale of 0 to 255. The
// loops follow the size of `a`, so `b` must be at least as large.
double meanDifference(const Developed& a, const Developed& b) {
  double sum = 0;
  for (int y = 0; y < a.height; y++)
    for (int x = 0; x < a.width; x++)
      for (size_t c = 0; c < 3; c++) sum += std::fabs(encoded(a.at(x, y)[c]) - encoded(b.at(x, y)[c]));
  return 255 * sum / 3 / a.width / a.height;
}

const Ref<BWURL> kCamerasFile = BWURL::fileURLWithPath("/usr/share/doc/rawtran/IMG_5952.CR2");

TEST(RAWFiles, ACamerasFileLooksLikeItsPreview) {
  const auto raw = VLRAWFilter::filterWithImageURL(kCamerasFile);
  ASSERT_EQ(raw->nativeSize().width, 3504) << "scripts/setup installs the file";
  EXPECT_EQ(raw->nativeSize().height, 2336);
  EXPECT_TRUE(raw->isLensCorrectionSupported());
  EXPECT_FALSE(raw->isLensCorrectionEnabled());
  raw->setScaleFactor(0.125);
  raw->setDraftModeEnabled(true);
  const auto preview = raw->previewImage();
  // The picture is 3504 / 8 = 438 pixels wide. The preview is brought to the same width, and so is
  // the finished image below, as the pixels are compared one by one.
  const double scale = 438 / preview->extent().width;
  const Developed picture(raw),
      small(preview->imageByApplyingTransform(LXAffineTransformMakeScale(scale, scale), true));
  EXPECT_LT(meanDifference(picture, small), 15);
  const Developed finished(VLImage::imageWithContentsOfURL(kCamerasFile, {{kLXImageSourceThumbnailMaxPixelSize, 438}}));
  EXPECT_LT(meanDifference(finished, small), 25);  // the finished image has less contrast
}

// The file begins with its previews, which most of these lengths contain completely.
TEST(RAWFiles, TruncatedCameraFilesHaveNoImage) {
  const auto whole = BWData::withContentsOfFile(kCamerasFile->path());
  ASSERT_TRUE(whole) << "scripts/setup installs the file";
  for (const size_t length : {90'000, 500'000, 751'500, 800'000}) {
    const auto source = LXImageSourceCreateWithData(whole->subdata(0, length));
    // Two outcomes are accepted here: no source at all, or a source that refuses the image.
    EXPECT_FALSE(source && LXImageSourceCreateImageAtIndex(source, 0)) << length;
    // Only the longest piece gives a thumbnail. The other three must give none rather than an
    // incomplete one.
    EXPECT_EQ(source && LXImageSourceCreateThumbnailAtIndex(source, 0), length == 800'000) << length;
  }
}

TEST(RAWFiles, OpenAsFinishedImagesOrAsHDR) {
  const auto file = Shot{.scene = [](double x, double) { return gray(x / 64); }, .orientation = 6, .margin = 4}.dng();
  EXPECT_TRUE(LXImageSourceGetType(LXImageSourceCreateWithData(file)).ends_with("raw-image"));
  const auto image = VLImage::imageWithData(file);
  EXPECT_EQ((*image->properties())[kLXImagePropertyOrientation]->intValue(), 6);
  const Developed finished(image);
  // The finished image keeps the pixels as the sensor has them and only notes the orientation of 6
  // in its properties, so it is 96 × 64. The HDR image below is turned upright: its row 90 is the
  // scene's column 90, with a light of 90 / 64 = 1.4, and a quarter of its size is 16 × 24.
  ASSERT_EQ(std::pair(finished.width, finished.height), std::pair(96, 64));
  EXPECT_NEAR(finished.green(16, 30), 0.5, 0.05);  // the scene has 0.25
  EXPECT_LT(finished.green(48, 30), 0.99);         // the scene has 0.75
  EXPECT_LT(colorfulness(finished.at(16, 30)), 0.03);
  EXPECT_EQ(VLImage::imageWithData(file, {{kLXImageSourceSubsampleFactor, 4}})->extent().width, 24);

  const auto expanded = VLImage::imageWithData(file, {{kVLImageExpandToHDR, true}});
  EXPECT_EQ(LXColorSpaceGetName(expanded->colorSpace()), kLXColorSpaceITUR_2100_PQ);
  EXPECT_GT(Developed(expanded).green(30, 90), 1.5);
  for (const auto& [option, value] :
       {std::pair(kLXImageSourceThumbnailMaxPixelSize, 24), {kLXImageSourceSubsampleFactor, 4}})
    EXPECT_EQ(VLImage::imageWithData(file, {{kVLImageExpandToHDR, true}, {option, value}})->extent(),
              (LXRect{0, 0, 16, 24}));

  const auto tiff = VLImage::imageWithData(file)->TIFFRepresentation();
  // DNG is based on TIFF, so a finished copy in TIFF must be told apart from its source by more
  // than its format.
  EXPECT_EQ(LXImageSourceGetType(LXImageSourceCreateWithData(tiff)), kLXImageTypeTIFF);
}

TEST(RAWFiles, HaveASizeBeforeTheyAreDecoded) {
  const Ref<BWDictionary> later = {{kVLImageCacheImmediately, false}};
  const auto file = Shot{.scene = [](double x, double) { return gray(x / 64); }, .margin = 4}.dng();
  const auto photo = VLImage::imageWithData(file, later);
  EXPECT_EQ(Developed(photo).green(40, 30), Developed(VLImage::imageWithData(file)).green(40, 30));

  // Without its end, the file can't be decoded, and an image that is decoded at once fails. The
  // postponed one still has its size, which is known before the pixels are.
  const auto damaged = file->subdata(0, file->length() - 500);
  EXPECT_FALSE(VLImage::imageWithData(damaged));
  EXPECT_EQ(VLImage::imageWithData(damaged, later)->extent(), photo->extent());
}

TEST(RAWFiles, DamagedOnesGiveNothing) {
  Shot shot = kGray;
  // The corrections and the black levels of the rows are in the file so that the damage below can
  // also hit their counts and sizes.
  shot.linearOpcodes = opcode(9, {0, 0, 64, 96, 0, 1, 1, 1, 1, 2}, {1, 1, 0, 0}, {1}, {1, 2});
  shot.demosaicedOpcodes = opcode(1, {1}, {1, 0.2, 0, 0, 0, 0, 0.5, 0.5});
  shot.rowBlacks.assign(64, 3);
  const auto file = shot.dng();
  for (const size_t length : {size_t{6}, size_t{200}, size_t{4096}, file->length() - 500}) {
    const auto cut = file->subdata(0, length);
    EXPECT_TRUE(LXRectIsEmpty(VLRAWFilter::filterWithImageData(cut)->outputImage()->extent())) << length;
    EXPECT_FALSE(VLImage::imageWithData(cut, {{kVLImageExpandToHDR, true}})) << length;
  }
  const auto context = softwareContext();
  for (const uint32_t seed : seeds(60)) {
    Dice dice(seed);
    std::vector<uint8_t> bytes(file->bytes(), file->bytes() + file->length());
    // Only bytes from 8 on are changed. The first eight are TIFF's own header, and if they were
    // damaged, many of these files would be refused before their tags are read.
    for (int i = 0; i < 3; i++) bytes[size_t(dice.between(8, 700))] = uint8_t(dice.between(0, 255));
    float pixels[8 * 8][4];
    // No particular result is expected: the file may give an image or none, and the loop only has
    // to get through reading and rendering without a crash.
    if (const auto image =
            VLRAWFilter::filterWithImageData(BWData::withBytes(bytes.data(), bytes.size()))->outputImage())
      context->render(image, pixels, 8 * 16, {0, 0, 8, 8}, kVLFormatRGBAf, nullptr);
  }

  // Starts after the damaged files, so that their messages can't be taken for the ones that are
  // expected below.
  const LogCapture log;
  const auto missing = BWURL::fileURLWithPath("/no/such.dng");
  EXPECT_FALSE(VLFilter::filterWithImageURL(missing, nullptr));
  EXPECT_TRUE(log.has("unable to read file"));
  // Unlike the call on VLFilter above, this one returns a filter even though the file is missing.
  // It has to accept settings without effect, so that the exposure is still 0 after
  // setExposure(1), and it still describes its inputs.
  const auto none = VLRAWFilter::filterWithImageURL(missing);
  EXPECT_TRUE(log.has("such.dng: No such file")) << log.text();
  EXPECT_FALSE(VLRAWFilter::filterWithImageData(BWData::withBytes("no picture", 10))->outputImage());
  EXPECT_TRUE(log.has("no image file")) << log.text();
  none->setExposure(1);
  EXPECT_FALSE(none->outputImage() || none->exposure() || none->isGamutMappingEnabled() || none->previewImage());
  EXPECT_EQ(none->supportedDecoderVersions(), std::vector<std::string>{"None"});
  EXPECT_TRUE((*none->attributes())[kVLInputEVKey]);
}

TEST(RAWFiles, SimilarTIFFsArentRAW) {
  // A gray image and a reduced copy of it, as archives store them, with the name of a camera.
  const auto file =
      tiffFile(pictureTags(0, Gray, 1, 16, kPixels, {{271, text("Canon")}, {272, text("One")}, {330, kPlaceBeside}}),
               pictureTags(1, Gray, 1, 16, kPixels, {}), std::vector<uint8_t>(2 * 64 * 48, 100));
  EXPECT_EQ(LXImageSourceGetType(LXImageSourceCreateWithData(file)), kLXImageTypeTIFF);
  EXPECT_LT(colorfulness(Developed(VLImage::imageWithData(file)).at(40, 30)), 0.001);
}

// LibRaw takes any file of certain lengths for the raw pixels of an old camera.
TEST(RAWFiles, ArentRecognizedByTheirLengthAlone) {
  for (const size_t length : {786'432, 4'775'936, 6'291'456})
    for (const char first : {'\0', 'A'}) {
      const std::string text = first + std::string(length - 1, 'a');
      EXPECT_FALSE(LXImageSourceCreateWithData(BWData::withBytes(text.data(), length))) << length;
    }
}

TEST(RAWFiles, HeadersWithHugeCountsAreRefused) {
  constexpr uint32_t kFurtherList = 0x110;
  // The 14 given words are followed by six zeros, so the data ends after 80 bytes, while the last
  // given word is the largest 32-bit number. A count like that mustn't lead to memory or loops of
  // its size.
  const uint32_t words[20] = {0x49494949, 0x52617700, 12, 1, 0, kFurtherList, 4, 4, 40, 0, 0x4949, 0, 12, UINT32_MAX};
  EXPECT_FALSE(LXImageSourceCreateWithData(BWData::withBytes(words, sizeof words)));
}

// Files from scanners have finished values. Their previews aren't compressed.
TEST(RAWFiles, ScansAndUncompressedPreviewsHaveTheirColors) {
  std::vector<uint8_t> pixels(3 * 64 * 48);
  for (size_t i = 0; i < pixels.size(); i++) pixels[i] = uint8_t(i / 3 % 64 * 2);
  const auto sized = pictureTags(0, Colors, 3, 8, kPixels, {});
  // Both images begin at the same place but differ in width. The small one reads the data as rows
  // of 16 pixels, so its pixel (9, 4) is number 4 * 16 + 9 = 73. That is column 9 in the second
  // row of the large image, with the value 18.
  const auto file = tiffFile(pictureTags(1, Colors, 3, 8, kPixels,
                                         {{256, {Long, {16}}},
                                          {257, {Long, {12}}},
                                          {271, text("Nikon")},
                                          {272, text("LS-5000")},
                                          {278, {Long, {12}}},
                                          {305, text("Nikon Scan 4.0")},
                                          {279, {Long, {3 * 16 * 12}}},
                                          {330, kPlaceBeside}}),
                             sized, pixels);
  const Developed picture(VLImage::imageWithData(file));
  ASSERT_EQ(picture.width, 64);
  for (const int x : {16, 32, 60}) EXPECT_NEAR(picture.green(x, 20), std::pow(x * 2 / 255.0, 2.2), 0.03) << x;

  const Developed preview(VLRAWFilter::filterWithImageData(file)->previewImage());
  ASSERT_EQ(preview.width, 16);
  EXPECT_NEAR(encoded(preview.green(9, 4)), 18 / 255.0, 0.01);
}

TEST(RAWFiles, PreviewsHaveAPlausibleSize) {
  // The JPEG file begins behind the sensor's values, which are 64 × 48 of two bytes each.
  constexpr size_t kJPEG = kPixels + 2 * 64 * 48;
  for (const int side : {1000, 2100}) {
    const auto white = VLImage::whiteImage()->imageByCroppingToRect({0, 0, double(side), double(side)});
    const auto jpeg =
        VLContext::context()->JPEGRepresentationOfImage(white, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
    std::vector<uint8_t> pixels(kJPEG - kPixels, 0x20);
    pixels.insert(pixels.end(), jpeg->bytes(), jpeg->bytes() + jpeg->length());
    const auto file = tiffFile(pictureTags(0, Mosaic, 1, 16, kPixels,
                                           {{271, text("Example")},
                                            {330, kPlaceBeside},
                                            {33421, {Short, {2, 2}}},
                                            {33422, {Byte, {0, 1, 1, 2}}},
                                            {50706, kVersion}}),
                               pictureTags(1, 6, 3, 8, kJPEG,
                                           {{256, {Long, {double(side)}}},
                                            {257, {Long, {double(side)}}},
                                            {259, {Short, {7}}},
                                            {278, {Long, {double(side)}}},
                                            {279, {Long, {double(jpeg->length())}}}}),
                               pixels);
    const auto preview = LXImageSourceCreateThumbnailAtIndex(LXImageSourceCreateWithData(file), 0);
    // The picture itself has just 64 × 48 pixels. A preview with sides of 1000 pixels is still
    // accepted, and one of 2100 isn't, which shows as a width of 0.
    EXPECT_EQ(preview->width(), side < 2048 ? 1000 : 0);
  }
}

TEST(RAWFiles, NestedHeadersComeToAnEnd) {
  // In this maker's format, each record is followed by the next one, and contains it as well.
  constexpr int kRecords = 60;
  Shot shot = kGray;
  Tag& records = shot.others[34310] = {Undefined, {}};
  // A reader that follows both ways from each record would double its work each time, up to 2^60
  // steps for 60 records.
  for (int i = 0; i < kRecords; i++) {
    for (const char c : {'S', 'T', 'K', 'P'}) records.numbers.push_back(c);
    records.numbers.resize(records.numbers.size() + 48);
  }
  EXPECT_FALSE(LXImageSourceCreateWithData(shot.dng()));

  constexpr int kLists = 200'000;
  // The literal has to be split, as a \x escape takes in all hexadecimal digits that follow, and
  // the A of AVI is one. Each list claims 0x7FFFFFFF bytes and thus contains all lists behind it,
  // 200,000 levels deep.
  std::string video =
      "RIFF\xFF\xFF\xFF\x7F"
      "AVI ";
  for (int i = 0; i < kLists; i++) video += "LIST\xFF\xFF\xFF\x7Flist";
  const auto data = BWData::withBytes(video.data(), video.size());
  EXPECT_FALSE(LXImageSourceCreateWithData(data));
  constexpr size_t kServersStack = 256 << 10;
  // With 256 KB for 200,000 levels, little more than one byte is left for each, so a reader that
  // calls itself for each nested list can't get through here.
  work::callOnStack(kServersStack, [&] { EXPECT_FALSE(LXImageSourceCreateWithData(data)); });
}

// The tags of these previews contradict each other, or promise more data than the file has.
TEST(RAWFiles, PreviewsNeverReadBeyondTheirFile) {
  constexpr double kBytes = 3 * 300 * 200, kBehind = kPixels + 2 * 64 * 48, kWhite = 4000;
  const Tags size = {{256, {Long, {300}}}, {257, {Long, {200}}}, {279, {Long, {kBytes}}}};
  // insert() leaves existing keys alone, so the tags of a case take precedence over those in
  // `size`.
  const auto with = [&](Tags more) {
    more.insert(size.begin(), size.end());
    return more;
  };
  const struct {
    const char* name;
    double bits;
    Tags tags;
    // The expected width of the preview, or 0 if it has to be refused. With the strip of negative
    // length, 94,096 and 2^32 - 90,000 add up to just 4096 in 32 bits, so the sum alone doesn't
    // give it away. The preview beyond the end starts 181,000 bytes behind the sensor's values and
    // needs 180,000 more, while only 360,000 follow them.
    int width;
  } kCases[] = {
      {"whole", 8, size, 300},
      {"larger than the picture, in 16 bits", 16, with({{279, {Long, {2 * kBytes}}}}), 300},
      {"planes that each claim the length of all", 8, with({{259, {Short, {0}}}}), 300},
      {"planes that are longer than the file", 8, with({{259, {Short, {0}}}, {279, {Long, {1e9}}}}), 300},
      {"two strips", 8, with({{273, {Long, {kBehind, kBehind + 90000}}}, {279, {Long, {90000, 90000}}}}), 300},
      {"a strip of negative length", 8,
       with({{273, {Long, {kBehind, kBehind}}}, {279, {Long, {90000 + 4096, 4294967296 - 90000}}}}), 0},
      {"a strip outside", 8, with({{273, {Long, {kBehind, 2e9}}}, {279, {Long, {90000, 90000}}}}), 0},
      {"beyond the end", 8, with({{273, {Long, {kBehind + kBytes + 1000}}}}), 0},
      {"a JPEG file of ten bytes", 8, with({{259, {Short, {7}}}, {262, {Short, {6}}}, {279, {Long, {10}}}}), 0},
  };
  for (const auto& [name, bits, tags, width] : kCases) {
    const auto file = tiffFile(pictureTags(0, Mosaic, 1, 16, kPixels,
                                           {{271, text("Example")},
                                            {330, kPlaceBeside},
                                            {33421, {Short, {2, 2}}},
                                            {33422, {Byte, {0, 1, 1, 2}}},
                                            {50706, kVersion},
                                            {50717, {Long, {kWhite}}}}),
                               pictureTags(1, Colors, 3, bits, kBehind, tags),
                               std::vector<uint8_t>(size_t(kBehind - kPixels + 2 * kBytes), 7));
    const auto raw = VLRAWFilter::filterWithImageData(file);
    const auto preview = raw->previewImage();
    ASSERT_EQ(preview->extent().width, width) << name;
    if (width && bits == 8) {
      // This corner is the last pixel of the preview, so it shows that the data was read to its
      // end.
      EXPECT_NEAR(encoded(Developed(preview).green(299, 199)), 7 / 255.0, 0.002) << name;
    }
    // Decoding the preview must not change the sensor's white level.
    EXPECT_LT(Developed(raw).largestDifference(Developed(VLRAWFilter::filterWithImageData(file))), 1e-6) << name;
  }
}

// Cameras that were converted to monochrome still write their colour matrix and white balance.
TEST(RAWFiles, MonochromeImagesHaveNoWhiteBalance) {
  const auto numbers = [](Type type, std::initializer_list<double> shares) {
    Tag tag{type, {}};
    // Each share becomes a fraction with the denominator 10000: 0.7 is stored as 7000 / 10000.
    for (const double share : shares) tag.numbers.insert(tag.numbers.end(), {share * 10000, 10000});
    return tag;
  };
  const auto& m = Shot::kXYZToCamera;
  const auto file =
      tiffFile(pictureTags(0, Light, 1, 16, kPixels,
                           {{271, text("Example")},
                            {50706, kVersion},
                            {50714, {Long, {0x1010}}},
                            {50721, numbers(SignedRational, {m[0], m[1], m[2], m[3], m[4], m[5], m[6], m[7], m[8]})},
                            {50728, numbers(Rational, {0.5, 1, 0.7})}}),
               {}, std::vector<uint8_t>(2 * 64 * 48, 0x40));
  const auto raw = VLRAWFilter::filterWithImageData(file);
  makePlain(*raw);
  // The pixels are 0x4040 = 16448 and the black level is 0x1010 = 4112, so the result is (16448 -
  // 4112) / (65535 - 4112) = 0.2. If the white balance of 0.5, 1 and 0.7 were applied, the
  // channels would differ.
  for (const double channel : Developed(raw).at(30, 20)) EXPECT_NEAR(channel, 0.2, 0.002);
}

TEST(RAWFiles, AnOrientationOf0CountsAs1) {
  const auto raw = Shot{.scene = kGray.scene, .orientation = 0}.filter();
  EXPECT_EQ(raw->orientation(), 1);
  EXPECT_EQ(raw->outputImage()->extent().width, 96);
}

TEST(RAWFiles, CaptionsAreKept) {
  Shot shot = kGray;
  shot.others[33723] = {Undefined, {0x1C, 2, 120, 0, 3, 's', 'e', 'a'}};
  const auto photo = VLImage::imageWithData(shot.dng());
  const auto jpeg = VLContext::context()->JPEGRepresentationOfImage(photo, photo->colorSpace());
  // The length of 8 has to be given, because the record contains a zero byte, at which the literal
  // would otherwise end after three bytes.
  EXPECT_NE(jpeg->text().find(std::string_view("\x1C\x02\x78\0\x03sea", 8)), std::string_view::npos);
}

TEST(RAWFiles, HoldNoPixelsOfUnusedImages) {
  const auto file = Shot{kGray.scene, 1600, 1000}.dng();
  const auto taken = [] {
    // The allocator counts the blocks in its heap and the large ones that it maps on their own
    // separately. Pixels take large blocks, so both numbers are needed.
    const auto memory = mallinfo2();
    return double(memory.uordblks + memory.hblkhd);
  };
  std::vector<Ref<LXImageSource>> open;
  double before = 0;
  for (int i = 0; i < 3; i++) {
    open.push_back(LXImageSourceCreateWithData(file));
    EXPECT_TRUE(LXImageSourceCreateImageAtIndex(open.back(), 0, {{kLXImageSourceShouldCache, false}}));
    if (i == 0) before = taken();  // the first one also allocates what all share
  }
  // The average of the two later sources must stay below half of the 3.2 MB that the sensor's
  // values take. All three sources are still open here, while the images made from them are gone.
  EXPECT_LT((taken() - before) / 2, 0.5 * 2 * 1600 * 1000);
}

TEST(RAWFiles, OrdinaryImagesSupportExposureAndScale) {
  const auto raw = VLRAWFilter::filterWithImageURL(BWURL::fileURLWithPath(showcase::photoPath()));
  EXPECT_FALSE(raw->isSharpnessSupported());
  raw->setDraftModeEnabled(true);
  raw->setScaleFactor(0.25);
  const Developed before(raw);
  // A quarter of 512. The native size below stays that of the file, whatever the scale.
  EXPECT_EQ(before.width, 128);
  EXPECT_EQ(raw->nativeSize().width, 512);
  EXPECT_EQ(as<VLRAWFilter>(raw->copy())->imageURL()->path(), showcase::photoPath());
  raw->setExposure(-1);
  EXPECT_NEAR(Developed(raw).green(60, 30) / before.green(60, 30), 0.5, 0.01);
}

TEST(RAWFiles, ReturnTheirMattes) {
  // Each entry has the key under which a matte is written, the option that asks for it when the
  // file is read, and the method that returns it.
  const std::tuple<const char*, const char*, Ref<VLImage> (VLRAWFilter::*)() const> mattes[] = {
      {kVLImageRepresentationPortraitEffectsMatteImage, kVLImageAuxiliaryPortraitEffectsMatte,
       &VLRAWFilter::portraitEffectsMatte},
      {kVLImageRepresentationSemanticSegmentationSkinMatteImage, kVLImageAuxiliarySemanticSegmentationSkinMatte,
       &VLRAWFilter::semanticSegmentationSkinMatte},
      {kVLImageRepresentationSemanticSegmentationHairMatteImage, kVLImageAuxiliarySemanticSegmentationHairMatte,
       &VLRAWFilter::semanticSegmentationHairMatte},
      {kVLImageRepresentationSemanticSegmentationGlassesMatteImage, kVLImageAuxiliarySemanticSegmentationGlassesMatte,
       &VLRAWFilter::semanticSegmentationGlassesMatte},
      {kVLImageRepresentationSemanticSegmentationSkyMatteImage, kVLImageAuxiliarySemanticSegmentationSkyMatte,
       &VLRAWFilter::semanticSegmentationSkyMatte},
      {kVLImageRepresentationSemanticSegmentationTeethMatteImage, kVLImageAuxiliarySemanticSegmentationTeethMatte,
       &VLRAWFilter::semanticSegmentationTeethMatte}};
  const auto square = [](double side) { return VLImage::whiteImage()->imageByCroppingToRect({0, 0, side, side}); };
  for (const auto& [stored, option, matte] : mattes) {
    const auto file = softwareContext()->JPEGRepresentationOfImage(
        square(32), LXColorSpaceCreateWithName(kLXColorSpaceSRGB), {{stored, square(16)}});
    // The photo is 32 pixels wide and its matte 16, so the width tells which of the two was
    // returned.
    EXPECT_EQ((*VLRAWFilter::filterWithImageData(file).*matte)()->extent().width, 16) << option;
    EXPECT_EQ(VLFilter::filterWithImageData(file, {{option, true}})->outputImage()->extent().width, 16) << option;
    EXPECT_FALSE((*kGray.filter().*matte)()) << option;
  }
}

}  // namespace
