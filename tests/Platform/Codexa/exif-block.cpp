/*
 * Checks how tag blocks are read and written, mostly with bytes put together by hand, so that they
 * can have offsets, types and sizes that LXWriteTags may not produce. Most tests pass such bytes
 * to LXReadTags or convert properties with LXTagsWithProperties. The last one puts blocks into a
 * JPEG file and reads them with LXReadJPEGSegments.
 */
#include <gtest/gtest.h>

#include "Codexa/ImageProperties.h"
#include "Codexa/JPEG/JPEGSegments.h"
#include "Codexa/Metadata/ExifProperties.h"

// In damaged files, tags may have other types than the standard says.
TEST(ExifBlock, NumbersOfAnyTypeAndSizeAreRead) {
  LXTagBlock block;
  block.main[0x8769] = {LXTagType::SignedLong, {0xd2, 0xff, 0xff, 0xff}};  // the Exif IFD at offset -46
  block.main[0x0128] = {LXTagType::Double, {0x9c, 0x75, 0x00, 0x88, 0x3c, 0xe4, 0x37, 0x7e}};  // 1e300
  const LXTagBlock read = LXReadTags(LXWriteTags(block));
  // The negative offset must not be followed, so there are no Exif tags.
  EXPECT_TRUE(read.exif.empty());
  const auto properties = make<BWDictionary>();
  LXAddTagProperties(read, *properties);
  const auto tiff = as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary]);
  EXPECT_NEAR((*tiff)["ResolutionUnit"]->doubleValue() / 1e300, 1, 1e-9);
  const Ref<BWDictionary> exif = {{"ExposureProgram", (*tiff)["ResolutionUnit"]}};
  properties->set(kLXImagePropertyExifDictionary, exif);
  // The number 1e300 doesn't fit a 16-bit tag and becomes the largest value that does.
  EXPECT_EQ(LXTagsWithProperties(properties).exif[0x8822].number(), 65535);
}

// Some programs set the unit to 0, but others refuse TIFF files with it.
TEST(ExifBlock, UnknownResolutionUnitsAreWrittenAsInches) {
  // Only 1, 2 and 3 are kept. Both 0 and 4 become 2, which means inches.
  for (const auto& [told, written] : {std::pair{0, 2}, {1, 1}, {2, 2}, {3, 3}, {4, 2}}) {
    const Ref<BWDictionary> tiff = {{"XResolution", 300}, {"YResolution", 300}, {"ResolutionUnit", told}};
    const Ref<BWDictionary> properties = {{kLXImagePropertyTIFFDictionary, tiff}};
    EXPECT_EQ(LXTagsWithProperties(properties).main[0x0128].number(), written) << told;
  }
}

// The Exif IFD's offset may have several types, and 4 or 8 bytes in BigTIFF.
TEST(ExifBlock, IsFoundByOffsetsOfAnyType) {
  constexpr uint8_t kPlace = 13, kLong8 = 16, kPlace8 = 18;
  for (const bool bigEndian : {false, true})
    for (const uint8_t type : {uint8_t{4}, kPlace, kLong8, kPlace8}) {
      std::vector<uint8_t> file(2, bigEndian ? 'M' : 'I');
      const auto put = [&](std::initializer_list<std::pair<uint64_t, size_t>> numbers) {
        for (const auto& [value, size] : numbers)
          for (size_t i = 0; i < size; i++)
            file.push_back(static_cast<uint8_t>(value >> 8 * (bigEndian ? size - 1 - i : i)));
      };
      // The header of BigTIFF takes 16 bytes, so the first IFD follows at 16.
      put({{43, 2}, {8, 2}, {0, 2}, {16, 8}});
      const size_t size = type < kLong8 ? 4 : 8;
      // The count, one entry and the offset of the next IFD take 8 + 20 + 8 bytes, so the Exif IFD
      // starts at 16 + 36 = 52. An offset of 4 bytes is padded to the 8 bytes of the value field.
      put({{1, 8}, {0x8769, 2}, {type, 2}, {1, 8}, {52, size}, {0, 8 - size}, {0, 8}});
      put({{1, 8}, {0x8827, 2}, {3, 2}, {1, 8}, {400, 2}, {0, 6}, {0, 8}});
      EXPECT_EQ(LXReadTags(file).exif[0x8827].number(), 400) << bigEndian << " " << int{type};
    }
}

// Two tags may share their bytes. If hundreds of tags did, reading them would take hundreds of times the file's size.
TEST(ExifBlock, HasNotManyMoreBytesThanTheFile) {
  for (const uint8_t tags : {2, 200}) {
    std::vector<uint8_t> file{'I', 'I', 42, 0, 8, 0, 0, 0, tags, 0};
    for (uint8_t i = 0; i < tags; i++) file.insert(file.end(), {i, 0x90, 7, 0, 0, 0, 8, 0, 0, 0, 0, 0});  // 512 KB
    file.resize(600'000);
    // Each tag claims the same 524,288 bytes. Two of them make about 1 MB, which is accepted for a
    // file of 600,000 bytes, but 200 would make about 105 MB.
    EXPECT_EQ(LXTagsFitTheFile(file, 8), tags == 2);
  }
}

TEST(ExifBlock, ChangesTheByteOrderOfUTF16Too) {
  constexpr uint16_t kComment = 0x9286, kMethod = 27;
  LXTagBlock block;
  block.bigEndian = true;
  // After the name of the encoding come U+6F22 and "a", with the high byte first. The text in the
  // GPS tag is ASCII, so its bytes must not be swapped.
  block.exif[kComment].bytes = {'U', 'N', 'I', 'C', 'O', 'D', 'E', 0, 0x6F, 0x22, 0, 'a'};
  block.gps[kMethod].bytes = {'A', 'S', 'C', 'I', 'I', 0, 0, 0, 'G', 'P', 'S', '2'};
  LXMakeLittleEndian(block);
  LXMakeLittleEndian(block);  // nothing is left to do
  EXPECT_FALSE(block.bigEndian);
  EXPECT_EQ(block.exif[kComment].bytes,
            (std::vector<uint8_t>{'U', 'N', 'I', 'C', 'O', 'D', 'E', 0, 0x22, 0x6F, 'a', 0}));
  EXPECT_EQ(block.gps[kMethod].bytes.back(), '2');
}

TEST(ExifBlock, OfAJPEGFileIsTheFirstAndMayContinueInFurtherSegments) {
  constexpr uint16_t kOrientation = 0x0112, kComment = 0x9286;
  std::vector<uint8_t> file{0xFF, 0xD8};
  const auto add = [&](uint8_t marker, std::string_view signature, std::span<const uint8_t> bytes) {
    // The length of a JPEG segment includes its own two bytes and must fit in 16 bits.
    const size_t length = 2 + signature.size() + bytes.size();
    file.insert(file.end(), {0xFF, marker, static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length)});
    file.insert(file.end(), signature.begin(), signature.end());
    file.insert(file.end(), bytes.begin(), bytes.end());
  };
  const auto addBlock = [&](double orientation, size_t comment) {
    // Leaves room for the signature below the limit of 65,535 bytes. The first block, with a
    // comment of 150,000 bytes, needs three segments, each with the signature.
    constexpr size_t kMost = 65'000;
    LXTagBlock block;
    block.main[kOrientation] = LXTagWithNumber(LXTagType::Short, orientation);
    block.exif[kComment].bytes.assign(comment, 'c');
    const auto bytes = LXWriteTags(block);
    for (size_t at = 0; at < bytes.size(); at += kMost)
      add(0xE1, kLXExifSignature, std::span(bytes).subspan(at, std::min(kMost, bytes.size() - at)));
  };
  addBlock(6, 150'000);
  addBlock(3, 10);
  add(0xC0, "", std::vector<uint8_t>{8, 0, 1, 0, 1, 1, 1, 0x11, 0});
  LXJPEGSegments segments;
  ASSERT_TRUE(LXReadJPEGSegments(file, segments));
  // The orientation is 6, not the 3 of the second block, and the comment is whole, so the segments
  // were joined without mixing the blocks.
  EXPECT_EQ(segments.info.tags.main[kOrientation].number(), 6);
  EXPECT_EQ(segments.info.tags.exif[kComment].bytes.size(), 150'000);
}
