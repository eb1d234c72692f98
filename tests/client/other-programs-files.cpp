// Image files that other programs wrote; files/make tells how, and what they show.
#include <lcms2.h>
#include <sys/resource.h>

#include "client.h"
#include "features/raw/shots.h"
#include "small-exr.h"

namespace {

// This is the size of the upright picture. The formula in expected() and the comparisons over the
// whole area rely on it, so a new picture file has to match both.
constexpr int kWidth = 21, kHeight = 18;
constexpr LXRect kAll{0, 0, kWidth, kHeight};

std::string bytesOf(const char* name) { return std::string(BWData::withContentsOfFile(name)->text()); }
// The length is passed along because image files contain zero bytes. No options are given, so an
// orientation in the file is not asked for here.
Ref<VLImage> imageOf(const std::string& file) {
  return VLImage::imageWithData(BWData::withBytes(file.data(), file.size()));
}

// Gives the premultiplied colour at column x and row y, with y counted from the top. The file name
// selects the variant: a leading "gray" makes the channels equal, and "alpha" anywhere lets
// opacity fall by 5 per column.
Pixel expected(std::string_view name, int x, int y) {
  const bool gray = name.starts_with("gray");
  const int alpha = name.find("alpha") == name.npos ? 255 : 255 - 5 * x, red = 30 + 10 * x;
  // Adding 127 rounds to the nearest value instead of cutting off. At x = 10 the red is 130 and
  // alpha is 205, so (26650 + 127) / 255 gives 105.
  const auto covered = [&](int v) { return static_cast<uint8_t>((v * alpha + 127) / 255); };
  return {covered(red), covered(gray ? red : 30 + 10 * y), covered(gray ? red : 100), static_cast<uint8_t>(alpha)};
}

// A file and the largest difference from expected() that it may show. Formats with losses need
// more room than those that store exact samples.
struct File {
  std::string name;
  int steps;  // tolerance, in 8-bit steps
};
// Lists the files that share the one picture. The names matter, since expected() and the opacity
// check read "gray" and "alpha" out of them; a renamed file would be compared with other colours.
std::vector<File> files() {
  std::vector<File> all = {{"gray-palette.png", 1},
                           {"alpha-16-interlaced.png", 1},
                           {"gray-alpha-16.png", 1},
                           {"linear.png", 1},
                           {"progressive.jpg", 4},
                           {"gray.jpg", 2},
                           {"alpha-tiled.tif", 1},
                           {"gray-palette.tif", 1},
                           {"alpha-16-planes.tif", 1},
                           {"big-p3.tif", 4},
                           {"alpha.heic", 12},
                           {"ten-bits.heic", 12},
                           {"tiled.exr", 1},
                           {"own-primaries.exr", 1},
                           {"turned-6.png", 4},
                           {"turned-7.tif", 4},
                           {"turned-5.heic", 12},
                           {"turned-then-cropped.heic", 12},
                           {"inks.jpg", 6},
                           {"inks.tif", 1},
                           {"alpha-inks.tif", 2},
                           {"twelve-bits.tif", 1},
                           {"gray-32-bits.tif", 1},
                           {"lossy.exr", 6},
                           {"upwards-lossy.exr", 6},
                           {"blocks.exr", 6}};
  // The eight values are all the orientations that the EXIF tag defines, so each mirroring and
  // quarter turn is covered.
  for (int orientation = 1; orientation <= 8; orientation++) all.push_back({bwFormat("turned-%d.jpg", orientation), 4});
  return all;
}

TEST(OtherProgramsFiles, AreShownUpright) {
  for (const auto& [name, steps] : files())
    for (const bool atOnce : {true, false}) {
      // Both ways of caching are tried because pixels may be decoded at creation or only while
      // rendering, and the result has to be the same.
      const auto image = VLImage::imageWithContentsOfFile(
          name, {{kVLImageApplyOrientationProperty, true}, {kVLImageCacheImmediately, atOnce}});
      // Orientations 5 to 8 exchange width and height, so this also checks that the extent is that
      // of the turned picture and not of the stored one.
      EXPECT_EQ(image->extent(), (LXRect{0, 0, kWidth, kHeight})) << name;
      EXPECT_EQ(image->isOpaque(), name.find("alpha") == name.npos) << name;
      for (const auto& context : contexts()) {
        // The pixels come in rows from the top, which is why the index splits into i % kWidth and
        // i / kWidth below.
        const auto pixels = pixelsOf(image, {0, 0, kWidth, kHeight}, context);
        int worst = 0;
        // Only the worst of the 378 pixels is reported, so a wrong file gives one message per
        // context and not hundreds.
        for (int i = 0; i < kWidth * kHeight; i++)
          worst = std::max(worst, distance(pixels[i], expected(name, i % kWidth, i / kWidth)));
        EXPECT_LE(worst, steps) << name << " " << atOnce << " " << context->description();
      }
    }
}

TEST(OtherProgramsFiles, MayHaveStrayBytesBetweenTheirSegments) {
  std::string bytes = bytesOf("gray.jpg");
  // The explicit count of 3 is needed because the inserted bytes begin with zeros, where a plain C
  // string would end.
  bytes.insert(bytes.find("\xFF\xDB"), "\0\0\7", 3);
  EXPECT_EQ(imageOf(bytes)->extent().width, kWidth);
}

TEST(OtherProgramsFiles, MayHaveFlawsThatCostNoPixel) {
  std::string scanParameters = bytesOf("gray.jpg");
  // In a scan header with one component, the end of the coefficient range is at byte 8: two bytes
  // of marker, two of length, one for the count, two for the component and one for the start of
  // the range.
  scanParameters[scanParameters.find("\xFF\xDA") + 8] =
      0;  // the scan contains all coefficients, but claims to end at the first
  // Cuts bytes off the end. Two bytes are the length of a JPEG's end marker. A PNG ends with a
  // chunk of 12 bytes that holds no pixels, so 12 removes it and 3 damages just its checksum.
  const auto cut = [](const char* name, size_t by) { return bytesOf(name).substr(0, bytesOf(name).size() - by); };
  const std::pair<const char*, std::string> cases[] = {{"gray.jpg", scanParameters},
                                                       {"gray.jpg", cut("gray.jpg", 2)},
                                                       {"progressive.jpg", cut("progressive.jpg", 2)},
                                                       {"linear.png", cut("linear.png", 3)},
                                                       {"linear.png", cut("linear.png", 12)}};
  // The undamaged file is the reference and the match must be exact. The byte count in the message
  // tells apart the cases that share a name.
  for (const auto& [name, bytes] : cases)
    EXPECT_TRUE(pixelsOf(imageOf(bytes), kAll) == pixelsOf(imageOf(bytesOf(name)), kAll)) << name << bytes.size();
}

TEST(OtherProgramsFiles, MayHaveLumaAndChroma) {
  const auto image = VLImage::imageWithContentsOfFile("luma-chroma.exr");
  // The picture is 20 wide and not 21, because chroma stored for every second column needs an even
  // width.
  EXPECT_EQ(image->extent(), (LXRect{0, 0, 20, kHeight}));
  // pixelAt counts rows from the bottom and expected() from the top, so row 7 is asked for as 18 -
  // 1 - 7 = 10. The empty name selects the opaque, coloured variant.
  EXPECT_LE(distance(pixelAt(image, 9, kHeight - 1 - 7), expected("", 9, 7)), 3);
}

// Several threads decode such files, each a part of the rows.
TEST(OtherProgramsFiles, MayBeLargeAndInTilesOrStrips) {
  // Neither side is a multiple of 64, so the last column and the last row of tiles reach beyond
  // the image: 11 by 10 tiles cover it.
  constexpr uint32_t kWide = 700, kHigh = 600;
  // The bits of a half float, or an integer.
  const auto valueAt = [](size_t x, size_t y, size_t channel) {
    // The result stays between 0x3000 and 0x37FF, which as half floats are ordinary numbers from
    // 0.125 to just below 0.5. So the same bits serve for both file types. For x = 1, y = 2 and
    // channel 1 the sum is 133, which gives 0x3085.
    return static_cast<uint16_t>(0x3000 + (7 * x + 13 * y + 100 * channel) % 0x800);
  };
  std::map<std::string, std::string> files;
  // A tile size of 0 stands for a file without tiles, whose pixels are in strips or lines.
  for (const uint32_t tile : {0, 64}) {
    // The channel names are in alphabetical order, as OpenEXR stores them. The variant with Z adds
    // a channel of another type, so a reader can't assume that all samples have one size.
    for (const std::string channels : {"BGR", "BGRZ"})
      files[channels + std::to_string(tile)] =
          EXRFile{kWide, kHigh, channels, tile}.with([&](uint32_t left, uint32_t top, uint32_t width, uint32_t height) {
            // Each line holds all values of one channel before those of the next. The position in
            // "RGB" turns the letter back into the channel number of valueAt, so B becomes 2.
            std::string data;
            for (uint32_t y = top; y < top + height; y++)
              for (const char c : channels)
                for (uint32_t x = left; x < left + width; x++)
                  data += c == 'Z' ? exrBytes(1.0f) : exrBytes(valueAt(x, y, std::string_view("RGB").find(c)));
            return data;
          });

    // Without tiles a strip is as wide as the image. Strips and tiles are both 64 rows high, so
    // one loop can write either.
    const uint32_t across = tile ? tile : kWide, down = 64;
    std::vector<uint8_t> pixels;
    std::vector<double> places;
    for (uint32_t top = 0; top < kHigh; top += down)
      for (uint32_t left = 0; left < kWide; left += across) {
        // TIFF offsets count from the start of the file, so the place where the pixels begin is
        // added to what has been written so far. This must come before the block's own bytes are
        // pushed.
        places.push_back(double(kPixels + pixels.size()));
        // The loops don't stop at the image's edge, so each block is full. The last one begins at
        // row 576 and runs to 640, although the image ends at 600.
        for (uint32_t y = top; y < top + down; y++)
          for (uint32_t x = left; x < left + across; x++)
            for (size_t c = 0; c < 3; c++)
              for (const int shift : {0, 8}) pixels.push_back(uint8_t(valueAt(x, y, c) >> shift));
      }
    // A pixel takes 6 bytes, three channels of two bytes. As blocks at the edge are filled up, one
    // size fits all: 268800 bytes for a strip, 24576 for a tile.
    const std::vector<double> sizes(places.size(), 6.0 * across * down);
    Tags tags = {{256, {Long, {kWide}}}, {257, {Long, {kHigh}}}, {258, {Short, {16, 16, 16}}}, {259, {Short, {1}}},
                 {262, {Short, {2}}},    {277, {Short, {3}}},    {278, {Long, {double(down)}}}};
    if (tile) tags[322] = tags[323] = {Long, {double(tile)}};
    // Offsets and sizes have one pair of tags for tiles and another for strips; a file gets the
    // pair that matches its layout.
    tags[tile ? 324 : 273] = {Long, places};
    tags[tile ? 325 : 279] = {Long, sizes};
    files["TIFF" + std::to_string(tile)] = tiffFile(tags, {}, pixels)->text();
  }
  for (const auto& [name, file] : files) {
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
    const auto image = LXImageSourceCreateImageAtIndex(source, 0);
    ASSERT_TRUE(image) << name;
    // The stored bits are compared without rendering, because a colour conversion would hide small
    // errors in the decoding.
    const auto pixels = LXDataProviderCopyData(LXImageGetDataProvider(image));
    // Errors are counted, since an expectation for each of the 1260000 values would be slow and
    // could flood the output.
    size_t wrong = 0;
    for (size_t y = 0; y < kHigh; y++) {
      // Rows are found through bytesPerRow, because a row may be longer than its pixels.
      const auto* row = reinterpret_cast<const uint16_t*>(pixels->bytes() + y * image->bytesPerRow());
      // The decoded image has four components per pixel and the formula three. For i = 5, which is
      // blue of pixel 1, the index is 1 * 4 + 2 = 6, so the fourth component is skipped.
      for (size_t i = 0; i < 3 * kWide; i++) wrong += row[i / 3 * 4 + i % 3] != valueAt(i / 3, y, i % 3);
    }
    EXPECT_EQ(wrong, 0) << name;
  }
}

// Such as the frames before a video begins.
TEST(OtherProgramsFiles, MayBeBlankAndVerySmall) {
  const auto black = VLImage::imageWithContentsOfFile("blank.exr");
  EXPECT_EQ(black->extent(), (LXRect{0, 0, 8192, 256}));
  // The point lies far from the origin, so the whole width must be there and opaque black, not
  // transparent.
  EXPECT_EQ(distance(pixelAt(black, 8000, 200), {0, 0, 0, 255}), 0);
  // Its channels take 300 MB.
  EXPECT_EQ(distance(pixelAt(VLImage::imageWithContentsOfFile("blank-layers.exr"), 9, 9), {0, 0, 0, 255}), 0);
}

TEST(OtherProgramsFiles, MayHaveXYZForPrimaries) {
  const float xyz[] = {0.4124f * 0.5f, 0.2126f * 0.5f, 0.0193f * 0.5f, 1};  // red with half of its light
  // A linear space is used so that the three numbers reach the file without a transfer curve.
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  const auto stored = VLImage::imageWithBitmapData(BWData::withBytes(xyz, 16), 16, {1, 1}, kVLFormatRGBAf, linear);
  std::string bytes(contexts()[0]->OpenEXRRepresentationOfImage(stored, nullptr)->text());
  // Red, green, blue and white as x, y pairs. With these primaries the three channels are X, Y and
  // Z themselves.
  const float primaries[] = {1, 0, 0, 1, 0, 0, 1.0f / 3, 1.0f / 3};
  // The word occurs as the attribute's name and again as its type, and rfind gives the type. Its
  // 14 letters and the zero after them make 15, and 4 more bytes hold the attribute's size; then
  // come the eight floats.
  std::memcpy(&bytes[bytes.rfind("chromaticities") + 15 + 4], primaries, sizeof primaries);
  // Half of the light is 188 in sRGB, because its curve isn't linear.
  EXPECT_LE(distance(pixelAt(imageOf(bytes), 0, 0), {188, 0, 0, 255}), 2);
}

// Files that also contain an animation have another major brand.
TEST(OtherProgramsFiles, MayHaveOtherMajorBrands) {
  std::string file = bytesOf("ten-bits.heic");
  // The major brand follows the size and the type of the first box, four bytes each, so it begins
  // at byte 8. The replacement has the same length, so nothing else moves, and each round
  // overwrites the brand of the one before.
  for (const char* brand : {"avis", "mif2", "miaf", "iso8"}) EXPECT_TRUE(imageOf(file.replace(8, 4, brand))) << brand;
}

// The colours follow from linear light: 0.25, 0.5 and 0.75 become 137, 188 and 225 in sRGB. A
// channel that the file lacks counts as 0, and missing alpha as opaque.
TEST(OtherProgramsFiles, MayBeDeepOrLackColours) {
  EXPECT_LE(distance(pixelAt(VLImage::imageWithContentsOfFile("deep.exr"), 1, 1), {188, 188, 0, 255}), 1);
  EXPECT_LE(distance(pixelAt(VLImage::imageWithContentsOfFile("green.exr"), 1, 1), {0, 137, 0, 255}), 1);
  EXPECT_LE(distance(pixelAt(VLImage::imageWithContentsOfFile("with-depth.exr"), 1, 1), {137, 188, 225, 255}), 1);
  EXPECT_LE(distance(pixelAt(VLImage::imageWithContentsOfFile("layers.exr"), 1, 1), {137, 188, 225, 255}), 1);
}

// 3-D renderers store views and layers as parts. All have the same display window, which is larger than the third
// part's data window.
TEST(OtherProgramsFiles, MayHaveSeveralParts) {
  const auto source = LXImageSourceCreateWithURL(BWURL::fileURLWithPath("parts.exr"));
  ASSERT_EQ(LXImageSourceGetCount(source), 4);
  constexpr LXRect kAll{0, 0, kWidth, kHeight};
  for (size_t i = 0; i < 4; i++) {
    // The order must be that of the parts in the file, since part i is compared with file i.
    const char* alone[] = {"blocks.exr", "lossy.exr", "green.exr", "tiled.exr"};
    const auto part = VLImage::imageWithLXImageSource(source, i), picture = VLImage::imageWithContentsOfFile(alone[i]);
    ASSERT_EQ(part->extent(), kAll) << i;
    // A file read alone has the size of its own picture, while a part fills the display window. As
    // y counts from the bottom, a lower picture must move up by the difference to lie at the top;
    // for a full height this is 0.
    const auto place = LXAffineTransformMakeTranslation(0, kHeight - picture->extent().height);
    const auto expected = pixelsOf(picture->imageByApplyingTransform(place), kAll), pixels = pixelsOf(part, kAll);
    int worst = 0;
    for (size_t p = 0; p < pixels.size(); p++) worst = std::max(worst, distance(pixels[p], expected[p]));
    // Both sides decode the same stored data, so no tolerance is allowed, even for the lossy
    // files.
    EXPECT_EQ(worst, 0) << i;
  }
}

// The image is eight times as bright as the expected colour.
TEST(OtherProgramsFiles, LogarithmicTIFFsMayBeBrighterThanWhite) {
  const auto light = VLImage::imageWithContentsOfFile("light.tif");
  // An exposure of -3 multiplies by 1/8. Had the decoder clipped at white, a channel of 8 * 0.25 =
  // 2 would have become 1 and end at 0.125 instead of 0.25.
  const auto darker = light->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -3}});
  EXPECT_LE(distance(pixelAt(darker, 1, 1), {137, 188, 225, 255}), 1);
}

TEST(OtherProgramsFiles, GrayMayHaveLimitedRange) {
  const auto ramp = VLImage::imageWithContentsOfFile("limited-gray.avif");
  // In limited range, black is stored above 0 and white below the maximum. Without the expansion
  // the ends of the ramp would be dark gray and light gray, so they have to match exactly.
  EXPECT_EQ(distance(pixelAt(ramp, 0, 60), {0, 0, 0, 255}), 0);
  EXPECT_EQ(distance(pixelAt(ramp, 159, 60), {255, 255, 255, 255}), 0);
}

TEST(OtherProgramsFiles, RGBMayHaveLimitedRange) {
  const auto picture = VLImage::imageWithContentsOfFile("limited-rgb.avif");
  EXPECT_LE(distance(pixelAt(picture, 2, 4), {0, 0, 0, 255}), 1);
  EXPECT_LE(distance(pixelAt(picture, 12, 4), {137, 188, 225, 255}), 2);
  EXPECT_LE(distance(pixelAt(picture, 21, 4), {255, 255, 255, 255}), 1);
}

// Returns a TIFF file with one uncompressed row.
std::string tiffOf(uint16_t photometric, uint16_t samples, uint16_t bits, std::string_view row,
                   std::string_view profile = {}, uint32_t format = 1) {
  const auto length = static_cast<uint32_t>(row.size());
  // The header takes 8 bytes: byte order, the number 42 and four dots that keep room for the
  // directory's offset. So the row begins at 8, and the profile at 8 + length.
  std::string file = std::string("II*\0....", 8).append(row).append(profile);
  // Appends the low bytes of a number. This relies on a little-endian machine, which agrees with
  // the "II" in the header.
  const auto put = [&](uint32_t value, size_t size) { file.append(reinterpret_cast<const char*>(&value), size); };
  const auto directory = static_cast<uint32_t>(file.size());
  std::memcpy(&file[4], &directory, 4);
  // The entries are in ascending order of their tags, as TIFF demands. The width follows from the
  // row: 8 bytes with 8 bits and 4 samples are 2 pixels.
  const std::pair<uint32_t, uint32_t> tags[] = {{256, length * 8 / bits / samples},
                                                {257, 1},
                                                {258, bits},
                                                {262, photometric},
                                                {273, 8},
                                                {277, samples},
                                                {279, length},
                                                {339, format}};
  put(std::size(tags) + !profile.empty(), 2);
  // An entry has 12 bytes: tag, type, count and value. All are written as one 32-bit number, which
  // fits into the entry itself.
  for (const auto& [tag, value] : tags) put(tag, 2), put(4, 2), put(1, 4), put(value, 4);
  // The profile is too long for the value field, so the entry holds its offset. Its tag is greater
  // than the others, which keeps the order.
  if (!profile.empty()) put(34675, 2), put(7, 2), put(static_cast<uint32_t>(profile.size()), 4), put(8 + length, 4);
  // An offset of zero ends the list of directories.
  put(0, 4);
  return file;
}

// Scientific images contain heights, densities or label numbers. Applications calculate with them, so they must be
// exact.
TEST(OtherProgramsFiles, KeepMeasurementsAndLabelsExactly) {
  constexpr int kSigned = 2, kFloat = 3;
  const auto check = [](auto numbers, uint32_t format) {
    const std::string_view row(reinterpret_cast<const char*>(numbers.data()), sizeof numbers);
    const std::string file = tiffOf(1, 1, 8 * sizeof numbers[0], row, {}, format);
    // The numbers must be exact when colour management is turned off and also with the default
    // options.
    for (const auto& options : {BWDictionary::of({{kVLImageColorSpace, BWNull::null()}}), make<BWDictionary>()}) {
      const auto image = VLImage::imageWithData(BWData::withBytes(file.data(), file.size()), options);
      std::vector<float> pixels(4 * numbers.size());
      // Half floats end at 65504 and couldn't hold 70000, so the context has to calculate with
      // full floats.
      const auto context = VLContext::contextWithOptions({{kVLContextWorkingFormat, kVLFormatRGBAf}});
      // The null colour space asks for no conversion of the output. The row has 4 pixels of 16
      // bytes, which is 4 * 16 = 64.
      context->render(image, pixels.data(), static_cast<ptrdiff_t>(4 * pixels.size()), image->extent(), kVLFormatRGBAf,
                      nullptr);
      for (size_t i = 0; i < numbers.size(); i++)
        EXPECT_EQ(pixels[4 * i], static_cast<float>(numbers[i])) << format << " " << sizeof numbers[0];
    }
  };
  check(std::array<int8_t, 4>{-1, 0, 127, -128}, kSigned);
  check(std::array<int16_t, 4>{-1, 0, 1234, -32768}, kSigned);
  // 70000 needs more than 16 bits, so a reader that narrows the numbers would fail here.
  check(std::array<int32_t, 4>{-1, 0, 70'000, -70'000}, kSigned);
  check(std::array<uint32_t, 4>{0, 1, 2, 70'000}, 1);
  check(std::array<double, 4>{-1, 0, 0.5, 4000}, kFloat);
}

TEST(OtherProgramsFiles, MayHaveAlphaWithoutTheExtraSamplesTag) {
  const auto image = imageOf(tiffOf(2, 4, 8, std::string_view("\xC8\x64\x32\xFF\xC8\x64\x32\x80", 8)));
  EXPECT_LE(distance(pixelAt(image, 0, 0), {200, 100, 50, 255}), 1);
  // The file stores the same colour twice, the second time with alpha 128. Rendered pixels are
  // premultiplied, so 200 becomes 200 * 128 / 255 = 100.
  EXPECT_LE(distance(pixelAt(image, 1, 0), {100, 50, 25, 128}), 1);
}

TEST(OtherProgramsFiles, MayHaveLab) {
  using namespace std::string_view_literals;
  // L* 50, a* 40, b* -30 under D50; 8 bits have 50.2.
  constexpr float kLab[] = {50.2f, 40, -30};
  constexpr int kSigned = 2, kFloat = 3;
  // One colour in five encodings, which must all give the same pixel. The two's complement byte E2
  // is -30, while the variant with an offset of 128 stores 98 for it. The 16-bit forms are 256
  // times as large, and floats hold the values directly.
  for (const std::string& file :
       {tiffOf(8, 3, 8, "\x80\x28\xE2"sv), tiffOf(8, 3, 16, "\0\x80\0\x28\0\xE2"sv), tiffOf(9, 3, 8, "\x80\xA8\x62"sv),
        tiffOf(8, 3, 16, "\0\x80\0\x28\0\xE2"sv, {}, kSigned),
        tiffOf(8, 3, 32, {reinterpret_cast<const char*>(kLab), sizeof kLab}, {}, kFloat)})
    EXPECT_LE(distance(pixelAt(imageOf(file), 0, 0), {165, 91, 171, 255}), 1)
        << testing::PrintToString(pixelAt(imageOf(file), 0, 0));
}

TEST(OtherProgramsFiles, ConvertInksWithTheirProfile) {
  // A CMYK profile whose first ink is purple, and whose others are black.
  const cmsHPROFILE press = cmsCreateProfilePlaceholder(nullptr);
  cmsSetProfileVersion(press, 4.3);
  cmsSetDeviceClass(press, cmsSigInputClass);
  cmsSetColorSpace(press, cmsSigCmykData);
  cmsSetPCS(press, cmsSigLabData);
  // A table with two points for each of four inks has 2 to the power of 4 corners, each with three
  // Lab values.
  uint16_t corners[16][3];
  for (int i = 0; i < 16; i++) {
    // The first ink varies slowest in the table, so index 8, binary 1000, is that ink alone. Index
    // 0 is bare paper and therefore white.
    const cmsCIELab lab = i == 8 ? cmsCIELab{50, 40, -30} : cmsCIELab{i ? 0.0 : 100.0, 0, 0};
    cmsFloat2LabEncoded(corners[i], &lab);
  }
  cmsPipeline* table = cmsPipelineAlloc(nullptr, 4, 3);
  // Curves given as null are identities. They only surround the colour table to give the layout
  // that such a profile tag has.
  for (cmsStage* stage :
       {cmsStageAllocToneCurves(nullptr, 4, nullptr), cmsStageAllocCLut16bit(nullptr, 2, 4, 3, corners[0]),
        cmsStageAllocToneCurves(nullptr, 3, nullptr)})
    cmsPipelineInsertStage(table, cmsAT_END, stage);
  cmsWriteTag(press, cmsSigAToB0Tag, table);
  std::string profile(4096, 0);
  // On input this is the room in the buffer, on output the length of the profile; the rest is cut
  // off before use.
  cmsUInt32Number size = 4096;
  EXPECT_TRUE(cmsSaveProfileToMem(press, profile.data(), &size));
  // Writing the tag made a copy, so the pipeline has to be freed separately. It owns its stages
  // and frees them too.
  cmsPipelineFree(table);
  cmsCloseProfile(press);

  const auto image = imageOf(tiffOf(5, 4, 8, std::string_view("\xFF\0\0\0\0\0\0\0", 8), profile.substr(0, size)));
  // The profile gives the first ink the Lab colour of the test above, so the same RGB is expected.
  // A plain conversion of CMYK would show cyan.
  EXPECT_LE(distance(pixelAt(image, 0, 0), {165, 91, 171, 255}), 1);
  EXPECT_EQ(pixelAt(image, 1, 0), (Pixel{255, 255, 255, 255}));
  EXPECT_EQ((*image->properties())[kLXImagePropertyColorModel]->description(), "CMYK");
}

// Returns the error code for a file that can't be read.
int64_t errorOf(const Ref<BWData>& file) {
  Ref<BWError> error;
  // Reading can fail when the source is created or only when its image is decoded, so both steps
  // report into the same variable.
  if (const auto source = LXImageSourceCreateWithData(file, nullptr, &error))
    LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error);
  EXPECT_FALSE(VLImage::imageWithData(file));
  // This needs a file that fails; one that decodes leaves no error to take the code from.
  return error->code();
}

TEST(OtherProgramsFiles, AreRefusedRatherThanShownInWrongColours) {
  // Photometric value 5 goes with inks, as in the test above, but here there are three and no
  // profile that tells their colours.
  const std::string threeInks = tiffOf(5, 3, 8, "abc");
  EXPECT_EQ(errorOf(BWData::withBytes(threeInks.data(), threeInks.size())), kLXImageErrorUnsupported);
}

TEST(OtherProgramsFiles, WithUnknownCompressionAreUnsupportedNotDamaged) {
  constexpr uint16_t kFormat = 339, kCompression = 259, kJPEG2000 = 33003;
  std::string file = tiffOf(2, 3, 8, "abc");
  // The file has no compression entry, so the last entry is turned into one. Searching for the tag
  // together with its type, and from the end, avoids a match in earlier bytes.
  const size_t tag = file.rfind(std::string{static_cast<char>(kFormat & 0xff), kFormat >> 8, 4, 0});
  // If the search found nothing, at() throws instead of writing outside the string.
  std::memcpy(&file.at(tag), &kCompression, 2);
  // The value is 8 bytes into an entry, after tag, type and count. Its upper half is already zero,
  // so two bytes are enough.
  std::memcpy(&file[tag + 8], &kJPEG2000, 2);
  EXPECT_EQ(errorOf(BWData::withBytes(file.data(), file.size())), kLXImageErrorUnsupported);
}

TEST(OtherProgramsFiles, ThatAreTruncatedGiveNoImageOrAllOfIt) {
  for (const auto& [name, steps] : files()) {
    const auto file = BWData::withContentsOfFile(name);
    // The step gives about 40 lengths for each file, beginning with none at all. A file of 8000
    // bytes is cut at every multiple of 201.
    for (size_t length = 0; length < file->length(); length += 1 + file->length() / 40) {
      // The missing part may be only metadata or mipmap levels.
      const auto image = VLImage::imageWithData(file->subdata(0, length));
      // A partly filled picture would be the worst result, so an image must equal the whole one,
      // and a refusal must come with an error code.
      if (image)
        EXPECT_TRUE(pixelsOf(image, image->extent()) == pixelsOf(VLImage::imageWithData(file), image->extent()))
            << name << " " << length;
      else
        EXPECT_NE(errorOf(file->subdata(0, length)), 0) << name << " " << length;
    }
  }
}

TEST(OtherProgramsFiles, ThatClaimHugeSizesAreRefused) {
  using namespace std::string_view_literals;
  // Each case finds a place by the bytes before it and overwrites the same number of bytes that
  // follow, so offsets elsewhere in the file stay right.
  const struct {
    const char* name;
    std::string_view before, claim;
  } cases[] = {
      {"progressive.jpg", "\xFF\xC2\0\x11\x08"sv, "\xFF\0\xFF\0"sv},
      {"alpha-tiled.tif", "\x00\x01\x03\0\1\0\0\0"sv, "\xFF\xFF\0\0\x01\x01\x03\0\1\0\0\0\xFF\xFF"sv},  // the image
      {"alpha-tiled.tif", "\x42\x01\x03\0\1\0\0\0"sv, "\xF0\xFF\0\0\x43\x01\x03\0\1\0\0\0\xF0\xFF"sv},  // its tiles
      {"ten-bits.heic", "ispe\0\0\0\0"sv, "\x7F\0\0\0\x7F\0\0\0"sv},
      {"alpha.heic", "idat\0\0\0\0"sv, "\x42\x68\x42\x68"sv},  // its grid, within libheif's own limit
      {"lossy.exr", "tiledesc\0\x09\0\0\0"sv, "\0\x40\0\0\0\x40\0\0"sv},
      {"lossy.exr", "lineOrder\0lineOrder\0"sv, "\1\0\0\x7F"sv},  // the length of an attribute
      {"luma-chroma.exr", "lineOrder\0lineOrder\0"sv, "\1\0\0\x7F"sv},
      {"tiled.exr", "dataWindow\0box2i\0\x10\0\0\0\0\0\0\0\0\0\0\0"sv, "\0\0\x10\0\0\0\x10\0"sv},
  };
  const auto peakMB = [] {
    rusage use{};
    // Linux reports the peak in kilobytes, so the shift gives megabytes.
    return getrusage(RUSAGE_SELF, &use), use.ru_maxrss >> 10;
  };
  const long before = peakMB();
  for (const auto& c : cases) {
    std::string bytes = bytesOf(c.name);
    const size_t at = bytes.find(c.before);
    // Without this check, a pattern that isn't found would make the position below meaningless.
    ASSERT_NE(at, bytes.npos) << c.name;
    bytes.replace(at + c.before.size(), c.claim.size(), c.claim);
    EXPECT_EQ(errorOf(BWData::withBytes(bytes.data(), bytes.size())), kLXImageErrorDamaged) << c.name;
  }
  // The peak never falls, so it also shows memory that was freed again. A small rise proves that
  // the claimed sizes were refused before memory was filled for them.
  EXPECT_LT(peakMB() - before, 200);
}

}  // namespace
