// Features that only OpenEXR files or only HEIF files have.
#include <cstring>
#include <random>

#include "Codexa/DecodedPixels.h"
#include "Lattix/Color.h"
#include "Lattix/Color/CodedSpaces.h"
#include "written-pictures.h"

// Some sizes have exactly as many bytes after compression as before.
TEST(ImageFiles, OpenEXRKeepsNoiseOfEverySize) {
  std::minstd_rand random(1);
  for (size_t i = 0; i < 500; i++) {
    // Goes through all 100 sizes up to 20 x 5, five times each with other noise.
    const size_t width = 1 + i % 20, height = 1 + i / 20 % 5;
    LXImageDescription d = picture(kRGBAHalf, width, height)->details();
    uint8_t* bytes;
    const auto data = BWData::withLength(d.bytesPerRow * height, &bytes);
    for (size_t at = 0; at < data->length(); at += 2) {
      // As half floats, these are numbers from 0.125 to just below 0.25, so none is infinite or
      // NaN. The ten random bits leave little to compress.
      const auto value = static_cast<uint16_t>(0x3000 + random() % 0x400);
      std::memcpy(bytes + at, &value, 2);
    }
    const auto file = written(kLXImageTypeOpenEXR, LXImageCreate(d, LXDataProviderCreateWithData(data)));
    const auto back = LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(file), 0);
    // The comparison is exact, so compression must not lose a single bit.
    ASSERT_TRUE(back && LXDataProviderCopyData(back->dataProvider())->isEqual(*data)) << width << " x " << height;
  }
}

// 3-D renderers may store only the part with content, or some more pixels around the display window.
TEST(ImageFiles, OpenEXRFilesShowTheirDisplayWindow) {
  constexpr int kSide = 16;
  // The frame is left, top, right and bottom in the coordinates of the stored picture, which has
  // its corner at 0, 0. So {2, 3, 12, 9} shows 11 x 7 pixels. `whole` says that stored pixels fill
  // the frame. The last frame shows none of them.
  const struct {
    std::array<int32_t, 4> frame;  // including the last column and row
    bool whole;
  } cases[] = {{{2, 3, 12, 9}, true}, {{-3, -2, 20, 17}, false}, {{5, -4, 30, 7}, false}, {{100, 0, 109, 4}, false}};
  constexpr Layout kGrayFloat{"Lf", 32, 32, kFloat, kLXColorSpaceExtendedLinearGray};
  constexpr Layout kRGBHalf{"RGBh", 16, 64, kHalf | kLXImageAlphaNoneSkipLast, kLXColorSpaceExtendedLinearSRGB};
  for (const Layout& layout : {kRGBHalf, kRGBAHalf, kGrayFloat}) {
    const auto stored = picture(layout, kSide, kSide);
    const auto pixels = valuesOf(stored);
    const std::string plain(written(kLXImageTypeOpenEXR, stored)->text());
    for (const auto& [frame, whole] : cases) {
      SCOPED_TRACE(bwFormat("%s %d", layout.name, frame[0]));
      std::string file = plain;
      // The attribute's name, its type and its size of 16 bytes, after which the four numbers
      // follow. The length of 24 is given because the text has zero bytes in it.
      constexpr std::string_view kWindow("displayWindow\0box2i\0\x10\0\0\0", 24);
      std::memcpy(&file.at(file.find(kWindow) + kWindow.size()), frame.data(), sizeof frame);
      const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
      const auto shown = LXImageSourceCreateImageAtIndex(source, 0);
      const int width = frame[2] - frame[0] + 1, height = frame[3] - frame[1] + 1;
      ASSERT_EQ(shown->width(), width);
      ASSERT_EQ(shown->height(), height);
      // A picture without alpha needs it as soon as the window is larger than the stored part,
      // because the pixels outside are transparent.
      EXPECT_EQ(LXPixelLayout::of(shown->details())->hasAlpha(), layout.info == kRGBAHalf.info || !whole);
      const auto values = valuesOf(shown);
      for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
          // Column x of the window is column x + left of the stored picture. With a frame from -3,
          // the first three columns are outside.
          const int u = x + frame[0], v = y + frame[1];
          const bool inside = u >= 0 && v >= 0 && u < kSide && v < kSide;
          const float* pixel = &values[4 * (y * width + x)];
          ASSERT_EQ(pixel[3], inside ? pixels[4 * (v * kSide + u) + 3] : 0) << x << " " << y;
          if (inside) ASSERT_EQ(pixel[0], pixels[4 * (v * kSide + u)]) << x << " " << y;
        }
    }
  }
}

// A small image in a display window that would take hundreds of megabytes.
TEST(ImageFiles, OpenEXRFilesWithALargeDisplayWindowAreReadInPieces) {
  constexpr int kSide = 16, kLeft = 1, kTop = 2;
  // The window has 18 x 4,000,003 pixels of 8 bytes, about 576 MB.
  constexpr std::array<int32_t, 4> kFrame{-kLeft, -kTop, kSide, 4'000'000};
  const auto stored = picture(kRGBAHalf, kSide, kSide);
  const auto pixels = LXDataProviderCopyData(stored->dataProvider());
  std::string file(written(kLXImageTypeOpenEXR, stored)->text());
  constexpr std::string_view kWindow("displayWindow\0box2i\0\x10\0\0\0", 24);
  std::memcpy(&file.at(file.find(kWindow) + kWindow.size()), kFrame.data(), sizeof kFrame);
  file.resize(1 << 18);  // files that are too short for their display window are refused
  const auto shown =
      LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size())), 0);
  ASSERT_TRUE(shown);
  // The first rectangle includes stored pixels, the second is far below them and must be all
  // zeros.
  for (const int top : {0, 3'000'000}) {
    const LXRect rect{0, static_cast<double>(top), kSide + kLeft + 1, kSide};
    const auto blocks = LXImageProviderCopyImageBlockSet(shown->imageProvider(), rect);
    ASSERT_EQ(blocks->count(), 1u);
    const auto block = (*blocks)[0];
    for (int y = 0; y < kSide; y++)
      for (int x = 0; x < kSide; x++) {
        uint64_t is, expected = 0;
        std::memcpy(&is, block->data() + y * block->bytesPerRow() + (x + kLeft) * sizeof is, sizeof is);
        // The first two rows of the window are empty, so row 2 shows the stored row 0. The empty
        // column on the left is skipped by adding kLeft above.
        if (!top && y >= kTop)
          std::memcpy(&expected, pixels->bytes() + (y - kTop) * stored->bytesPerRow() + x * sizeof is, sizeof is);
        ASSERT_EQ(is, expected) << x << " " << y << " " << top;
      }
  }
}

// Measurements use the largest float, or its negative, where a value is missing.
TEST(ImageFiles, DownscalingTheLargestFloatsGivesFiniteNumbers) {
  // Adding just two of these as floats would overflow to infinity, so a plain sum for the average
  // can't work.
  constexpr float kMissing = -std::numeric_limits<float>::max();
  const LXDecodedPixels pixels(100, 70, {LXSample::Float32, true, LXAlpha::None});
  for (size_t y = 0; y < pixels.height(); y++)
    std::fill_n(reinterpret_cast<float*>(pixels.row(y)), pixels.width(), kMissing);
  // The width of 99.5 takes only half of the last column, so partial weights are tested too.
  const auto small = LXImageCreateReduced(pixels.image(nullptr), {99.5, 70}, 7, 5);
  const auto values = valuesOf(small);
  // Dividing by the expected value gives a ratio near 1, for which a small tolerance makes sense.
  for (size_t i = 0; i < values.size(); i += 4) EXPECT_NEAR(values[i] / kMissing, 1, 1e-5) << i / 4;
}

// Other programs decode gray HEIF images as RGB, so they need an RGB profile. They also depend on the brand.
TEST(ImageFiles, HEIFFilesHaveTheBrandAndProfileForOtherPrograms) {
  const std::pair<Layout, const char*> cases[] = {
      {kRGB8, "heic"}, {kRGB16, "heix"}, {kGray8, "heix"}, {kGray16, "heix"}};
  for (const auto& [layout, brand] : cases) {
    const auto file = written(kLXImageTypeHEIC, picture(layout, 64, 64));
    // A HEIF file starts with a box whose size and type take 8 bytes. The main brand follows.
    EXPECT_EQ(file->text().substr(8, 4), brand) << layout.name;
    // These are two neighbouring fields in the header of an ICC profile: the colour space of the
    // data and the space it is converted to.
    EXPECT_NE(file->text().find("RGB XYZ "), std::string_view::npos) << layout.name;
  }
}

// Files of other programs may have any of these primaries, and must keep their colours when they are converted.
TEST(ImageFiles, HEIFKeepsThePrimariesOfEveryStandard) {
  constexpr uint16_t kCurveOfSRGB = 13;
  // The extended space allows components below 0 and above 1, so colours outside sRGB are compared
  // without being clipped.
  const auto toSRGB = LXColorTransformCreate(LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB));
  const LXDecodedPixels pixels(16, 16, {});
  for (const uint16_t primaries : {1, 4, 5, 6, 7, 8, 9, 11, 12, 22}) {
    const auto space = LXColorSpaceCreateWithCode({primaries, kCurveOfSRGB});
    const auto source = LXImageSourceCreateWithData(written(kLXImageTypeHEIC, pixels.image(space)));
    const auto back = LXImageSourceCreateImageAtIndex(source, 0);
    ASSERT_TRUE(back) << primaries;
    constexpr double kGreen[] = {0.2, 0.9, 0.4};
    double before[3], after[3];
    ASSERT_TRUE(LXColorTransformConvertColorComponents(toSRGB, space, kGreen, before));
    // Compares what the same components mean in both spaces, so the space that was read may be
    // described in another way than the one written.
    ASSERT_TRUE(LXColorTransformConvertColorComponents(toSRGB, back->colorSpace(), kGreen, after));
    for (int i = 0; i < 3; i++) EXPECT_NEAR(after[i], before[i], 0.002) << primaries;
  }
}

TEST(ImageFiles, HEIFKeepsLongStrips) {
  for (const auto& [width, height] : {std::pair{9000, 1}, {31, 9000}}) {
    const auto image = picture(kRGB8, width, height);
    const auto source = LXImageSourceCreateWithData(written(kLXImageTypeHEIC, image));
    EXPECT_LE(largestDifference(image, LXImageSourceCreateImageAtIndex(source, 0)), 0.1) << width;
  }
}

TEST(ImageFiles, HEIFColoursThatTheDecoderConvertsWronglyAreRefused) {
  for (const auto& [layout, isRead] : {std::pair{kRGB8, true}, {kRGB16, false}}) {
    std::string file(written(kLXImageTypeHEIC, picture(layout, 64, 64))->text());
    size_t count = 0;
    // The name is followed by two bytes each for the primaries, the curve and the matrix, so the
    // low byte of the matrix is at 9. All such boxes are changed, and the count makes sure that
    // there was one.
    for (size_t at = 0; (at = file.find("nclx", at)) != std::string::npos; at++, count++) file[at + 9] = 8;  // YCgCo
    EXPECT_GT(count, 0);
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
    // The same change is harmless for 8 bits, where the picture is still read, but with 16 bits no
    // image may be returned.
    EXPECT_EQ(static_cast<bool>(LXImageSourceCreateImageAtIndex(source, 0)), isRead) << layout.name;
  }
}
