/*
 * Checks that intermediate images are written to files only while a setting asks for it, that
 * images which can't be written are logged, and that maps are stored in gray.
 */
#include "depth/stage-dumps.h"

#include "core/settings.h"
#include "support/folder.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {

TEST(StageDumps, AreWrittenOnlyWhenAskedFor) {
  const TestFolder folder;
  const auto image = picture(8, 6, [](int, int) { return vec4{0.25f, 0.5f, 0.75f, 1}; });
  // Has to come before the override below, which holds until the end of the test.
  saveImage(image, folder / "unasked.tiff");
  const SettingOverride setting("VL_SAVE_IMAGES", "1");
  const LogCapture log;
  saveImage(nullptr, folder / "nil.tiff");
  saveImage(VLImage::whiteImage(), folder / "endless.tiff");
  EXPECT_TRUE(log.has("Can't save nil image") && log.has("infinite rect can't save image")) << log.text();
  // Covers all three attempts so far: the unasked image, the null one and the infinite one.
  EXPECT_TRUE(std::filesystem::is_empty(folder.path));

  saveImage(image, folder / "color.tiff");
  saveMap(image, folder / "gray.tiff");
  using enum std::filesystem::perms;
  // Nobody but the owner may read the files.
  EXPECT_EQ(std::filesystem::status(folder / "color.tiff").permissions(), owner_read | owner_write);
  const auto color = VLImage::imageWithContentsOfFile(folder / "color.tiff"),
             gray = VLImage::imageWithContentsOfFile(folder / "gray.tiff");
  ASSERT_TRUE(color && gray);
  EXPECT_EQ(differences(rendered(color, image->extent()), rendered(image, image->extent())).first, "");
  EXPECT_EQ(LXColorSpaceGetModel(gray->colorSpace()), kLXColorSpaceModelMonochrome);
}

}  // namespace
}  // namespace VL
