#include "Lattix/Geometry.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

// NaN would pass the callers' checks of a maximal size, because comparisons with it are false.
TEST(Rects, ThatOverflowAreInfinite) {
  const LXRect photo{0, 0, 640, 480}, endless{-INFINITY, -INFINITY, INFINITY, INFINITY};
  const LXRect rects[] = {LXRectUnion(photo, endless),
                          LXRectUnion(endless, photo),
                          LXRectUnion({-1.7e308, 0, 1, 1}, {1.7e308, 0, 1, 1}),
                          LXRectIntegral(endless),
                          LXRectApplyAffineTransform(photo, LXAffineTransformMakeScale(1e307, 1)),
                          LXRectApplyAffineTransform(photo, LXAffineTransformMakeScale(INFINITY, INFINITY))};
  for (const LXRect& r : rects) EXPECT_TRUE(LXRectIsInfinite(r)) << &r - rects << ": " << r.width << " x " << r.height;
  EXPECT_EQ(LXRectIntersection(rects[0], photo), photo);
}

}  // namespace
