// Image files with changed bytes.
#include <malloc.h>

#include <random>

#include "small-exr.h"
#include "small-heif.h"

namespace {

// Returns the bytes of the file's pixels, or none if it can't be opened.
std::string decoded(const std::string& file) {
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
  const auto pixels = LXDataProviderCopyData(LXImageGetDataProvider(LXImageSourceCreateImageAtIndex(source, 0)));
  return pixels ? std::string(pixels->text()) : "";
}

std::string damaged(std::string file, unsigned number) {
  std::mt19937 dice(number);
  if (dice() % 3 == 0) std::fill_n(file.begin() + dice() % (file.size() - 200), 200, static_cast<char>(dice()));
  for (unsigned changes = 1 + dice() % 4; changes > 0; changes--) {
    const bool inHeader = dice() % 4 == 0;
    file[dice() % (inHeader ? std::min<size_t>(file.size(), 400) : file.size())] = static_cast<char>(dice());
  }
  return file;
}

// Returns a file that is so large that damage can stop its decoder in the middle of the image.
std::string heifPhoto() {
  const auto noise =
      VLFilter::filterWithName("VLRandomGenerator")->outputImage()->imageByCroppingToRect({0, 0, 200, 150});
  return std::string(contexts()[0]->HEIFRepresentationOfImage(noise, kVLFormatRGBA8, sRGB(), nullptr)->text());
}

// Pixels that a decoder doesn't write must not show earlier contents of the memory, such as another image.
TEST(DamagedFiles, ShowNoUninitializedMemory) {
  std::vector<std::string> files = {heifPhoto()};
  for (const char* name : {"alpha.heic", "progressive.jpg", "alpha-tiled.tif", "alpha-16-interlaced.png", "tiled.exr",
                           "lossy.exr", "luma-chroma.exr", "with-depth.exr", "deep.exr"})
    files.emplace_back(BWData::withContentsOfFile(name)->text());
  int opened = 0;
  for (size_t i = 0; i < files.size(); i++)
    for (unsigned number = 0; number < 60; number++) {
      const std::string file = damaged(files[i], number);
      std::string shown[2];
      for (const int filling : {0, 1}) {
        mallopt(M_PERTURB, filling ? 170 : 85);
        shown[filling] = decoded(file);
      }
      mallopt(M_PERTURB, 0);
      opened += !shown[0].empty();
      EXPECT_TRUE(shown[0] == shown[1]) << i << " " << number;
    }
  EXPECT_GT(opened, 60);
}

// DWAA files list in each tile how channels are compressed, by name. A renamed channel isn't in the list, and so has no
// data.
TEST(DamagedFiles, LossyChannelsWithoutDataAreRefused) {
  std::string file(BWData::withContentsOfFile("lossy.exr")->text());
  ASSERT_EQ(file[572], 'B');
  file[572] = 'b';
  EXPECT_TRUE(decoded(file).empty());
}

// If the offset of one tile is missing, OpenEXR searches for all tiles. The others must still be read from their
// offsets.
TEST(DamagedFiles, TilesAreReadFromTheirOffsets) {
  const std::string pixels = decoded(std::string(BWData::withContentsOfFile("two-first-tiles.exr")->text()));
  ASSERT_EQ(pixels.size(), 16 * 16 * 8);
  for (size_t i = 0; i < pixels.size(); i += 8) {
    uint16_t red;
    std::memcpy(&red, &pixels[i], sizeof red);
    ASSERT_NEAR(red, 0x3800, 8) << i;
  }
}

// With a 32-bit depth channel, other code decodes the file.
TEST(DamagedFiles, RowsThatEndTooEarlyAreRefused) {
  for (const bool runs : {false, true})
    for (const char* channels : {"BGR", "BGRZ"}) {
      const std::string row(runs ? "\x14\x84" : "\0\x3c\0\x3c", runs ? 2 : 4);
      const auto file = EXRFile{4000, 2, channels, 0, runs}.with([&](auto...) { return row; });
      EXPECT_TRUE(decoded(file + std::string(60000, '\0')).empty()) << runs << channels;
    }
}

// The offsets of the tiles follow the header, which ends with `tiledesc`. In a tile, the length follows the
// coordinates.
TEST(DamagedFiles, EmptyBlocksAreRefused) {
  std::string file(BWData::withContentsOfFile("blocks.exr")->text());
  uint64_t place = 0;
  std::memcpy(&place, &file[file.find("tiledesc") + 23], sizeof place);
  std::memset(&file.at(place + 16), 0, 4);
  EXPECT_TRUE(decoded(file).empty());
}

// Returns a gray TIFF file of 16 × 16 pixels in one tile of any size. PackBits stores 128 of its pixels in two bytes.
std::string tiffInTile(uint32_t across, uint32_t down) {
  constexpr uint32_t kStart = 134;
  const uint32_t length = across * down / 128 * 2;
  const std::pair<uint32_t, uint32_t> tags[] = {{256, 16}, {257, 16},     {258, 8},    {259, 32773},  {262, 1},
                                                {277, 1},  {322, across}, {323, down}, {324, kStart}, {325, length}};
  std::string file("II*\0\x08\0\0\0", 8);
  const auto put = [&](uint32_t value, size_t size) { file.append(reinterpret_cast<const char*>(&value), size); };
  put(std::size(tags), 2);
  for (const auto& [tag, value] : tags) put(tag, 2), put(4, 2), put(1, 4), put(value, 4);
  put(0, 4);
  while (file.size() < kStart + length) file.append("\x81\x50");
  return file;
}

TEST(DamagedFiles, TilesMuchLargerThanTheImageAreRefused) {
  EXPECT_EQ(decoded(tiffInTile(512, 512))[0], 0x50);
  EXPECT_EQ(decoded(tiffInTile(8192, 16384)), "");
}

// Returns a TIFF file whose second page has tags that begin inside the file's header. There, the offset of the first
// page also reads as a tag with a width of 16. Code that doesn't read this tag finds 60,000 in the last one.
std::string tiffWithTagsInHeader() {
  constexpr uint32_t kFirst = 3 << 16 | 256, kPlaces = 0x1000, kLengths = 0x1008, kRows = 0x2000, kWidth = 60'000;
  constexpr size_t kTags = 42;  // the number that makes it a TIFF file
  std::string file("II*\0", 4);
  const auto put = [&](std::initializer_list<uint32_t> values) {
    for (const uint32_t value : values) file.append(reinterpret_cast<const char*>(&value), 4);
  };
  const auto tag = [&](uint32_t number, uint32_t type, uint32_t count, uint32_t value) {
    put({type << 16 | number, count, value});
  };
  put({kFirst, 1, 16});
  for (const auto& [number, value] : {std::pair(257, 2), {258, 8}, {259, 1}, {262, 1}, {277, 1}, {278, 1}})
    tag(uint32_t(number), 3, 1, uint32_t(value));
  tag(273, 4, 2, kPlaces);
  tag(279, 4, 2, kLengths);
  tag(256, 4, 1, kWidth);
  for (uint32_t i = 10; i < kTags; i++) tag(60'000 + i, 3, 1, 0);
  put({0});
  file.resize(kPlaces);
  put({kRows, kRows + kWidth, INT32_MAX, INT32_MAX});
  file.resize(kFirst, 'A');
  file.append("\x05\0", 2);
  for (const auto& [number, value] : {std::pair(256, 1), {257, 1}, {258, 8}, {262, 1}, {273, 8}})
    tag(uint32_t(number), 3, 1, uint32_t(value));
  put({2});
  return file;
}

TEST(DamagedFiles, PixelsAreNotWrittenBeyondTheirMemory) {
  const std::string file = tiffWithTagsInHeader();
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
  ASSERT_EQ(LXImageSourceGetCount(source), 2);
  EXPECT_EQ((*LXImageSourceCopyPropertiesAtIndex(source, 1))[kLXImagePropertyPixelWidth]->integerValue(), 16);
  EXPECT_FALSE(LXImageSourceCreateImageAtIndex(source, 1));
}

// The time to open such a file grows with the square of the number of images.
TEST(DamagedFiles, ThousandsOfImagesAreRefused) {
  EXPECT_EQ(LXImageSourceGetCount(LXImageSourceCreateWithData(heifOfCopies(5000, 0, 10))), 0);
}

TEST(DamagedFiles, SharedProfilesAreStoredOnce) {
  constexpr size_t kCopies = 1000, kProfile = 1 << 20;
  const auto file = heifOfCopies(kCopies, 0, kProfile);
  const auto inUse = [] {
    const auto heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;
  };
  const size_t before = inUse();
  const auto source = LXImageSourceCreateWithData(file);
  EXPECT_EQ(LXImageSourceGetCount(source), kCopies);
  EXPECT_LT(inUse(), before + 20 * kProfile);
}

}  // namespace
