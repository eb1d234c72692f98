// Disc, bokeh and ring blurs, compared with the shapes that they make of a point of light.
#include <map>

#include "blur-picture.h"
#include "filters/blur/disc-recipe.h"

namespace VL {
namespace {
using namespace blurs;

// Compares the blur filters with a slow reference that counts sample points. Disc turns a radius
// and ring settings into normalised weights per pixel, and weightsOf replays the boxes of a
// DiscRecipe into a map of the same form, so that a test can subtract one from the other. The
// later tests render the filters: against weighted means of colours for radii up to 20, against
// the even brightness of a wide disc, and with changed, out-of-range or tiny inputs.
struct Disc {
  float radius, ringAmount = 0, ringSize = 0, softness = 1;

  // Half the width of the square that weights() scans; pixels beyond it get no weight. Radii above
  // 3 get two extra pixels, so 5 gives 7 but 2.5 gives 3.
  int reach() const { return int(std::ceil(radius)) + (radius > 3 ? 2 : 0); }
  // Tests a grid of 5 x 5 points around the pixel's centre. Softness stretches the grid: at 0 the
  // points coincide, so a pixel is either in or out.
  double coverage(int x, int y) const {
    int inner = 0, ring = 0;
    for (const double dy : {-0.4, -0.2, 0.0, 0.2, 0.4})
      for (const double dx : {-0.4, -0.2, 0.0, 0.2, 0.4})
        if (const double d = std::hypot(x + dx * softness, y + dy * softness); d < radius)
          ++(d < double(1 - ringSize) * radius ? inner : ring);
    // A point in the ring counts 1 + ringAmount times. Above a radius of 3 the total is rounded
    // down: 10 inner and 3 ring points at an amount of 0.4 make 14.2, thus 14.
    const double points = ring * double(ringAmount) + (inner + ring);
    return radius > 3 ? std::floor(points) : points;
  }
  std::map<std::pair<int, int>, double> weights() const {
    std::map<std::pair<int, int>, double> all;
    double sum = 0;
    for (int y = -reach(); y <= reach(); y++)
      for (int x = -reach(); x <= reach(); x++) sum += all[{x, y}] = coverage(x, y);
    // The sum is above 0 for a positive radius, because the middle point of pixel (0, 0) is at
    // distance 0.
    for (auto& [place, weight] : all) weight /= sum;
    return all;
  }
};

// Returns what the recipe's passes make of a single point, in doubles.
std::map<std::pair<int, int>, double> weightsOf(const DiscRecipe& recipe) {
  std::map<std::pair<int, int>, double> all;
  // Adds a box of 3^level pixels a side. A centre between pixels is shared bilinearly: x = 1.25
  // gives three quarters to column 1 and one quarter to column 2. The shares add up to 1, so the
  // box adds exactly the given weight.
  const auto addBox = [&](int level, double x, double y, double weight) {
    const int width = int(std::lround(std::pow(3, level))), left = int(std::floor(x)), bottom = int(std::floor(y));
    for (int j = -width / 2; j <= width / 2; j++)
      for (int i = -width / 2; i <= width / 2; i++)
        for (const int u : {left, left + 1})
          for (const int v : {bottom, bottom + 1})
            all[{u + i, v + j}] += weight / (width * width) * (1 - std::fabs(x - u)) * (1 - std::fabs(y - v));
  };
  addBox(recipe.boxLevel, 0, 0, 1);
  for (const auto& step : recipe.additions) {
    // Must come before the new boxes are added, since the factor applies to the earlier result and
    // not to them.
    for (auto& [place, weight] : all) weight *= step.kept;
    for (const auto& group : {std::optional(step.first), step.second}) {
      if (!group) continue;
      auto [x, y] = group->place;
      // The exchange makes a quarter turn, (x, y) to (y, -x). After four turns the place is back
      // at its start, so boxes 4 to 7 swap x and y to get the mirrored places: (2, 1) then gives
      // (1, 2).
      for (int k = 0; k < group->count; k++, x = std::exchange(y, -x))
        addBox(step.level, k < 4 ? x : y, k < 4 ? y : x, group->weight);
    }
  }
  return all;
}

TEST(DiscRecipes, AddUpToTheDiscExactly) {
  for (const float radius : {3.01f, 4.f, 5.f, 6.3f, 8.f, 11.5f, 13.f, 14.2f, 17.f, 19.1f, 20.f})
    for (const Disc disc : {Disc{radius}, {radius, 1, 0.1f, 0.3f}, {radius, 0.4f, 0.2f, 0}, {radius, 7, 0.9f, 10}}) {
      // The recipe takes the inner edge of the ring as a fraction of the radius, hence 1 -
      // ringSize.
      const DiscRecipe recipe = makeRecipe(radius, disc.ringAmount, 1 - disc.ringSize, disc.softness);
      auto difference = weightsOf(recipe);
      // The subscript creates missing places with 0, so a pixel that is in just one of the maps is
      // also compared.
      for (const auto& [place, weight] : disc.weights()) difference[place] -= weight;
      EXPECT_TRUE(std::ranges::all_of(difference, [](const auto& d) { return std::fabs(d.second) < 1e-12; }))
          << radius << " with softness " << disc.softness;
    }
}

TEST(DiscRecipes, AreShort) {
  const DiscRecipe five = makeRecipe(5, 0, 0, 1);
  EXPECT_EQ(five.boxLevel, 2);
  ASSERT_EQ(five.additions.size(), 3u);
  EXPECT_NEAR(five.additions[0].second->place.x, 1.18182, 1e-5);
  EXPECT_NEAR(five.additions[1].first.place.x, 2.92857, 1e-5);
  EXPECT_EQ(five.additions[2].first.place, (LXPoint{4, 4}));
  // The radius is halved until it is at most 20: 500 needs five halvings to reach 15.6, as four
  // leave 31.25.
  for (const auto [radius, halvings] : {std::pair(20.f, 0), {20.0001f, 1}, {500.f, 5}})
    EXPECT_EQ(makeRecipe(radius, 0, 0, 1).halvings, halvings);
}

TEST(DiscBlurs, AreAveragesOverTheirDisc) {
  // The blur must interpolate between pixels, even if the image is set to nearest sampling.
  const auto image = picture(kWidth, kHeight, colorAt)->imageBySamplingNearest();
  for (const Disc disc : {Disc{1}, {2.5f, 1, 0.2f, 0.3f}, {5}, {8}, {11.5f, 0.8f, 0.2f, 2}, {20, 1, 0.1f}}) {
    SCOPED_TRACE(disc.radius);
    const auto blurred = disc.ringAmount
                             ? image->imageByApplyingFilter("VLBokehBlur", {{"inputRadius", disc.radius},
                                                                            {"inputRingAmount", disc.ringAmount},
                                                                            {"inputRingSize", disc.ringSize},
                                                                            {"inputSoftness", disc.softness}})
                             : image->imageByApplyingFilter("VLDiscBlur", {{"inputRadius", disc.radius}});
    const auto weights = disc.weights();
    // The area starts at -22 because a radius of 20 reaches two pixels further.
    expectPicture(
        blurred, {-22, -22, 50, 40},
        [&](int x, int y) {
          vec4 mean{};
          for (const auto& [place, weight] : weights)
            mean = mean + colorAt(x + place.first, y + place.second) * float(weight);
          return mean;
        },
        4e-3f);
  }
}

TEST(DiscBlurs, WideOnesAreUniformWithinTheirRadius) {
  constexpr double kRadius = 50, kLight = 4000;
  // Four pixels of 1000 make 4000 in total. Spread over a disc of radius 50, that is about 0.51 a
  // pixel.
  const auto light = picture(2, 2, [](int, int) { return vec4{1, 1, 1, 1} * float(kLight / 4); });
  const Picture p =
      rendered(light->imageByApplyingFilter("VLDiscBlur", {{"inputRadius", kRadius}}), {-70, -70, 142, 142});
  // The light's centre is the corner (1, 1), which is 0.5 in pixel indices. A band of 10 pixels on
  // both sides of the rim is left out, as the falloff there isn't specified.
  for (int y = -70; y < 72; y++)
    for (int x = -70; x < 72; x++)
      if (const double d = std::hypot(x - 0.5, y - 0.5); std::fabs(d - kRadius) > 10)
        ASSERT_NEAR(p.at(x, y).x, d < kRadius ? kLight / (M_PI * kRadius * kRadius) : 0, 0.015) << x << " " << y;
  for (const double radius : {8, 20, 70})
    expectFlatStaysFlat("VLBokehBlur", {{"inputRadius", radius}, {"inputRingAmount", 1}});
}

TEST(DiscBlurs, FollowChangesOfTheRadius) {
  // Reuses one filter, so a result kept from an earlier radius would show. A point grows by the
  // radius on both sides: 1 + 2 * 1 = 3, then 5. The default radius must add at least 8 a side.
  const auto filter = VLFilter::filterWithName("VLDiscBlur", {{"inputImage", pointOfLight()}, {"inputRadius", 1}});
  EXPECT_EQ(filter->outputImage()->extent().width, 3);
  filter->setValue(2, "inputRadius");
  EXPECT_EQ(filter->outputImage()->extent().width, 5);
  filter->setDefaults();
  filter->setValue(pointOfLight(), "inputImage");
  EXPECT_GE(filter->outputImage()->extent().width, 17);
}

TEST(RingBlur, IsTheAverageOfPointsOnACircle) {
  // The count loses its fraction, is rounded up to a multiple of 8 and kept within 8 to 32. So 8.9
  // stays 8, but 9 becomes 16.
  for (const auto [asked, count] : {std::pair(-3.0, 8), {8.9, 8}, {9, 16}, {24, 24}, {1e20, 32}}) {
    SCOPED_TRACE(asked);
    const auto image = filtered("VLRingBlur", {{"inputRadius", 10}, {"inputPointCount", asked}});
    EXPECT_EQ(image->extent(), LXRectMake(-10, -10, kWidth + 20, kHeight + 20));
    expectPicture(image, kRect, [count](int x, int y) {
      vec4 mean{};
      for (int k = 0; k < count; k++) {
        // The points start half a step from the x axis: with 8 points, at 22.5 degrees.
        const double angle = (2 * k + 1) * M_PI / count;
        mean = mean + between(colorAt, x + 0.5 + 10 * std::cos(angle), y + 0.5 + 10 * std::sin(angle)) / float(count);
      }
      return mean;
    });
  }
}

TEST(DiscBlurs, ReturnTheInputForTinyRadii) {
  const auto image = pointOfLight();
  for (const auto [name, least] : {std::pair("VLDiscBlur", 0.0001), {"VLBokehBlur", 0.0001}, {"VLRingBlur", 0.5}}) {
    EXPECT_EQ(VLFilter::filterWithName(name)->outputImage(), VLImage::emptyImage());
    // NaN fails every ordered comparison, so it must be covered apart from small and negative
    // radii.
    for (const double radius : {least, -1.0, double(NAN)})
      EXPECT_EQ(image->imageByApplyingFilter(name, {{"inputRadius", radius}}), image) << name;
  }
}

}  // namespace
}  // namespace VL
