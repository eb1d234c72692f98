// Image files that other programs wrote; files/make tells how, and what they show.
#include "client.h"

namespace {

constexpr int kWidth = 21, kHeight = 18;

Pixel expected(std::string_view name, int x, int y) {
  const bool gray = name.starts_with("gray");
  const int alpha = name.find("alpha") == name.npos ? 255 : 255 - 5 * x, red = 30 + 10 * x;
  const auto covered = [&](int v) { return static_cast<uint8_t>((v * alpha + 127) / 255); };
  return {covered(red), covered(gray ? red : 30 + 10 * y), covered(gray ? red : 100), static_cast<uint8_t>(alpha)};
}

struct File {
  std::string name;
  int steps;  // that it may be off by
};
std::vector<File> files() {
  std::vector<File> all = {{"gray-palette.png", 1},    {"alpha-16-interlaced.png", 1},
                           {"gray-alpha-16.png", 1},   {"linear.png", 1},
                           {"progressive.jpg", 4},     {"gray.jpg", 2},
                           {"alpha-tiled.tif", 1},     {"gray-palette.tif", 1},
                           {"alpha-16-planes.tif", 1}, {"big-p3.tif", 4},
                           {"alpha.heic", 12},         {"ten-bits.heic", 12},
                           {"tiled.exr", 1},           {"own-primaries.exr", 1},
                           {"turned-6.png", 4},        {"turned-7.tif", 4},
                           {"turned-5.heic", 12}};
  for (int orientation = 1; orientation <= 8; orientation++) all.push_back({bwFormat("turned-%d.jpg", orientation), 4});
  return all;
}

TEST(OtherProgramsFiles, ShowTheirPictureUpright) {
  for (const auto& [name, steps] : files())
    for (const bool atOnce : {true, false}) {
      const auto image = VLImage::imageWithContentsOfFile(
          name, {{kVLImageApplyOrientationProperty, true}, {kVLImageCacheImmediately, atOnce}});
      EXPECT_EQ(image->extent(), (LXRect{0, 0, kWidth, kHeight})) << name;
      EXPECT_EQ(image->isOpaque(), name.find("alpha") == name.npos) << name;
      for (const auto& context : contexts()) {
        const auto pixels = pixelsOf(image, {0, 0, kWidth, kHeight}, context);
        int worst = 0;
        for (int i = 0; i < kWidth * kHeight; i++)
          worst = std::max(worst, distance(pixels[i], expected(name, i % kWidth, i / kWidth)));
        EXPECT_LE(worst, steps) << name << " " << atOnce << " " << context->description();
      }
    }
}

TEST(OtherProgramsFiles, MayHaveStrayBytesBetweenTheirSegments) {
  std::string bytes(BWData::withContentsOfFile("gray.jpg")->text());
  bytes.insert(bytes.find("\xFF\xDB"), "\0\0\7", 3);
  EXPECT_EQ(VLImage::imageWithData(BWData::withBytes(bytes.data(), bytes.size()))->extent().width, kWidth);
}

// Of a file that gives no image.
int64_t errorOf(const Ref<BWData>& file) {
  Ref<BWError> error;
  if (const auto source = LXImageSourceCreateWithData(file, nullptr, &error))
    LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error);
  EXPECT_FALSE(VLImage::imageWithData(file));
  return error->code();
}

TEST(OtherProgramsFiles, AreRefusedRatherThanShownInWrongColours) {
  for (const char* name : {"inks.jpg", "inks.tif", "luma-chroma.exr"})
    EXPECT_EQ(errorOf(BWData::withContentsOfFile(name)), kLXImageErrorUnsupported) << name;
}

TEST(OtherProgramsFiles, ThatEndEarlyGiveNoImageOrTheWholeOne) {
  for (const auto& [name, steps] : files()) {
    const auto file = BWData::withContentsOfFile(name);
    for (size_t length = 0; length < file->length(); length += 1 + file->length() / 40) {
      // What is missing may be metadata, or the smaller levels of the picture.
      const auto image = VLImage::imageWithData(file->subdata(0, length));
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
  const struct {
    const char* name;
    std::string_view before, claim;
  } cases[] = {
      {"progressive.jpg", "\xFF\xC2\0\x11\x08"sv, "\xFF\0\xFF\0"sv},
      {"alpha-tiled.tif", "\x00\x01\x03\0\1\0\0\0"sv, "\xFF\xFF\0\0\x01\x01\x03\0\1\0\0\0\xFF\xFF"sv},  // the picture
      {"alpha-tiled.tif", "\x42\x01\x03\0\1\0\0\0"sv, "\xF0\xFF\0\0\x43\x01\x03\0\1\0\0\0\xF0\xFF"sv},  // its tiles
      {"ten-bits.heic", "ispe\0\0\0\0"sv, "\x7F\0\0\0\x7F\0\0\0"sv},
      {"tiled.exr", "dataWindow\0box2i\0\x10\0\0\0\0\0\0\0\0\0\0\0"sv, "\0\0\x10\0\0\0\x10\0"sv},
  };
  for (const auto& c : cases) {
    std::string bytes(BWData::withContentsOfFile(c.name)->text());
    const size_t at = bytes.find(c.before);
    ASSERT_NE(at, bytes.npos) << c.name;
    bytes.replace(at + c.before.size(), c.claim.size(), c.claim);
    EXPECT_EQ(errorOf(BWData::withBytes(bytes.data(), bytes.size())), kLXImageErrorDamaged) << c.name;
  }
}

}  // namespace
