/*
 * Checks that a filter made through quarnFilterWithName acts like the plain filter of the same
 * name. Both get the same inputs, and extents and pixels are compared. A second test covers keys,
 * copying, null values and the empty image that stands for failure.
 */
#include "Velorin/VLDepthBlurEffect.h"
#include "Velorin/VLVector.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {

// The rows mix finite and endless extents, one and two input images, and a generator without an
// image. The shift by (7, -5) exposes mistakes with an extent's origin.
TEST(DeviceWrapper, RendersWhatTheFilterRenders) {
  const auto moved = testPicture()->imageByApplyingTransform(LXAffineTransformMakeTranslation(7, -5));
  const std::pair<const char*, Ref<BWDictionary>> rows[] = {
      {"VLGaussianBlur", {{"inputImage", moved}, {"inputRadius", 2}}},
      {"VLGaussianBlur", {{"inputImage", moved->imageByClampingToExtent()}, {"inputRadius", 2}}},
      {"VLColorMatrix", {{"inputImage", moved}, {"inputRVector", VLVector::vectorWithX(3, 0, -1, 0)}}},
      {"VLAffineClamp", {{"inputImage", moved}, {"inputTransform", LXAffineTransformMakeScale(2, 2)}}},
      {"VLMultiplyCompositing", {{"inputImage", testPicture()}, {"inputBackgroundImage", moved}}},
      {"VLSourceOverCompositing", {{"inputImage", testPicture(20, 20)}, {"inputBackgroundImage", moved}}},
      {"VLSourceOverCompositing",
       {{"inputImage", testPicture()},
        {"inputBackgroundImage", picture(64, 48, [](int x, int y) { return testColor(y, x); })}}},
      {"VLCheckerboardGenerator", {{"inputWidth", 9}}},
  };
  for (const auto& [name, inputs] : rows) {
    SCOPED_TRACE(name);
    const auto plain = VLFilter::filterWithName(name, inputs)->outputImage(),
               wrapped = quarnFilterWithName(name, inputs)->outputImage();
    EXPECT_TRUE(LXRectEqualToRect(plain->extent(), wrapped->extent()));
    const Picture whole = rendered(plain, {-4, -8, 80, 60});
    // The plain result is rendered once, the wrapped one piece by piece, so its pixels may not
    // depend on the requested rectangle. Pieces must lie inside the first one, as the expected
    // colors are read from it.
    for (const LXRect& piece : {whole.rect, LXRect{2, 3, 10, 9}, LXRect{40, 25, 16, 12}})
      expectPicture(wrapped, piece, [&](int x, int y) { return whole.at(x, y); }, 4e-3f);
  }
}

TEST(DeviceWrapper, HasTheKeysOfItsFilterAndIsEmptyWithoutOne) {
  // Works on a copy, so the checks also show that copying keeps the filter and its values.
  const auto wrapper = as<VLFilter>(quarnFilterWithName("VLTwirlDistortion", {{"inputAngle", 1}})->copy());
  EXPECT_EQ(wrapper->inputKeys(), VLFilter::filterWithName("VLTwirlDistortion")->inputKeys());
  // Setting null must leave the angle at 1.
  wrapper->setValue(nullptr, "inputAngle");
  EXPECT_EQ(wrapper->valueForKey("inputAngle")->intValue(), 1);

  const LogCapture log;
  // No input image was set, so there is nothing to distort. The wrapper answers with the shared
  // empty image and a log entry, not with null.
  EXPECT_EQ(wrapper->outputImage(), VLImage::emptyImage());
  EXPECT_TRUE(log.has("Unable to create filter wrapper image for filter VLTwirlDistortion"));
  for (const char* name : {"VLNone", "VLQuarnWrapper"})
    EXPECT_EQ(quarnImageByApplyingFilter(testPicture(), name), VLImage::emptyImage());
}

}  // namespace
}  // namespace VL
