// Small files that ask for much more memory or time than their size suggests.
#include "features/raw/shots.h"
#include "small-heif.h"

namespace {

using namespace std::string_literals;

// Returns a file with a red square. As it has one color, it stays small even if `side` is large.
std::string blank(const char* type, double side) {
  const auto image = VLImage::imageWithColor(VLColor::redColor())->imageByCroppingToRect({0, 0, side, side});
  const auto file = LXImageDestinationCreate(type);
  LXImageDestinationAddImage(file, contexts()[0]->createLXImage(image, image->extent()), nullptr);
  return std::string(LXImageDestinationFinalize(file)->text());
}

// Replaces a JPEG file's type of compression. Arithmetic decoders make noise of any data.
std::string withFrame(std::string jpeg, char from, char to) {
  // The first match is taken as the frame's marker, and only its second byte changes. The
  // compressed data stays as it was.
  jpeg.at(jpeg.find("\xFF"s + from) + 1) = to;
  return jpeg;
}

// Returns a progressive file, marked as arithmetic, whose last scan occurs `count` more times.
// With 0, only the marker differs from the file on disk.
std::string repeatedScans(size_t count) {
  std::string file = withFrame(std::string(BWData::withContentsOfFile("progressive.jpg")->text()), '\xC2', '\xCA');
  // Compressed data never holds these two bytes in a row, so the last match is the header of a
  // scan. The copy leaves out the file's last two bytes, which mark its end.
  const size_t last = file.rfind("\xFF\xDA");
  const std::string scan = file.substr(last, file.size() - 2 - last);
  while (count-- > 0) file.insert(last, scan);
  return file;
}

constexpr double kStripSide = 64;

// An image in strips of 64 x 64 pixels. All have the same bytes; or only the first has any, and the others are blank.
std::string tiff(size_t strips, bool areShared, double samples, double compression, std::string_view strip) {
  // A strip without bytes has place 0 and size 0. If all are shared, 1000 strips of 4128 bytes
  // claim about 4 MB, while the file stores 4128 bytes once.
  std::vector<double> places(strips, areShared ? kPixels : 0), sizes(strips, areShared ? double(strip.size()) : 0);
  places[0] = kPixels, sizes[0] = double(strip.size());
  const Tags tags = {{256, {Long, {kStripSide}}},
                     {257, {Long, {kStripSide * double(strips)}}},
                     {258, {Short, std::vector<double>(size_t(samples), 8)}},
                     {259, {Short, {compression}}},
                     {262, {Short, {samples == 3 ? 6.0 : 1}}},  // Y'CbCr, or gray
                     {273, {Long, places}},
                     {277, {Short, {samples}}},
                     {278, {Long, {kStripSide}}},
                     {279, {Long, sizes}}};
  return std::string(tiffFile(tags, {}, {strip.begin(), strip.end()})->text());
}

// PackBits: runs of 128 zeroes, or 128 bytes as they are.
std::string packed(double samples, bool asRuns) {
  // For 5000 samples, a strip has 64 * 64 * 5000 = 20,480,000 bytes. As runs, these are 160,000
  // pairs, or 320,000 bytes in the file. Literal bytes instead make a strip slightly larger than
  // its pixels, so that only sharing can make such a file costly.
  std::string strip;
  for (double left = kStripSide * kStripSide * samples; left > 0; left -= 128)
    strip += asRuns ? "\x81\0"s : '\x7F' + std::string(128, 0);
  return strip;
}

// A RAW file whose sensor image is one lossy tile, with a preview beside it.
std::string dng(double side, double shown, const std::string& tile, const std::string& preview = "") {
  // The tile has the size of the whole sensor image, so one JPEG file must supply all pixels.
  // `shown` sets only the size of the crop, and can be far smaller than what has to be decoded.
  const Tags sensor = {{254, {Long, {0}}},
                       {256, {Long, {side}}},
                       {257, {Long, {side}}},
                       {258, {Short, {8, 8, 8}}},
                       {259, {Short, {34892}}},
                       {262, {Short, {34892}}},
                       {271, {Text, {'M', 0}}},
                       {272, {Text, {'C', 0}}},
                       {277, {Short, {3}}},
                       {322, {Long, {side}}},
                       {323, {Long, {side}}},
                       {324, {Long, {kPixels}}},
                       {325, {Long, {double(tile.size())}}},
                       {330, {Long, {kBeside}}},
                       {50706, {Byte, {1, 4, 0, 0}}},
                       {50717, {Short, {255, 255, 255}}},
                       {50720, {Long, {shown, shown}}},
                       {50721, {SignedRational, {1, 0, 0, 0, 1, 0, 0, 0, 1}}},
                       {50728, {Rational, {1, 1, 1}}}};
  // The tags always promise 64 x 64 pixels, whatever size the JPEG file in `preview` really has.
  // Its bytes follow those of the tile.
  const Tags beside = {{254, {Long, {1}}},
                       {256, {Long, {64}}},
                       {257, {Long, {64}}},
                       {258, {Short, {8, 8, 8}}},
                       {259, {Short, {7}}},
                       {262, {Short, {6}}},
                       {273, {Long, {double(kPixels + tile.size())}}},
                       {277, {Short, {3}}},
                       {279, {Long, {double(preview.size())}}}};
  const std::string pixels = tile + preview;
  return std::string(tiffFile(sensor, beside, {pixels.begin(), pixels.end()})->text());
}

// An image whose frame is smaller than the stored pixels.
std::string exr(int last) {
  std::string file = blank(kLXImageTypeOpenEXR, 2200);
  // The name, the type and the length of 16 bytes that precede the frame's four numbers. The
  // explicit size of 24 is needed because the text contains zeroes.
  constexpr std::string_view kFrame("displayWindow\0box2i\0\x10\0\0\0", 24);
  // The last column and row are included: 2199 keeps all 2200, while 99 leaves 100 x 100 of the
  // 2200 x 2200 stored pixels, or one in 484.
  const std::array<int32_t, 4> frame = {0, 0, last, last};
  std::memcpy(&file.at(file.find(kFrame) + kFrame.size()), frame.data(), sizeof frame);
  return file;
}

Ref<LXImage> decoded(const std::string& file, Ref<BWError>* error) {
  return LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size())), 0,
                                         nullptr, error);
}

TEST(CostlyFiles, AreRefused) {
  const std::string jpeg = blank(kLXImageTypeJPEG, 64);
  const struct {
    const char* what;
    // Both files of a case are built in the same way and differ in the costly property. As the
    // sound one opens, a refusal can't come from a format that isn't supported.
    std::string sound, costly;
  } cases[] = {
      {"arithmetic JPEG: repeated scans", repeatedScans(0), repeatedScans(30)},
      {"TIFF: strips that share bytes", tiff(10, true, 1, 32773, packed(1, false)),
       tiff(1000, true, 1, 32773, packed(1, false))},
      {"TIFF: thousands of samples", tiff(1, false, 5000, 32773, packed(5000, true)),
       tiff(100, false, 5000, 32773, packed(5000, true))},
      {"TIFF: arithmetic JPEG", tiff(1, true, 3, 7, jpeg), tiff(1, true, 3, 7, withFrame(jpeg, '\xC0', '\xC9'))},
      {"OpenEXR: pixels around the frame", exr(2199), exr(99)},
      {"DNG: pixels around the crop", dng(2200, 2200, blank(kLXImageTypeJPEG, 2200)),
       dng(2200, 100, blank(kLXImageTypeJPEG, 2200))},
      {"DNG: arithmetic JPEG", dng(64, 64, jpeg), dng(64, 64, withFrame(jpeg, '\xC0', '\xC9'))},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    EXPECT_TRUE(decoded(c.sound, nullptr));
    Ref<BWError> error;
    EXPECT_FALSE(decoded(c.costly, &error));
    // Without an error, this compares 0 and fails, rather than reading from null.
    EXPECT_EQ(error ? error->code() : 0, kLXImageErrorDamaged);
  }
}

// libheif allocates the canvas before it notices that the tiles don't cover it.
TEST(CostlyFiles, CanvasesAreNotLargerThanTheImage) {
  std::string file(heifOfCopies(1, 1, 10)->text());
  EXPECT_TRUE(decoded(file, nullptr));
  // In `idat`, four bytes about the grid precede its width and height, hence 8 from the start of
  // the name. Both become 0x3E80, or 16,000, which makes a canvas of 256 million pixels for a
  // single small tile.
  file.replace(file.find("idat") + 8, 4, "\x3E\x80\x3E\x80");
  Ref<BWError> error;
  EXPECT_FALSE(decoded(file, &error));
  EXPECT_EQ(error->localizedDescription(), "The HEIF file holds more or larger pictures than it says.");
}

TEST(CostlyFiles, PreviewsAreNotMuchLargerThanTheImage) {
  for (const double shown : {6000, 64}) {
    // The preview really has 2200 x 2200 pixels. That is less than an image of 6000 x 6000, but
    // over 1000 times the pixels of one cropped to 64 x 64.
    const std::string file = dng(6000, shown, blank(kLXImageTypeJPEG, 64), blank(kLXImageTypeJPEG, 2200));
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
    EXPECT_EQ(LXImageSourceCreateThumbnailAtIndex(source, 0) != nullptr, shown == 6000) << shown;
  }
}

}  // namespace
