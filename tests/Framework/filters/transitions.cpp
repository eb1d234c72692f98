// Transitions: how they begin and end, what they show in between, and their regions of interest.
#include <numbers>
#include <random>

#include "Basework/Null.h"
#include "generated.h"

namespace VL::generated {
namespace {

using std::numbers::pi;

constexpr int kWidth = 90, kHeight = 60;
// kAround has 12 more pixels on each side, to show whether a transition draws outside its frame.
constexpr LXRect kFrame{0, 0, kWidth, kHeight}, kAround{-12, -12, kWidth + 24, kHeight + 24};

// Smooth, so that a small offset changes the colour only a little. Transparent outside.
Colors slopes(float blue, int width = kWidth, int height = kHeight) {
  return [=](int x, int y) {
    if (x < 0 || y < 0 || x >= width || y >= height) return vec4{};
    // Red and green tell which position a colour was read from, and blue tells which image: 0 for
    // the source, 1 for the target, and 0.5 for the back of a page.
    return vec4{float(x) / float(width), float(y) / float(height), blue, 1};
  };
}
const Colors sourceAt = slopes(0), targetAt = slopes(1), backAt = slopes(0.5f);
// Transparent in its middle.
vec4 glossAt(int x, int y) {
  // Positions outside repeat the edge pixels, as the formulas below read up to the very border.
  x = std::clamp(x, 0, 20), y = std::clamp(y, 0, 20);
  // Alpha is 0 at (10, 10) and 0.5 in the corners. The colours are multiplied by it.
  const float a = float(std::abs(x - 10) + std::abs(y - 10)) / 40;
  return vec4{float(x) / 20, float(y) / 20, 1, 1} * a;
}
// Lies far from the frame, so a filter that ignores the shading image's origin would find nothing
// there.
Ref<VLImage> gloss() { return picture(21, 21, glossAt)->imageByApplyingTransform({1, 0, 0, 1, 300, -40}); }

vec4 mixed(vec4 a, vec4 b, double k) { return a * float(1 - k) + b * float(k); }
// Expects colours that are multiplied by their alpha, as all colours here are.
vec4 over(vec4 upper, vec4 lower) { return upper + lower * (1 - upper.w); }
// Changes the brightness but not the alpha.
vec4 shaded(vec4 c, double k) { return {float(c.x * k), float(c.y * k), float(c.z * k), c.w}; }

// Applies a transition to the frame, with all images that it needs.
Ref<VLImage> transition(const char* name, double time, const Ref<BWDictionary>& inputs = nullptr) {
  const auto filter = VLFilter::filterWithName(name, {{"inputTime", time}});
  const Ref<BWDictionary> usual = {{"inputImage", picture(kWidth, kHeight, sourceAt)},
                                   {"inputTargetImage", picture(kWidth, kHeight, targetAt)},
                                   {"inputMaskImage", picture(kWidth, kHeight, sourceAt)},
                                   {"inputShadingImage", gloss()},
                                   {"inputExtent", VLVector::box(kFrame)},
                                   {"inputCenter", vec(30.5, 20.5)}};
  // Sets only the inputs that this filter has, so one set of images serves all transitions.
  for (const auto& key : filter->inputKeys())
    if (const auto value = (*usual)[key]) filter->setValue(value, key);
  // The caller's inputs come last and replace the usual ones. A BWNull stands for an input without
  // a value, which takes away one of the usual images.
  for (const auto& [key, value] : *inputs) filter->setValue(as<BWNull>(value) ? nullptr : value, key);
  return filter->outputImage();
}

TEST(Transitions, GoFromTheSourceToTheTarget) {
  const struct {
    const char* name;
    Ref<BWDictionary> inputs = nullptr;
  } cases[] = {
      {"VLDissolveTransition"},
      {"VLDisintegrateWithMaskTransition"},
      {"VLSwipeTransition", {{"inputAngle", -2}, {"inputOpacity", 1}}},
      {"VLCopyMachineTransition", {{"inputAngle", 4}}},
      {"VLBarsSwipeTransition"},
      {"VLBarsSwipeTransition", {{"inputAngle", 0}, {"inputWidth", 7}}},
      {"VLBarsSwipeTransition", {{"inputAngle", 0.7}, {"inputWidth", 7}}},
      {"VLBarsSwipeTransition", {{"inputAngle", 2}, {"inputWidth", 7}}},
      {"VLBarsSwipeTransition", {{"inputAngle", 4}, {"inputWidth", 7}}},
      {"VLBarsSwipeTransition", {{"inputAngle", 5.5}, {"inputWidth", 300}}},
      {"VLModTransition", {{"inputRadius", 20}}},
      {"VLRippleTransition"},
      {"VLFlashTransition", {{"inputCenter", vec(30, 20)}}},
      {"VLAccordionFoldTransition"},
      {"VLPageCurlTransition", {{"inputAngle", 1}, {"inputRadius", 10}}},
      {"VLPageCurlWithShadowTransition", {{"inputAngle", 1}, {"inputRadius", 10}}},
      {"VLPageCurlWithShadowTransition", {{"inputAngle", 2.5}, {"inputRadius", 60}, {"inputShadowSize", 1}}},
  };
  for (const auto& [name, inputs] : cases) {
    SCOPED_TRACE(name + inputs->description());
    // A time slightly below 0 must look like the start.
    for (const double time : {-1e-6, 0.0}) expectPicture(transition(name, time, inputs), kFrame, sourceAt);
    expectPicture(transition(name, 1, inputs), kFrame, targetAt);
  }
}

// Videos must not jump when a transition begins or ends. The images have fine details, colours beyond white and outside
// the gamut, an odd width, and all levels of alpha.
TEST(Transitions, BeginAndEndWithoutAJump) {
  constexpr int width = kWidth - 1;
  // The level c is 0, 0.5, 1 or 1.5, so the colours go from -0.25 to 1.5. Seeds 0 and 2 are two
  // levels apart, so source and target differ by 1 in each channel of each opaque pixel. If
  // veiled, alpha runs through all twentieths from 0 to 1.
  const auto speckled = [](int seed, bool veiled) -> Colors {
    return [=](int x, int y) {
      const float c = (x * 7 + y * 5 + seed) % 4 / 2.0f, alpha = veiled ? (x + y) % 21 / 20.0f : 1;
      return vec4{c - 0.25f, c, 1.25f - c, 1} * alpha;
    };
  };
  for (const std::string_view name :
       {"VLDissolveTransition", "VLDisintegrateWithMaskTransition", "VLSwipeTransition", "VLCopyMachineTransition",
        "VLBarsSwipeTransition", "VLModTransition", "VLRippleTransition", "VLFlashTransition",
        "VLAccordionFoldTransition", "VLPageCurlTransition", "VLPageCurlWithShadowTransition"}) {
    for (const bool veiled : {false, true}) {
      SCOPED_TRACE(bwFormat("%s%s", veiled ? "veiled, " : "", std::string(name)));
      const Colors from = speckled(0, veiled), to = speckled(2, veiled);
      const Ref<BWDictionary> inputs = {{"inputImage", picture(width, kHeight, from)},
                                        {"inputTargetImage", picture(width, kHeight, to)}};
      if (name == "VLFlashTransition") inputs->set("inputCenter", vec(-50, -50));  // else its first spark shows
      // These transitions move the source as a layer above the target, so the target shows through
      // a veiled source from the start. The others begin with the source alone.
      const bool liesOnTarget = name == "VLBarsSwipeTransition" || name.starts_with("VLPageCurl");
      // data() ends with a zero here only because each name views a whole literal.
      expectPicture(transition(name.data(), 1e-6, inputs), {0, 0, width, kHeight},
                    [&](int x, int y) { return liesOnTarget ? over(from(x, y), to(x, y)) : from(x, y); });
      expectPicture(transition(name.data(), 1 - 1e-6, inputs), {0, 0, width, kHeight}, to);
    }
  }
}

// The target shows around a title, and beside a small image.
TEST(Transitions, PagesAndBarsLieOnTheTarget) {
  const auto title = VLImage::yellowImage()->imageByCroppingToRect({30, 20, 30, 20});
  // Has the size of the frame, but is transparent around the title. The title alone ends at its
  // own edges.
  const auto page = title->imageByCompositingOverImage(VLImage::clearImage()->imageByCroppingToRect(kFrame));
  for (const char* name : {"VLPageCurlTransition", "VLPageCurlWithShadowTransition", "VLBarsSwipeTransition"})
    for (const double time : {0.0, 0.1, 0.5, 0.75})
      for (const auto& source : {page, title}) {
        const auto image = transition(name, time, {{"inputImage", source}, {"inputAngle", pi / 2}});
        // This pixel lies in the title's corner. It may show the title or the target, but must be
        // opaque at all times.
        EXPECT_NEAR(rendered(image, {31, 21, 1, 1}).at(31, 21).w, 1, 1e-3) << name << " " << time;
        if (source == page) EXPECT_NEAR(rendered(image, {75, 50, 1, 1}).at(75, 50).w, 1, 1e-3) << name << " " << time;
      }
  const auto large = picture(kWidth + 40, kHeight + 30, targetAt);
  // Unlike the transitions in HaveTheExtentOfBothImagesFromTheStart, this one doesn't grow with a
  // larger target.
  EXPECT_EQ(transition("VLBarsSwipeTransition", 0.3, {{"inputTargetImage", large}})->extent(), kFrame);
}

// Parts of the page outside the transition's extent are rolled up after time 1.
TEST(PageCurl, ContinuesAfterTime1) {
  const auto wide = picture(600, 40, [](int, int) { return vec4{1, 0, 0, 1}; });
  for (const char* name : {"VLPageCurlTransition", "VLPageCurlWithShadowTransition"}) {
    // The target ends at x = 90, so farther right alpha is 1 only where the page still lies.
    const auto at = [&](double time, int x) {
      const auto image =
          transition(name, time, {{"inputImage", wide}, {"inputExtent", VLVector::box({0, 0, 300, 40})}});
      return rendered(image, {double(x), 20, 1, 1}).at(x, 20).w;
    };
    // At time 1.2 the roll has passed x = 370, but not yet 590, although the transition's extent
    // ends at 300. By time 3 the whole page is gone.
    EXPECT_NEAR(at(1.2, 590), 1, 1e-3) << name;
    EXPECT_NEAR(at(1.2, 370), 0, 1e-3) << name;
    EXPECT_NEAR(at(3, 590), 0, 1e-3) << name;
  }
}

TEST(BarsSwipe, CrossesTheImagesAtAnyOrigin) {
  const auto at = [](const Ref<VLImage>& image, double x, double y) {
    return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, y));
  };
  const auto source = picture(kWidth, kHeight, sourceAt), target = picture(kWidth, kHeight, targetAt);
  for (const double angle : {pi, 0.7, -0.7, 2.0, 9.0, -20.0}) {
    SCOPED_TRACE(angle);
    const Ref<BWDictionary> turned = {{"inputAngle", angle}};
    const auto swiped = [&](double time, const Ref<VLImage>& from, const Ref<VLImage>& to) {
      // Without the copy, the images of one call would stay in the dictionary for the next.
      const auto inputs = as<BWDictionary>(turned->copy());
      inputs->set("inputImage", from), inputs->set("inputTargetImage", to);
      return transition("VLBarsSwipeTransition", time, inputs);
    };
    const Picture half = rendered(swiped(0.5, source, target), kFrame);
    // Moving both images by the same distance must move the result with them and change nothing
    // else, so the picture at the origin serves as the expected one.
    expectPicture(
        swiped(0.5, at(source, 400, 300), at(target, 400, 300)), {400, 300, kWidth, kHeight},
        [&](int x, int y) { return half.at(x - 400, y - 300); }, 6e-3f);
    expectPicture(swiped(1, at(source, 400, 300), at(target, 400, 300)), {400, 300, kWidth, kHeight},
                  [&](int x, int y) { return targetAt(x - 400, y - 300); });
    // A plain colour is infinite, but doesn't make the transition longer.
    const auto plain = VLImage::imageWithColor(orange());
    // The infinite colour must give the same picture as the same colour cut to the frame, whether
    // it is the source or the target.
    const Picture toPlain = rendered(swiped(0.5, source, plain->imageByCroppingToRect(kFrame)), kFrame),
                  fromPlain = rendered(swiped(0.5, plain->imageByCroppingToRect(kFrame), target), kFrame);
    EXPECT_EQ(differences(rendered(swiped(0.5, source, plain), kFrame), toPlain).first, "");
    EXPECT_EQ(differences(rendered(swiped(0.5, plain, target), kFrame), fromPlain).first, "");
  }
}

TEST(Transitions, HaveTheExtentOfBothImagesFromTheStart) {
  // Larger than the source on two sides. Already at time 0, when none of the target shows, the
  // extent must include it.
  const auto larger = picture(kWidth + 20, kHeight + 10, targetAt);
  for (const char* name : {"VLSwipeTransition", "VLCopyMachineTransition", "VLModTransition", "VLRippleTransition",
                           "VLFlashTransition", "VLPageCurlTransition"})
    EXPECT_EQ(transition(name, 0, {{"inputTargetImage", larger}})->extent(), larger->extent()) << name;
}

TEST(Transitions, WorkWithASingleImageWherePossible) {
  const Ref<BWDictionary> noSource = {{"inputImage", BWNull::null()}},
                          noTarget = {{"inputTargetImage", BWNull::null()}};
  // A missing image counts as transparent, so at time 0.25 the source keeps three quarters of its
  // colour and alpha.
  expectPicture(transition("VLDissolveTransition", 0.25, noTarget), kAround,
                [](int x, int y) { return sourceAt(x, y) * 0.75f; });
  expectPicture(transition("VLDissolveTransition", 0.25, noSource), kAround,
                [](int x, int y) { return targetAt(x, y) * 0.25f; });
  expectPicture(transition("VLBarsSwipeTransition", 0, noSource), kAround, targetAt);
  for (const char* name : {"VLBarsSwipeTransition", "VLPageCurlTransition", "VLPageCurlWithShadowTransition"})
    expectPicture(transition(name, 0, noTarget), kFrame, sourceAt);
  // These need both images: the condition fails if either call returns an image.
  for (const char* name : {"VLDisintegrateWithMaskTransition", "VLSwipeTransition", "VLCopyMachineTransition",
                           "VLModTransition", "VLRippleTransition", "VLFlashTransition", "VLAccordionFoldTransition"})
    EXPECT_FALSE(transition(name, 0, noSource) || transition(name, 0, noTarget)) << name;
  // A page curl does without a target, as shown above, but not without a page.
  EXPECT_FALSE(transition("VLPageCurlTransition", 0, noSource) ||
               transition("VLPageCurlWithShadowTransition", 0, noSource));
}

TEST(Transitions, InfiniteImagesAreCroppedToTheExtent) {
  const auto tint = VLImage::imageWithColor(orange());
  const struct {
    const char *name, *key;
  } cases[] = {{"VLPageCurlTransition", "inputImage"},
               {"VLPageCurlTransition", "inputShadingImage"},
               {"VLPageCurlWithShadowTransition", "inputImage"},
               {"VLRippleTransition", "inputShadingImage"}};
  for (const auto& [name, key] : cases) {
    SCOPED_TRACE(name + std::string(key));
    // Crops the input by hand, as the transition should do by itself if the input is infinite.
    const Picture cut = rendered(transition(name, 0.6, {{key, tint->imageByCroppingToRect(kFrame)}}), kAround);
    EXPECT_EQ(differences(rendered(transition(name, 0.6, {{key, tint}}), kAround), cut).first, "");
    // An empty extent leaves nothing to crop an infinite image to, so there is no output.
    EXPECT_FALSE(transition(name, 0.6, {{key, tint}, {"inputExtent", VLVector::box(LXRectZero)}}));
  }
  // The folds change from one image's height to the other's, so both must be finite.
  for (const char* key : {"inputImage", "inputTargetImage"})
    EXPECT_FALSE(transition("VLAccordionFoldTransition", 0, {{key, tint}})) << key;
}

// The expected colours of each transition, with its time and settings in the table below.

vec4 disintegration(double x, double y) {
  // The mask is the red of the source, which is x / 90. It reaches the time of 0.4 at x = 36, so
  // the target has appeared to the left of this.
  const auto mask = [&](double dx, double dy) { return between(sourceAt, x + dx, y + dy).x; };
  // The mask's border doesn't count as a slope.
  const double slope =
      std::max(x < 1 ? 0 : std::fabs(mask(-1, 0) - mask(0, 0)), y < 1 ? 0 : std::fabs(mask(0, -1) - mask(0, 0))) +
      0.001;
  // Reads the mask at the pixel minus the shadow offset of (-9, 2). Where the source still lies
  // there, its shadow falls on this pixel, with an edge that is eight times as soft.
  const double shadow = 0.65 * (1 - unit((0.4 - mask(9, -2)) / slope / 8 + 0.4));
  return mixed(shaded(between(sourceAt, x, y), 1.1), shaded(between(targetAt, x, y), 0.85 * (1 - shadow)),
               unit((0.4 - mask(0, 0)) / slope + 0.4));
}

// The band is 20 high, and moves down from above y = 60 to below y = 0. Here it has moved by 32.
vec4 swipe(double x, double y) {
  // The band covers y from 28 to 48. Below it is still the source, and above it the target.
  const double done = unit((y - 28) / 20);
  // The colour is strongest in the middle of the band, at y = 38 with 0.8, and fades to nothing at
  // both sides.
  return mixed(mixed(between(sourceAt, x, y), between(targetAt, x, y), done), kOrange,
               0.8 * (1 - std::fabs(2 * done - 1)));
}

// A bar that is 30 wide, and whose right side is at `front`.
vec4 copier(double x, double y, double front, bool returns) {
  // The distance from the bar's right side, from 0 at `front` to 1 at the left side. On the way
  // back the left side leads, so the profile of the light is reversed.
  const double behind = unit((front - x) / 30), fromLeadingSide = returns ? 1 - behind : behind;
  // The light is brightest, at 1.3, when 17% of the bar has passed. That is 5.1 pixels behind the
  // leading side. From there it falls to 0 over the other 83%.
  const double light = 1.3 * std::min(fromLeadingSide / 0.17, (1 - fromLeadingSide) / 0.83);
  // On the way out, the bar changes the source into the target across its width. On the way back,
  // the target is there already.
  vec4 lit = mixed(between(sourceAt, x, y), between(targetAt, x, y), returns ? 1 : behind) +
             vec4{0.6f, 1, 0.8f, 0} * float(light);
  // The light counts in alpha too, which goes up to 2.3 in the frame.
  lit.w += float(light);
  return lit;
}

// Nine bars slide up, one after the other from the right. The last one needs a time of √6.1 to leave the image.
vec4 bars(double x, double y) {
  // Bars start one unit of time apart, and the rightmost is number 0. The last one moves for √6.1
  // units, or 10 * 6.1 = 61 pixels, which takes it out of the frame. At time 0.4, 4.19 units have
  // passed, so bar 3 has moved by 10 * 1.19² = 14 pixels, and bars 5 to 8 still wait.
  const double moving = std::max(0.4 * (8 + std::sqrt(6.1)) - std::floor((kWidth - x) / 10), 0.0);
  return over(between(sourceAt, x, y - 10 * moving * moving), between(targetAt, x, y));
}

vec4 holes(double x, double y) {
  // With this d, lowerArc(0.5) is exactly 0.5, as a * (a - d) is 1. So the arc and its mirrored
  // copy meet without a step.
  constexpr double a = 1.1737745, d = a - 1 / a;
  const auto lowerArc = [](double r) { return r / (a * (a - 2 * d * r)); };
  // Squeezes the columns around the centre at x = 30.5 within the compression of 40. The upper
  // half is the lower one turned by half a circle around (0.5, 0.5).
  const double r = (x - 30.5) / 40, squeezed = 40 * a * (r < 0.5 ? lowerArc(r) : 1 - lowerArc(1 - r));
  // Gives positions in a grid of cells that are 25 wide, the radius. The grid has made half of its
  // whole turn, as the time is 0.5.
  const LXPoint p =
      LXPointApplyAffineTransform({squeezed / 25, (y - 20.5) / 25}, LXAffineTransformMakeRotation(-(pi / 4 + 2) / 2));
  // The distance to the nearest hole, in halves of a cell: 0 in the middle of a hole, and 1 where
  // two neighbours meet. Adding 0.5 puts the centre of the transition between four holes.
  const double fromHole = 2 * std::hypot(std::remainder(p.x + 0.5, 1), std::remainder(p.y + 0.5, 1));
  // Shows the target inside a hole and the source outside, with a narrow soft edge. At full size,
  // a hole is clear up to 1.473037 * 16.5 / 17 = 1.43, which is more than the √2 to the corner of
  // its cell. So nothing of the source is left between full holes.
  return mixed(between(targetAt, x, y), between(sourceAt, x, y), unit(17 * fromHole / (1.473037 / 2) - 16.5));
}

vec4 ripple(double x, double y) {
  // The lower limit avoids 0 / 0 at the centre, where the direction isn't defined.
  const double dx = x - 30.5, dy = y - 20.5, away = std::max(std::hypot(dx, dy), 1e-9);
  // The ring is 45 wide, in three parts of 15. It starts just inside the centre and ends when its
  // inner side reaches the frame's farthest corner, 71.4 away. At time 0.4 the inner side is at
  // 0.4 * 116.4 - 45 = 1.6.
  const double thirds = (away - (0.4 * (std::hypot(59.5, 39.5) + 45) - 45)) / 15;
  // From the inside out, the value rises to 1, falls to -1 in the middle part, and returns to 0.
  // The three pieces have equal values where they meet.
  const double height = thirds < 1 ? eased(thirds) : thirds < 2 ? 1 - 2 * eased(thirds - 1) : eased(thirds - 2) - 1;
  const double px = height * dx / away, py = height * dy / away;
  // Beyond their common border, both images repeat their edge pixels.
  const auto endless = [](const Colors& colors) {
    return [colors](int i, int j) { return colors(std::clamp(i, 0, kWidth - 1), std::clamp(j, 0, kHeight - 1)); };
  };
  // The water shifts what is read by up to 6 pixels, the scale. The target is inside the ring and
  // the source outside, and they blend in its middle part.
  const vec4 c = mixed(between(endless(targetAt), x - 6 * px, y - 6 * py),
                       between(endless(sourceAt), x - 6 * px, y - 6 * py), eased(thirds - 1));
  // Slopes from -1 to 1 span the 21 pixels of the gloss. Flat water reads its middle, which is
  // transparent, so only the ring shines.
  return over(between(glossAt, 10.5 * (px + 1), 10.5 * (py + 1)) * c.w, c);
}

// The target is 20 high and the source 60, so at time 0.25 the band is 30 high, and 10 rows are folded away.
vec4 accordion(double x, double y, double bottom) {
  // The source is 60 high and 10 of its rows are folded away, so everything above y = 50 is empty.
  if (y > 50) return {};
  // Four faces make two folds, from the setting of 1.6. The crease is 0 at even edges of the faces
  // and 1 at odd ones.
  const double faces = 4 * unit((y - bottom) / 30), crease = std::fabs(std::remainder(faces, 2));
  // Odd creases look farther away: they read from a wider row, so the image is narrower there.
  // With a crease of 1, x = 81 reads column 45 + 36 * 1.028 = 82.
  const double column = 45 + (x - 45) * (1 + crease * 10 / (2 * 180));
  const double done = faces / 4;
  // Both images keep their rows below the band. With a bottom of 8, source rows 8 to 48 are
  // pressed into the band's 30. The target has no rows for the band, so it repeats row 8 there.
  // Above the band, rows 20 of the target and 60 of the source both end up at y = 50.
  const vec4 c =
      mixed(between(slopes(1, kWidth, 20), column, y - 30 * done), between(sourceAt, column, y + 10 * done), 0.75);
  // Each face darkens from its lower edge to its upper one by up to 0.8 * 0.25 = 20%. The next
  // face starts bright again.
  return shaded(c, 1 - 0.8 * 0.25 * (faces - std::floor(faces)));
}
Ref<BWDictionary> accordionInputs(double bottom) {
  return {{"inputTargetImage", picture(kWidth, 20, slopes(1, kWidth, 20))},
          {"inputBottomHeight", bottom},
          {"inputNumberOfFolds", 1.6},
          {"inputFoldShadowAmount", 0.8}};
}

// A page curl with a radius of 12, which moves at an angle of 0.5 and has gone half of its way.
struct Roll {
  // u is the distance from the line where the page lifts off, in radii. It is negative where the
  // page lies flat, and 1 at the outer side of the roll. The whole way is the frame's extent in
  // the direction (c, s) plus one radius, and half of it is done.
  Roll(double x, double y) : x(x), y(y), u((0.5 * (kWidth * c + kHeight * s + 12) - x * c - y * s) / 12) {}
  // The cosine and sine of the angle of 0.5.
  static constexpr double c = 0.8775825618903728, s = 0.479425538604203;
  double x, y, u;
  // The length of paper up to u, also in radii. It is close to asin(u), the value for a true
  // cylinder: at 0.5 it gives 0.5216 instead of 0.5236, and at 1 it gives 1.5625 instead of
  // 1.5708. Where the page is flat, it is u itself.
  double arc() const { return u <= 0 ? u : u + 0.5625 * std::pow(std::sqrt(1 - std::pow(unit(u), 1.5)) - 1, 2); }
  // The point of the flat page that has come to lie here. Where arc equals u, that is the pixel's
  // own position.
  LXPoint onPage(double arc) const { return {x - c * 12 * (arc - u), y - s * 12 * (arc - u)}; }
  vec4 read(const Colors& side, double arc) const { return between(side, onPage(arc).x, onPage(arc).y); }
  // The page ends at u = 1. Its edge fades over one pixel, a twelfth of the radius.
  float cover() const { return float(unit(12 * (1 - u))); }
};

vec4 curl(double x, double y, bool glossy) {
  const Roll roll(x, y);
  // The upper half of the roll is the same cylinder seen from its back, so its paper is as far
  // from the end of the half turn as the lower half is from the start. Beyond the half turn, the
  // page lies flat and upside down above itself.
  vec4 back = roll.read(glossy ? backAt : sourceAt, pi - roll.arc());
  const double tilt = unit(roll.u);
  // The tilt goes from 0 on the flat page to 1 at the side of the roll, and moves the reading
  // position from the gloss's transparent middle towards its edge.
  if (glossy) back = over(between(glossAt, 10.5 * (1 - tilt * Roll::c), 10.5 * (1 - tilt * Roll::s)) * back.w, back);
  // From top to bottom: the back of the page, its front, and the target. The cover cuts both sides
  // of the page at the roll.
  return over(over(back, roll.read(sourceAt, roll.arc())) * roll.cover(), between(targetAt, x, y));
}

vec4 paperCurl(double x, double y, bool printed, double shadowAmount) {
  const Roll roll(x, y);
  // The sheen starts at u = 0.6, where l is 0, and l is 1 at the side of the roll.
  const double u = roll.u, size = 0.5 * 0.3045, l = unit(2.5 * (u - 0.6));
  const vec4 front = roll.read(sourceAt, roll.arc()) * roll.cover();
  const vec4 back = roll.read(printed ? backAt : sourceAt, pi - roll.arc()) * roll.cover();
  // A back without its own image is covered with a light grey of alpha 0.8, so the source only
  // shows faintly through it. The two curves meet at l = 0.75, where both are about 0.473. The
  // amount then dips to 0.4 and ends at 0.886.
  const vec4 sheen = mixed(printed ? vec4{} : vec4{0.7647f, 0.7647f, 0.7647f, 0.8f}, {0.702f, 0.702f, 0.702f, 1},
                           l > 0.75 ? 0.4 + 15 * std::pow(l - 0.82, 2) : 0.35 * l + 0.375 * l * l);

  // Rises smoothly from 0 at -1 to 1 at 1, and is 0.5 at the edge that casts the shadow.
  const auto ramp = [](double p) { return p < -1 ? 0 : p >= 1 ? 1 : 0.5 + 0.64 * p - 0.14 * p * p * p; };
  // The shadow of the page's rectangle, softened by r at each of its four edges.
  const auto cast = [&](LXPoint p, double r) {
    return ramp(p.x / r) * ramp(p.y / r) * ramp((kWidth - p.x) / r) * ramp((kHeight - p.y) / r);
  };
  // The shadow extends beyond the roll, so near u = 1 another curve replaces arc(). It ends in u +
  // pi / 2 - 1, as if the paper went straight down from the side of the roll. The result is then
  // pulled towards the plain distance u.
  const double arc = std::lerp(u >= 0.9 ? u + 0.5707963 * eased((u - 0.607) / 0.693) : roll.arc(), u, 2 * size);
  const double height = std::lerp(2.3, 2 - 0.75 * eased(2 * u - 1), front.w) * size;
  // The part that is turned over casts this shadow on the page below it, so it is read from the
  // paper of the upper side.
  const double onPage = cast(roll.onPage(pi - arc), 12 * height) * ramp((1 - u) / height);
  // Where the page is flat, it casts no shadow on the target. Elsewhere, the factor 1 - front.w
  // keeps this shadow off the page.
  const double onGround = u <= 0 ? 0
                                 : cast(roll.onPage(arc), 0.65 * std::min(u * u, 1.5) * size * 30) *
                                       ramp((1 - u) / (2.5 * size)) * (1 - front.w) * unit(u);
  // The shadows don't add up: the darker one counts, up to 0.5. With an amount of 0.7, alpha is at
  // most 0.5 * 0.7 * 12 / 16 = 0.26.
  const vec4 shadow{0, 0, 0, float(std::min(std::max(onPage, onGround), 0.5) * shadowAmount * 12 / 16)};
  // The shadow lies between the turned part and everything below it. The sheen is multiplied by
  // the back's alpha, so it ends where the page ends.
  return over(over(sheen * back.w, back), over(shadow, over(front, between(targetAt, x, y))));
}

TEST(Transitions, FollowTheirFormulasInBetween) {
  // The orange strip lies beyond the page's width. The formulas have no orange, so the test fails
  // if the strip shows.
  const auto back = picture(kWidth + 30, kHeight, [](int x, int y) { return x < kWidth ? backAt(x, y) : kOrange; });
  // Adds to the dictionary that it gets and returns the same one, so each case needs its own.
  const auto rolled = [](const Ref<BWDictionary>& inputs) {
    inputs->addEntriesFrom(*BWDictionary::of({{"inputAngle", 0.5}, {"inputRadius", 12}}));
    return inputs;
  };
  const struct {
    const char* name;
    double time;
    Ref<BWDictionary> inputs;
    std::function<vec4(double x, double y)> expected;
    // False for the page curls, whose turned part may pass the edge of the frame: at (36, 62) the
    // back of the page is visible.
    bool staysInFrame = true;
  } cases[] = {
      {"VLDissolveTransition", 0.3, nullptr,
       [](double x, double y) { return mixed(between(sourceAt, x, y), between(targetAt, x, y), 0.3); }},
      {"VLDisintegrateWithMaskTransition", 0.4, {{"inputShadowOffset", vec(-9, 2)}}, disintegration},
      {"VLSwipeTransition",
       0.4,
       {{"inputAngle", -pi / 2}, {"inputWidth", 20}, {"inputColor", orange()}, {"inputOpacity", 0.8}},
       swipe},
      {"VLCopyMachineTransition",
       0.325,
       {{"inputWidth", 30}},
       [](double x, double y) { return copier(x, y, 60, false); }},
      {"VLCopyMachineTransition",
       0.825,
       {{"inputWidth", 30}},
       [](double x, double y) { return copier(x, y, 90, true); }},
      {"VLBarsSwipeTransition", 0.4, {{"inputWidth", 10}}, bars},
      {"VLModTransition", 0.5, {{"inputRadius", 25}, {"inputCompression", 40}}, holes},
      {"VLRippleTransition", 0.4, {{"inputWidth", 20}, {"inputScale", -6}}, ripple},
      {"VLAccordionFoldTransition", 0.25, accordionInputs(8), [](double x, double y) { return accordion(x, y, 8); }},
      // With a bottom height of 0, the band still repeats the middle of the bottom row, not the edge of the image.
      {"VLAccordionFoldTransition", 0.25, accordionInputs(0), [](double x, double y) { return accordion(x, y, 0.5); }},
      {"VLPageCurlTransition", 0.5, rolled({{"inputBacksideImage", back}}),
       [](double x, double y) { return curl(x, y, true); }, false},
      {"VLPageCurlTransition", 0.5, rolled({{"inputShadingImage", VLImage::emptyImage()}}),
       [](double x, double y) { return curl(x, y, false); }, false},
      {"VLPageCurlWithShadowTransition", 0.5,
       rolled({{"inputBacksideImage", back}, {"inputExtent", VLVector::box(LXRectZero)}}),
       [](double x, double y) { return paperCurl(x, y, true, 0.7); }, false},
      {"VLPageCurlWithShadowTransition", 0.5, rolled({{"inputShadowAmount", 0}}),
       [](double x, double y) { return paperCurl(x, y, false, 0); }, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name + c.inputs->description());
    const Colors formula = inCenters(c.expected);
    const auto expected = [&](int x, int y) {
      // The formulas of the other transitions give colours everywhere, so pixels outside the frame
      // must be cleared here.
      return c.staysInFrame && sourceAt(x, y).w == 0 ? vec4{} : formula(x, y);
    };
    expectPicture(transition(c.name, c.time, c.inputs), kAround, expected, 6e-3f);
  }
}

// The last rows of a page with a large radius must not be stretched over the target.
TEST(Transitions, LargePageCurlsDontCoverTheTarget) {
  for (const char* name : {"VLPageCurlTransition", "VLPageCurlWithShadowTransition"})
    for (const double time : {0.55, 0.65}) {
      const Ref<BWDictionary> inputs = {{"inputAngle", pi / 2}, {"inputRadius", 150}};
      // The shadow would darken the target below the blue of 1 that is expected.
      if (name == std::string_view("VLPageCurlWithShadowTransition")) inputs->set("inputShadowAmount", 0);
      const Picture whole = rendered(transition(name, time, inputs), kFrame);
      // Blue is 1 in the target and 0 in the page, so it shows which of them covers these rows.
      for (const int y : {1, 5}) EXPECT_NEAR(whole.at(45, y).z, 1, 1e-3) << name << " " << time;
    }
}

// Pixels outside the region of interest may have any colour, such as green, without any effect on the tile.
TEST(Transitions, HaveSufficientRegionsOfInterest) {
  constexpr int kSide = 1024;
  const auto flat = [](const Ref<VLImage>& color, double height) {
    return color->imageByCroppingToRect({0, 0, kSide, height});
  };
  const auto page = flat(VLImage::redImage(), kSide)->imageByInsertingIntermediate(false);
  const auto low = flat(VLImage::redImage(), 300)->imageByInsertingIntermediate(false);
  const auto other = flat(VLImage::blueImage(), kSide);

  // The fixed seed gives the same cases in each run, so a failing round can be repeated.
  std::minstd_rand random(1);
  // Gives one of a thousand equal steps from 0 up to just below `most`.
  const auto upTo = [&](double most) { return most * double(random() % 1000) / 1000; };
  const struct {
    const char *name, *key;
    Ref<VLImage> image;
    // A function, so that each round draws new random settings.
    std::function<Ref<BWDictionary>()> settings;
  } cases[] = {
      {"VLPageCurlTransition", "inputImage", page,
       [&] {
         return BWDictionary::of({{"inputBacksideImage", flat(VLImage::clearImage(), kSide)},
                                  {"inputExtent", VLVector::box(page->extent())},
                                  {"inputAngle", upTo(7)},
                                  {"inputRadius", 400}});
       }},
      {"VLPageCurlWithShadowTransition", "inputBacksideImage", page,
       [&] {
         return BWDictionary::of(
             {{"inputExtent", VLVector::box(page->extent())}, {"inputAngle", upTo(7)}, {"inputRadius", 150}});
       }},
      {"VLBarsSwipeTransition", "inputImage", page,
       [&] { return BWDictionary::of({{"inputAngle", upTo(6.28)}, {"inputWidth", 100}, {"inputBarOffset", 4}}); }},
      {"VLAccordionFoldTransition", "inputImage", low,
       [&] { return BWDictionary::of({{"inputBottomHeight", upTo(99)}}); }},
      {"VLAccordionFoldTransition", "inputImage", page,
       [&] { return BWDictionary::of({{"inputTargetImage", flat(other, 300)}, {"inputNumberOfFolds", 1}}); }},
  };
  const Ref<Context> context = plainContext(Renderer::Software);
  for (const auto& c : cases)
    for (int round = 0; round < 60; round++) {
      const double time = upTo(1);
      // The tile starts at a whole pixel and stays inside the images. Braces evaluate from left to
      // right, so the order of the random numbers is fixed.
      const LXRect tile{std::floor(upTo(kSide - 128)), std::floor(upTo(kSide - 128)), 128, 128};
      const Ref<BWDictionary> inputs = {{"inputImage", other}, {"inputTargetImage", other}, {c.key, c.image}};
      inputs->addEntriesFrom(*c.settings());
      // Must be made before the image is replaced in `inputs` below, as it serves as the expected
      // result.
      const auto image = transition(c.name, time, inputs);
      // Keeps only the pixels that the transition asks for when it draws this tile. The region is
      // rounded outwards to whole pixels.
      const auto asked = c.image->imageByCroppingToRect(LXRectIntegral(image->regionOfInterestForImage(c.image, tile)));
      // Has the size of the tested image, so the extent stays the same and only colours outside
      // the region change.
      const auto unasked = flat(VLImage::greenImage(), c.image->extent().height);
      inputs->set(c.key, asked->imageByCompositingOverImage(unasked)->imageByInsertingIntermediate(false));

      // The expected tile is the middle of a larger one, which has a larger region of interest.
      const Picture got = blankPicture(tile), expected = blankPicture(LXRectInset(tile, -64, -64));
      renderInto(got, context, transition(c.name, time, inputs));
      renderInto(expected, context, image);
      // If the region were too small, the transition would read green pixels, and the tile would
      // differ from the one with the full image.
      ASSERT_EQ(differences(got, expected, 0.02f).first, "") << c.name << " " << c.key << ", round " << round;
    }
}

}  // namespace
}  // namespace VL::generated
