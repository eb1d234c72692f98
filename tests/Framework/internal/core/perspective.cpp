/*
 * Checks bounds, intersections of lines and rays, and the camera angles computed from edges that
 * should be vertical or horizontal. The angle test projects a rectangle with known angles and
 * expects them back; horizonV and horizonH also take the pitch and yaw, so these have to be known
 * first.
 */
#include "core/perspective.h"

#include <gtest/gtest.h>

#include <cmath>

namespace VL::Perspective {
namespace {

TEST(Perspective, BoundsAndIntersections) {
  EXPECT_TRUE(pointInBounds({12, 5}, {5, 0, 10, 10}));
  // The bounds are x, y, width and height, so x runs from 5 to 15. Points on an edge or with NaN
  // are outside.
  for (const vec2 p : {vec2{5, 5}, {15, 5}, {7, 10}, {NAN, 5}}) EXPECT_FALSE(pointInBounds(p, {5, 0, 10, 10}));
  // NaN coordinates are skipped: x spans 1 to 4 and y -1 to 3, given as corner and size.
  EXPECT_EQ(bbox({{{NAN, 1}, {4, -1}, {3, NAN}, {1, 3}}}), (vec4{1, -1, 3, 4}));

  vec2 point{7, 7};
  EXPECT_FALSE(intersect({{0, 0}, {1, 0}}, {{0, 1}, {1, 1.005f}}, point));
  EXPECT_EQ(point, (vec2{7, 7}));
  // The segments stand for whole lines: y = x / 2 and y = 6 - x meet at (4, 2), past both ends.
  EXPECT_TRUE(intersect({{0, 0}, {2, 1}}, {{0, 6}, {1, 5}}, point));
  EXPECT_EQ(point, (vec2{4, 2}));

  // The rectangle is given by two corners here, (1, 2) and (10, 12). The last ray enters the y
  // range at 16 but has left the x range at 10, so it misses.
  const struct {
    vec2 origin, direction;
    bool hits;
    vec2 limits;
  } rays[] = {{{5, 5}, {1, 0}, true, {-4, 5}},
              {{5, 5}, {-0.5f, 1}, true, {-3, 7}},
              {{5, 20}, {1, 0}, true, {-4, 5}},  // above the rectangle, but y sets no limit
              {{15, 5}, {1, 0}, false, {-14, -5}},
              {{0, 20}, {1, -0.5f}, false, {16, 10}}};
  for (const auto& ray : rays) {
    vec2 limits{};
    EXPECT_EQ(intersect(ray.origin, ray.direction, {1, 2, 10, 12}, limits.x, limits.y), ray.hits);
    EXPECT_EQ(limits, ray.limits);
  }
}

// Projects a square as a rotated camera sees it, and computes the angles back from its edges. The direction of the
// segments doesn't matter.
TEST(Perspective, FindsTheAnglesOfATurnedCamera) {
  const auto seenBy = [](float pitch, float yaw, float roll) {
    LXMatrix3 turn{};
    LXMatrix3Invert(getRotation(pitch, yaw, roll), turn);
    return Quad{project(turn, {-0.3f, -0.2f}), project(turn, {0.4f, -0.2f}), project(turn, {0.4f, 0.3f}),
                project(turn, {-0.3f, 0.3f})};
  };
  for (const float angle : {-0.5f, 0.0f, 0.3f})
    for (const float roll : {-0.2f, 0.0f, 0.1f}) {
      const auto [bl, br, tr, tl] = seenBy(angle, 0, roll);
      const auto [a, b, c, d] = seenBy(0, angle, roll);
      EXPECT_NEAR(keystoneV(bl, tl, br, tr), angle, 1e-5);
      EXPECT_NEAR(keystoneV(tl, bl, br, tr), angle, 1e-5);
      EXPECT_NEAR(horizonV(bl, tl, br, tr, angle, 0), roll, 1e-5);
      EXPECT_NEAR(horizonV(tl, bl, tr, br, angle, 0), roll, 1e-5);
      EXPECT_NEAR(keystoneH(d, c, a, b), angle, 1e-5);
      EXPECT_NEAR(horizonH(d, c, a, b, 0, angle), roll, 1e-5);
      EXPECT_NEAR(horizonH(c, d, b, a, 0, angle), roll, 1e-5);
    }
  // Edges that meet above the centre, or to its right.
  EXPECT_NEAR(keystoneV({-1, 0}, {-0.5f, 1}, {1, 0}, {0.5f, 1}), std::atan(0.5), 1e-6);
  // These edges meet at (2, 0), hence the tangent 1 / 2.
  EXPECT_NEAR(keystoneH({0, -1}, {1, -0.5f}, {0, 1}, {1, 0.5f}), -std::atan(0.5), 1e-6);
  EXPECT_NEAR(horizonH({0, 0}, {1, 0.1f}, {0, 1}, {1, 1.1f}, 0, 0), std::atan(0.1), 1e-6);
}

}  // namespace
}  // namespace VL::Perspective
