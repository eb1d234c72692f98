#include <gtest/gtest.h>

#include "Codexa/ImageProperties.h"
#include "Codexa/Metadata/ExifProperties.h"

// Numbers of other types than a tag has by its standard, as damaged files hold them.
TEST(ExifBlock, NumbersOfAnyTypeAndSizeAreRead) {
  LXTagBlock block;
  block.main[0x8769] = {LXTagType::SignedLong, {0xd2, 0xff, 0xff, 0xff}};                      // Exif tags at -46
  block.main[0x0128] = {LXTagType::Double, {0x9c, 0x75, 0x00, 0x88, 0x3c, 0xe4, 0x37, 0x7e}};  // 1e300
  const LXTagBlock read = LXReadTags(LXWriteTags(block));
  EXPECT_TRUE(read.exif.empty());
  const auto properties = make<BWDictionary>();
  LXAddTagProperties(read, *properties);
  const auto tiff = as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary]);
  EXPECT_NEAR((*tiff)["ResolutionUnit"]->doubleValue() / 1e300, 1, 1e-9);
  EXPECT_EQ(LXTagsWithProperties(properties).main[0x0128].number(), 65535);
}
