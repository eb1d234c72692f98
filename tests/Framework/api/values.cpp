/*
 * Checks that vectors, colours, rectangles, transforms and filters keep their numbers when they
 * are turned into text, archived data or boxed objects and read back. Vectors and colours go
 * through archivedAndBack. Comparisons are exact where nothing may be lost, and use float
 * constants such as 0.1f where narrowing to single precision is the expected result.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Basework/Coder.h"
#include "Velorin/VLArchiving.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLConstants.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLFilterShape.h"
#include "Velorin/VLImage.h"
#include "Velorin/VLVector.h"

// Only the class of T is named to the unarchiver, and T can be given explicitly, so an object of a
// subclass is read back as its base class.
template <class T>
static Ref<T> archivedAndBack(const Ref<T>& object) {
  return as<T>(bwUnarchivedObject({&T::class_}, *bwArchivedData(object)));
}

TEST(Vector, ReadsItsOwnTextAndOnlyNumbers) {
  for (const char* text : {"[]", "[0.5]", "[1 2]", "[1 -2.5 3e+20 inf]", "[1 2 3 4 5 6 7]"})
    EXPECT_EQ(VLVector::vectorWithString(text)->stringRepresentation(), text);
  // Parsing stops at the first thing that is not a number: the comma leaves just the 1, and a
  // leading x leaves an empty vector, not a null one.
  EXPECT_EQ(VLVector::vectorWithString("[1, 2]")->count(), 1u);
  EXPECT_EQ(VLVector::vectorWithString("x 1")->count(), 0u);
  std::string many;
  // A text may hold at most 1024 numbers; one more yields null, not a shortened vector.
  for (int i = 0; i < 1024; i++) many += "1 ";
  EXPECT_EQ(VLVector::vectorWithString(many)->count(), 1024u);
  EXPECT_FALSE(VLVector::vectorWithString(many + "1"));
}

TEST(Vector, HoldsPointsRectanglesAndTransforms) {
  const LXAffineTransform t{1, 2, 3, 4, 5, 6};
  EXPECT_EQ(VLVector::vectorWithLXAffineTransform(t)->LXAffineTransformValue(), t);
  const Ref<VLVector> r = LXRect{1, 2, 3, 4};
  EXPECT_EQ(r->LXRectValue(), (LXRect{1, 2, 3, 4}));
  EXPECT_EQ((Ref<VLVector>(LXPoint{1, 2})->Z()), 0);
  // Equality here is the opposite of == on doubles: 0 and -0.0 differ, while NAN equals itself.
  EXPECT_FALSE(VLVector::vectorWithX(0)->isEqual(*VLVector::vectorWithX(-0.0)));
  EXPECT_TRUE(VLVector::vectorWithX(NAN)->isEqual(*VLVector::vectorWithX(NAN)));
  EXPECT_EQ(VLVector::vectorWithX(0.5)->hash(), 545u);
}

TEST(Vector, IsArchivedAsFloats) {
  // -16777217 is -(2^24 + 1), which a float would round to -16777216, so getting it back shows
  // that it was not narrowed as 0.1 is.
  const auto back = archivedAndBack(VLVector::vectorWithValues({0.1, 2, 3, 4, -16777217}));
  EXPECT_EQ(back->X(), 0.1f);
  EXPECT_EQ(back->valueAtIndex(4), -16777217);  // integers stay exact
}

TEST(Vector, IsReadFromAnOlderArchive) {
  struct Older : VLVector {
    void encodeWithCoder(BWCoder& coder) const override {
      // The count says 3 while the rectangle holds four numbers, so the reader must drop the last
      // one.
      coder.encodeInteger(3, "VLCount");
      encodeRectForKey(coder, "VLVector", {1, 2, 3, 4});
    }
  };
  EXPECT_EQ(archivedAndBack<VLVector>(make<Older>())->description(), "[1 2 3]");
}

TEST(Archiving, KeepsGeometryAmongCommonValues) {
  const LXRect rect{0.1, 2, 3, 4};
  const auto all = BWArray::of(valueWithPoint({0.1, 2}), valueWithRect(rect), VL_arrayWithRect(rect),
                               VL_arrayWithRect(LXRectInfinite), VL_arrayWithAffineTransform({1, 2, 3, 4, 5, 0.1}),
                               VLFilter::filterWithName("VLCrop"));
  const auto back = as<BWArray>(unarchiveObjectOfClassAllowCommon(BWArray::class_, bwArchivedData(all)));
  ASSERT_EQ(back->count(), all->count());
  EXPECT_EQ(pointFromValue(as<BWValue>((*back)[0])), (LXPoint{0.1, 2}));
  EXPECT_EQ(rectFromValue(as<BWValue>((*back)[1])), rect);
  EXPECT_EQ(VL_rect(as<BWArray>((*back)[2])), (LXRect{0.1f, 2, 3, 4}));
  EXPECT_EQ(VL_rect(as<BWArray>((*back)[3])), LXRectInfinite);
  EXPECT_EQ(VL_affineTransform(as<BWArray>((*back)[4])), (LXAffineTransform{1, 2, 3, 4, 5, 0.1f}));
  // An array of the wrong length is not read in part: three numbers give the null rectangle and
  // five give the identity transform.
  EXPECT_TRUE(LXRectIsNull(VL_rect(BWArray::of(1, 2, 3))));
  EXPECT_EQ(VL_affineTransform(BWArray::of(1, 2, 3, 4, 5)), LXAffineTransformIdentity);

  // The class argument extends what the archive may contain and does not fix the type of its root:
  // an array is accepted when VLColor is named, but refused when only BWArray is.
  const auto withColor = bwArchivedData(BWArray::of(VLColor::redColor()));
  EXPECT_FALSE(unarchiveObjectOfClassAllowCommon(BWArray::class_, withColor));
  EXPECT_TRUE(unarchiveObjectOfClassAllowCommon(VLColor::class_, withColor));
}

TEST(Shape, IsARegionUnlessItIsInfinite) {
  EXPECT_EQ(VLFilterShape::shapeWithRect({0.5, 0.5, 1, 1})->LXSRegion()->bounds(), (LXRect{0, 0, 2, 2}));
  EXPECT_FALSE(make<VLFilterShape>()->LXSRegion());
}

TEST(Color, ReadsTexts) {
  const struct {
    const char *text, *color;
  } cases[] = {{"0.5 0.25", "0.5 0.5 0.5 0.25"},
               {"1 0 0", "1 0 0 1"},
               {"(1 0 0 0.5) 7", "1 0 0 0.5"},
               {"0.25", "0.25 0.25 0.25 1"},
               {"", "0 0 0 1"}};
  for (auto& c : cases) EXPECT_EQ(VLColor::colorWithString(c.text)->stringRepresentation(), c.color);
  EXPECT_EQ(VLColor::clearColor()->stringRepresentation(), "0 0 0 0");
  const auto p3 = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
  // The text shows the components in the colour's own space; they are not converted to sRGB.
  EXPECT_EQ(VLColor::colorWithRed(1, 0, 0, p3)->stringRepresentation(), "1 0 0 1");
  EXPECT_TRUE(VLColor::whiteColor()->isEqual(*VLColor::colorWithRed(1, 1, 1)));
}

TEST(Color, ReturnsRGBFromAnyColorSpace) {
  const double gray[] = {0.5, 0.25};
  const auto g =
      VLColor::colorWithLXColor(LXColorCreate(LXColorSpaceCreateWithName(kLXColorSpaceGenericGrayGamma2_2), gray));
  EXPECT_NEAR(g->red(), 0.5, 0.01);
  EXPECT_EQ(g->red(), g->blue());
  EXPECT_EQ(g->alpha(), 0.25);
  EXPECT_FALSE(VLColor::colorWithRed(1, 1, 1, LXColorSpaceCreateDeviceGray()));
  // Red is (1 - cyan)(1 - black) = 1, and full magenta and yellow leave no green or blue.
  const double inks[] = {0, 1, 1, 0, 0.5};
  EXPECT_EQ(VLColor::colorWithLXColor(LXColorCreate(LXColorSpaceCreateDeviceCMYK(), inks))->stringRepresentation(),
            "1 0 0 0.5");
}

TEST(Color, KeepsWideColorsWhenArchived) {
  const auto p3 = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
  const auto back = archivedAndBack(VLColor::colorWithRed(0, 1, 0, 0.5, p3));
  // The green of Display P3 lies outside sRGB, so red must stay below 0 and green above 1;
  // clamping would lose the colour.
  EXPECT_LT(back->red(), -0.4);
  EXPECT_GT(back->green(), 1.01);
  EXPECT_EQ(back->alpha(), 0.5);
  const auto again = LXColorTransformConvertColor(LXColorTransformCreate(p3), back->lxColor());
  EXPECT_NEAR(again->components()[0], 0, 1e-3);
  EXPECT_NEAR(again->components()[1], 1, 1e-3);
  // Five times as bright as white.
  const auto pq = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ);
  // The extended sRGB curve maps 5 to 1.055 * 5^(1/2.4) - 0.055, about 2.01.
  EXPECT_NEAR(archivedAndBack(VLColor::colorWithRed(0.752, 0.752, 0.752, pq))->red(), 2.0, 0.01);
}

TEST(Boxing, PointsRectanglesAndTransformsConvertToObjects) {
  const auto image = VLImage::redImage()
                         ->imageByApplyingFilter("VLCrop", {{"inputRectangle", LXRect{0, 0, 5, 5}}})
                         ->imageByApplyingFilter("VLAffineTransform",
                                                 {{kVLInputTransformKey, LXAffineTransformMakeTranslation(2, 3)}});
  EXPECT_TRUE(LXRectEqualToRect(image->extent(), {2, 3, 5, 5}));
  EXPECT_EQ(Any(LXPoint{1, 2})->description(), "[1 2]");
}
