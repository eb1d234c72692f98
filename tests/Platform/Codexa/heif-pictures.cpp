// HEIF files with the structure that other programs write.
#include <gtest/gtest.h>

#include "Codexa/DecodedPixels.h"
#include "Codexa/HEIF/HEIFBoxList.h"
#include "Codexa/ImageDestination.h"
#include "Codexa/ImageSource.h"
#include "support/in-parallel.h"

namespace {

// The crop is 96 × 64 pixels and begins at column 32 and row 24. The matte's values run from 50 to
// 50 + 159 = 209, so they fit a byte.
constexpr size_t kFirst = 50, kWidth = 160, kHeight = 128, kLeft = 32, kTop = 24, kCropWidth = 96, kCropHeight = 64;

// Returns a file with a matte that is smaller than the image by the factor. Its values grow by 1 with each column of
// the image.
Ref<BWData> fileWithMatte(size_t factor) {
  const LXDecodedPixels pixels(kWidth, kHeight, {});
  for (size_t y = 0; y < kHeight; y++) std::fill_n(pixels.row(y), pixels.rowBytes(), uint8_t{200});
  const size_t width = kWidth / factor, height = kHeight / factor;
  std::vector<uint8_t> matte(width * height);
  // Each value is that of the middle of the columns it covers. With the factor 4, the matte's
  // column 3 covers 12 to 15 and gets 50 + 12 + 2 = 64.
  for (size_t i = 0; i < matte.size(); i++) matte[i] = static_cast<uint8_t>(kFirst + i % width * factor + factor / 2);
  const auto destination = LXImageDestinationCreate(kLXImageTypeHEIC);
  LXImageDestinationAddImage(destination, pixels.image(LXColorSpaceCreateWithName(kLXColorSpaceSRGB)), nullptr);
  LXImageDestinationAddAuxiliaryDataInfo(
      destination, kLXImageAuxiliaryDataTypePortraitEffectsMatte,
      {{kLXImageAuxiliaryDataInfoData, BWData::withBytes(matte.data(), matte.size())},
       {kLXImageAuxiliaryDataInfoDataDescription,
        BWDictionary::of(
            {{"Width", width}, {"Height", height}, {"BytesPerRow", width}, {"PixelFormat", uint32_t{'L008'}}})}});
  return LXImageDestinationFinalize(destination);
}

Ref<LXImageSource> sourceOf(const heif::Boxes& top) {
  const heif::Bytes all = top.joined();
  return LXImageSourceCreateWithData(BWData::withBytes(all.data(), all.size()));
}

// Adds a crop only to the main image, as widely used encoders do. The matte still covers the uncropped image.
Ref<LXImageSource> cropped(const Ref<BWData>& file, bool matteIsAlpha) {
  heif::Boxes top({file->bytes(), file->bytes() + file->length()}, 0);
  // The boxes inside meta follow its four bytes of version and flags. iprp and ipco have none.
  heif::Boxes meta(*top.find("meta"), 4);
  heif::Boxes properties(*meta.find("iprp"), 0);
  heif::Bytes crop;
  // A clap box holds four fractions: width, height, and how far the crop's centre lies from the
  // image's. Across, that is (2 × 32 + 96 - 160) / 2 = 0. Down, it is (2 × 24 + 64 - 128) / 2 =
  // -8. The numerator -16 wraps around in size_t, and the cast to 32 bits gives its two's
  // complement, as the box needs.
  for (const size_t number : {kCropWidth, size_t{1}, kCropHeight, size_t{1}, 2 * kLeft + kCropWidth - kWidth, size_t{2},
                              2 * kTop + kCropHeight - kHeight, size_t{2}})
    heif::put(crop, static_cast<uint32_t>(number), 4);
  heif::addProperty(properties, 1, {"clap", crop});
  // This list replaces the whole ipco box below, so it has to be read after addProperty has
  // changed the properties.
  heif::Boxes list(*properties.find("ipco"), 0);
  if (matteIsAlpha) {
    heif::Bytes& role = *list.find("auxC");
    // Version and flags stay, and the rest becomes the name that marks an auxiliary image as
    // alpha, with the zero that ends it.
    role.resize(4);
    heif::put(role, "urn:mpeg:hevc:2015:auxid:1");
    role.push_back(0);
  }
  *properties.find("ipco") = list.joined();
  *meta.find("iprp") = properties.joined();
  // The images' data must keep their offsets.
  const heif::Bytes now = meta.joined();
  // The old box becomes free space of the same length and the new one goes to the end, so nothing
  // in between moves.
  std::ranges::find(top.all, "meta", &heif::Box::type)->type = "free";
  top.all.push_back({"meta", now});
  return sourceOf(top);
}

}  // namespace

TEST(HEIFPictures, AreCroppedWithTheirAuxiliaryImages) {
  // The smallest matte is padded to a whole block, and has a crop of its own.
  for (const size_t factor : {1, 2, 4}) {
    const auto file = fileWithMatte(factor);
    const auto image = LXImageSourceCreateImageAtIndex(cropped(file, true), 0);
    ASSERT_EQ(image->width(), kCropWidth);
    ASSERT_EQ(image->height(), kCropHeight);
    // The loop below reads alpha as the last of four bytes.
    ASSERT_EQ(image->bitsPerPixel(), 32U);
    const auto pixels = LXDataProviderCopyData(image->dataProvider());
    // The first column of the crop is column 32 of the image, so its alpha is about 82. Rows are
    // all alike, and row 10 stands for them. The tolerance is for the lossy compression.
    for (size_t x = 0; x < kCropWidth; x++)
      EXPECT_NEAR(pixels->bytes()[10 * image->bytesPerRow() + 4 * x + 3], kFirst + kLeft + x, 3) << factor << " " << x;

    // Here the matte keeps its role and is returned by itself, cropped in its own scale: with the
    // factor 2 it has 48 × 32 values.
    const auto matte = LXImageSourceCopyAuxiliaryDataInfoAtIndex(cropped(file, false), 0,
                                                                 kLXImageAuxiliaryDataTypePortraitEffectsMatte);
    const auto form = as<BWDictionary>((*matte)[kLXImageAuxiliaryDataInfoDataDescription]);
    EXPECT_EQ((*form)["Width"]->integerValue(), kCropWidth / factor);
    EXPECT_EQ((*form)["Height"]->integerValue(), kCropHeight / factor);
    const auto values = as<BWData>((*matte)[kLXImageAuxiliaryDataInfoData]);
    ASSERT_TRUE(values);
    for (size_t x = 0; x < kCropWidth / factor; x++)
      EXPECT_NEAR(values->bytes()[x], kFirst + kLeft + x * factor, 3) << factor << " " << x;
  }
}

TEST(HEIFPictures, OfOneFileAreDecodedOnAnyThread) {
  const auto file = fileWithMatte(1);
  heif::Boxes top({file->bytes(), file->bytes() + file->length()}, 0);
  heif::Boxes meta(*top.find("meta"), 4);
  // Without references, the matte no longer belongs to the main image.
  std::erase_if(meta.all, [](auto& box) { return box.type == "iref"; });
  // The new box takes the place of the removed one, less its own header of 8 bytes. The meta box
  // keeps its length, and so the data behind it keep their offsets.
  meta.all.push_back({"free", heif::Bytes(top.find("meta")->size() - meta.joined().size() - 8)});  // fills the gap
  // Six bytes come first: version, flags and a count of two bytes.
  heif::Boxes items(*meta.find("iinf"), 6);
  // This is the lowest byte of the flags, whose bit 0 hides an item. Overwriting it doesn't change
  // a length.
  for (heif::Box& item : items.all) item.content[3] = 0;  // now the matte is a second image, and not hidden
  *meta.find("iinf") = items.joined();
  *top.find("meta") = meta.joined();
  const auto source = sourceOf(top);
  ASSERT_EQ(LXImageSourceGetCount(source), 2);
  // All threads share one source, and the two images alternate, so that both are wanted at the
  // same time.
  forEachInParallel(std::vector<size_t>{0, 1, 0, 1, 0, 1, 0, 1}, [&](size_t i) {
    const auto image = LXImageSourceCreateImageAtIndex(source, i);
    const auto pixels = LXDataProviderCopyData(image->dataProvider());
    ASSERT_TRUE(pixels) << i;
    // The photo is 200 everywhere, and the matte begins with 50.
    EXPECT_NEAR(pixels->bytes()[0], i ? kFirst : 200, 3) << i;
  });
}
