// Files of all kinds, and the filter as its clients drive it.
#include <malloc.h>

#include <bit>

#include "Codexa/ImageSource.h"
#include "Work/Stack.h"
#include "shots.h"
#include "showcase/showcase.h"
#include "support/dice.h"
#include "support/log-capture.h"
#include "support/software-context.h"

namespace {

const Shot kGray{[](double, double) { return gray(0.2); }};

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
  const double scale = 438 / preview->extent().width;
  const Developed picture(raw),
      small(preview->imageByApplyingTransform(LXAffineTransformMakeScale(scale, scale), true));
  EXPECT_LT(meanDifference(picture, small), 15);
}

// Its previews stand first, and are whole in most of these.
TEST(RAWFiles, ACamerasFileWithoutItsEndHasNoPicture) {
  const auto whole = BWData::withContentsOfFile(kCamerasFile->path());
  ASSERT_TRUE(whole) << "scripts/setup installs the file";
  for (const size_t length : {90'000, 500'000, 751'500, 800'000}) {
    const auto source = LXImageSourceCreateWithData(whole->subdata(0, length));
    EXPECT_FALSE(source && LXImageSourceCreateImageAtIndex(source, 0)) << length;
    EXPECT_EQ(source && LXImageSourceCreateThumbnailAtIndex(source, 0), length == 800'000) << length;
  }
}

TEST(RAWFiles, OpenAsFinishedPicturesOrWithAllTheirLight) {
  const auto file = Shot{.scene = [](double x, double) { return gray(x / 64); }, .orientation = 6, .margin = 4}.dng();
  EXPECT_TRUE(LXImageSourceGetType(LXImageSourceCreateWithData(file)).ends_with("raw-image"));
  const auto image = VLImage::imageWithData(file);
  EXPECT_EQ((*image->properties())[kLXImagePropertyOrientation]->intValue(), 6);
  const Developed finished(image);
  ASSERT_EQ(std::pair(finished.width, finished.height), std::pair(96, 64));
  EXPECT_NEAR(finished.green(32, 30), 0.5, 0.05);
  EXPECT_LT(colorfulness(finished.at(32, 30)), 0.03);
  EXPECT_EQ(VLImage::imageWithData(file, {{kLXImageSourceSubsampleFactor, 4}})->extent().width, 24);

  const auto expanded = VLImage::imageWithData(file, {{kVLImageExpandToHDR, true}});
  EXPECT_EQ(LXColorSpaceGetName(expanded->colorSpace()), kLXColorSpaceITUR_2100_PQ);
  EXPECT_GT(Developed(expanded).green(30, 90), 1.5);
  for (const auto& [option, value] :
       {std::pair(kLXImageSourceThumbnailMaxPixelSize, 24), {kLXImageSourceSubsampleFactor, 4}})
    EXPECT_EQ(VLImage::imageWithData(file, {{kVLImageExpandToHDR, true}, {option, value}})->extent(),
              (LXRect{0, 0, 16, 24}));

  const auto tiff = VLImage::imageWithData(file)->TIFFRepresentation();
  EXPECT_EQ(LXImageSourceGetType(LXImageSourceCreateWithData(tiff)), kLXImageTypeTIFF);
}

TEST(RAWFiles, TellTheirSizeBeforeTheyAreDecoded) {
  const Ref<BWDictionary> later = {{kVLImageCacheImmediately, false}};
  const auto file = Shot{.scene = [](double x, double) { return gray(x / 64); }, .margin = 4}.dng();
  const auto photo = VLImage::imageWithData(file, later);
  EXPECT_EQ(Developed(photo).green(40, 30), Developed(VLImage::imageWithData(file)).green(40, 30));

  const auto damaged = file->subdata(0, file->length() - 500);
  EXPECT_FALSE(VLImage::imageWithData(damaged));
  EXPECT_EQ(VLImage::imageWithData(damaged, later)->extent(), photo->extent());
}

TEST(RAWFiles, DamagedOnesGiveNothing) {
  Shot shot = kGray;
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
    for (int i = 0; i < 3; i++) bytes[size_t(dice.between(8, 700))] = uint8_t(dice.between(0, 255));
    float pixels[8 * 8][4];
    if (const auto image =
            VLRAWFilter::filterWithImageData(BWData::withBytes(bytes.data(), bytes.size()))->outputImage())
      context->render(image, pixels, 8 * 16, {0, 0, 8, 8}, kVLFormatRGBAf, nullptr);
  }

  const LogCapture log;
  const auto missing = BWURL::fileURLWithPath("/no/such.dng");
  EXPECT_FALSE(VLFilter::filterWithImageURL(missing, nullptr));
  EXPECT_TRUE(log.has("unable to read file"));
  const auto none = VLRAWFilter::filterWithImageURL(missing);
  EXPECT_TRUE(log.has("such.dng: No such file")) << log.text();
  EXPECT_FALSE(VLRAWFilter::filterWithImageData(BWData::withBytes("no picture", 10))->outputImage());
  EXPECT_TRUE(log.has("no image file")) << log.text();
  none->setExposure(1);
  EXPECT_FALSE(none->outputImage() || none->exposure() || none->isGamutMappingEnabled() || none->previewImage());
  EXPECT_EQ(none->supportedDecoderVersions(), std::vector<std::string>{"None"});
  EXPECT_TRUE((*none->attributes())[kVLInputEVKey]);
}

// An uncompressed picture of 64 x 48 pixels in a file of `Example`, and more tags or others.
Tags pictureTags(double subfile, double photometric, double samples, double bits, size_t at, const Tags& more) {
  Tags tags = {{254, {Long, {subfile}}},    {256, {Long, {64}}},
               {257, {Long, {48}}},         {258, {Short, std::vector<double>(size_t(samples), bits)}},
               {259, {Short, {1}}},         {262, {Short, {photometric}}},
               {273, {Long, {double(at)}}}, {277, {Short, {samples}}},
               {278, {Long, {48}}},         {279, {Long, {64 * 48 * samples * bits / 8}}}};
  for (const auto& [number, tag] : more) tags[number] = tag;
  return tags;
}
Tag text(const std::string& s) { return {Text, std::vector<double>(s.c_str(), s.c_str() + s.size() + 1)}; }

enum Photometric { Gray = 1, Colors = 2, Mosaic = 32803, Light = 34892 };
constexpr double kFloatingPoint = 3;
const Tag kPlaceBeside{Long, {kBeside}}, kVersion{Byte, {1, 4, 0, 0}};

// A tile of so many values together. Of each difference from those before there are five bits for its length, and then
// itself.
std::vector<uint8_t> losslessJPEG(int width, int height, int together,
                                  const std::function<int(int x, int y)>& valueAt) {
  std::vector<bool> bits;
  const auto add = [&](int value, int count) {
    while (count-- > 0) bits.push_back(value >> count & 1);
  };
  for (int y = 0; y < height; y++)
    for (int x = 0; x < width; x++) {
      const int before = x >= together ? valueAt(x - together, y) : y > 0 ? valueAt(x, y - 1) : 1 << 15;
      const int difference = valueAt(x, y) - before, length = int(std::bit_width(unsigned(std::abs(difference))));
      add(length, 5);
      add(difference < 0 ? difference + (1 << length) - 1 : difference, length);
    }
  while (bits.size() % 8) bits.push_back(true);

  std::vector<uint8_t> file{0xFF, 0xD8, 0xFF, 0xC4, 0, 36, 0, 0, 0, 0, 0, 17, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  for (uint8_t length = 0; length < 17; length++) file.push_back(length);
  const auto count = uint8_t(together);
  file.insert(file.end(),
              {0xFF, 0xC3, 0, uint8_t(8 + 3 * count), 16, 0, uint8_t(height), 0, uint8_t(width / together), count});
  for (uint8_t i = 1; i <= count; i++) file.insert(file.end(), {i, 0x11, 0});
  file.insert(file.end(), {0xFF, 0xDA, 0, uint8_t(6 + 2 * count), count});
  for (uint8_t i = 1; i <= count; i++) file.insert(file.end(), {i, 0});
  file.insert(file.end(), {1, 0, 0});
  for (size_t i = 0; i < bits.size(); i += 8) {
    uint8_t byte = 0;
    for (size_t k = 0; k < 8; k++) byte = uint8_t(byte << 1 | bits[i + k]);
    file.push_back(byte);
    if (byte == 0xFF) file.push_back(0);
  }
  file.insert(file.end(), {0xFF, 0xD9});
  return file;
}

// Fuji's strips are read on several threads, where nobody could catch what LibRaw throws at the end.
TEST(RAWFiles, CompressedStripsThatWereCutShortAreDamaged) {
  constexpr uint32_t kSide = 768, kTagsBefore = 2048;
  const auto number = [](uint32_t v, int size) {  // the highest byte first
    std::string bytes;
    while (size-- > 0) bytes += static_cast<char>(v >> 8 * size);
    return bytes;
  };
  const auto tag = [&](uint32_t id, uint32_t type, uint32_t count, uint32_t value) {
    return number(id, 2) + number(type, 2) + number(count, 4) + number(value, 4);
  };
  const std::string whole = std::string("MM\0*\0\0\0\x8", 8), side = number(kSide, 2), sides = side + side;
  const std::string camera = std::string(
                                 "\xFF\xD8\xFF\xE1\0\x60"
                                 "Exif\0",
                                 12) +
                             whole + number(2, 2) + tag(271, 2, 9, 38) + tag(272, 2, 6, 48) + std::string(4, 0) +
                             std::string("FUJIFILM\0\0X-Pro1\0", 17);
  std::string mosaic = number(3, 4) + number(0x100, 2) + number(4, 2) + sides + number(0x121, 2) + number(4, 2) +
                       sides + number(0x131, 2) + number(36, 2);
  for (int i = 0; i < 36; i++) mosaic += static_cast<char>(i % 3);
  std::string pixels =
      "IS" + number(0x01100C, 3) + sides + side + side + number(1, 1) + number(kSide / 6, 2) + number(1 << 20, 4);
  for (int i = 0; i < 500; i++) pixels += static_cast<char>(37 * i);
  std::string raw = whole + number(1, 2) + tag(0xF000, 13, 1, 26) + std::string(4, 0) + number(5, 2) +
                    tag(0xF001, 4, 1, kSide) + tag(0xF002, 4, 1, kSide) + tag(0xF003, 4, 1, 14) +
                    tag(0xF007, 4, 1, kTagsBefore) + tag(0xF008, 4, 1, static_cast<uint32_t>(pixels.size()));
  raw.resize(kTagsBefore);
  raw += pixels;
  std::string file = "FUJIFILMCCD-RAW 0201FF123456X-Pro1";
  file.resize(84);
  uint32_t place = 148;
  for (const std::string* part : std::initializer_list<const std::string*>{&camera, &mosaic, &raw}) {
    file += number(place, 4) + number(static_cast<uint32_t>(part->size()), 4);
    place += static_cast<uint32_t>(part->size());
  }
  file.resize(148);
  file += camera + mosaic + raw;
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
  ASSERT_EQ(LXImageSourceGetType(source), kLXImageTypeCameraRAW);
  Ref<BWError> error;
  EXPECT_FALSE(LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error));
  EXPECT_EQ(error->code(), kLXImageErrorDamaged);
}

// The same picture of 64 by 48 pixels in such tiles.
Ref<BWData> inTiles(Tags tags, int samples, int width, int height, const std::function<int(int x, int y)>& valueAt,
                    std::optional<size_t> damaged = {}) {
  std::vector<uint8_t> pixels;
  std::vector<double> places, sizes;
  for (int y = 0; y < 48; y += height)
    for (int x = 0; x < 64; x += width) {
      auto tile = losslessJPEG(samples * width, height, std::max(samples, 2),
                               [&](int i, int j) { return valueAt(samples * x + i, y + j); });
      if (places.size() == damaged) std::fill_n(tile.begin(), 16, uint8_t{0});
      places.push_back(double(kPixels + pixels.size()));
      sizes.push_back(double(tile.size()));
      pixels.insert(pixels.end(), tile.begin(), tile.end());
    }
  for (const uint16_t tag : {273, 278, 279}) tags.erase(tag);
  tags[259] = {Short, {7}};
  tags[322] = {Long, {double(width)}};
  tags[323] = {Long, {double(height)}};
  tags[324] = {Long, places};
  tags[325] = {Long, sizes};
  return tiffFile(tags, {}, pixels);
}

TEST(RAWFiles, CompressedTilesMayBeOfAnySize) {
  const Tags camera{{271, text("Example")}, {50706, kVersion}};
  Tags mosaic = camera;
  mosaic[33421] = {Short, {2, 2}};
  mosaic[33422] = {Byte, {0, 1, 1, 2}};
  const struct {
    const char* name;
    int samples;
    Tags rows;
  } kKinds[] = {{"mosaic", 1, pictureTags(0, Mosaic, 1, 16, kPixels, mosaic)},
                {"gray", 1, pictureTags(0, Light, 1, 16, kPixels, camera)},
                {"all colours", 3, pictureTags(0, Light, 3, 16, kPixels, camera)}};
  constexpr struct {
    int width, height;
  } kTiles[] = {{64, 48}, {80, 48}, {128, 48}, {32, 48}, {32, 32}, {48, 64}, {16, 16}};
  for (const auto& [name, samples, rows] : kKinds) {
    const int length = 64 * samples;
    const auto valueAt = [&](int x, int y) {
      return 500 + 9000 * (x & 1) + 5000 * (y & 1) + 300 * (std::min(x, length - 1) / samples) + 200 * std::min(y, 47);
    };
    std::vector<uint8_t> plain;
    for (int i = 0; i < length * 48; i++)
      for (const int shift : {0, 8}) plain.push_back(uint8_t(valueAt(i % length, i / length) >> shift));
    const Developed expected(VLRAWFilter::filterWithImageData(tiffFile(rows, {}, plain)));
    for (const auto [width, height] : kTiles) {
      const Developed picture(VLRAWFilter::filterWithImageData(inTiles(rows, samples, width, height, valueAt)));
      EXPECT_LT(picture.largestDifference(expected), 1e-5) << width << " x " << height << ", " << name;
    }
    // Damage stays in its tile.
    const Developed damaged(VLRAWFilter::filterWithImageData(inTiles(rows, samples, 16, 16, valueAt, 5)));
    EXPECT_LT(damaged.at(24, 24)[1], 0.1) << name;
    EXPECT_NEAR(damaged.at(56, 40)[1], expected.at(56, 40)[1], 0.01) << name;
  }
}

TEST(RAWFiles, OthersThatResembleThemAreNone) {
  // A gray picture with a smaller one beside it, as archives have them, and a camera's name.
  const auto file =
      tiffFile(pictureTags(0, Gray, 1, 16, kPixels, {{271, text("Canon")}, {272, text("One")}, {330, kPlaceBeside}}),
               pictureTags(1, Gray, 1, 16, kPixels, {}), std::vector<uint8_t>(2 * 64 * 48, 100));
  EXPECT_EQ(LXImageSourceGetType(LXImageSourceCreateWithData(file)), kLXImageTypeTIFF);
  EXPECT_LT(colorfulness(Developed(VLImage::imageWithData(file)).at(40, 30)), 0.001);
}

// LibRaw takes any file of some lengths for the bare pixels of an old camera.
TEST(RAWFiles, NoneIsKnownByItsLengthAlone) {
  for (const size_t length : {786'432, 4'775'936, 6'291'456})
    for (const char first : {'\0', 'A'}) {
      const std::string text = first + std::string(length - 1, 'a');
      EXPECT_FALSE(LXImageSourceCreateWithData(BWData::withBytes(text.data(), length))) << length;
    }
}

TEST(RAWFiles, HeadersThatCountFarBeyondTheEndAreRefused) {
  constexpr uint32_t kFurtherList = 0x110;
  const uint32_t words[20] = {0x49494949, 0x52617700, 12, 1, 0, kFurtherList, 4, 4, 40, 0, 0x4949, 0, 12, UINT32_MAX};
  EXPECT_FALSE(LXImageSourceCreateWithData(BWData::withBytes(words, sizeof words)));
}

// LibRaw would go on for hours, or end the process.
TEST(RAWFiles, PixelsThatTheFileCannotExplainAreDamaged) {
  std::map<std::string, Ref<BWData>> files;
  auto tile = losslessJPEG(64, 48, 2, [](int, int) { return 1000; });
  constexpr size_t kSides = 45;  // where the tile tells its height, then its width
  std::fill_n(tile.begin() + kSides, 4, uint8_t{0xFF});
  files["a tile of four gigapixels"] = tiffFile(pictureTags(0, Mosaic, 1, 16, kPixels,
                                                            {{259, {Short, {7}}},
                                                             {271, text("Example")},
                                                             {279, {Long, {double(tile.size())}}},
                                                             {33421, {Short, {2, 2}}},
                                                             {33422, {Byte, {0, 1, 1, 2}}},
                                                             {50706, kVersion}}),
                                                {}, tile);

  // A Phase One back's file: its tags, then what is to be corrected, then empty rows.
  const auto corrected = [](uint32_t count, uint32_t tag, uint32_t length) {
    constexpr uint32_t kSide = 64, kCorrections = 256;
    std::vector<uint32_t> words{0x49494949, 0x52617700, 12, 10, 0};
    for (const auto& [id, value] : std::initializer_list<std::pair<uint32_t, uint32_t>>{{0x108, kSide},
                                                                                        {0x109, kSide},
                                                                                        {0x10C, kSide},
                                                                                        {0x10D, kSide},
                                                                                        {0x10E, 1},
                                                                                        {0x10F, 1024},
                                                                                        {0x110, kCorrections},
                                                                                        {0x112, 1024},
                                                                                        {0x222, kSide / 2},
                                                                                        {0x224, kSide / 2}})
      words.insert(words.end(), {id, 4, 4, value});
    words.resize(kCorrections / 4);
    words.insert(words.end(), {0x4949, 0, 12, count, 0, tag, length, 128});
    words.resize(4096);
    return BWData::withBytes(words.data(), 4 * words.size());
  };
  files["two billion bytes of defects"] = corrected(1, 0x400, INT32_MAX);
  files["a division by zero"] = corrected(1, 0x41F, 256);

  for (const auto& [name, file] : files) {
    const auto source = LXImageSourceCreateWithData(file);
    EXPECT_EQ(LXImageSourceGetType(source), kLXImageTypeCameraRAW) << name;
    for (int attempts = 0; attempts < 2; attempts++) {
      Ref<BWError> error;
      EXPECT_FALSE(LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error)) << name;
      EXPECT_EQ(error->code(), kLXImageErrorDamaged) << name;
    }
  }
  EXPECT_TRUE(LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(corrected(0, 0, 0)), 0));
}

// Scanners' files have finished values. Their previews aren't compressed.
TEST(RAWFiles, ScannersPicturesAndPlainPreviewsAreTrue) {
  std::vector<uint8_t> pixels(3 * 64 * 48);
  for (size_t i = 0; i < pixels.size(); i++) pixels[i] = uint8_t(i / 3 % 64 * 2);
  const auto sized = pictureTags(0, Colors, 3, 8, kPixels, {});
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

TEST(RAWFiles, PreviewsAreNoLargerThanTheirPictureLetsExpect) {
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
    EXPECT_EQ(preview->width(), side < 2048 ? 1000 : 0);
  }
}

TEST(RAWFiles, HeadersWithinHeadersComeToAnEnd) {
  // Each record of this maker's is followed by the next one, and holds it as well.
  constexpr int kRecords = 60;
  Shot shot = kGray;
  Tag& records = shot.others[34310] = {Undefined, {}};
  for (int i = 0; i < kRecords; i++) {
    for (const char c : {'S', 'T', 'K', 'P'}) records.numbers.push_back(c);
    records.numbers.resize(records.numbers.size() + 48);
  }
  EXPECT_FALSE(LXImageSourceCreateWithData(shot.dng()));

  constexpr int kLists = 200'000;
  std::string film =
      "RIFF\xFF\xFF\xFF\x7F"
      "AVI ";
  for (int i = 0; i < kLists; i++) film += "LIST\xFF\xFF\xFF\x7Flist";
  const auto data = BWData::withBytes(film.data(), film.size());
  EXPECT_FALSE(LXImageSourceCreateWithData(data));
  constexpr size_t kServersStack = 256 << 10;
  work::callOnStack(kServersStack, [&] { EXPECT_FALSE(LXImageSourceCreateWithData(data)); });
}

// In each of these files something about the preview is told in two ways, or the file has less than it tells.
TEST(RAWFiles, PreviewsLieWithinTheirFiles) {
  constexpr double kBytes = 3 * 300 * 200, kBehind = kPixels + 2 * 64 * 48, kWhite = 4000;
  const Tags size = {{256, {Long, {300}}}, {257, {Long, {200}}}, {279, {Long, {kBytes}}}};
  const auto with = [&](Tags more) {
    more.insert(size.begin(), size.end());
    return more;
  };
  const struct {
    const char* name;
    double bits;
    Tags tags;
    int width;
  } kCases[] = {
      {"whole", 8, size, 300},
      {"larger than the picture, in 16 bits", 16, with({{279, {Long, {2 * kBytes}}}}), 300},
      {"planes of which each is told to be as long as all", 8, with({{259, {Short, {0}}}}), 300},
      {"planes that are longer than the file", 8, with({{259, {Short, {0}}}, {279, {Long, {1e9}}}}), 300},
      {"two strips", 8, with({{273, {Long, {kBehind, kBehind + 90000}}}, {279, {Long, {90000, 90000}}}}), 300},
      {"a strip of less than nothing", 8,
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
      EXPECT_NEAR(encoded(Developed(preview).green(299, 199)), 7 / 255.0, 0.002) << name;
    }
    // The sensor's white is still the same.
    EXPECT_LT(Developed(raw).largestDifference(Developed(VLRAWFilter::filterWithImageData(file))), 1e-6) << name;
  }
}

// Cameras that were made to see gray keep what the file told of their colours.
TEST(RAWFiles, GrayPicturesHaveNoBalance) {
  const auto numbers = [](Type type, std::initializer_list<double> shares) {
    Tag tag{type, {}};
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
  for (const double channel : Developed(raw).at(30, 20)) EXPECT_NEAR(channel, 0.2, 0.002);
}

TEST(RAWFiles, AnOrientationOfZeroIsNone) {
  const auto raw = Shot{.scene = kGray.scene, .orientation = 0}.filter();
  EXPECT_EQ(raw->orientation(), 1);
  EXPECT_EQ(raw->outputImage()->extent().width, 96);
}

TEST(RAWFiles, CaptionsGoAlong) {
  Shot shot = kGray;
  shot.others[33723] = {Undefined, {0x1C, 2, 120, 0, 3, 's', 'e', 'a'}};
  const auto photo = VLImage::imageWithData(shot.dng());
  const auto jpeg = VLContext::context()->JPEGRepresentationOfImage(photo, photo->colorSpace());
  EXPECT_NE(jpeg->text().find(std::string_view("\x1C\x02\x78\0\x03sea", 8)), std::string_view::npos);
}

TEST(RAWFiles, SayWhatCannotBeRead) {
  const auto mosaic = [](double bits, double format) {
    return pictureTags(0, Mosaic, 1, bits, kPixels,
                       {{271, text("Example")},
                        {339, {Short, {format}}},
                        {33421, {Short, {2, 2}}},
                        {33422, {Byte, {0, 1, 1, 2}}},
                        {50706, kVersion}});
  };
  const auto withPreview = [&](const Tags& beside) {
    return tiffFile(pictureTags(1, Colors, 3, 8, kPixels, {{330, kPlaceBeside}, {50706, kVersion}}), beside,
                    std::vector<uint8_t>(4 * 64 * 48, 0x30));
  };
  const auto lossy = pictureTags(
      0, Light, 3, 8, kPixels,
      {{259, {Short, {34892}}}, {271, text("Example")}, {50706, kVersion}, {51009, {Undefined, {0, 0, 0, 0}}}});
  auto deflated = mosaic(16, 1);
  deflated[259] = {Short, {8}};
  auto fourByFour = mosaic(16, 1);
  fourByFour[33421] = {Short, {4, 4}};
  fourByFour[33422] = {Byte, {0, 0, 1, 1, 0, 0, 1, 1, 1, 1, 2, 2, 1, 1, 2, 2}};
  const auto apart =
      pictureTags(0, Light, 3, 16, kPixels, {{271, text("Example")}, {284, {Short, {2}}}, {50706, kVersion}});
  auto inStrips = mosaic(16, 1);
  inStrips[259] = {Short, {7}};
  inStrips[273] = {Long, {kPixels, kPixels + 3072}};
  auto interlaced = mosaic(16, 1);
  interlaced[50975] = {Short, {2}};
  const auto whole = kGray.dng();
  const Shot sixBySix{.scene = kGray.scene, .sixBySix = true, .others = {{33421, {Long, {6, 6}}}}};
  const std::pair<Ref<BWData>, const char*> rows[] = {
      {sixBySix.dng(), "of a kind that can't be read"},
      {tiffFile(fourByFour, {}, std::vector<uint8_t>(2 * 64 * 48, 0x30)), "such a mosaic"},
      {tiffFile(apart, {}, std::vector<uint8_t>(6 * 64 * 48, 0x30)), "each colour by itself"},
      {tiffFile(inStrips, {}, std::vector<uint8_t>(2 * 64 * 48, 0x30)), "such an order"},
      {tiffFile(interlaced, {}, std::vector<uint8_t>(2 * 64 * 48, 0x30)), "such an order"},
      {tiffFile(deflated, {}, std::vector<uint8_t>(2 * 64 * 48, 0x30)), "deflated"},
      {tiffFile(mosaic(16, kFloatingPoint), {}, std::vector<uint8_t>(2 * 64 * 48, 0x30)), "floating point"},
      {withPreview(mosaic(32, kFloatingPoint)), "floating point"},
      {withPreview(mosaic(32, 1)), "of a kind that can't be read"},
      {tiffFile(lossy, {}, std::vector<uint8_t>(4 * 64 * 48, 0x30)), "without a polynomial for each colour"},
      {whole->subdata(0, whole->length() - 500), "damaged"}};
  for (const auto& [file, reason] : rows) {
    const LogCapture log;
    EXPECT_FALSE(VLImage::imageWithData(file));
    EXPECT_TRUE(log.has(reason)) << log.text();
    EXPECT_TRUE(LXRectIsEmpty(VLRAWFilter::filterWithImageData(file)->outputImage()->extent()));
  }
  const LogCapture log;
  VLFilter::filterWithName("VLRAWFilterImpl")->outputImage();
  EXPECT_EQ(log.text(), "") << "without a file there is nothing to say";
}

TEST(RAWFiles, LossyOnesMayHaveCoveredPixels) {
  constexpr int kLeft = 10, kTop = 8;
  const auto bright = VLImage::whiteImage()->imageByCroppingToRect({kLeft + 16, 16, 8, 8});  // from below
  const auto jpeg = VLContext::context()->JPEGRepresentationOfImage(
      bright->imageByCompositingOverImage(VLImage::grayImage()->imageByCroppingToRect({0, 0, 64, 48})),
      LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  const auto file = tiffFile(pictureTags(0, Light, 3, 8, kPixels,
                                         {{259, {Short, {34892}}},
                                          {271, text("Example")},
                                          {279, {Long, {double(jpeg->length())}}},
                                          {50706, kVersion},
                                          {50829, {Long, {kTop, kLeft, 48, 64}}}}),
                             {}, {jpeg->bytes(), jpeg->bytes() + jpeg->length()});
  const Developed picture(VLRAWFilter::filterWithImageData(file));
  ASSERT_EQ(std::pair(picture.width, picture.height), std::pair(64 - kLeft, 48 - kTop));
  for (const int x : {12, 20, 28})
    for (const int y : {12, 20, 28}) EXPECT_EQ(picture.green(x, y) > 0.8, x == 20 && y == 20) << x << ' ' << y;
}

// LibRaw fills up what is missing, and libjpeg would print that.
TEST(RAWFiles, SayThatSomePixelsAreGuessed) {
  const auto jpeg = VLContext::context()->JPEGRepresentationOfImage(
      VLImage::grayImage()->imageByCroppingToRect({0, 0, 64, 48}), LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  std::vector<uint8_t> pixels(jpeg->bytes(), jpeg->bytes() + jpeg->length() - 40);
  const auto file = tiffFile(
      pictureTags(
          0, Light, 3, 8, kPixels,
          {{259, {Short, {34892}}}, {271, text("Example")}, {279, {Long, {double(pixels.size())}}}, {50706, kVersion}}),
      {}, pixels);
  const LogCapture log;
  testing::internal::CaptureStderr();
  EXPECT_TRUE(VLImage::imageWithData(file));
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  EXPECT_TRUE(log.has("guessed")) << log.text();
}

// What a decoder leaves unwritten would be another picture of the process.
TEST(RAWFiles, ShowNothingThatTheProcessHasFreed) {
  const auto file = kGray.dng();
  const auto changed = [&](uint8_t tag, size_t at, uint8_t value) {
    std::vector<uint8_t> bytes(file->bytes(), file->bytes() + file->length());
    const auto found = std::ranges::search(bytes, std::initializer_list<uint8_t>{tag, uint8_t(tag == 3 ? 1 : 0x82)});
    *(found.begin() + ptrdiff_t(at)) = value;
    return BWData::withBytes(bytes.data(), bytes.size());
  };
  // Compressed pixels that are none, and a mosaic that is none of Bayer's.
  for (const auto& damaged : {changed(3, 8, 7), changed(0x8E, 9, 65)}) {
    Ref<BWData> shown[2];
    for (const int filling : {0, 1}) {
      mallopt(M_PERTURB, filling ? 0xF0 : 0xFA);
      const auto source = LXImageSourceCreateWithData(damaged);
      EXPECT_EQ(LXImageSourceGetType(source), kLXImageTypeCameraRAW);
      shown[filling] = LXDataProviderCopyData(LXImageGetDataProvider(
          LXImageSourceCreateImageAtIndex(source, 0, {{kLXImageSourceRawReconstructionDefaults, true}})));
    }
    mallopt(M_PERTURB, 0);
    ASSERT_TRUE(shown[0]);
    EXPECT_TRUE(shown[0]->text() == shown[1]->text());
  }
}

[[gnu::noinline]] void fillStack(uint8_t value) {
  std::array<uint8_t, 512 << 10> room;
  std::ranges::fill(room, value);
  asm volatile("" ::"r"(room.data()) : "memory");
}

// Pentax's files tell the lengths of their codes. Where that is missing, those come from wherever the table lies.
TEST(RAWFiles, ShowNothingOfTheStack) {
  constexpr double kPentax = 65535;
  std::vector<uint8_t> codes(2 * 64 * 48);
  for (size_t i = 0; i < codes.size(); i++) codes[i] = static_cast<uint8_t>(i * i / 7);
  const auto made = tiffFile(
      pictureTags(
          0, Mosaic, 1, 12, kPixels,
          {{259, {Short, {kPentax}}}, {271, text("PENTAX")}, {33421, {Short, {2, 2}}}, {33422, {Byte, {0, 1, 1, 2}}}}),
      {}, codes);
  // LibRaw looks for the lengths in the file's beginning then, from where the directory has to go.
  std::vector<uint8_t> bytes(made->bytes(), made->bytes() + made->length());
  constexpr size_t kDirectory = 8, kLengths = 24;
  const size_t end = bytes.size();
  bytes.resize(end + 512);
  std::copy_n(bytes.begin() + kDirectory, 512, bytes.begin() + ptrdiff_t(end));
  for (size_t i = 0; i < 4; i++) bytes[4 + i] = static_cast<uint8_t>(end >> 8 * i);
  std::fill_n(bytes.begin() + kDirectory, kLengths, uint8_t{0});
  std::fill_n(bytes.begin() + kLengths, 5, uint8_t{12});
  const auto file = BWData::withBytes(bytes.data(), bytes.size());
  Ref<BWData> shown[2];
  for (const int i : {0, 1}) {
    const auto source = LXImageSourceCreateWithData(file);
    ASSERT_EQ(LXImageSourceGetType(source), kLXImageTypeCameraRAW);
    fillStack(i ? 2 : 4);
    shown[i] = LXDataProviderCopyData(LXImageGetDataProvider(
        LXImageSourceCreateImageAtIndex(source, 0, {{kLXImageSourceRawReconstructionDefaults, true}})));
  }
  ASSERT_TRUE(shown[0]);
  EXPECT_TRUE(shown[0]->text() == shown[1]->text());
}

// Sony's rows are read into memory of their own.
TEST(RAWFiles, RowsBeyondTheEndAreEmpty) {
  constexpr double kSony = 32767;
  const auto file = tiffFile(pictureTags(0, Mosaic, 1, 8, kPixels,
                                         {{259, {Short, {kSony}}},
                                          {271, text("SONY")},
                                          {272, text("DSLR-A700")},
                                          {33421, {Short, {2, 2}}},
                                          {33422, {Byte, {0, 1, 1, 2}}}}),
                             {}, std::vector<uint8_t>(40, 1));
  Ref<BWData> shown[2];
  for (const int i : {0, 1}) {
    mallopt(M_PERTURB, i ? 170 : 85);
    shown[i] = LXDataProviderCopyData(LXImageGetDataProvider(LXImageSourceCreateImageAtIndex(
        LXImageSourceCreateWithData(file), 0, {{kLXImageSourceRawReconstructionDefaults, true}})));
  }
  mallopt(M_PERTURB, 0);
  ASSERT_TRUE(shown[0]);
  EXPECT_TRUE(shown[0]->text() == shown[1]->text());
}

// LibRaw has 64 values of a lossy tile at once, and behind these its tables' places.
TEST(RAWFiles, LossyTilesOfSeveralValuesAreRefused) {
  const std::vector<uint8_t> lossless{0xFF, 0xC3};
  for (const auto& [photometric, samples] : {std::pair(Mosaic, 2), {Light, 3}}) {
    auto tile = losslessJPEG(64 * samples, 48, samples, [](int, int) { return 1000; });
    const auto picture = [&] {
      Tags tags = pictureTags(0, photometric, samples, 16, kPixels,
                              {{259, {Short, {7}}}, {271, text("Example")}, {50706, kVersion}});
      if (photometric == Mosaic) tags.insert({{33421, {Short, {2, 2}}}, {33422, {Byte, {0, 1, 1, 2}}}});
      const auto source = LXImageSourceCreateWithData(tiffFile(tags, {}, tile));
      return LXImageSourceCreateImageAtIndex(source, 0);
    };
    EXPECT_TRUE(picture()) << samples;
    *(std::ranges::search(tile, lossless).begin() + 1) = 0xC1;
    EXPECT_FALSE(picture()) << samples;
  }
}

TEST(RAWFiles, SensorsOfFourColorsAreTheSameAfterTheirPicture) {
  std::vector<uint8_t> pixels(2 * 64 * 48);
  for (size_t i = 0; i < pixels.size(); i++) pixels[i] = uint8_t(i % 2 ? 0x30 : i);
  const auto file = tiffFile(pictureTags(0, Mosaic, 1, 16, kPixels,
                                         {{271, text("Example")},
                                          {33421, {Short, {2, 2}}},
                                          {33422, {Byte, {0, 1, 2, 3}}},
                                          {50706, kVersion},
                                          {50710, {Byte, {0, 1, 2, 3}}},
                                          {50714, {Long, {4096}}}}),
                             {}, pixels);
  const auto sensor = [&](bool after) {
    const auto source = LXImageSourceCreateWithData(file);
    if (after) EXPECT_TRUE(LXImageSourceCreateImageAtIndex(source, 0));
    return LXDataProviderCopyData(LXImageGetDataProvider(
        LXImageSourceCreateImageAtIndex(source, 0, {{kLXImageSourceRawReconstructionDefaults, true}})));
  };
  ASSERT_TRUE(sensor(false));
  EXPECT_TRUE(sensor(false)->text() == sensor(true)->text());
}

TEST(RAWFiles, KeepNoPixelsBesideThosePicturesThatAreInUse) {
  const auto file = Shot{kGray.scene, 1600, 1000}.dng();
  const auto taken = [] {
    const auto memory = mallinfo2();
    return double(memory.uordblks + memory.hblkhd);
  };
  std::vector<Ref<LXImageSource>> open;
  double before = 0;
  for (int i = 0; i < 3; i++) {
    open.push_back(LXImageSourceCreateWithData(file));
    EXPECT_TRUE(LXImageSourceCreateImageAtIndex(open.back(), 0, {{kLXImageSourceShouldCache, false}}));
    if (i == 0) before = taken();  // with what all share
  }
  EXPECT_LT((taken() - before) / 2, 0.5 * 2 * 1600 * 1000);
}

TEST(RAWFiles, OthersTakeExposureAndScale) {
  const auto raw = VLRAWFilter::filterWithImageURL(BWURL::fileURLWithPath(showcase::photoPath()));
  EXPECT_FALSE(raw->isSharpnessSupported());
  raw->setDraftModeEnabled(true);
  raw->setScaleFactor(0.25);
  const Developed before(raw);
  EXPECT_EQ(before.width, 128);
  EXPECT_EQ(raw->nativeSize().width, 512);
  EXPECT_EQ(as<VLRAWFilter>(raw->copy())->imageURL()->path(), showcase::photoPath());
  raw->setExposure(-1);
  EXPECT_NEAR(Developed(raw).green(60, 30) / before.green(60, 30), 0.5, 0.01);
}

TEST(RAWInputs, OptionsOrientationAndProperties) {
  Shot shot = kGray;
  shot.orientation = 6;
  const auto raw = VLFilter::filterWithImageData(shot.dng(), {{kVLInputScaleFactorKey, 0.5}});
  const auto property = [&](const char* key) { return (*raw->outputImage()->properties())[key]->intValue(); };
  EXPECT_EQ(std::pair(property("Orientation"), property("PixelWidth")), std::pair(1, 32));
  EXPECT_EQ(LXColorSpaceGetName(raw->outputImage()->colorSpace()), kLXColorSpaceDisplayP3);
  raw->setValue(true, kVLInputIgnoreImageOrientationKey);
  EXPECT_EQ(std::pair(property("Orientation"), property("PixelWidth")), std::pair(6, 48));
  raw->setValue(false, kVLInputIgnoreImageOrientationKey);
  EXPECT_EQ(raw->valueForKey(kVLInputImageOrientationKey)->intValue(), 6);
  raw->setValue(true, "inputReturnDemosaiced");
  EXPECT_NEAR(Developed(raw->outputImage()).at(40, 10)[0], 0.2 * shot.neutral()[0], 0.002);

  const LogCapture log;
  raw->setValue(5, kVLInputDecoderVersionKey);
  EXPECT_TRUE(log.has("The file does not support version 5. The version 8 will be used instead.")) << log.text();
  EXPECT_FALSE(
      VLFilter::filterWithImageData(shot.dng(), {{kVLImageAuxiliaryPortraitEffectsMatte, true}})->outputImage());
  EXPECT_GT(VLFilter::supportedRawCameraModels()->count(), 500u);
}

TEST(RAWInputs, CopiesObserversAndDefaults) {
  const auto raw = VLFilter::filterWithImageData(kGray.dng(), nullptr);
  const auto number = [](const Ref<BWObject>& filter, const char* key) {
    return filter->valueForKey(key)->doubleValue();
  };
  const uint64_t digest = raw->outputImage()->digest();
  const double tint = number(raw, kVLInputNeutralTintKey);
  double seen = 0;
  const auto watching =
      raw->observe(kVLInputNeutralChromaticityXKey, [&] { seen = number(raw, kVLInputNeutralChromaticityXKey); });
  raw->setValue(3000, kVLInputNeutralTemperatureKey);
  EXPECT_NEAR(seen, 0.44, 0.01);
  EXPECT_EQ(number(raw, kVLInputNeutralTintKey), tint);

  const auto copy = raw->copy();
  raw->setValue(0.5, kVLInputScaleFactorKey);
  raw->setDefaults();
  EXPECT_EQ(raw->outputImage()->digest(), digest);
  EXPECT_EQ(number(copy, kVLInputNeutralTemperatureKey), 3000);
  EXPECT_NE(as<VLFilter>(copy)->outputImage()->digest(), digest);

  raw->setValue(0.9, kVLInputColorNoiseReductionAmountKey);
  raw->setDefaults();
  EXPECT_EQ(number(raw, kVLInputColorNoiseReductionAmountKey), 0.9);

  const auto brighter = VLFilter::filterWithName("VLExposureAdjust", {{kVLInputEVKey, 1}});
  raw->setValue(brighter, kVLInputLinearSpaceFilter);
  const auto independent = as<VLFilter>(raw->copy());
  const uint64_t bright = raw->outputImage()->digest();
  brighter->setValue(0, kVLInputEVKey);
  EXPECT_EQ(independent->outputImage()->digest(), bright);
}

TEST(RAWInputs, AStoredWhiteBalanceOpensInAnyOrder) {
  static constexpr std::array kWhitePointKeys = {kVLInputNeutralTemperatureKey, kVLInputNeutralTintKey,
                                                 kVLInputNeutralChromaticityXKey, kVLInputNeutralChromaticityYKey};
  const auto raw = kGray.filter();
  const auto valuesOf = [](const Ref<VLRAWFilter>& filter) {
    std::array<double, 4> values;
    std::ranges::transform(kWhitePointKeys, values.begin(),
                           [&](const char* key) { return filter->valueForKey(key)->doubleValue(); });
    return values;
  };
  const struct {
    LXPoint white;
    float temperature = 0;
  } lights[] = {{{0.39, 0.36}}, {{0.39, 0.36}, 4321}, {{0.64, 0.33}}, {{0.22, 0.21}}};  // the last have none
  for (const auto& [white, temperature] : lights) {
    raw->setNeutralChromaticity(white);
    if (temperature) raw->setNeutralTemperature(temperature);
    const auto stored = valuesOf(raw);
    raw->setNeutralTemperature(raw->neutralTemperature());  // as a slider does that is moved there
    raw->setNeutralTint(raw->neutralTint());
    EXPECT_EQ(raw->valueForKey(kVLInputNeutralChromaticityXKey)->doubleValue(), stored[2]);
    std::array order{0u, 1u, 2u, 3u};
    do {
      const auto other = kGray.filter();
      for (const size_t i : order) other->setValue(stored[i], kWhitePointKeys[i]);
      EXPECT_EQ(valuesOf(other), stored) << order[0] << order[1] << order[2] << order[3];
      other->setNeutralTemperature(3000);
      EXPECT_NEAR(other->neutralChromaticity().x, 0.44, 0.03);
    } while (std::ranges::next_permutation(order).found);
  }
}

TEST(RAWInputs, TypedPropertiesAreTheInputsOfTheirKeys) {
  using RAW = VLRAWFilter;
  const struct {
    const char* key;
    float (RAW::*get)() const;
    void (RAW::*set)(float);
    bool (RAW::*isSupported)() const = nullptr;
  } rows[] = {
      {"inputScaleFactor", &RAW::scaleFactor, &RAW::setScaleFactor},
      {"inputEV", &RAW::exposure, &RAW::setExposure},
      {"inputBias", &RAW::shadowBias, &RAW::setShadowBias},
      {"inputBaselineExposure", &RAW::baselineExposure, &RAW::setBaselineExposure},
      {"inputBoost", &RAW::boostAmount, &RAW::setBoostAmount},
      {"inputBoostShadowAmount", &RAW::boostShadowAmount, &RAW::setBoostShadowAmount},
      {"inputEnableEDRMode", &RAW::extendedDynamicRangeAmount, &RAW::setExtendedDynamicRangeAmount},
      {"inputNeutralTint", &RAW::neutralTint, &RAW::setNeutralTint},
      {"inputLuminanceNoiseReductionAmount", &RAW::luminanceNoiseReductionAmount,
       &RAW::setLuminanceNoiseReductionAmount, &RAW::isLuminanceNoiseReductionSupported},
      {"inputColorNoiseReductionAmount", &RAW::colorNoiseReductionAmount, &RAW::setColorNoiseReductionAmount,
       &RAW::isColorNoiseReductionSupported},
      {"inputNoiseReductionSharpnessAmount", &RAW::sharpnessAmount, &RAW::setSharpnessAmount,
       &RAW::isSharpnessSupported},
      {"inputNoiseReductionContrastAmount", &RAW::contrastAmount, &RAW::setContrastAmount, &RAW::isContrastSupported},
      {"inputNoiseReductionDetailAmount", &RAW::detailAmount, &RAW::setDetailAmount, &RAW::isDetailSupported},
      {"inputMoireAmount", &RAW::moireReductionAmount, &RAW::setMoireReductionAmount, &RAW::isMoireReductionSupported},
      {"inputLocalToneMapAmount", &RAW::localToneMapAmount, &RAW::setLocalToneMapAmount, &RAW::isLocalToneMapSupported},
  };
  const auto raw = kGray.filter(), other = RAW::filterWithImageURL(BWURL::fileURLWithPath(showcase::photoPath()));
  for (const auto& [key, get, set, isSupported] : rows) {
    (*raw.*set)(0.375f);
    EXPECT_EQ(raw->valueForKey(key)->floatValue(), 0.375f) << key;
    raw->setValue(0.625, key);
    EXPECT_EQ((*raw.*get)(), 0.625f) << key;
    if (isSupported) EXPECT_TRUE((*raw.*isSupported)() && !(*other.*isSupported)()) << key;
  }

  raw->setExtendedDynamicRangeAmount(3);
  raw->setScaleFactor(2);
  raw->setHighlightRecoveryEnabled(false);
  const auto copy = as<RAW>(raw->copy());
  raw->setHighlightRecoveryEnabled(true);
  EXPECT_EQ(std::pair(copy->extendedDynamicRangeAmount(), copy->scaleFactor()), std::pair(2.f, 1.f));
  EXPECT_TRUE(raw->isHighlightRecoveryEnabled() && !copy->isHighlightRecoveryEnabled());
  EXPECT_EQ(copy->decoderVersion(), VLRAWDecoderVersion8);
}

TEST(RAWFiles, GiveTheMattesThatTheyHave) {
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
    EXPECT_EQ((*VLRAWFilter::filterWithImageData(file).*matte)()->extent().width, 16) << option;
    EXPECT_EQ(VLFilter::filterWithImageData(file, {{option, true}})->outputImage()->extent().width, 16) << option;
    EXPECT_FALSE((*kGray.filter().*matte)()) << option;
  }
}

Color filtered(const char* name, const Color& c, const Ref<BWDictionary>& inputs) {
  const float pixel[] = {float(c[0]), float(c[1]), float(c[2]), 1};
  const auto image =
      VLImage::imageWithBitmapData(BWData::withBytes(pixel, 16), 16, {1, 1}, kVLFormatRGBAf, Ref<LXColorSpace>());
  const auto result = image->imageByApplyingFilter(name, inputs);
  return result ? Developed(result).at(0, 0) : gray(-1);
}

TEST(RAWFilters, TemperatureAdjustMakesItsLightWhite) {
  const Color light = LXChromaticityToXYZ({0.4, 0.38});
  const auto adjusted = [&](const Any& version, double y) {
    return filtered("VLRAWTemperatureAdjust", light,
                    {{"inputEV", -2}, {"inputVersion", version}, {"inputWhitePoint", LXPoint{0.4, y}}});
  };
  for (size_t c = 0; c < 3; c++) {
    EXPECT_NEAR(adjusted(0, 0.38)[c], 0.5, 0.002);
    EXPECT_NEAR(adjusted(nullptr, 0.38)[c], 2.55 / 4, 0.002);
  }
  EXPECT_EQ(adjusted(0, 0), gray(-1));
}

TEST(RAWFilters, GamutMappingFollowsItsDictionary) {
  const auto mapped = [](const Color& c, const Ref<BWDictionary>& changes) {
    const Ref<BWDictionary> raw = {{"bknd", 0},     {"btpnt", 0.25},  {"btwid", 0},    {"blamt", 1},  {"bamt", 1},
                                   {"otrcY1", 0.2}, {"otrcY2", 0.45}, {"otrcY3", 0.8}, {"otrcS2", 2}, {"otrcS4", 0.25}};
    raw->addEntriesFrom(*changes);
    return filtered("VLRAWGamutMapping", c, {{"inputRAWDictionary", raw}});
  };
  const std::tuple<double, Ref<BWDictionary>, double> cases[] = {{0.2, nullptr, 0.45},
                                                                 {0.35, nullptr, 0.7},
                                                                 {3, nullptr, 1.5},
                                                                 {-0.5, nullptr, 0},
                                                                 {0.35, {{"bamt", 0}}, 0.35},
                                                                 {0.2, {{"bknd", 1}}, 0.45},
                                                                 {0.2, {{"bknd", 2}}, -1},
                                                                 {0.2, {{"bknd", 2}, {"version", 0}}, 0.45},
                                                                 {0.1, {{"mc00", 2}, {"mc10", 2}, {"mc20", 2}}, 0.45},
                                                                 {0.1, {{"mc11", 2}}, 0.2}};
  for (const auto& [value, changes, expected] : cases)
    EXPECT_NEAR(mapped(gray(value), changes)[1], expected, 0.003) << changes->description();
  const Color shadow = mapped({0.12, 0.06, 0.03}, {{"bknd", 1}});
  EXPECT_NEAR(shadow[0] / shadow[2], 4, 0.03);
}

}  // namespace
