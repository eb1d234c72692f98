// Photos of known scenes must have the colours of the scenes.
#include "chart.h"
#include "showcase/showcase.h"

namespace {

TEST(RAWImages, ColorsAreTrueForEverySensorAndOrientation) {
  for (int i = 0; i < 10; i++) {
    SCOPED_TRACE(i);
    // The three remainders run independently, so ten shots cover the five values of redSite twice,
    // orientations 1 to 8 and margins 0 to 2. For i = 7 that is redSite 1, orientation 8 and
    // margin 1. A redSite of -1 makes sensor() write three samples per pixel instead of a mosaic.
    const Shot shot{.scene = chart, .redSite = i % 5 - 1, .orientation = i % 8 + 1, .margin = i % 3};
    const auto raw = shot.plainFilter();
    const Developed picture(raw);
    ASSERT_EQ(picture.width, shot.orientation > 4 ? 64 : 96);
    expectChart(picture, shot.orientation);
    raw->setDraftModeEnabled(true);
    raw->setScaleFactor(0.5);
    expectChart(Developed(raw), shot.orientation, 2);
  }
}

TEST(RAWImages, MosaicsOfSixBySixMayBeOfAnySize) {
  // 64 rows leave 4 over after ten repeats of the six-row pattern, while 900 x 600 is divisible by
  // 6 in both directions.
  for (const int height : {64, 600}) {
    SCOPED_TRACE(height);
    const Shot shot{.scene = chart, .width = height * 3 / 2, .height = height, .sixBySix = true};
    const Developed picture(shot.plainFilter());
    expectChart(picture);
    // std::abs(x - 4) finds the pixel four steps inward from either side: 0 gives 4, and width - 1
    // gives width - 5. Demosaicing that goes wrong where neighbours are missing shows as a jump
    // between the two.
    for (const auto& [x, y] :
         {std::pair(0, 0), {0, height - 1}, {picture.width - 1, 0}, {picture.width - 1, height - 1}})
      EXPECT_LT(deltaE(picture.at(x, y), picture.at(std::abs(x - 4), std::abs(y - 4))), 2) << x << ", " << y;
    const Developed finished(VLImage::imageWithData(shot.dng()));
    const Developed half(VLImage::imageWithData(shot.dng(), {{kLXImageSourceSubsampleFactor, 2}}));
    EXPECT_EQ(half.width, height * 3 / 4);
    EXPECT_LT(deltaE(half.at(4, 4), finished.at(8, 8)), 1);
  }
}

TEST(RAWImages, BuffersAreDevelopedLikeFiles) {
  constexpr uint32_t kFormats[] = {'rgg4', 'grb4', 'gbr4', 'bgg4'};
  for (int site = 0; site < 4; site++) {
    // The index into kFormats equals redSite. Sites 2 and 3 get an odd height, 64 + 1 = 65, so the
    // last row lacks its partner in the 2 x 2 tile.
    const Shot shot{.scene = chart, .height = 64 + site / 2, .redSite = site};
    const auto buffer = DQPixelBufferCreate(96, uint64_t(shot.height), kFormats[site]);
    ASSERT_TRUE(buffer);
    const auto values = shot.sensor();
    PlexaLock(buffer->plexa(), 0);
    // Rows are copied one by one because the buffer may have more bytes per row than the 2 * 96
    // that sensor() packs without gaps.
    for (size_t y = 0; y < size_t(shot.height); y++)
      std::memcpy(static_cast<char*>(PlexaGetBaseAddress(buffer->plexa())) + y * PlexaGetBytesPerRow(buffer->plexa()),
                  &values[96 * y], 2 * 96);
    PlexaUnlock(buffer->plexa(), 0);
    const auto arrayOf = [](const auto& numbers) {
      return std::apply([](auto... v) { return BWArray::of(v...); }, numbers);
    };
    // A bare buffer has no tags, so the dictionary supplies the levels, the matrix and the neutral
    // that dng() would write into a file.
    const auto raw = VLRAWFilter::filterWithDQPixelBuffer(buffer, {{"BlackLevel", Shot::kBlack},
                                                                   {"WhiteLevel", Shot::kWhite},
                                                                   {"ColorMatrix1", arrayOf(Shot::kXYZToCamera)},
                                                                   {"AsShotNeutral", arrayOf(shot.neutral())}});
    makePlain(*raw);
    expectChart(Developed(raw));
    EXPECT_FALSE(raw->previewImage());
  }
  EXPECT_FALSE(VLFilter::filterWithDQPixelBuffer(DQPixelBufferCreate(8, 8, 'BGRA'), make<BWDictionary>(), nullptr));
}

TEST(RAWImages, BlackMayDifferInEachColumnAndRow) {
  // The offsets swing by 120 around the mean. With means of 40 and -10, the black of a pixel lies
  // between kBlack - 210 and kBlack + 270.
  const auto levels = [](int count, double mean) {
    std::vector<double> all;
    for (int i = 0; i < count; i++) all.push_back(mean + 120 * std::sin(i / 5.0));
    return all;
  };
  for (const int redSite : {0, 3, -1}) {
    SCOPED_TRACE(redSite);
    // gray(4) is four times what fills the strongest channel, so sensor() cuts that channel off at
    // the white level, whatever the black of its row and column. Subtracting those blacks must not
    // leave stripes there.
    const Shot shot{.scene = [](double x, double) { return gray(x < 48 ? 0.01 : 4); },
                    .redSite = redSite,
                    .columnBlacks = levels(96, 40),
                    .rowBlacks = levels(64, -10)};
    const Developed plain(shot.plainFilter()), finished(VLImage::imageWithData(shot.dng()));
    const LXRect dark{4, 4, 40, 56}, full{54, 4, 38, 56};
    EXPECT_NEAR(plain.mean(dark, luminance), 0.01, 0.001);
    // This picture didn't go through makePlain(), so the default rendering is expected to lift the
    // gray of 0.01 to 0.02.
    EXPECT_NEAR(finished.mean(dark, luminance), 0.02, 0.001);
    for (const auto* picture : {&plain, &finished})
      for (const LXRect& r : {dark, full}) EXPECT_LT(picture->deviation(r, luminance), 0.001);
  }
}

TEST(RAWImages, BlackMayDifferByColorAndTheActiveAreaMayBeginAnywhere) {
  for (const int redSite : {-1, 0, 1, 2, 3}) {
    Shot shot{.scene = chart, .redSite = redSite, .margin = 4, .siteBlacks = {0, 500, 1500, 900}};
    // Four entries give one black per site of the 2 x 2 tile. Three samples per pixel need twelve,
    // read as 3 * site + colour: blue at site 1 gets entry 5, which is 100.
    if (redSite < 0) shot.siteBlacks = {0, 500, 1500, 900, 200, 100, 300, 700, 400, 1200, 800, 600};
    // The 104 columns are the 96 of the picture and a margin of 4 on both sides. Squares modulo 7
    // give offsets of 0, 30, 120 and 60 that don't repeat in step with the 2 x 2 tile.
    for (int x = 0; x < 104; x++) shot.columnBlacks.push_back(x * x % 7 * 30);
    const Developed expected(shot.plainFilter());
    // An odd covered value shifts the active area against the 2 x 2 tile. A reader that counts the
    // mosaic or the blacks from the corner of the file, not of the active area, would then get
    // other colours than the uncovered shot.
    for (int i = 0; i < 8; i++) {
      shot.covered = i / 2;
      shot.coversRowsAlone = i % 2;
      SCOPED_TRACE(testing::Message() << redSite << ' ' << shot.covered << ' ' << shot.coversRowsAlone);
      const Developed picture(shot.plainFilter());
      expectChart(picture);
      EXPECT_LT(picture.largestDifference(expected), 0.002);
    }
  }
}

TEST(RAWImages, ValuesMayBeStoredInTiles) {
  // On 96 x 64 pixels, tiles of 32 fit exactly, the lower tiles of 48 are two thirds filler, and a
  // single tile of 128 is larger than the picture.
  for (const int redSite : {0, -1})
    for (const int side : {32, 48, 128}) {
      SCOPED_TRACE(side);
      const Shot shot{.scene = chart, .redSite = redSite, .tileSide = side};
      expectChart(Developed(shot.plainFilter()));
      const auto file = shot.dng();
      // The cut falls inside the last tile: with sides of 32 a mosaic loses 1024 of its 2048
      // bytes. The filter must still be created, but with an empty image.
      const auto cut = BWData::withBytes(file->bytes(), file->length() - size_t(side * side));
      if (side == 32) EXPECT_TRUE(LXRectIsEmpty(VLRAWFilter::filterWithImageData(cut)->outputImage()->extent()));
    }
}

// In these files the lowest strip comes first.
TEST(RAWImages, StripsMayBeInAnyOrder) {
  constexpr int kRows = 16;
  for (const int redSite : {0, -1}) {
    Shot shot{.redSite = redSite};
    const int strips = shot.height / kRows, bytes = 2 * kRows * shot.width * (redSite < 0 ? 3 : 1);
    // The chart is reordered strip by strip, while rows within a strip keep their order. With four
    // strips, row 5 shows the chart's row 5 + 16 * 3 = 53, so sensor() writes the lowest strip
    // first.
    shot.scene = [&](double x, double y) {
      const int strip = int(y) / kRows;
      return chart(x, y + kRows * (strips - 1 - 2 * strip));
    };
    Tag places{Long, {}};
    // The offsets count down to undo that order: the top strip is found last, at kPixels + 3 *
    // 3072 in a mosaic.
    for (int i = strips - 1; i >= 0; i--) places.numbers.push_back(double(kPixels) + i * bytes);
    shot.others = {
        {273, places}, {278, {Long, {kRows}}}, {279, {Long, std::vector<double>(size_t(strips), double(bytes))}}};
    expectChart(Developed(shot.plainFilter()));
  }
}

TEST(RAWImages, TheFilesDefaultCropIsApplied) {
  Shot shot{.scene = chart, .margin = 4};
  const Developed whole(shot.plainFilter());
  // The numbers are top, left, bottom and right as shares of the picture: rows 16 to 48 and
  // columns 12 to 84, hence 72 x 32. Pixel (8, 9) of the crop is therefore (20, 25) of the whole.
  shot.others = {{51125, {Rational, {0.25, 0.125, 0.75, 0.875}}}};
  for (const bool finished : {false, true}) {
    const Developed chosen(finished ? VLImage::imageWithData(shot.dng())
                                    : Ref<VLImage>(shot.plainFilter()->outputImage()));
    ASSERT_EQ(std::pair(chosen.width, chosen.height), std::pair(72, 32));
    if (!finished) EXPECT_LT(deltaE(chosen.at(8, 9), whole.at(20, 25)), 0.1);
  }
}

TEST(RAWImages, PixelsThatArentSquareAreStretchedAndTheCropWithThem) {
  for (const int redSite : {0, -1}) {
    // The 32 stored rows sample the chart at double steps, so stretching by a pixelHeight of 2
    // must bring back the normal chart in 64 rows. The margin of 20 counts stored pixels and has
    // to be stretched too, or the crop shows the wrong part.
    const Shot shot{.scene = [](double x, double y) { return chart(x, 2 * y); },
                    .width = 96,
                    .height = 32,
                    .redSite = redSite,
                    .margin = 20,
                    .pixelHeight = 2};
    const Developed picture(shot.plainFilter()), finished(VLImage::imageWithData(shot.dng()));
    for (const auto* developed : {&picture, &finished})
      ASSERT_EQ(std::pair(developed->width, developed->height), std::pair(96, 64));
    expectChart(picture);
  }
}

TEST(RAWImages, HighlightsAreStretchedWithTheirPixels) {
  // Red doubles every 16 columns, from 1/16 at the left to 4 at the right, so one row leads from
  // ordinary values into clipped ones.
  const auto lamps = [](double x, double) { return Color{std::exp2(x / 16 - 4), 0.02, 0.02}; };
  const auto raw = Shot{.scene = lamps, .sixBySix = true, .pixelHeight = 4}.plainFilter();
  raw->setExposure(-1);
  const Developed picture(raw);
  ASSERT_EQ(picture.height, 256);
  // The scene doesn't depend on y, so both rows must agree. Output rows 24 and 216 come from
  // sensor rows 6 and 54, which both start a repeat of the 6 x 6 pattern, so the mosaic itself
  // adds no difference.
  for (int x = 8; x < 88; x++) EXPECT_LT(deltaE(picture.at(x, 24), picture.at(x, 24 + 8 * 24)), 1) << x;
}

TEST(RAWImages, WhiteMayDifferByColor) {
  for (const double black : {0, 900}) {
    Shot shot{.scene = chart, .redSite = -1, .siteBlacks = {0, black, 300}, .whites = {9000, 16383, 60000}};
    expectChart(Developed(shot.plainFilter()));
    shot.scene = [](double x, double) { return gray(x / 96); };
    const Developed finished(VLImage::imageWithData(shot.dng()));
    for (int x = 4; x < 96; x += 8) EXPECT_LT(colorfulness(finished.at(x, 30)), 0.02) << x;
  }
}

TEST(RAWImages, OneBlackLevelMayServeAllColors) {
  // sensor() repeats the last entry of a short list, so the single 3000 applies to the four sites
  // or the three samples alike.
  for (const int redSite : {-1, 0})
    expectChart(Developed(Shot{.scene = chart, .redSite = redSite, .siteBlacks = {3000}}.plainFilter()));
}

TEST(RAWImages, APhotoKeepsItsDetail) {
  const Developed photo(showcase::photo());
  const auto raw = Shot{[&](double x, double y) { return photo.at(int(x), int(y)); }, 512, 512}.plainFilter();
  const Developed picture(raw);
  double sum = 0;
  for (size_t i = 0; i < photo.pixels.size(); i++)
    for (size_t c = 0; c < 3; c++) sum += std::pow(encoded(photo.pixels[i][c]) - encoded(picture.pixels.at(i)[c]), 2);
  // This is the peak signal-to-noise ratio in decibels for a peak of 1: 35 allows a mean squared
  // error of about 0.0003.
  EXPECT_GE(-10 * std::log10(sum / 3 / double(photo.pixels.size())), 35);
}

TEST(RAWImages, ImagesThatAFilterEnlargesTurnLikeOthers) {
  const auto raw = Shot{.scene = [](double x, double) { return gray(x / 100); }}.plainFilter();
  for (int orientation = 1; orientation <= 8; orientation++) {
    raw->setOrientation(orientation);
    raw->setLinearSpaceFilter(nullptr);
    const LXRect plain = raw->outputImage()->extent();
    raw->setLinearSpaceFilter(VLFilter::filterWithName("VLGaussianBlur", {{kVLInputRadiusKey, 2}}));
    const LXRect wide = raw->outputImage()->extent();
    EXPECT_GT(wide.width, plain.width);
    // The blur grows the image equally on opposite sides, so a turn about the wrong centre would
    // show as a shifted middle.
    EXPECT_EQ(LXRectGetMidX(wide), LXRectGetMidX(plain)) << orientation;
    EXPECT_EQ(LXRectGetMidY(wide), LXRectGetMidY(plain)) << orientation;
  }
}

TEST(RAWImages, LocalToneMappingIsTheSameInEverySize) {
  const auto developed = [](int size) {
    const Shot shot{.scene = [=](double x, double) { return gray(x < 250 * size ? 0.02 : 0.5 + x / size / 2000); },
                    .width = 400 * size,
                    .height = 60 * size};
    const auto raw = shot.plainFilter();
    raw->setValue(1, kVLInputLocalToneMapAmountKey);
    return Developed(raw);
  };
  const Developed small = developed(1), large = developed(4);
  // Small pixel x covers the large columns 4x to 4x + 3, so 4x + 2 lies in its middle, and row 120
  // matches row 30.
  for (int x = 10; x < 400; x += 20) EXPECT_NEAR(large.green(4 * x + 2, 120) / small.green(x, 30), 1, 0.03) << x;
}

TEST(RAWImages, ScalesAreWholeAndDraftsLeaveNoTrace) {
  const Shot shot{.scene = chart, .width = 101, .height = 67};
  const auto raw = shot.filter();
  for (const bool draft : {false, true})
    for (const auto& [scale, width, height] : {std::tuple{0.25f, 25, 17}, {0.3f, 30, 20}, {0.75f, 76, 50}}) {
      raw->setDraftModeEnabled(draft);
      raw->setScaleFactor(scale);
      const Developed picture(raw);
      EXPECT_EQ(std::pair(picture.width, picture.height), std::pair(width, height));
      EXPECT_NEAR(picture.pixels.back()[3], 1, 1e-3);
      EXPECT_EQ(raw->nativeSize().width, 101);
    }
  raw->setScaleFactor(-1);
  EXPECT_TRUE(LXRectIsEmpty(raw->outputImage()->extent()));
  // Draft mode is still on from the last turn. A scale above 1 must act like 1, and at full size
  // the draft must equal a fresh filter exactly.
  raw->setScaleFactor(2);
  EXPECT_EQ(Developed(raw).largestDifference(Developed(shot.filter())), 0);
}

TEST(RAWImages, DraftsHaveNoColoredEdges) {
  const auto colored = [](const Scene& scene, int redSite) {
    const auto raw = Shot{.scene = scene, .redSite = redSite}.plainFilter();
    raw->setDraftModeEnabled(true);
    raw->setScaleFactor(0.5);
    return Developed(raw).mean({2, 2, 44, 28}, colorfulness);
  };
  for (int site = 0; site < 4; site++) {
    const auto stripes = [](double x, double y) { return gray(std::fmod(x + 0.02 * y, 13) < 6 ? 0.02 : 0.6); };
    EXPECT_LT(colored(stripes, site), 0.03) << site;
    for (int angle = 0; angle < 180; angle += 20) {  // thin lines, as letters have them
      const double c = std::cos(angle * M_PI / 180), s = std::sin(angle * M_PI / 180);
      // Adding 110, ten periods of 11, keeps the argument of fmod positive: at 160 degrees x * c
      // alone goes down to about -90. The gray falls from 0.8 to 0.05 in the middle of a line.
      const auto lines = [=](double x, double y) {
        return gray(0.8 - 0.75 * std::exp(-std::pow((std::fmod(x * c + y * s + 110, 11) - 5.5) / 0.9, 2)));
      };
      EXPECT_LT(colored(lines, site), 0.085) << site << ", " << angle;
    }
  }
}

TEST(RAWImages, RenderersAndWorkingSpacesAgreeWithAllStagesActive) {
  const auto raw = Shot{.scene = chart,
                        .width = 300,
                        .margin = 3,
                        .sensitivity = 1600,
                        .noise = 0.005,
                        .demosaicedOpcodes = opcode(1, {1}, {1, -0.06, 0, 0, 0.01, 0.01, 0.4, 0.5})}
                       .filter();
  for (const char* key :
       {kVLInputNoiseReductionAmountKey, kVLInputMoireAmountKey, kVLInputNoiseReductionContrastAmountKey,
        kVLInputLocalToneMapAmountKey, "inputHueMagYG", kVLInputEVKey, kVLInputBaselineExposureKey, kVLInputBiasKey})
    raw->setValue(0.5, key);
  const auto image = raw->outputImage();
  const Developed whole(image);
  for (const char* space : {kLXColorSpaceSRGB, kLXColorSpaceDisplayP3}) {
    const auto working = LXColorSpaceCreateWithName(space);
    EXPECT_LT(whole.largestDifference(Developed(image, {{kVLContextWorkingColorSpace, working}})), 0.01) << space;
  }
  EXPECT_LT(whole.largestDifference(Developed(image, {{kVLContextUseSoftwareRenderer, 2}})), 0.01);
  // A part rendered alone must match the whole, even after stages that look at neighbouring
  // pixels. Rectangles count from the bottom but pixel rows from the top, so the first one, 13
  // high, starts at row 64 - 13 = 51.
  for (const LXRect rect : {LXRect{0, 0, 21, 13}, {37, 21, 40, 30}, {280, 50, 20, 14}}) {
    const Developed piece(image->imageByCroppingToRect(rect));
    double largest = 0;
    for (int y = 0; y < piece.height; y++)
      for (int x = 0; x < piece.width; x++)
        largest = std::max(
            largest, std::fabs(piece.green(x, y) - whole.green(int(rect.x) + x, 64 - int(rect.y + rect.height) + y)));
    EXPECT_LT(largest, 0.002) << rect.x;
  }
}

TEST(RAWImages, ShadowsSurviveAContextOfEightBits) {
  // The ramp ends near 0.024, which four stops raise to 0.38. Rounding to eight linear bits before
  // the exposure would turn steps of 1/255 into 16/255, about 0.06, far above the limit of 0.01.
  const auto raw = Shot{[](double x, double) { return gray(x / 4000); }}.filter();
  raw->setExposure(4);
  const auto image = raw->outputImage();
  EXPECT_LT(Developed(image).largestDifference(Developed(image, {{kVLContextWorkingFormat, kVLFormatRGBA8}})), 0.01);
}

}  // namespace
