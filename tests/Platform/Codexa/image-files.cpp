// Pictures written and read back, for every kind of file.
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "Codexa/DecodedPixels.h"
#include "Codexa/ImageDestination.h"
#include "Codexa/ImageSource.h"
#include "Codexa/JPEG/JPEGSegments.h"
#include "Codexa/PicturesOnDemand.h"
#include "Lattix/CodedSpaces.h"
#include "Lattix/Color.h"
#include "Lattix/PixelRow.h"
#include "Pixway/Half.h"
#include "support/log-capture.h"

using namespace std::string_literals;

namespace {

struct Layout {
  const char* name;
  size_t bits, pixelBits;
  LXBitmapInfo info;
  const char* space;
};

// Smooth, so that lossy files keep it; alpha too.
Ref<LXImage> picture(const Layout& l, size_t width, size_t height) {
  LXImageDescription d{.width = width,
                       .height = height,
                       .bitsPerComponent = l.bits,
                       .bitsPerPixel = l.pixelBits,
                       .bytesPerRow = width * l.pixelBits / 8,
                       .colorSpace = LXColorSpaceCreateWithName(l.space),
                       .bitmapInfo = l.info};
  uint8_t* bytes;
  const auto data = BWData::withLength(d.bytesPerRow * height, &bytes);
  const auto layout = *LXPixelLayout::of(d);
  std::vector<float> row(4 * width);
  for (size_t y = 0; y < height; y++) {
    const float v = static_cast<float>(y) / static_cast<float>(height);
    for (size_t x = 0; x < width; x++) {
      const float u = static_cast<float>(x) / static_cast<float>(width), a = layout.hasAlpha() ? 0.5f + 0.5f * v : 1;
      const float c[] = {u, v, 0.5f + 0.25f * (u - v)};
      for (int i = 0; i < 3; i++) row[4 * x + i] = c[i] * (layout.isPremultiplied() ? a : 1);
      row[4 * x + 3] = a;
    }
    layout.write(row.data(), width, bytes + y * d.bytesPerRow);
  }
  return LXImageCreate(d, LXDataProviderCreateWithData(data));
}

std::vector<float> valuesOf(const Ref<LXImage>& image) {
  const auto data = LXDataProviderCopyData(image->dataProvider());
  const auto layout = *LXPixelLayout::of(image->details());
  std::vector<float> values(4 * image->width() * image->height());
  for (size_t y = 0; y < image->height(); y++)
    layout.read(data->bytes() + y * image->bytesPerRow(), image->width(), &values[4 * image->width() * y]);
  if (layout.isPremultiplied())
    for (size_t i = 0; i < values.size(); i++)
      if (i % 4 != 3) values[i] /= values[i | 3];
  return values;
}

double largestDifference(const Ref<LXImage>& a, const Ref<LXImage>& b) {
  if (!a || !b || a->width() != b->width() || a->height() != b->height()) return INFINITY;
  const auto x = valuesOf(a), y = valuesOf(b);
  double largest = 0;
  for (size_t i = 0; i < x.size(); i++) largest = std::max(largest, std::abs(double{x[i]} - y[i]));
  return largest;
}

Ref<BWData> written(const char* type, const Ref<LXImage>& image, const Ref<BWDictionary>& properties = nullptr) {
  const auto destination = LXImageDestinationCreate(type);
  LXImageDestinationAddImage(destination, image, properties);
  Ref<BWError> error;
  const auto file = LXImageDestinationFinalize(destination, &error);
  EXPECT_TRUE(file) << type << error->description();
  if (const char* folder = getenv("CODEXA_FILES"); folder && file)  // for a look with other programs
    file->writeToFile(bwFormat("%s/%s-%u", folder, type, LXImageGetIdentifier(image)));
  return file;
}

constexpr LXBitmapInfo k16 = kLXBitmapByteOrder16Little, kHalf = k16 | kLXBitmapFloatComponents,
                       kFloat = kLXBitmapByteOrder32Little | kLXBitmapFloatComponents;
constexpr Layout kRGBA8{"RGBA8", 8, 32, kLXImageAlphaLast, kLXColorSpaceDisplayP3};
constexpr Layout kRGB8{"RGB8", 8, 32, kLXImageAlphaNoneSkipLast, kLXColorSpaceSRGB};
constexpr Layout kBGRA8{"BGRA8", 8, 32, kLXBitmapByteOrder32Little | kLXImageAlphaPremultipliedFirst,
                        kLXColorSpaceSRGB};
constexpr Layout kGray8{"L8", 8, 8, 0, kLXColorSpaceGenericGrayGamma2_2};
constexpr Layout kRGBA16{"RGBA16", 16, 64, k16 | kLXImageAlphaLast, kLXColorSpaceITUR_2020};
constexpr Layout kRGB16{"RGB16", 16, 64, k16 | kLXImageAlphaNoneSkipLast, kLXColorSpaceDisplayP3};
constexpr Layout kGray16{"L16", 16, 16, k16, kLXColorSpaceGenericGrayGamma2_2};
constexpr Layout kRGBAHalf{"RGBAh", 16, 64, kHalf | kLXImageAlphaPremultipliedLast, kLXColorSpaceExtendedLinearSRGB};
constexpr Layout kRGBAFloat{"RGBAf", 32, 128, kFloat | kLXImageAlphaPremultipliedLast, kLXColorSpaceExtendedLinearSRGB};

struct Case {
  const char* type;
  Layout layout;
  double step;  // what the file may change, in its own terms
};
const Case kCases[] = {
    {kLXImageTypePNG, kRGBA8, 0},          {kLXImageTypePNG, kRGB8, 0},
    {kLXImageTypePNG, kBGRA8, 2.0 / 255},  // alpha is at least one half, so dividing it out doubles the step
    {kLXImageTypePNG, kGray8, 0},          {kLXImageTypePNG, kRGBA16, 0},
    {kLXImageTypePNG, kRGB16, 0},          {kLXImageTypePNG, kGray16, 0},
    {kLXImageTypePNG, kRGBAHalf, 0.001},   {kLXImageTypePNG, kRGBAFloat, 0.0001},
    {kLXImageTypeJPEG, kRGB8, 8.0 / 255},  {kLXImageTypeJPEG, kGray8, 3.0 / 255},
    {kLXImageTypeTIFF, kRGBA8, 0},         {kLXImageTypeTIFF, kRGB8, 0},
    {kLXImageTypeTIFF, kGray16, 0},        {kLXImageTypeTIFF, kRGBA16, 0},
    {kLXImageTypeTIFF, kRGBAHalf, 0},      {kLXImageTypeHEIC, kRGBA8, 8.0 / 255},
    {kLXImageTypeHEIC, kRGB8, 8.0 / 255},  {kLXImageTypeHEIC, kGray8, 4.0 / 255},
    {kLXImageTypeHEIC, kRGB16, 6.0 / 255}, {kLXImageTypeHEIC, kRGBA16, 6.0 / 255},
    {kLXImageTypeOpenEXR, kRGBAHalf, 0},   {kLXImageTypeOpenEXR, kRGBAFloat, 0},
};

const Ref<BWDictionary>& cameraProperties() {
  static const Ref<BWDictionary> properties = {
      {kLXImagePropertyOrientation, 6},
      {kLXImagePropertyTIFFDictionary,
       BWDictionary::of({{kLXImagePropertyTIFFModel, "Example One"}, {kLXImagePropertyTIFFCompression, 5}})},
      {kLXImagePropertyExifDictionary, BWDictionary::of({{kLXImagePropertyExifFlash, 9},
                                                         {"ExposureTime", 1.0 / 60},
                                                         {"ExposureBiasValue", -0.5},
                                                         {"ISOSpeedRatings", BWArray::of(200)},
                                                         {"LensModel", "Objektiv ä"}})},
      {kLXImagePropertyGPSDictionary, BWDictionary::of({{"Latitude", BWArray::of(52.0, 30.0, 12.25)}})},
      {kLXImagePropertyMakerTavrinDictionary, BWDictionary::of({{"33", 1.25}, {"48", 0.0075}})},
      {kLXImagePropertyMetadata,
       LXImageMetadataCreateWithValues("http://h/", "h", {{"Version", "1"}, {"Channels[0].Gamma", "2"}})}};
  return properties;
}

}  // namespace

TEST(ImageFiles, KeepPixelsColoursAndMetadata) {
  for (auto& c : kCases) {
    SCOPED_TRACE(std::string(c.type) + " " + c.layout.name);
    const auto image = picture(c.layout, 150, 70);
    const auto source = LXImageSourceCreateWithData(written(c.type, image, cameraProperties()));
    EXPECT_EQ(LXImageSourceGetType(source), c.type);
    const auto back = LXImageSourceCreateImageAtIndex(source, 0);
    EXPECT_LE(largestDifference(image, back), c.step + 1e-6);
    EXPECT_EQ(LXColorSpaceCopyICCProfileDescription(back->colorSpace()),
              LXColorSpaceCopyICCProfileDescription(image->colorSpace()));

    const auto properties = LXImageSourceCopyPropertiesAtIndex(source, 0);
    EXPECT_EQ((*properties)[kLXImagePropertyPixelWidth]->intValue(), 150);
    EXPECT_EQ((*properties)[kLXImagePropertyOrientation]->intValue(), 6);
    const auto in = [&](const char* dictionary, const char* key) {
      return (*as<BWDictionary>((*properties)[dictionary]))[key];
    };
    EXPECT_EQ(in(kLXImagePropertyTIFFDictionary, "Model")->description(), "Example One");
    EXPECT_NEAR(in(kLXImagePropertyExifDictionary, "ExposureTime")->doubleValue(), 1.0 / 60, 1e-9);
    EXPECT_EQ(in(kLXImagePropertyExifDictionary, "LensModel")->description(), "Objektiv ä");
    EXPECT_NEAR((*as<BWArray>(in(kLXImagePropertyGPSDictionary, "Latitude")))[2]->doubleValue(), 12.25, 0.01);
    if (std::string_view(c.type) == kLXImageTypeOpenEXR) continue;  // has no place for the rest
    EXPECT_EQ(in(kLXImagePropertyExifDictionary, "Flash")->intValue(), 9);
    EXPECT_EQ(in(kLXImagePropertyExifDictionary, "ExposureBiasValue")->doubleValue(), -0.5);
    EXPECT_EQ(in(kLXImagePropertyExifDictionary, "PixelXDimension")->intValue(), 150);
    EXPECT_EQ(in(kLXImagePropertyMakerTavrinDictionary, "33")->doubleValue(), 1.25);
    EXPECT_NEAR(in(kLXImagePropertyMakerTavrinDictionary, "48")->doubleValue(), 0.0075, 1e-9);
    const auto metadata = as<LXImageMetadata>((*properties)[kLXImagePropertyMetadata]);
    EXPECT_EQ(LXImageMetadataCopyTagWithPath(metadata, "h:Channels[0].Gamma")->text(), "2");
  }
}

// Of a photo: leaves of every size, and grain.
TEST(ImageFiles, AQualityMeansInHEIFFilesWhatItDoesInJPEG) {
  const auto smooth = picture(kRGB8, 400, 300);
  std::vector<uint8_t> pixels(LXDataProviderCopyData(smooth->dataProvider())->text().size());
  std::minstd_rand random(1);
  for (size_t i = 0; i < pixels.size(); i++) {
    const auto x = static_cast<double>(i / 4 % 400), y = static_cast<double>(i / 1600);
    const double leaves = 50 * std::sin(x * y / 2000) + 30 * std::sin(x / 7) * std::cos(y / 11);
    pixels[i] = static_cast<uint8_t>(128 + leaves + static_cast<double>(random() % 7));
  }
  const auto photo =
      LXImageCreate(smooth->details(), LXDataProviderCreateWithData(BWData::withBytes(pixels.data(), pixels.size())));
  const auto original = valuesOf(photo);
  double before = INFINITY;
  for (const double quality : {0.3, 0.5, 0.8, 0.9, 0.95, 1.0}) {
    SCOPED_TRACE(quality);
    size_t bytes[2];
    double error[2];
    for (const bool isHEIF : {false, true}) {
      const auto file = written(isHEIF ? kLXImageTypeHEIC : kLXImageTypeJPEG, photo,
                                {{kLXImageDestinationLossyCompressionQuality, quality}});
      const auto back = valuesOf(LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(file), 0));
      double sum = 0;
      for (size_t i = 0; i < back.size(); i++) sum += std::pow(back[i] - original[i], 2);
      bytes[isHEIF] = file->length();
      error[isHEIF] = std::sqrt(sum);
    }
    EXPECT_LT(error[1], before);
    before = error[1];
    EXPECT_LT(error[1], 1.5 * error[0]);
    if (quality < 1) EXPECT_LT(bytes[1], bytes[0]);
  }
}

TEST(ImageFiles, TellsWhoGivesTheirQualityInPercent) {
  const auto photo = picture(kRGBA8, 20, 10);
  const auto withQuality = [&](double q) {
    return written(kLXImageTypeJPEG, photo, {{kLXImageDestinationLossyCompressionQuality, q}});
  };
  const LogCapture log;
  const auto best = withQuality(1);
  EXPECT_EQ(log.text(), "");
  EXPECT_TRUE(withQuality(90)->isEqual(*best));
  EXPECT_TRUE(log.has("90 counts as 1"));
}

// Of some, compression makes just as many bytes as there were.
TEST(ImageFiles, NoiseOfEverySizeComesBackFromOpenEXR) {
  std::minstd_rand random(1);
  for (size_t i = 0; i < 500; i++) {
    const size_t width = 1 + i % 20, height = 1 + i / 20 % 5;
    LXImageDescription d = picture(kRGBAHalf, width, height)->details();
    uint8_t* bytes;
    const auto data = BWData::withLength(d.bytesPerRow * height, &bytes);
    for (size_t at = 0; at < data->length(); at += 2) {
      const auto value = static_cast<uint16_t>(0x3000 + random() % 0x400);
      std::memcpy(bytes + at, &value, 2);
    }
    const auto file = written(kLXImageTypeOpenEXR, LXImageCreate(d, LXDataProviderCreateWithData(data)));
    const auto back = LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(file), 0);
    ASSERT_TRUE(back && LXDataProviderCopyData(back->dataProvider())->isEqual(*data)) << width << " x " << height;
  }
}

// Renderers store only where something is, or some pixels around the frame as well.
TEST(ImageFiles, OpenEXRFilesShowTheirFrame) {
  constexpr int kSide = 16;
  const struct {
    std::array<int32_t, 4> frame;  // to the last column and row that belong to it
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
      constexpr std::string_view kWindow("displayWindow\0box2i\0\x10\0\0\0", 24);
      std::memcpy(&file.at(file.find(kWindow) + kWindow.size()), frame.data(), sizeof frame);
      const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
      const auto shown = LXImageSourceCreateImageAtIndex(source, 0);
      const int width = frame[2] - frame[0] + 1, height = frame[3] - frame[1] + 1;
      ASSERT_EQ(shown->width(), width);
      ASSERT_EQ(shown->height(), height);
      EXPECT_EQ(LXPixelLayout::of(shown->details())->hasAlpha(), layout.info == kRGBAHalf.info || !whole);
      const auto values = valuesOf(shown);
      for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
          const int u = x + frame[0], v = y + frame[1];
          const bool inside = u >= 0 && v >= 0 && u < kSide && v < kSide;
          const float* pixel = &values[4 * (y * width + x)];
          ASSERT_EQ(pixel[3], inside ? pixels[4 * (v * kSide + u) + 3] : 0) << x << " " << y;
          if (inside) ASSERT_EQ(pixel[0], pixels[4 * (v * kSide + u)]) << x << " " << y;
        }
    }
  }
}

// A small picture in a frame of hundreds of megabytes.
TEST(ImageFiles, OpenEXRFilesWithALargeFrameAreReadPieceByPiece) {
  constexpr int kSide = 16, kLeft = 1, kTop = 2;
  constexpr std::array<int32_t, 4> kFrame{-kLeft, -kTop, kSide, 4'000'000};
  const auto stored = picture(kRGBAHalf, kSide, kSide);
  const auto pixels = LXDataProviderCopyData(stored->dataProvider());
  std::string file(written(kLXImageTypeOpenEXR, stored)->text());
  constexpr std::string_view kWindow("displayWindow\0box2i\0\x10\0\0\0", 24);
  std::memcpy(&file.at(file.find(kWindow) + kWindow.size()), kFrame.data(), sizeof kFrame);
  file.resize(1 << 18);  // those that are too short for their frame are refused
  const auto shown =
      LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size())), 0);
  ASSERT_TRUE(shown);
  for (const int top : {0, 3'000'000}) {
    const LXRect rect{0, static_cast<double>(top), kSide + kLeft + 1, kSide};
    const auto blocks = LXImageProviderCopyImageBlockSet(shown->imageProvider(), rect);
    ASSERT_EQ(blocks->count(), 1u);
    const auto block = (*blocks)[0];
    for (int y = 0; y < kSide; y++)
      for (int x = 0; x < kSide; x++) {
        uint64_t is, expected = 0;
        std::memcpy(&is, block->data() + y * block->bytesPerRow() + (x + kLeft) * sizeof is, sizeof is);
        if (!top && y >= kTop)
          std::memcpy(&expected, pixels->bytes() + (y - kTop) * stored->bytesPerRow() + x * sizeof is, sizeof is);
        ASSERT_EQ(is, expected) << x << " " << y << " " << top;
      }
  }
}

// Measurements mark what is missing with the largest number.
TEST(ImageFiles, SmallFormsOfTheLargestNumbersAreFinite) {
  constexpr float kMissing = -std::numeric_limits<float>::max();
  const LXDecodedPixels pixels(100, 70, {LXSample::Float32, true, LXAlpha::None});
  for (size_t y = 0; y < pixels.height(); y++)
    std::fill_n(reinterpret_cast<float*>(pixels.row(y)), pixels.width(), kMissing);
  const auto small = LXImageCreateReduced(pixels.image(nullptr), {99.5, 70}, 7, 5);
  const auto values = valuesOf(small);
  for (size_t i = 0; i < values.size(); i += 4) EXPECT_NEAR(values[i] / kMissing, 1, 1e-5) << i / 4;
}

// Other programs make RGB of gray HEIF pictures, and go by the brand.
TEST(ImageFiles, HEIFSuitsOtherPrograms) {
  const std::pair<Layout, const char*> cases[] = {
      {kRGB8, "heic"}, {kRGB16, "heix"}, {kGray8, "heix"}, {kGray16, "heix"}};
  for (const auto& [layout, brand] : cases) {
    const auto file = written(kLXImageTypeHEIC, picture(layout, 64, 64));
    EXPECT_EQ(file->text().substr(8, 4), brand) << layout.name;
    EXPECT_NE(file->text().find("RGB XYZ "), std::string_view::npos) << layout.name;
  }
}

// Other programs' files name any of these, and keep their colours when they are converted.
TEST(ImageFiles, HEIFHoldsThePrimariesOfEveryStandard) {
  constexpr uint16_t kCurveOfSRGB = 13;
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
    ASSERT_TRUE(LXColorTransformConvertColorComponents(toSRGB, back->colorSpace(), kGreen, after));
    for (int i = 0; i < 3; i++) EXPECT_NEAR(after[i], before[i], 0.002) << primaries;
  }
}

TEST(ImageFiles, HEIFHoldsLongStrips) {
  for (const auto& [width, height] : {std::pair{9000, 1}, {31, 9000}}) {
    const auto image = picture(kRGB8, width, height);
    const auto source = LXImageSourceCreateWithData(written(kLXImageTypeHEIC, image));
    EXPECT_LE(largestDifference(image, LXImageSourceCreateImageAtIndex(source, 0)), 0.1) << width;
  }
}

TEST(ImageFiles, TellHowThePictureStands) {
  for (const char* type : {kLXImageTypePNG, kLXImageTypeJPEG, kLXImageTypeTIFF, kLXImageTypeHEIC})
    for (int orientation = 1; orientation <= 8; orientation++) {
      const auto image = picture(kRGB8, 128, 64);
      const auto file = written(type, image, {{kLXImagePropertyOrientation, orientation}});
      const auto source = LXImageSourceCreateWithData(file);
      const auto properties = LXImageSourceCopyPropertiesAtIndex(source, 0);
      EXPECT_EQ((*properties)[kLXImagePropertyOrientation]->intValue(), orientation) << type;
      EXPECT_EQ((*properties)[kLXImagePropertyPixelWidth]->intValue(), 128) << type << orientation;
      EXPECT_LE(largestDifference(image, LXImageSourceCreateImageAtIndex(source, 0)), 0.04) << type << orientation;
    }
}

TEST(ImageFiles, TagsTooLargeForJPEGCostNoOthers) {
  const auto properties = as<BWDictionary>(cameraProperties()->copy());
  properties->set(kLXImagePropertyTIFFDictionary,
                  BWDictionary::of({{"ImageDescription", std::string(70'000, 'x')}, {"Artist", "Me"}}));
  properties->set(kLXImagePropertyDPIWidth, 300);
  properties->set(
      kLXImagePropertyMetadata,
      LXImageMetadataCreateWithValues("http://h/", "h", {{"Long", std::string(70'000, 'x')}, {"Short", "1"}}));
  const auto source = LXImageSourceCreateWithData(written(kLXImageTypeJPEG, picture(kRGB8, 16, 16), properties));
  const auto read = LXImageSourceCopyPropertiesAtIndex(source, 0);
  EXPECT_EQ((*read)[kLXImagePropertyOrientation]->intValue(), 6);
  EXPECT_EQ((*read)[kLXImagePropertyDPIHeight]->intValue(), 300);
  EXPECT_EQ((*as<BWDictionary>((*read)[kLXImagePropertyTIFFDictionary]))["Artist"]->description(), "Me");
  EXPECT_EQ(LXImageMetadataCopyTagWithPath(as<LXImageMetadata>((*read)[kLXImagePropertyMetadata]), "h:Short")->text(),
            "1");
}

TEST(ImageFiles, SmallerPicturesAreMeansOfTheWhole) {
  for (const char* type : {kLXImageTypePNG, kLXImageTypeJPEG, kLXImageTypeHEIC}) {
    const auto file = written(type, picture(kRGB8, 805, 403), {{kLXImageDestinationEmbedThumbnail, true}});
    const auto source = LXImageSourceCreateWithData(file);
    const auto quarter = LXImageSourceCreateImageAtIndex(source, 0, {{kLXImageSourceSubsampleFactor, 4}});
    EXPECT_LE(largestDifference(quarter, picture(kRGB8, 202, 101)), 0.03) << type;
    const auto small = LXImageSourceCreateThumbnailAtIndex(source, 0, {{kLXImageSourceThumbnailMaxPixelSize, 100}});
    EXPECT_LE(largestDifference(small, picture(kRGB8, 100, 50)), 0.03) << type;
    const auto own = LXImageSourceCreateThumbnailAtIndex(source, 0);
    EXPECT_EQ(static_cast<bool>(own), std::string_view(type) != kLXImageTypePNG);
    if (own) EXPECT_LE(largestDifference(own, picture(kRGB8, own->width(), own->width() / 2)), 0.06);
  }
}

TEST(ImageFiles, ThumbnailsHaveTheColorsOfTheirPictures) {
  for (const char* space : {kLXColorSpaceSRGB, kLXColorSpaceDisplayP3, kLXColorSpaceITUR_2100_PQ}) {
    Layout layout = kRGB8;
    layout.space = space;
    const auto file = written(kLXImageTypeHEIC, picture(layout, 805, 403), {{kLXImageDestinationEmbedThumbnail, true}});
    const auto source = LXImageSourceCreateWithData(file);
    const auto own = LXImageSourceCreateThumbnailAtIndex(source, 0);
    ASSERT_TRUE(own) << space;
    EXPECT_TRUE(LXColorSpaceEqualToColorSpace(own->colorSpace(), LXColorSpaceCreateWithName(space))) << space;
  }
}

TEST(ImageFiles, PicturesOfAnyShapeAreWrittenWithAThumbnailOrWithoutOne) {
  for (const char* type : {kLXImageTypeJPEG, kLXImageTypeHEIC})
    for (const auto [width, height] : {std::pair<size_t, size_t>{640, 4}, {641, 4}, {4, 641}, {2000, 1}, {1, 2000}}) {
      const auto file = written(type, picture(kRGB8, width, height), {{kLXImageDestinationEmbedThumbnail, true}});
      const auto source = LXImageSourceCreateWithData(file);
      const auto read = LXImageSourceCreateImageAtIndex(source, 0);
      ASSERT_TRUE(read) << type << width;
      EXPECT_EQ(read->width(), width);
      EXPECT_EQ(read->height(), height);
      if (width == 640) EXPECT_TRUE(LXImageSourceCreateThumbnailAtIndex(source, 0)) << type;
    }
}

// So that a mask fits, whether it is read the same way or made smaller afterwards.
TEST(ImageFiles, SubsampledPicturesLieWhereTheWholeDoes) {
  constexpr size_t kWidth = 61, kHeight = 45;
  for (const char* type : {kLXImageTypePNG, kLXImageTypeJPEG, kLXImageTypeTIFF, kLXImageTypeHEIC})
    for (const size_t factor : {2, 4, 8}) {
      const auto source = LXImageSourceCreateWithData(written(type, picture(kRGB8, kWidth, kHeight)));
      const auto small =
          LXImageSourceCreateImageAtIndex(source, 0, {{kLXImageSourceSubsampleFactor, static_cast<int64_t>(factor)}});
      ASSERT_EQ(small->width(), (kWidth + factor - 1) / factor);
      ASSERT_EQ(small->height(), (kHeight + factor - 1) / factor);
      const auto values = valuesOf(small);
      for (size_t y = 1; y < small->height(); y++)
        for (size_t x = 0; x + 1 < small->width(); x++) {
          const float* at = &values[4 * (y * small->width() + x)];
          const double half = (factor - 1) / 2.0,
                       below = static_cast<double>((small->height() - 1 - y) * factor) + half;
          EXPECT_NEAR(at[0], (static_cast<double>(x * factor) + half) / kWidth, 0.03) << type << factor << x;
          EXPECT_NEAR(at[1], (kHeight - 1 - below) / kHeight, 0.03) << type << factor << y;
        }
    }
}

// As other programs write one behind the segment with the signature. It moves whatever lies behind it.
static Ref<BWData> withCommentBehind(std::string_view signature, const BWData& file) {
  std::string bytes(reinterpret_cast<const char*>(file.bytes()), file.length());
  const size_t length = bytes.find(signature) - 2;
  bytes.insert(length + size_t(uint8_t(bytes[length]) << 8 | uint8_t(bytes[length + 1])), "\xFF\xFE\0\4hi"s);
  return BWData::withBytes(bytes.data(), bytes.size());
}

TEST(ImageFiles, CarryAuxiliaryPictures) {
  const size_t width = 60, height = 40;
  std::vector<uint16_t> depth(width * height);
  std::vector<uint8_t> matte(64 * height), gains(width * 4 * height);
  for (size_t i = 0; i < depth.size(); i++) depth[i] = PixwayHalfFromFloat(0.5f + static_cast<float>(i % width) / 20);
  for (size_t i = 0; i < matte.size(); i++) matte[i] = static_cast<uint8_t>(i % 64 * 4);
  for (size_t i = 0; i < gains.size(); i++) gains[i] = static_cast<uint8_t>(i / 4 % width * 4);
  const auto info = [&](const auto& pixels, size_t rowBytes, uint32_t format) -> Ref<BWDictionary> {
    return {
        {kLXImageAuxiliaryDataInfoData, BWData::withBytes(pixels.data(), pixels.size() * sizeof pixels[0])},
        {kLXImageAuxiliaryDataInfoDataDescription,
         BWDictionary::of({{"Width", width}, {"Height", height}, {"BytesPerRow", rowBytes}, {"PixelFormat", format}})},
        {kLXImageAuxiliaryDataInfoMetadata, LXImageMetadataCreateWithValues("http://g/", "g", {{"Version", "7"}})}};
  };
  // The index of a JPEG file stands behind the profile, and in older ones before it.
  for (const auto& [type, before] :
       {std::pair{kLXImageTypeJPEG, "ICC_PROFILE"s}, {kLXImageTypeJPEG, "MPF\0"s}, {kLXImageTypeHEIC, ""s}}) {
    const auto destination = LXImageDestinationCreate(type);
    LXImageDestinationAddImage(destination, picture(kRGB8, 120, 80), cameraProperties());
    const auto add = [&](const char* kind, const Ref<BWDictionary>& i) {
      LXImageDestinationAddAuxiliaryDataInfo(destination, kind, i);
    };
    add(kLXImageAuxiliaryDataTypeDepth, info(depth, 2 * width, 'hdep'));
    add(kLXImageAuxiliaryDataTypePortraitEffectsMatte, info(matte, 64, 'L008'));
    add(kLXImageAuxiliaryDataTypeISOGainMap, info(gains, 4 * width, 'RGBA'));
    add(kLXImageAuxiliaryDataTypeHDRGainMap, info(matte, 6400, 'L008'));  // more than there is: left out
    Ref<BWError> error;
    auto file = LXImageDestinationFinalize(destination, &error);
    if (!before.empty()) file = withCommentBehind(before, *file);
    const auto source = LXImageSourceCreateWithData(file, nullptr, &error);
    EXPECT_TRUE(LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error)) << type << error->description();
    if (const char* folder = getenv("CODEXA_FILES"); folder && file)
      file->writeToFile(bwFormat("%s/%s-auxiliary", folder, type));

    const auto check = [&](const char* kind, auto value, double step) {
      const auto found = LXImageSourceCopyAuxiliaryDataInfoAtIndex(source, 0, kind);
      const auto metadata = as<LXImageMetadata>((*found)[kLXImageAuxiliaryDataInfoMetadata]);
      EXPECT_EQ(LXImageMetadataCopyTagWithPath(metadata, "g:Version")->text(), "7");
      const auto data = as<BWData>((*found)[kLXImageAuxiliaryDataInfoData]);
      const auto description = as<BWDictionary>((*found)[kLXImageAuxiliaryDataInfoDataDescription]);
      EXPECT_EQ((*description)["Width"]->intValue(), width);
      double worst = data ? 0 : INFINITY;
      for (size_t y = 0; data && y < height; y++)
        for (size_t x = 0; x < width; x++)
          worst = std::max<double>(
              worst, std::abs(value(data->bytes() + y * (*description)["BytesPerRow"]->integerValue(), x)));
      EXPECT_LE(worst, step) << type << kind;
      return found;
    };
    check(
        kLXImageAuxiliaryDataTypeDepth,
        [&](const uint8_t* row, size_t x) {
          return PixwayFloatFromHalf(reinterpret_cast<const uint16_t*>(row)[x]) - PixwayFloatFromHalf(depth[x]);
        },
        0.05);
    check(
        kLXImageAuxiliaryDataTypePortraitEffectsMatte,
        [&](const uint8_t* row, size_t x) { return 1.0 * row[x] - matte[x]; }, 4);
    const auto gain = check(
        kLXImageAuxiliaryDataTypeISOGainMap,
        [&](const uint8_t* row, size_t x) { return 1.0 * row[4 * x] - gains[4 * x]; }, 4);
    EXPECT_TRUE((*gain)[kLXImageAuxiliaryDataInfoPixelBuffer]);
    EXPECT_FALSE(LXImageSourceCopyAuxiliaryDataInfoAtIndex(source, 0, kLXImageAuxiliaryDataTypeHDRGainMap));
  }
}

// Newer programs tell of a gain map in ISO's numbers alone, whose fractions may share a denominator.
TEST(ImageFiles, GainMapsInJPEGAreKnownByTheirNumbers) {
  constexpr size_t kSide = 64;
  const std::vector<uint8_t> gains(kSide * kSide, 99);
  const auto destination = LXImageDestinationCreate(kLXImageTypeJPEG);
  LXImageDestinationAddImage(destination, picture(kRGB8, kSide, kSide), nullptr);
  const auto description =
      BWDictionary::of({{"Width", kSide}, {"Height", kSide}, {"BytesPerRow", kSide}, {"PixelFormat", 'L008'}});
  LXImageDestinationAddAuxiliaryDataInfo(
      destination, kLXImageAuxiliaryDataTypeISOGainMap,
      {{kLXImageAuxiliaryDataInfoData, BWData::withBytes(gains.data(), gains.size())},
       {kLXImageAuxiliaryDataInfoDataDescription, description}});
  const auto written = LXImageDestinationFinalize(destination);
  for (const bool shared : {false, true}) {
    std::string numbers = std::string(kLXGainMapNumbersSignature) + "\0\0\0\0\0"s + (shared ? '\x48' : '\x40');
    const auto add = [&](int32_t value) {
      for (const int shift : {24, 16, 8, 0}) numbers += static_cast<char>(value >> shift);
    };
    constexpr int32_t kDenominator = 4, kNumerators[] = {0, 8, -1, 10, 4, 1, 2};
    if (shared) add(kDenominator);
    for (const int32_t numerator : kNumerators) {
      add(numerator);
      if (!shared) add(kDenominator);
    }
    std::string file(reinterpret_cast<const char*>(written->bytes()), written->length());
    const size_t xmp = file.rfind(kLXXMPSignature);  // the map's
    ASSERT_NE(xmp, file.npos);
    file[xmp - 3] = '\xE2';
    file.replace(xmp, numbers.size(), numbers);
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
    const auto found = LXImageSourceCopyAuxiliaryDataInfoAtIndex(source, 0, kLXImageAuxiliaryDataTypeISOGainMap);
    const auto metadata = as<LXImageMetadata>((*found)[kLXImageAuxiliaryDataInfoMetadata]);
    for (const auto& [path, value] : {std::pair{"BaseHeadroom", "0"},
                                      {"AlternateHeadroom", "2"},
                                      {"ChannelMetadata[0].GainMapMin", "-0.25"},
                                      {"ChannelMetadata[0].GainMapMax", "2.5"},
                                      {"ChannelMetadata[0].Gamma", "1"},
                                      {"ChannelMetadata[0].BaseOffset", "0.25"},
                                      {"ChannelMetadata[0].AlternateOffset", "0.5"}})
      EXPECT_EQ(LXImageMetadataCopyTagWithPath(metadata, "HDRToneMap:"s + path)->text(), value) << path << shared;
  }
}

// Without the metadata that our own files have besides, as other programs write and read them.
TEST(ImageFiles, HEIFAuxiliariesAreKnownByTheStandards) {
  constexpr size_t kSide = 64;
  const auto found = [&](const char* type, const auto& pixels, uint32_t format, const Ref<LXImageMetadata>& metadata) {
    const size_t rowBytes = kSide * sizeof pixels[0];
    const auto destination = LXImageDestinationCreate(kLXImageTypeHEIC);
    LXImageDestinationAddImage(destination, picture(kRGB8, 128, 128), nullptr);
    LXImageDestinationAddAuxiliaryDataInfo(
        destination, type,
        {{kLXImageAuxiliaryDataInfoData, BWData::withBytes(pixels.data(), rowBytes * kSide)},
         {kLXImageAuxiliaryDataInfoDataDescription,
          BWDictionary::of({{"Width", kSide}, {"Height", kSide}, {"BytesPerRow", rowBytes}, {"PixelFormat", format}})},
         {kLXImageAuxiliaryDataInfoMetadata, metadata}});
    std::string file(LXImageDestinationFinalize(destination)->text());
    for (const std::string_view own : {"VLAuxiliary", "HDRToneMap", "urn:velorin"})
      for (size_t at = 0; (at = file.find(own, at)) != file.npos;) file[at] = 'X';
    return LXImageSourceCopyAuxiliaryDataInfoAtIndex(
        LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size())), 0, type);
  };
  std::vector<uint16_t> distances(kSide * kSide);
  for (size_t i = 0; i < distances.size(); i++)
    distances[i] = PixwayHalfFromFloat(0.5f + static_cast<float>(i % kSide) / 8);
  for (const auto& [type, format] : {std::pair{kLXImageAuxiliaryDataTypeDepth, uint32_t{'hdep'}},
                                     {kLXImageAuxiliaryDataTypeDisparity, uint32_t{'hdis'}}}) {
    const auto data = as<BWData>((*found(type, distances, format, nullptr))[kLXImageAuxiliaryDataInfoData]);
    ASSERT_TRUE(data) << type;
    for (size_t x = 0; x < kSide; x++)
      EXPECT_NEAR(PixwayFloatFromHalf(reinterpret_cast<const uint16_t*>(data->bytes())[x]), 0.5 + x / 8.0, 0.1) << type;
  }
  const std::vector<std::pair<std::string, std::string>> values = {{"Version", "1"},
                                                                   {"BaseHeadroom", "0"},
                                                                   {"AlternateHeadroom", "2.5"},
                                                                   {"BaseColorIsWorkingColor", "True"},
                                                                   {"ChannelMetadata[0].GainMapMin", "-0.25"},
                                                                   {"ChannelMetadata[0].GainMapMax", "2"},
                                                                   {"ChannelMetadata[0].Gamma", "1"},
                                                                   {"ChannelMetadata[0].BaseOffset", "1e-05"},
                                                                   {"ChannelMetadata[0].AlternateOffset", "1e-05"}};
  const auto gains = found(kLXImageAuxiliaryDataTypeISOGainMap, std::vector<uint8_t>(kSide * kSide, 99), 'L008',
                           LXImageMetadataCreateWithValues("http://h/", "HDRToneMap", values));
  const auto told = as<LXImageMetadata>((*gains)[kLXImageAuxiliaryDataInfoMetadata]);
  for (const auto& [path, text] : values)
    EXPECT_NEAR(bwDoubleFromText(LXImageMetadataCopyTagWithPath(told, "HDRToneMap:" + path)->text()),
                bwDoubleFromText(text), 1e-7)
        << path;
}

TEST(ImageFiles, PixelsMadeOnDemandAreAskedForInBands) {
  constexpr size_t kWidth = 64, kHeight = 100;
  std::vector<uint8_t> band(kWidth * 4 * 16, 77);
  double largest = 0;
  bool fails = false;
  LXImageProviderCallbacks callbacks;
  callbacks.copyImageBlockSet = [&](LXImageProvider&, const LXRect& rect,
                                    const Ref<BWDictionary>&) -> Ref<LXImageBlockSet> {
    largest = std::max(largest, rect.height);
    if (fails && LXRectGetMaxY(rect) > 50) return nullptr;
    return make<LXImageBlockSet>(rect, std::vector{make<LXImageBlock>(rect, band.data(), kWidth * 4, nullptr)});
  };
  const auto provider = LXImageProviderCreate({kWidth, kHeight}, LXImageComponentType::Integer8,
                                              LXColorSpaceCreateWithName(kLXColorSpaceSRGB), callbacks,
                                              {{kLXImageProviderAlphaIsOne, true}});
  provider->setProperty(kLXImageProviderPreferedBandHeight, 16);
  for (const char* type :
       {kLXImageTypePNG, kLXImageTypeJPEG, kLXImageTypeTIFF, kLXImageTypeHEIC, kLXImageTypeOpenEXR}) {
    if (type != std::string_view(kLXImageTypeOpenEXR)) {  // which converts the whole picture first
      fails = false;
      EXPECT_TRUE(written(type, LXImageCreateWithImageProvider(provider)));
      EXPECT_EQ(largest, 16) << type;
    }
    fails = true;
    const auto destination = LXImageDestinationCreate(type);
    LXImageDestinationAddImage(destination, LXImageCreateWithImageProvider(provider), nullptr);
    Ref<BWError> error;
    EXPECT_FALSE(LXImageDestinationFinalize(destination, &error)) << type;
    EXPECT_EQ(error->code(), kLXImageErrorNoPixels) << type;
  }
}

TEST(ImageFiles, DamageGivesNoImageAndAnError) {
  Ref<BWError> error;
  EXPECT_FALSE(LXImageSourceCreateWithData(BWData::withBytes("", 0), nullptr, &error));
  EXPECT_EQ(error->code(), kLXImageErrorDamaged);
  EXPECT_FALSE(LXImageSourceCreateWithData(BWData::withBytes("GIF87a..............", 20), nullptr, &error));
  EXPECT_EQ(error->code(), kLXImageErrorUnknownType);
  std::mt19937 random(1);
  for (const char* type :
       {kLXImageTypePNG, kLXImageTypeJPEG, kLXImageTypeTIFF, kLXImageTypeHEIC, kLXImageTypeOpenEXR}) {
    const auto file = written(type, picture(kRGB8, 200, 100), cameraProperties());
    // Cut anywhere. The last part of a TIFF file is metadata, which it can do without.
    const size_t end = type == std::string_view(kLXImageTypeTIFF) ? file->length() / 2 : file->length() - 16;
    for (size_t length = 8; length < end; length += 1 + length / 4) {
      error = nullptr;
      const auto source = LXImageSourceCreateWithData(file->subdata(0, length), nullptr, &error);
      EXPECT_FALSE(source && LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error)) << type << length;
      EXPECT_TRUE(error) << type << length;
    }
    // Changed anywhere: an image or an error, never both or neither.
    for (int i = 0; i < 200; i++) {
      std::string bytes(file->text());
      for (int n = 0; n < 4; n++) bytes[random() % bytes.size()] = static_cast<char>(random());
      error = nullptr;
      const auto source = LXImageSourceCreateWithData(BWData::withBytes(bytes.data(), bytes.size()), nullptr, &error);
      const auto image = source ? LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error) : nullptr;
      EXPECT_NE(static_cast<bool>(image), static_cast<bool>(error)) << type;
    }
  }
}

// As scanners of hospitals write them: without loss, or with 12 bits.
TEST(ImageFiles, WhatNoDecoderKnowsIsNotCalledDamaged) {
  const std::string file(written(kLXImageTypeJPEG, picture(kGray8, 8, 8))->text());
  const size_t frame = file.find("\xFF\xC0");
  for (const auto& [place, value] : {std::pair{frame + 1, '\xC3'}, {frame + 4, '\x0C'}}) {
    std::string other = file;
    other[place] = value;
    Ref<BWError> error;
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(other.data(), other.size()), nullptr, &error);
    EXPECT_FALSE(source && LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error));
    EXPECT_EQ(error->code(), kLXImageErrorUnsupported) << error->localizedDescription();
  }
}

TEST(ImageFiles, HugeClaimsTakeNoMemory) {
  const auto claim = [](const char* type, std::string_view before, uint64_t size, size_t digits) {
    std::string bytes(written(type, picture(kGray8, 8, 8))->text());
    const size_t at = bytes.find(before) + before.size();
    for (size_t i = 0; i < digits; i++) bytes[at + i] = static_cast<char>(size >> 8 * (digits - 1 - i));
    Ref<BWError> error;
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(bytes.data(), bytes.size()), nullptr, &error);
    EXPECT_FALSE(source && LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error)) << type;
    EXPECT_TRUE(error);
  };
  claim(kLXImageTypePNG, "IHDR", 0x7FFFFFFF7FFFFFFF, 8);
  claim(kLXImageTypeJPEG, std::string_view("\xFF\xC0\0\x0B\x08", 5), 0xFFFFFFFF, 4);
}

// Also where the decoder has made it smaller, and rounded its sides up.
TEST(ImageFiles, AThumbnailShowsAllOfThePictureInItsPlace) {
  for (const auto& [width, height] : {std::pair{83, 41}, {41, 83}, {161, 121}}) {
    const auto small = [&](const char* type) {
      const auto source = LXImageSourceCreateWithData(written(type, picture(kRGB8, width, height)));
      return LXImageSourceCreateThumbnailAtIndex(source, 0, {{kLXImageSourceThumbnailMaxPixelSize, 10}});
    };
    EXPECT_LE(largestDifference(small(kLXImageTypeJPEG), small(kLXImageTypePNG)), 4.0 / 255) << width;
  }
}

// A small file could ask for much memory so.
TEST(ImageFiles, AThumbnailLargerThanItsPictureIsNone) {
  std::string file(
      written(kLXImageTypeHEIC, picture(kRGB8, 1600, 800), {{kLXImageDestinationEmbedThumbnail, true}})->text());
  const size_t link = file.find("thmb") + 4, main = file.find("pitm") + 8;
  std::swap_ranges(&file[link], &file[link + 2], &file[link + 4]);  // from one item to the other
  std::copy_n(&file[link + 4], 2, &file[main]);
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
  EXPECT_EQ(LXImageSourceCreateImageAtIndex(source, 0)->width(), 320);
  EXPECT_FALSE(LXImageSourceCreateThumbnailAtIndex(source, 0));

  const LXImageDescription d = picture(kRGB8, 330, 330)->details();
  std::string noise(d.bytesPerRow * d.height, 0);
  std::ranges::generate(noise, std::minstd_rand(1));
  const auto noisy = LXImageCreate(d, LXDataProviderCreateWithData(BWData::withBytes(noise.data(), noise.size())));
  std::string photo(written(kLXImageTypeJPEG, noisy, {{kLXImageDestinationEmbedThumbnail, true}})->text());
  const auto thumbnail = [&] {
    return LXImageSourceCreateThumbnailAtIndex(
        LXImageSourceCreateWithData(BWData::withBytes(photo.data(), photo.size())), 0);
  };
  EXPECT_TRUE(thumbnail());
  photo.replace(photo.find("\xFF\xC0") + 5, 4, "\x09\0\x09\0", 4);
  EXPECT_FALSE(thumbnail());
}

TEST(ImageFiles, PicturesMuchLargerThanTheyAreSaidToBeAreNotDecoded) {
  std::string file(written(kLXImageTypeHEIC, picture(kGray8, 2400, 2000))->text());
  constexpr std::string_view kSmall{"\0\0\0\x40", 4};
  const auto decoded = [&] {
    return LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size())), 0);
  };
  EXPECT_TRUE(decoded());
  for (size_t at = 0; (at = file.find("ispe", at)) != std::string::npos; at++)
    for (const size_t side : {8, 12}) file.replace(at + side, 4, kSmall);
  EXPECT_FALSE(decoded());
}

TEST(ImageFiles, PicturesThatDontTellTheirSizeAreNone) {
  std::string file(written(kLXImageTypeHEIC, picture(kRGB8, 64, 64))->text());
  for (size_t at = 0; (at = file.find("ispe", at)) != std::string::npos;) file.replace(at, 4, "free");
  Ref<BWError> error;
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()), nullptr, &error);
  EXPECT_FALSE(source);
  EXPECT_TRUE(error);
}

TEST(ImageFiles, HEIFColoursThatTheDecoderMixesUpAreRefused) {
  for (const auto& [layout, isRead] : {std::pair{kRGB8, true}, {kRGB16, false}}) {
    std::string file(written(kLXImageTypeHEIC, picture(layout, 64, 64))->text());
    size_t count = 0;
    for (size_t at = 0; (at = file.find("nclx", at)) != std::string::npos; at++, count++) file[at + 9] = 8;  // YCgCo
    EXPECT_GT(count, 0);
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
    EXPECT_EQ(static_cast<bool>(LXImageSourceCreateImageAtIndex(source, 0)), isRead) << layout.name;
  }
}

// Whoever takes the bytes behind such a marker for a length sees a gray picture here, and makes room for no more.
TEST(ImageFiles, MarkersWithoutALengthHideNoFrameOfAJPEGFile) {
  const auto sourceOf = [](std::string_view file) {
    return LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
  };
  const auto original = written(kLXImageTypeJPEG, picture(kRGB8, 64, 48));
  constexpr std::string_view kGray{"\xFF\xC0\0\x0B\x08\0\x30\0\x40\x01\x01\x11\0", 13};
  std::string file(original->text());
  const size_t frame = file.find("\xFF\xC0"), length = 2 + size_t{static_cast<uint8_t>(file[frame + 3])};
  const auto head = [](uint8_t marker, size_t length) {
    return "\xFF"s + static_cast<char>(marker) + '\0' + static_cast<char>(length);
  };
  constexpr size_t kHead = 4;
  const std::string disguise = head(0xE5, 2 + kGray.size() + kHead) + std::string(kGray) + head(0xE6, 2 + length);
  for (const char* bare : {"\xFF\xD0", "\xFF\x01"}) {
    std::string changed = file;
    changed.insert(frame, bare + "\0\x06"s + disguise);
    EXPECT_EQ(largestDifference(LXImageSourceCreateImageAtIndex(sourceOf(changed), 0),
                                LXImageSourceCreateImageAtIndex(sourceOf(file), 0)),
              0);
  }
}

TEST(ImageFiles, AnIndexThatNamesTheSameBytesAgainAndAgainIsCutShort) {
  constexpr size_t kEntries = 2000;
  const auto number = [](std::string& to, size_t value, int bytes) {
    while (bytes-- > 0) to += static_cast<char>(value >> 8 * bytes);
  };
  const std::string file(written(kLXImageTypeJPEG, picture(kRGB8, 64, 64))->text());
  std::string index = "MPF\0MM\0*"s;
  for (const auto& [value, bytes] : {std::pair(8, 4), {1, 2}, {0xB002, 2}, {7, 2}, {16 * kEntries, 4}, {26, 4}, {0, 4}})
    number(index, value, bytes);
  const size_t length = index.size() + 16 * kEntries;
  for (size_t i = 0; i < kEntries; i++)  // each but the first is the file that follows
    for (const size_t value : {size_t{0}, file.size(), length - 4 + file.size() - 2, size_t{0}})
      number(index, value, 4);
  std::string whole = "\xFF\xD8\xFF\xE2";
  number(whole, 2 + length, 2);
  whole += index + file.substr(2) + file;
  LXJPEGSegments segments;
  ASSERT_TRUE(LXReadJPEGSegments({reinterpret_cast<const uint8_t*>(whole.data()), whole.size()}, segments));
  ASSERT_FALSE(segments.others.empty());
  EXPECT_EQ(segments.others[0].size(), file.size());
  EXPECT_LT(segments.others.size(), 100);
}

TEST(ImageFiles, CanBeDecodedWhenTheirPixelsAreAskedFor) {
  for (const auto& c : kCases) {
    SCOPED_TRACE(bwFormat("%s %s", c.type, c.layout.name));
    const auto source = LXImageSourceCreateWithData(written(c.type, picture(c.layout, 48, 32)));
    const uint64_t before = LXImageSourceGetBytesInUse();
    const auto later = LXImageSourceCreateImageAtIndex(
        source, 0, {{kLXImageSourceShouldCache, false}, {kLXImageSourceShouldCacheImmediately, false}});
    EXPECT_EQ(LXImageSourceGetBytesInUse(), before);
    const auto now = LXImageSourceCreateImageAtIndex(source, 0);
    EXPECT_GT(LXImageSourceGetBytesInUse(), before);
    EXPECT_EQ(later->bitmapInfo(), now->bitmapInfo());
    EXPECT_TRUE(bwEqual(later->colorSpace().get(), now->colorSpace().get()));
    EXPECT_EQ(largestDifference(later, now), 0);
  }
}

// Three of them are more than pictures on demand keep between two pieces of work.
TEST(ImageFiles, AreDecodedTwiceAtMostForWhatIsWrittenBandByBand) {
  constexpr size_t kWidth = 10000, kHeight = 11000;
  const LXPictureForm form{kWidth, kHeight, {.gray = true}, LXColorSpaceCreateWithName(kLXColorSpaceGenericGray)};
  std::array<int, 3> decodings{};
  std::vector<Ref<LXImage>> pictures;
  for (int& count : decodings)
    pictures.push_back(LXPictureOnDemand(form, [&count, form] {
      count++;
      return LXDecodedPixels(kWidth, kHeight, form.kind).image(form.space);
    }));
  const auto readBands = [&](double bands) {
    decodings.fill(0);
    for (double y = 0; y < bands; y++)
      for (const auto& picture : pictures)
        EXPECT_TRUE(LXImageProviderCopyImageBlockSetWithOptions(picture->imageProvider(), {0, y, 8, 1}, nullptr));
    return decodings;
  };
  {
    const LXBandByBandScope scope;
    EXPECT_LE(std::ranges::max(readBands(5)), 2);
  }
  EXPECT_NE(readBands(2), (std::array{0, 0, 0}));  // most of their memory has been given back
}

TEST(ImageFiles, ComeSmallerWithoutBeingKept) {
  constexpr size_t kWidth = 151, kHeight = 77;
  for (const Layout& layout : {kRGB8, kGray8, kRGB16, kGray16})
    for (const LXImageSquares& squares :
         {LXImageSquares{2, 0, 0, 76, 39}, LXImageSquares{4, 0, 0, 38, 20}, LXImageSquares{4, -5, -7, 40, 22}}) {
      const auto source = LXImageSourceCreateWithData(written(kLXImageTypePNG, picture(layout, kWidth, kHeight)));
      const auto later = LXImageSourceCreateImageAtIndex(
          source, 0, {{kLXImageSourceShouldCache, false}, {kLXImageSourceShouldCacheImmediately, false}});
      const auto small = LXImageProviderCopySmaller(later->imageProvider(), squares);
      ASSERT_EQ(small->width(), squares.width);
      ASSERT_EQ(small->height(), squares.height);
      const auto values = valuesOf(small), whole = valuesOf(later);
      for (size_t y = 0; y < small->height(); y++)
        for (size_t x = 0; x < small->width(); x++) {
          const auto middle = [&](int64_t first, size_t i, size_t end) {
            const auto at = first + static_cast<int64_t>(i * squares.side + squares.side / 2);
            return static_cast<size_t>(std::clamp<int64_t>(at, 0, static_cast<int64_t>(end) - 1));
          };
          const size_t column = middle(squares.x, x, kWidth), row = middle(squares.y, y, kHeight);
          for (size_t i = 0; i < 4; i++)
            EXPECT_NEAR(values[4 * (y * small->width() + x) + i], whole[4 * (row * kWidth + column) + i], 0.03)
                << layout.name << x << " " << y;
        }
    }
}
