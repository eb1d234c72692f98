// Filters that return their input unchanged: one sets the sampling mode, the other writes the image to a file.
#include <cstring>

#include "filters/filter-kit.h"
#include "support/folder.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {

TEST(SampleNearest, MakesSquaresOfPixels) {
  // Enlarging by 4 turns a source pixel into a block of 4 by 4, so pixel (7, 9) must show
  // testColor(1, 2). Blending with neighbours would show at the borders of the blocks.
  expectPicture(testPicture()->imageByApplyingFilter("VLSampleNearest")->imageByApplyingTransform({4, 0, 0, 4, 0, 0}),
                {0, 0, 40, 40}, [](int x, int y) { return testColor(x / 4, y / 4); });
}

TEST(ImageWriter, WritesTheWholeImageAndReturnsIt) {
  const TestFolder folder;
  const auto original = VLFilter::filterWithName("VLGaussianBlur");
  original->setName("Weichzeichner für Tests");
  for (const Renderer renderer : kRenderers) {
    const std::string path = folder / nameOf(renderer);
    const auto image = testPicture()
                           ->imageByCroppingToRect({5, 3, 21, 9})
                           ->imageByApplyingFilter("VLImageWriter", {{"inputFilename", path},
                                                                     {"inputOriginalFilter", original},
                                                                     {"inputShouldDumpInputValues", true}});
    // The text file exists as soon as the filter has been applied, while the pixel file must not
    // appear before a render.
    EXPECT_EQ(BWData::withContentsOfFile(path + ".txt")->text(), original->description());
    EXPECT_FALSE(std::filesystem::exists(path + ".bqrn"));
    // Only 6 by 5 pixels are asked for, yet the dump read below has to hold the whole crop of 21
    // by 9.
    EXPECT_EQ(differences(rendered(renderer, image, {10, 4, 6, 5}, VL::kVLFormatRGBAf), testColor, 0).count, 0);

    const auto dump = BWData::withContentsOfFile(path + ".bqrn");
    uint32_t header[12];
    vec4 first;
    // This has to end the test on failure, because the copies below would read past the end of a
    // shorter file: 48 bytes of header plus 16 for the first pixel.
    ASSERT_GT(dump->length(), sizeof header + sizeof first);
    std::memcpy(header, dump->bytes(), sizeof header);
    std::memcpy(&first, dump->bytes() + sizeof header, sizeof first);
    EXPECT_EQ(header[5], 21u);
    EXPECT_EQ(header[6], 9u);
    // Rows are stored from the top. The crop spans y from 3 to 11, so its first pixel is (5, 11).
    EXPECT_EQ(first, testColor(5, 11));
  }
}

TEST(ImageWriter, WritesWithEachRender) {
  const TestFolder folder;
  const std::string path = folder / "dump";
  const auto image = testPicture()->imageByApplyingFilter("VLImageWriter", {{"inputFilename", path}});
  for (const Renderer renderer : kRenderers) {
    // The context is kept for three frames. Removing a missing file returns false, so a frame that
    // reused an earlier result without writing would fail.
    const auto context = plainContext(renderer);
    for (int frame = 0; frame < 3; frame++) {
      renderInto(blankPicture({0, 0, 8, 8}), context, image);
      EXPECT_TRUE(std::filesystem::remove(path + ".bqrn")) << nameOf(renderer) << " " << frame;
    }
  }
}

TEST(ImageWriter, ReturnsTheImageIfItCantWrite) {
  const TestFolder folder;
  const auto image = testPicture();
  EXPECT_EQ(image->imageByApplyingFilter("VLImageWriter"), image);

  const LogCapture log;
  // The folder "missing" is never created, so the file can't be opened.
  const auto writer = VLFilter::filterWithName("VLImageWriter", {{"inputFilename", folder / "missing/dump"}});
  writer->setValue(image, "inputImage");
  expectPicture(writer->outputImage(), image->extent(), testColor);
  EXPECT_TRUE(log.has("could not write"));
}

}  // namespace
}  // namespace VL
