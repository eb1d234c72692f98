// Moves, crops, clamps and tiles of an image.
#include "Basework/AffineTransform.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {

constexpr int kWidth = 50, kHeight = 30;
// Gives each pixel inside the image its own colour, so that a shift by one pixel shows. Everything
// outside is transparent.
vec4 colorAt(int x, int y) {
  return x < 0 || y < 0 || x >= kWidth || y >= kHeight ? vec4{} : vec4{float(x) / 64, float(y) / 32, 0.5f, 1};
}
// The remainder of a negative number is negative in C++, hence the addition: for a size of 50, -1
// becomes 49. The second remainder brings values that were already positive back below the size.
int wrap(int v, int size) { return (v % size + size) % size; }

TEST(Geometry, BlursDontRepeatTheEdgeOfAnEnlargedImage) {
  const auto large = picture(kWidth, kHeight, colorAt)->imageByApplyingTransform({8, 0, 0, 8, 0, 0});
  const auto blurred = large->imageByApplyingFilter("VLBoxBlur", {{"inputRadius", 21}});
  // The box is 21 pixels wide, so around column -9 it covers columns -19 to 1, of which 0 and 1
  // belong to the image. A repeated edge would raise the alpha.
  EXPECT_NEAR(rendered(blurred, {-10, 100, 4, 4}).at(-9, 100).w, 2.0 / 21,
              0.05);  // two columns of the box lie in the image
}

TEST(Geometry, ScalingKeepsTheColorAtTheEdge) {
  const auto gray = [](int x, int y) {
    return x < 0 || y < 0 || x > 19 || y > 19 ? vec4{} : vec4{0.2f, 0.2f, 0.2f, 1};
  };
  for (const char* name : {"VLBicubicScaleTransform", "VLLanczosScaleTransform"}) {
    const auto large = picture(20, 20, gray)->imageByApplyingFilter(name, {{"inputScale", 2}});
    // White behind the image reveals transparency at its edge: a pixel with an alpha of 0.9 would
    // show 0.9 * 0.2 + 0.1 = 0.28 instead of 0.2.
    const Picture p = rendered(large->imageByCompositingOverImage(VLImage::whiteImage()), {0, 0, 40, 40});
    for (int x = 2; x < 38; ++x) EXPECT_NEAR(p.at(x, 20).x, 0.2, 0.01) << name << " " << x;
  }
}

TEST(Geometry, CroppedRedAndGreenAreTransparentOutside) {
  for (const auto& color : {VLImage::redImage(), VLImage::greenImage()}) {
    const auto blurred =
        color->imageByCroppingToRect({0, 0, 20, 20})->imageByApplyingFilter("VLBoxBlur", {{"inputRadius", 5}});
    // Around column -1 a box of 5 covers columns -3 to 1, and two of the five lie in the image: 2
    // / 5 = 0.4.
    EXPECT_NEAR(rendered(blurred, {-4, 8, 8, 4}).at(-1, 10).w, 0.4, 0.01);
  }
}

TEST(Geometry, BlursFarFromAClampedImageShowItsEdge) {
  // The scaled size is 56.3 by 33.78, so the edges fall between pixels.
  const auto scaled =
      picture(kWidth, kHeight, colorAt)->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", 1.126}});
  const auto blurred = scaled->imageByInsertingIntermediate(false)->imageByClampingToExtent()->imageByApplyingFilter(
      "VLBoxBlur", {{"inputRadius", 21}});
  // Around row 200 the box stays far above the image, so its alpha comes entirely from the clamped
  // edge. It would vanish if the clamp repeated a row that is nearly transparent.
  EXPECT_GT(rendered(blurred, {20, 200, 20, 4}).at(25, 200).w, 0.5);
}

TEST(Geometry, EdgesBetweenPixelsArentRepeated) {
  // The square's edges lie between pixels, at -1.4 and 1.4, and after the move it spans columns
  // 7.95 to 10.75. Both intermediates therefore have partly covered pixels at their borders. If
  // those were repeated outwards, a light streak would reach column 30.
  const auto dot = VLImage::whiteImage()->imageByCroppingToRect({-1.4, -1.4, 2.8, 2.8})->imageByInsertingIntermediate();
  const auto moved = dot->imageByApplyingTransform({1, 0, 0, 1, 9.35, 5})->imageByInsertingIntermediate();
  const auto ground = VLImage::blackImage()->imageByCroppingToRect({0, 0, 40, 10});
  EXPECT_EQ(rendered(moved->imageByCompositingOverImage(ground), ground->extent()).at(30, 5).x, 0);
}

TEST(Geometry, MovesPixels) {
  const Ref<VLImage> image = picture(kWidth, kHeight, colorAt);
  const auto transform = [](double a, double b, double c, double d, double x, double y) {
    return BWAffineTransform::box(LXAffineTransform{a, b, c, d, x, y});
  };
  const auto clamped = [](int x, int y) {
    return colorAt(std::clamp(x, 0, kWidth - 1), std::clamp(y, 0, kHeight - 1));
  };
  const auto tiled = [](int x, int y) { return colorAt(wrap(x, kWidth), wrap(y, kHeight)); };
  // The formulas go back from a pixel of the result to its source. The quarter turn maps (x, y) to
  // (30 - y, x), so a result pixel in column x comes from row 29 - x: the pixel (0, 10) shows
  // colorAt(10, 29). The moved clamp and tile subtract their offsets for the same reason.
  const struct {
    const char* name;
    Ref<BWDictionary> inputs;
    Colors expected;
  } cases[] = {
      {"VLAffineTransform",
       {{"inputTransform", transform(0, 1, -1, 0, 30, 0)}},
       [](int x, int y) { return colorAt(y, kHeight - 1 - x); }},
      {"VLCrop",
       {{"inputRectangle", VLVector::vectorWithX(10, 5, 20, 10)}},
       [](int x, int y) { return x >= 10 && x < 30 && y >= 5 && y < 15 ? colorAt(x, y) : vec4{}; }},
      {"VLClamp", {{"inputExtent", VLVector::vectorWithX(0, 0, kWidth, kHeight)}}, clamped},
      {"VLAffineClamp",
       {{"inputTransform", transform(1, 0, 0, 1, 3, -2)}},
       [=](int x, int y) { return clamped(x - 3, y + 2); }},
      {"VLSimpleTile", nullptr, tiled},
      {"VLAffineTile",
       {{"inputTransform", transform(1, 0, 0, 1, 7, 9)}},
       [=](int x, int y) { return tiled(x - 7, y - 9); }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // The area extends more than a whole width and height beyond the image on the negative side,
    // so tiles must repeat there more than once.
    expectPicture(image->imageByApplyingFilter(c.name, c.inputs), {-70, -40, 200, 111}, c.expected);
  }
}

TEST(Geometry, SurvivesBeingStoredAsProperties) {
  const struct {
    const char* name;
    Ref<BWDictionary> inputs;
  } cases[] = {
      {"VLAffineTransform", {{"inputTransform", BWAffineTransform::box(LXAffineTransform{1, 2, 3, 4, 5.5, -6})}}},
      {"VLAffineTransform", nullptr},
      {"VLCrop", {{"inputRectangle", VLVector::vectorWithX(1, 2, 30, 40)}}},
      {"VLCrop", nullptr},
  };
  for (const auto& c : cases) {
    // The second filter starts with default inputs, so equal values afterwards must have come
    // through the properties. The cases without inputs check that defaults survive as well.
    const auto filter = VLFilter::filterWithName(c.name, c.inputs), read = VLFilter::filterWithName(c.name);
    ASSERT_TRUE(read->_initFromProperties(filter->_outputProperties())) << c.name;
    for (const auto& key : filter->inputKeys())
      EXPECT_TRUE(bwEqual(filter->valueForKey(key).get(), read->valueForKey(key).get())) << c.name << " " << key;
    EXPECT_FALSE(read->_initFromProperties(make<BWArray>()));
  }
}

// Strong reductions are done in two steps.
TEST(Geometry, ReducesClampedImages) {
  const vec4 color{0.5f, 0.25f, 0, 1};
  // The image has one opaque colour, so the clamped plane must have it everywhere, whatever the
  // scale. Any transparency drawn in at the edge would show as a difference.
  expectPicture(picture(kWidth, kHeight, [=](int, int) { return color; })->imageByApplyingFilter("VLAffineClamp"),
                {-150, -100, 400, 300}, [=](int, int) { return color; });
}

TEST(Geometry, RefusesATextAsTransform) {
  const LogCapture log;
  const Ref<VLImage> image = picture(kWidth, kHeight, colorAt);
  EXPECT_FALSE(image->imageByApplyingFilter("VLAffineTransform", {{"inputTransform", "a turn"}}));
  EXPECT_TRUE(log.has("VLAffineTransform: inputTransfom is not a valid object."));
  // Without inputs neither filter moves or cuts anything, so the result equals the image.
  EXPECT_EQ(image->imageByApplyingFilter("VLAffineTransform"), image);
  EXPECT_EQ(image->imageByApplyingFilter("VLCrop"), image);
}

// The image is wider than tall, and doesn't begin at the origin.
TEST(Geometry, StacksChannelsAsPlanesAndBack) {
  const auto image = testPicture(20, 6)->imageByApplyingTransform({1, 0, 0, 1, -4, 9});
  for (const int count : {3, 4}) {
    SCOPED_TRACE(count);
    const auto planes = image->imageByApplyingFilter(bwFormat("VLInterleavedToPlanar%d", count));
    // The stack keeps the image's x but begins at y = 0, although the image began at 9.
    EXPECT_EQ(planes->extent(), (LXRect{-4, 0, 20, 6.0 * count}));
    EXPECT_EQ(planes->outputFormat(), ::kVLFormatRh);
    expectPicture(planes, planes->extent(), [&](int x, int y) {
      const vec4 c = testColor(x + 4, y % 6);
      // Red is the plane with the highest y. With four planes, rows 0 to 5 have index 0 and show
      // alpha; with three they have index 1 and show blue, because alpha is left out.
      return vec4{std::array{c.w, c.z, c.y, c.x}[size_t(y / 6 + 4 - count)], 0, 0, 1};
    });
    const std::string back = bwFormat("VLPlanarToInterleaved%d", count);
    // The way back yields rows 0 to 5, not the original 9 to 14. Three planes carry no alpha, so
    // the result is opaque.
    expectPicture(planes->imageByApplyingFilter(back), {-6, -2, 24, 10}, [&](int x, int y) {
      if (x < -4 || x >= 16 || y < 0 || y >= 6) return vec4{};
      const vec4 c = testColor(x + 4, y);
      return vec4{c.x, c.y, c.z, count == 3 ? 1 : c.w};
    });
    // An infinite image has no height that could be divided into planes.
    EXPECT_FALSE(VLImage::whiteImage()->imageByApplyingFilter(back));
  }
}

}  // namespace
}  // namespace VL
