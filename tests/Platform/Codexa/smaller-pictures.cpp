// Thumbnails, and images that are read at a smaller size.
#include <random>

#include "written-pictures.h"

// picture() must depict the same scene at any size, because each result is compared with a picture
// that was made directly at the smaller size.
TEST(ImageFiles, SmallerImagesAreAveragesOfTheWhole) {
  for (const char* type : {kLXImageTypePNG, kLXImageTypeJPEG, kLXImageTypeHEIC}) {
    const auto file = written(type, picture(kRGB8, 805, 403), {{kLXImageDestinationEmbedThumbnail, true}});
    const auto source = LXImageSourceCreateWithData(file);
    // A side that isn't a multiple of the factor is rounded up: 805 / 4 = 201.25 becomes 202, and
    // 403 / 4 = 100.75 becomes 101.
    const auto quarter = LXImageSourceCreateImageAtIndex(source, 0, {{kLXImageSourceSubsampleFactor, 4}});
    EXPECT_LE(largestDifference(quarter, picture(kRGB8, 202, 101)), 0.03) << type;
    // The longer side becomes 100 and the other keeps the proportion: 403 × 100 / 805 = 50.06, so
    // 50.
    const auto small = LXImageSourceCreateThumbnailAtIndex(source, 0, {{kLXImageSourceThumbnailMaxPixelSize, 100}});
    EXPECT_LE(largestDifference(small, picture(kRGB8, 100, 50)), 0.03) << type;
    // Without a size, the thumbnail must come from the file itself. The PNG has none, although it
    // was written with the same option, so the result is null there.
    const auto own = LXImageSourceCreateThumbnailAtIndex(source, 0);
    EXPECT_EQ(static_cast<bool>(own), std::string_view(type) != kLXImageTypePNG);
    // The size of a stored thumbnail differs between the types, so the reference takes its width
    // from the result. Half of that is the height, as 805 to 403 is nearly 2 to 1.
    if (own) EXPECT_LE(largestDifference(own, picture(kRGB8, own->width(), own->width() / 2)), 0.06);
  }
}

// The picture itself is made in the tested space, so a thumbnail that was simply written as sRGB
// would fail for the other two.
TEST(ImageFiles, ThumbnailsHaveTheColorSpaceOfTheirImages) {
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

// Scaled down, 2000 × 1 would be less than one pixel high. Such an image may go without a
// thumbnail, but it must still be written, and read at its full size.
TEST(ImageFiles, ImagesOfAnyShapeAreWrittenWithAThumbnailOrWithoutOne) {
  for (const char* type : {kLXImageTypeJPEG, kLXImageTypeHEIC})
    for (const auto [width, height] : {std::pair<size_t, size_t>{640, 4}, {641, 4}, {4, 641}, {2000, 1}, {1, 2000}}) {
      const auto file = written(type, picture(kRGB8, width, height), {{kLXImageDestinationEmbedThumbnail, true}});
      const auto source = LXImageSourceCreateWithData(file);
      const auto read = LXImageSourceCreateImageAtIndex(source, 0);
      ASSERT_TRUE(read) << type << width;
      EXPECT_EQ(read->width(), width);
      EXPECT_EQ(read->height(), height);
      // This is the one shape that must have a thumbnail: its 4 rows still leave a whole row when
      // the width shrinks from 640 to 160, and two at 320. For 641 × 4 the result falls just below
      // that.
      if (width == 640) EXPECT_TRUE(LXImageSourceCreateThumbnailAtIndex(source, 0)) << type;
    }
}

// A mask must fit the image, whether it is subsampled too or scaled down later.
TEST(ImageFiles, SubsampledImagesAlignWithTheWhole) {
  // Neither side is a multiple of any factor, so there are incomplete blocks at the edges. With 8,
  // the 61 columns make seven blocks and 5 columns more.
  constexpr size_t kWidth = 61, kHeight = 45;
  for (const char* type : {kLXImageTypePNG, kLXImageTypeJPEG, kLXImageTypeTIFF, kLXImageTypeHEIC})
    for (const size_t factor : {2, 4, 8}) {
      const auto source = LXImageSourceCreateWithData(written(type, picture(kRGB8, kWidth, kHeight)));
      const auto small =
          LXImageSourceCreateImageAtIndex(source, 0, {{kLXImageSourceSubsampleFactor, static_cast<int64_t>(factor)}});
      ASSERT_EQ(small->width(), (kWidth + factor - 1) / factor);
      ASSERT_EQ(small->height(), (kHeight + factor - 1) / factor);
      const auto values = valuesOf(small);
      // The first row and the last column are left out, because their blocks are the incomplete
      // ones. Their averages lie elsewhere than the middle of a full block.
      for (size_t y = 1; y < small->height(); y++)
        for (size_t x = 0; x + 1 < small->width(); x++) {
          const float* at = &values[4 * (y * small->width() + x)];
          // Blocks are counted from the first column, but from the last row. With factor 8 there
          // are 6 rows; for y = 5, below is 3.5 and green should be (44 - 3.5) / 45 = 0.9.
          // Counting from the first row instead would shift the picture by up to 3 pixels here.
          const double half = (factor - 1) / 2.0,
                       below = static_cast<double>((small->height() - 1 - y) * factor) + half;
          EXPECT_NEAR(at[0], (static_cast<double>(x * factor) + half) / kWidth, 0.03) << type << factor << x;
          EXPECT_NEAR(at[1], (kHeight - 1 - below) / kHeight, 0.03) << type << factor << y;
        }
    }
}

// This includes decoders that scale the image themselves, and round its size up.
TEST(ImageFiles, AThumbnailAlignsWithTheWhole) {
  // An eighth of 83 × 41 is 10.4 × 5.1, which such a decoder turns into 11 × 6. The last column
  // then stands for only 3 columns of the image, and treating it as a full one would shift the
  // content.
  for (const auto& [width, height] : {std::pair{83, 41}, {41, 83}, {161, 121}}) {
    const auto small = [&](const char* type) {
      const auto source = LXImageSourceCreateWithData(written(type, picture(kRGB8, width, height)));
      return LXImageSourceCreateThumbnailAtIndex(source, 0, {{kLXImageSourceThumbnailMaxPixelSize, 10}});
    };
    EXPECT_LE(largestDifference(small(kLXImageTypeJPEG), small(kLXImageTypePNG)), 4.0 / 255) << width;
  }
}

TEST(ImageFiles, ThumbnailsOfCamerasLoseTheirBlackBars) {
  // The thumbnail stays 160 × 120 while the photo claims another shape. For 640 × 427, 160 × 427 /
  // 640 = 106.75 rows are kept as 106; for 427 × 640, 120 × 427 / 640 leaves 80 columns. The last
  // shape differs from 4 to 3 by less than a pixel's worth of rounding, so nothing is cut.
  for (const auto& [width, height, shownWidth, shownHeight] :
       {std::array{640, 480, 160, 120}, {640, 427, 160, 106}, {427, 640, 80, 120}, {639, 481, 160, 120}}) {
    std::string file(
        written(kLXImageTypeJPEG, picture(kRGB8, 640, 480), {{kLXImageDestinationEmbedThumbnail, true}})->text());
    // A JPEG frame header stores the height before the width, each with its high byte first.
    const char size[] = {char(height >> 8), char(height), char(width >> 8), char(width)};
    // Two bytes of marker, two of length and one of precision come before the size. The thumbnail
    // lies in the metadata ahead of the photo's own header, hence the search from the end.
    file.replace(file.rfind("\xFF\xC0") + 5, 4, size, 4);  // of the photo, not of its thumbnail
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
    const auto small = LXImageSourceCreateThumbnailAtIndex(source, 0);
    EXPECT_EQ(small->width(), shownWidth) << width;
    EXPECT_EQ(small->height(), shownHeight) << width;
  }
}

// Some phones code thumbnails with more rows than their told size has. This photo is stored on its side.
TEST(ImageFiles, ThumbnailsOfPhonesLoseTheirGreenRows) {
  std::string file(written(kLXImageTypeHEIC, picture(kRGB8, 640, 480),
                           {{kLXImageDestinationEmbedThumbnail, true}, {kLXImagePropertyOrientation, 6}})
                       ->text());
  // The lengths are given because the strings contain zero bytes, at which they would otherwise
  // end.
  constexpr std::string_view kCoded("\0\0\1\x40\0\0\0\xF0", 8), kTold("\0\0\1\x40\0\0\0\xA0", 8);  // 320 × 240 and 160
  file.replace(file.find(kCoded), kCoded.size(), kTold);
  const auto small =
      LXImageSourceCreateThumbnailAtIndex(LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size())), 0);
  ASSERT_TRUE(small);
  // The size is that of the stored rows: orientation 6 isn't applied, which would make it 160 ×
  // 320.
  EXPECT_EQ(small->width(), 320);
  EXPECT_EQ(small->height(), 160);
  // The surplus rows must be cut at the end. Without the first 80 of 240 rows, this value would be
  // about 0.33.
  EXPECT_NEAR(valuesOf(small)[1], 0, 0.03);  // green grows from the top
}

// Otherwise a small file could take a lot of memory.
TEST(ImageFiles, AThumbnailLargerThanItsImageIsIgnored) {
  std::string file(
      written(kLXImageTypeHEIC, picture(kRGB8, 1600, 800), {{kLXImageDestinationEmbedThumbnail, true}})->text());
  // After "thmb" come the item that refers, a count and the item referred to, with two bytes each.
  // After "pitm" come four bytes of version and flags, then the number of the main item.
  const size_t link = file.find("thmb") + 4, main = file.find("pitm") + 8;
  std::swap_ranges(&file[link], &file[link + 2], &file[link + 4]);  // reverses the reference between the two items
  // The swap has put the number of the former thumbnail here. It becomes the main image, and the
  // picture of 1600 × 800 becomes its thumbnail.
  std::copy_n(&file[link + 4], 2, &file[main]);
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
  EXPECT_EQ(LXImageSourceCreateImageAtIndex(source, 0)->width(), 320);
  EXPECT_FALSE(LXImageSourceCreateThumbnailAtIndex(source, 0));

  const LXImageDescription d = picture(kRGB8, 330, 330)->details();
  std::string noise(d.bytesPerRow * d.height, 0);
  // The fixed seed gives the same noise in each run. Noise hardly compresses, so the thumbnail has
  // many bytes for its size.
  std::ranges::generate(noise, std::minstd_rand(1));
  const auto noisy = LXImageCreate(d, LXDataProviderCreateWithData(BWData::withBytes(noise.data(), noise.size())));
  std::string photo(written(kLXImageTypeJPEG, noisy, {{kLXImageDestinationEmbedThumbnail, true}})->text());
  const auto thumbnail = [&] {
    return LXImageSourceCreateThumbnailAtIndex(
        LXImageSourceCreateWithData(BWData::withBytes(photo.data(), photo.size())), 0);
  };
  // This shows that the thumbnail is accepted before the edit, so that its later absence comes
  // from the new size alone.
  EXPECT_TRUE(thumbnail());
  // The first frame header is the thumbnail's. It now claims 0x0900 = 2304 pixels for each side,
  // while the photo has 330.
  photo.replace(photo.find("\xFF\xC0") + 5, 4, "\x09\0\x09\0", 4);
  EXPECT_FALSE(thumbnail());
}

TEST(ImageFiles, CanBeDownscaledWithoutCaching) {
  constexpr size_t kWidth = 151, kHeight = 77;
  for (const Layout& layout : {kRGB8, kGray8, kRGB16, kGray16})
    for (const LXImageSquares& squares :
         {LXImageSquares{2, 0, 0, 76, 39}, LXImageSquares{4, 0, 0, 38, 20}, LXImageSquares{4, -5, -7, 40, 22}}) {
      const auto source = LXImageSourceCreateWithData(written(kLXImageTypePNG, picture(layout, kWidth, kHeight)));
      // With both options off, the image isn't decoded yet when the smaller copy is requested.
      const auto later = LXImageSourceCreateImageAtIndex(
          source, 0, {{kLXImageSourceShouldCache, false}, {kLXImageSourceShouldCacheImmediately, false}});
      const auto small = LXImageProviderCopySmaller(later->imageProvider(), squares);
      ASSERT_EQ(small->width(), squares.width);
      ASSERT_EQ(small->height(), squares.height);
      const auto values = valuesOf(small), whole = valuesOf(later);
      for (size_t y = 0; y < small->height(); y++)
        for (size_t x = 0; x < small->width(); x++) {
          // Returns the pixel in the middle of a square, or the nearest one at the edge if that
          // lies outside. With side 4 and first = -5, square 0 gives -5 + 2 = -3, so 0, and square
          // 39 gives 153, so 150. The offset is made signed before the sum, since an unsigned one
          // would wrap around.
          const auto middle = [&](int64_t first, size_t i, size_t end) {
            const auto at = first + static_cast<int64_t>(i * squares.side + squares.side / 2);
            return static_cast<size_t>(std::clamp<int64_t>(at, 0, static_cast<int64_t>(end) - 1));
          };
          const size_t column = middle(squares.x, x, kWidth), row = middle(squares.y, y, kHeight);
          // A single pixel can stand for the average of its square because the picture changes
          // evenly. For side 4 the two differ by half a pixel, far less than the tolerance.
          for (size_t i = 0; i < 4; i++)
            EXPECT_NEAR(values[4 * (y * small->width() + x) + i], whole[4 * (row * kWidth + column) + i], 0.03)
                << layout.name << x << " " << y;
        }
    }
}
