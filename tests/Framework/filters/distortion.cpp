// Distortions, compared with their formulas in doubles and complex numbers.
#include <numbers>

#include "support/log-capture.h"
#include "warps.h"

namespace VL::warps {
namespace {

// Checks distortions by writing each as a function from an output position to the position it
// reads, with complex numbers as points. The helpers radial, circle and turned build such
// functions and their inputs, and expectWarp compares them with the filter's result. Lenses go
// through expectLens instead, which also mixes in uncovered and reflected parts. The last tests
// cover settings that must return the input or no image, and the sizes of extents.
constexpr double kPi = std::numbers::pi;
constexpr Place kCenter{31.5, 48.5};  // the middle of a pixel, where formulas divide by 0

// The smoothstep polynomial, held at 0 for t below 0. There is no limit above 1; callers pass 1
// minus a relative distance, which never exceeds 1.
double smooth(double t) { return t > 0 ? t * t * (3 - 2 * t) : 0; }
// Moves positions along their ray from the centre. For a distance, f returns the distance to read at.
std::function<Place(Place)> radial(const std::function<double(double)>& f) {
  // At the centre the ray has no direction and the division would be 0 / 0, so the position stays.
  return [=](Place p) { return p == kCenter ? p : kCenter + (p - kCenter) * (f(abs(p - kCenter)) / abs(p - kCenter)); };
}
// Inputs for filters with a centre and radius, plus one more value if a key is given.
Ref<BWDictionary> circle(double radius, const char* key = nullptr, double value = 0) {
  Ref<BWDictionary> inputs{{"inputCenter", vector(kCenter)}, {"inputRadius", radius}};
  if (key) inputs->set(key, value);
  return inputs;
}

TEST(Distortions, Bumps) {
  // At half the radius smooth gives 0.5, so a scale of 0.5 reads at 0.75 of the distance. With 2.5
  // the factor is negative near the centre and the position crosses to the other side.
  for (const double s : {0.5, -1.0, 2.5, -4.0}) {
    expectWarp({"VLBumpDistortion", circle(60, "inputScale", s),
                radial([=](double d) { return d * (1 - s * smooth(1 - d / 60)); })});
    const auto inputs = circle(12, "inputScale", s);
    inputs->set("inputAngle", 0.4);
    expectWarp({"VLBumpDistortionLinear", inputs,
                [=](Place p) {
                  // Turning by -0.4 lays the bump's axis along the real axis, so that just the
                  // imaginary part needs scaling. The result is turned back at the end. Here a
                  // scale of 1 changes nothing, whereas for the round bump it is 0.
                  const Place q = (p - kCenter) * std::polar(1.0, -0.4);
                  const double across = q.imag() * (1 + (s - 1) * smooth(1 - std::abs(q.imag()) / 12));
                  return kCenter + Place(q.real(), across) * std::polar(1.0, 0.4);
                },
                withinExtent});
  }
}

TEST(Distortions, Pinch) {
  for (const double asked : {0.5, 0.9995, 1.0, 1.4, 2.0, -2.0}) {
    // Scales from 1.9 to 2 act like 1.9.
    const double s = std::min(asked, 1.9);
    // Both branches give 40 at d = 40, so the rim has no jump. For a scale of 0.5 and d = 10, the
    // root is 20 and the position read is at 15. At a scale of 1 the outer branch equals the root
    // too: d = 160 gives 80 either way.
    expectWarp({"VLPinchDistortion", circle(40, "inputScale", asked), radial([=](double d) {
                  return s >= 1 && d > 40 ? 40 * std::pow(d / 40, 1 - s / 2) : std::lerp(d, std::sqrt(40 * d), s);
                })});
  }
  EXPECT_EQ(places()->imageByApplyingFilter("VLPinchDistortion", circle(0.5))->extent(), (LXRect{-72, -29, 241, 181}));
  // With a radius this small, the positions read are so close to the centre that the picture takes
  // a single colour.
  expectWarp({"VLPinchDistortion", circle(0.5, "inputScale", 1.5), [](Place) { return kCenter; }});
  const LogCapture log;
  // Unlike 2, which is limited to 1.9, a scale of 2.5 gives no image and a message.
  EXPECT_FALSE(places()->imageByApplyingFilter("VLPinchDistortion", {{"inputScale", 2.5}}));
  EXPECT_TRUE(log.has("Invalid scale 2.5 in VLPinchDistortion, must be less than 2"));
}

TEST(Distortions, Hole) {
  // The rim at 25 reads the centre, and d = 50 reads at 37.5. The second function fades the result
  // in over one pixel, from nothing at 25 to full strength at 26.
  expectWarp({"VLHoleDistortion", circle(25), radial([](double d) { return std::max(d - 625 / d, 0.0); }),
              [](Place p) { return vec4{1, 1, 1, 1} * float(std::clamp(abs(p - kCenter) - 25, 0.0, 1.0)); }});
}

// If a circle is large, the region of interest only covers the part that is needed.
TEST(Distortions, TwirlAndVortex) {
  // Turns positions inside the circle by an angle that depends on t, which falls from 1 at the
  // centre to 0 at the rim, and on the distance d. The centre is left alone because the vortex
  // divides by d.
  const auto turned = [](double radius, const std::function<double(double t, double d)>& angle) {
    return [=](Place p) {
      const double d = abs(p - kCenter);
      return d == 0 || d >= radius ? p : kCenter + (p - kCenter) * std::polar(1.0, -angle(1 - d / radius, d));
    };
  };
  // A negative radius must act like its absolute value. 600 makes the circle larger than the
  // picture.
  for (const double radius : {70, -70, 600}) {
    expectWarp({"VLTwirlDistortion", circle(radius, "inputAngle", 9),
                turned(std::abs(radius), [](double t, double) { return 9 * smooth(t); })});
    expectWarp({"VLVortexDistortion", circle(radius, "inputAngle", -60),
                turned(std::abs(radius), [](double t, double d) { return -60 * t * t / d; })});
  }
  // A small part of a large twirl needs a small region of interest. For a huge part, the answer must come at once.
  const auto large = picture(2000, 2000, testColor);
  const auto twirl = large->imageByApplyingFilter("VLTwirlDistortion", circle(1500));
  EXPECT_LT(twirl->regionOfInterestForImage(large, {1000, 800, 10, 10}).width, 100);
  const auto endless = large->imageByApplyingFilter("VLSimpleTile");
  // The circle spans y from -1451.5 to 1548.5. Rounded outwards, these are 3001 rows, however wide
  // the request is.
  EXPECT_EQ(endless->imageByApplyingFilter("VLTwirlDistortion", circle(1500))
                ->regionOfInterestForImage(endless, {0, 0, 1e15, 10})
                .height,
            3001);
}

TEST(Distortions, CircleSplashLightTunnelAndCircularWrap) {
  // Outside the circle, the colour of the rim is repeated along the ray.
  const auto toRim = radial([](double d) { return std::min(d, 30.0); });
  expectWarp({"VLCircleSplashDistortion", circle(30), toRim});
  for (const double rotation : {0.0, 5.0})
    expectWarp({"VLLightTunnel", circle(30, "inputRotation", rotation), [=](Place p) {
                  // The turn grows with the logarithm of the distance and is 0 up to the rim, so
                  // there is no break. At e times the radius, a rotation of 5 turns by 5 / (2 pi),
                  // about 0.8. Without rotation the result is that of the circle splash.
                  const double angle = std::log(std::max(abs(p - kCenter) / 30, 1.0)) * rotation / (2 * kPi);
                  return kCenter + (toRim(p) - kCenter) * std::polar(1.0, angle);
                }});
  // Counted back from the last column, which is on top if the image is longer than the circumference.
  for (const double radius : {45, 12})
    expectWarp({"VLCircularWrap", circle(radius, "inputAngle", 2), [=](Place p) {
                  // The first column lies at angle 2 and the last one 119 pixels of arc before it.
                  // Adding 8 pi keeps the dividend positive, since fmod would otherwise return a
                  // negative remainder. A radius of 12 has a circumference of 75, so the image
                  // overlaps itself; at 45 it is 283 and a gap remains.
                  const double last = 2 - 119 / radius, back = std::fmod(arg(p - kCenter) - last + 8 * kPi, 2 * kPi);
                  // An angle equal to last reads column centre 99.5, and a full 119 pixels back
                  // lead to -19.5. The distance selects the row, with the circle itself on row
                  // centre 10.5.
                  return Place(99.5 - back * radius, 10.5 + abs(p - kCenter) - radius);
                }});
}

TEST(Distortions, CircularWrapClosesWithoutASeam) {
  const auto white = VLImage::whiteImage()->imageByCroppingToRect({7, 5, 200, 20});
  // Circumferences just below, at and above the strip's 200 pixels. The area lies to the right of
  // the centre across angle 0, at distances inside the ring, and must be solid white without a
  // thin line.
  for (const double around : {199.2, 200.0, 200.8})
    expectPicture(white->imageByApplyingFilter("VLCircularWrap", circle(around / (2 * kPi))),
                  {std::floor(kCenter.real()) + 36, std::floor(kCenter.imag()) - 5, 10, 10},
                  [](int, int) { return vec4{1, 1, 1, 1}; });
}

TEST(Distortions, Droste) {
  const Place middle{40.5, 50.5};
  const double scale = 40.5 / 9.7;  // the inset is 24.6 x 19.4, and meets the image's lower edge first
  const struct {
    double strands, period, rotation, zoom;
  } cases[] = {{1, 0, 0, 1}, {1, 1, 0.7, 2}, {3, -2, 0, 0.5}};
  // The strands and periodicity are passed with fractions to check that they are rounded: 2.5 to
  // 3, 1.4 to 1 and -1.6 to -2.
  for (const auto& c : cases)
    expectWarp({"VLDroste",
                {{"inputInsetPoint0", vector(middle + Place(12.3, -9.7))},
                 {"inputInsetPoint1", vector(middle - Place(12.3, -9.7))},
                 {"inputStrands", c.strands - 0.5},
                 {"inputPeriodicity", c.period + 0.4},
                 {"inputRotation", c.rotation},
                 {"inputZoom", c.zoom}},
                [=](Place p) {
                  // A full turn adds 2 pi i to the logarithm. Multiplied by the imaginary part,
                  // this changes the size by scale to the power of -period, a whole number of
                  // insets, so the spiral meets itself without a seam.
                  const Place power{c.strands, c.period * std::log(scale) / (2 * kPi)};
                  // The logarithm of 0 is infinite, so the middle uses a tiny offset.
                  const Place z = exp((log(p == middle ? 1e-6 : p - middle) + Place(0, c.rotation)) * power) / c.zoom;
                  // Size relative to the inset's half extents, which is 1 on its border.
                  const double insets = std::max(std::abs(z.real()) / 12.3, std::abs(z.imag()) / 9.7);
                  // Divides by the scale until the relative size lies from 1 up to the scale,
                  // between the inset and the outer picture. For 20, the logarithm to base 4.175
                  // is 2.1, so the position is divided by 4.175 squared and ends at about 1.15.
                  return clamped(middle + z / std::pow(scale, std::floor(std::log(insets) / std::log(scale))));
                }});
}

// Traces a ray. It meets a glass rod at a distance of `way` from the axis, is refracted by Snell's law, and hits the
// image.
void expectLens(const char* name, const Ref<BWDictionary>& inputs, double radius, double reach,
                const std::function<Place(Place)>& fromAxis) {
  const double index = (*inputs)["inputRefraction"]->doubleValue();
  // The sine of the angle is the relative distance from the axis. It is limited to 1 because asin
  // has no value beyond that, outside the glass.
  const auto incidence = [=](Place p) { return std::asin(std::min(abs(fromAxis(p)) / radius, 1.0)); };
  // Where a refracted ray ends. Outside the glass, on the axis and under total reflection, where
  // asin gives NaN, the position is returned unchanged.
  const auto source = [=](Place p) {
    const Place way = fromAxis(p);
    const double in = incidence(p), out = std::asin(std::sin(in) / index);
    if (abs(way) == 0 || abs(way) >= radius || std::isnan(out)) return p;
    // Moves towards the axis if the index is above 1, and away from it below 1, as the tangent is
    // then negative. Half a radius from the axis, the ray enters at 30 degrees; an index of 1.7
    // bends it to 17.1, which moves it by 9.8 pixels for a radius of 15.
    const Place travel = -way / abs(way) * std::tan(in - out) * radius * (2 + std::cos(in));
    return p + Place(std::clamp(travel.real(), -reach, reach), std::clamp(travel.imag(), -reach, reach));
  };
  SCOPED_TRACE(name + inputs->description());
  const auto input = places(), output = input->imageByApplyingFilter(name, inputs);
  expectPicture(
      output, kExtent,
      [&](int x, int y) {
        const Place p{x + 0.5, y + 0.5};
        // The glass covers a pixel in part within the last pixel before its rim, so the edge is
        // smooth.
        const float glass = float(std::clamp(radius - abs(fromAxis(p)), 0.0, 1.0));
        // The covered part turns transparent under total reflection. Source alone can't show this,
        // since it returns the position itself there.
        return colorAt(p) * (1 - glass) + (std::sin(incidence(p)) > index ? vec4{} : colorAt(source(p)) * glass);
      },
      5e-3f);
  expectRegionsToHold({name, inputs, source}, input, output);
}

TEST(Distortions, Lenses) {
  // Indices below 1 bring total reflection where the relative distance exceeds them: at 0.13, in
  // nearly the entire glass.
  for (const double index : {1.7, 0.77, 0.13}) {
    for (const Place axis : {Place(40, 30), Place(0, 0)})
      expectLens("VLGlassLozenge",
                 {{"inputPoint0", vector(kCenter)},
                  {"inputPoint1", vector(kCenter + axis)},
                  {"inputRadius", 15},
                  {"inputRefraction", index}},
                 15, 30, [=](Place p) {
                   const Place d = p - kCenter;
                   // The real part of the quotient is how far along the segment the nearest point
                   // lies, limited to its ends. Without a length the division would fail, and the
                   // lens is round.
                   return abs(axis) == 0 ? d : d - axis * std::clamp((d / axis).real(), 0.0, 1.0);
                 });
    const auto ring = circle(40, "inputRefraction", index);
    ring->set("inputWidth", 8);
    // The tube is 8 wide and ends at the outer radius of 40, so its own radius is 4 and its axis
    // the circle of radius 36.
    expectLens("VLTorusLensDistortion", ring, 4, 40,
               [](Place p) { return std::polar(1.0, arg(p - kCenter)) * (abs(p - kCenter) - 36); });
  }
}

TEST(Distortions, FollowTheSlopeOfADisplacementMap) {
  // The map has steps from 0 to 1, which move a pixel by all of inputScale. Its values of -1 and 4 are clamped to this
  // range.
  const auto height = [](int x, int y) { return double((x + 100) / 7 % 2) * ((y + 100) / 5 % 2); };
  // Only the first channel has steps, so reading another one would move nothing. The values 0 and
  // 1 become -1 and 4.
  const auto relief = [&](int width, int rows, int x0, int y0) {
    return picture(width, rows, [=](int x, int y) { return vec4{float(height(x, y) * 5 - 1), 0.3f, 0, 1}; })
        ->imageByApplyingTransform(LXAffineTransformMakeTranslation(x0, y0));
  };
  for (const double scale : {17, -17})
    expectWarp({"VLDisplacementDistortion",
                {{"inputDisplacementImage", relief(140, 110, -30, 0)}, {"inputScale", scale}},
                [=](Place p) {
                  const int x = int(std::floor(p.real())) + 30, y = int(std::floor(p.imag()));
                  // The horizontal slope looks at the next column, the vertical one at the row
                  // below. The glass texture further down uses the row above instead.
                  return p + scale * Place(height(x + 1, y) - height(x, y), height(x, y - 1) - height(x, y));
                },
                withinExtent});

  const auto level = [](LXRect e) {
    return picture(int(e.width), int(e.height), [](int, int) { return vec4{1, 1, 1, 1}; })
        ->imageByApplyingTransform(LXAffineTransformMakeTranslation(e.x, e.y));
  };
  // A map that ends with the image has no step there. A smaller one has, because the area around it counts as 0.
  for (const LXRect& e : {kExtent, LXRect{20, 30, 30, 40}})
    expectWarp({"VLDisplacementDistortion",
                {{"inputDisplacementImage", level(e)}, {"inputScale", 17}},
                [=](Place p) {
                  const auto at = [&](Place q) {
                    return double(LXRectEqualToRect(e, kExtent) || LXRectContainsPoint(e, {q.real(), q.imag()}));
                  };
                  // In the small map, column 49 is the last inside, so its slope is 0 - 1 and the
                  // position moves by -17. Column 19 just before the map moves by +17.
                  return p + 17.0 * Place(at(p + 1.0) - at(p), at(p - Place(0, 1)) - at(p));
                },
                withinExtent});

  // The texture may lie anywhere. It repeats after its width minus one pixel.
  const auto texture = relief(33, 33, 500, -200);
  const Ref<BWDictionary> glass{{"inputTexture", texture}, {"inputCenter", vector(kCenter)}, {"inputScale", 17}};
  expectWarp({"VLGlassDistortion", glass,
              [=](Place p) {
                const auto at = [&](Place q) {
                  // The texture's corner pixel lies at the centre. Adding 320, ten periods of 32,
                  // keeps the operands positive, as % would return negative remainders.
                  return height(int((q - kCenter).real() + 320) % 32, int((q - kCenter).imag() + 320) % 32);
                };
                return p + 17.0 * Place(at(p + 1.0) - at(p), at(p + Place(0, 1)) - at(p));
              },
              withinExtent});
  // Includes the neighbouring pixels, which bilinear sampling may read.
  EXPECT_EQ(
      places()->imageByApplyingFilter("VLGlassDistortion", glass)->regionOfInterestForImage(texture, {36, 40, 5, 20}),
      (LXRect{504, -200, 8, 33}));
}

TEST(Distortions, ReturnTheInputIfTheyChangeNothing) {
  const auto image = places();
  const auto inset = [](Place p0, Place p1) {
    return Ref<BWDictionary>{{"inputInsetPoint0", vector(p0)}, {"inputInsetPoint1", vector(p1)}};
  };
  // Some values are 0.0005 from where a filter does nothing, which is 0 or, for the linear bump
  // and refraction, 1. Others have no usable circle, inset or texture. A texture one pixel wide
  // would have a period of 0.
  const std::pair<const char*, Ref<BWDictionary>> cases[] = {
      {"VLBumpDistortion", {{"inputScale", 0.0005}}},
      {"VLBumpDistortion", {{"inputRadius", -5}}},
      {"VLBumpDistortionLinear", {{"inputScale", 1.0005}}},
      {"VLPinchDistortion", {{"inputScale", -0.0005}}},
      {"VLHoleDistortion", {{"inputRadius", 0.1}}},
      {"VLTwirlDistortion", {{"inputAngle", 0.0005}}},
      {"VLVortexDistortion", {{"inputRadius", 0.0005}}},
      {"VLLightTunnel", {{"inputRadius", 0}}},
      {"VLCircleSplashDistortion", {{"inputRadius", -1}}},
      {"VLCircularWrap", {{"inputRadius", 0}}},
      {"VLDroste", inset({30, 30}, {30, 60})},
      {"VLDroste", inset({-20, 10}, {100, 100})},
      {"VLDroste", inset({200, 200}, {400, 400})},
      {"VLGlassLozenge", {{"inputRefraction", 1.0005}}},
      {"VLTorusLensDistortion", {{"inputWidth", 0.0005}}},
      {"VLDisplacementDistortion", nullptr},
      {"VLGlassDistortion", nullptr},
      {"VLGlassDistortion", {{"inputTexture", image}, {"inputScale", -5}}},
      {"VLGlassDistortion", {{"inputTexture", VLImage::redImage()}}},
      {"VLGlassDistortion", {{"inputTexture", testPicture(1, 9)}}},
  };
  for (const auto& [name, inputs] : cases)
    EXPECT_EQ(image->imageByApplyingFilter(name, inputs), image) << name << " " << inputs->description();
  // Both need a finite image, so an endless colour gives none.
  for (const char* name : {"VLDroste", "VLCircularWrap"})
    EXPECT_FALSE(VLImage::redImage()->imageByApplyingFilter(name)) << name;
}

TEST(Distortions, HaveNoLargerExtentsThanTheyNeed) {
  const auto at = [](Place center, double radius) {
    return Ref<BWDictionary>{{"inputCenter", vector(center)}, {"inputRadius", radius}};
  };
  // The hole grows 100 to 101, since d - 100 / d = 100 at d = 100.99. The twirl's circle misses
  // its image and adds nothing, but the vortex includes it. Strips of 100 and 400 pixels cover one
  // and four radians at this radius, so neither closes the circle.
  const struct {
    const char* name;
    Ref<BWDictionary> inputs;
    LXRect from, extent;
  } cases[] = {
      {"VLHoleDistortion", at(0, 10), {-100, -100, 200, 200}, {-101, -101, 202, 202}},
      {"VLPinchDistortion", at(0, 100), {-100, -100, 200, 200}, {-112, -112, 224, 224}},
      {"VLTwirlDistortion", at(500, 10), {0, 0, 100, 50}, {0, 0, 100, 50}},
      {"VLVortexDistortion", at(500, 10), {0, 0, 100, 50}, {0, -10, 510, 60}},
      {"VLCircularWrap", at(0, 100), {0, 0, 100, 50}, {54, -125, 95, 125}},
      {"VLCircularWrap", at(0, 100), {0, 0, 400, 50}, {-149, -149, 298, 261}},
  };
  // Endless colour in all directions, so the crop has precisely the extent asked for, even with
  // negative origins.
  const auto plane = testPicture()->imageByClampingToExtent();
  for (const auto& c : cases)
    EXPECT_EQ(plane->imageByCroppingToRect(c.from)->imageByApplyingFilter(c.name, c.inputs)->extent(), c.extent)
        << c.name;
}

}  // namespace
}  // namespace VL::warps
