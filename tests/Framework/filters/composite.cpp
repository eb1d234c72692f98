// Compositing operators and blend modes, compared with their formulas for colours that aren't premultiplied.
#include <algorithm>

#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLColorKernel.h"
#include "Velorin/VLFilter.h"
#include "support/pictures.h"
#include "support/pixels.h"
#include "support/software-context.h"

namespace VL {
namespace {

// Premultiplied, with an alpha of 0.25, 0.45, 0.65 or 0.85. It is never 0, so the blend mode tests
// can divide by it, and never 1, so the background always has a share.
vec4 foreAt(int x, int y) {
  const float a = 0.25f + float(x % 4) / 5;
  return {a * float(y % 7) / 7, a * 0.5f, a * float(x % 5) / 5, a};
}
// Alpha is 0.2, 0.45 or 0.7 and changes with y, while that of foreAt() changes with x, so each
// pair of the two occurs.
vec4 backAt(int x, int y) {
  const float a = 0.2f + float(y % 3) / 4;
  return {a * 0.75f, a * float(x % 6) / 6, a * float(y % 5) / 5, a};
}
// The patterns repeat after 4, 5 and 6 pixels in x, which 60 covers in every combination. In y
// they repeat after 3, 5 and 7, and 35 rows are enough for each pair of these.
const LXRect kRect{0, 0, 60, 35};
Ref<VLImage> fore() { return picture(60, 35, foreAt); }
Ref<VLImage> back() { return picture(60, 35, backAt); }

// The formulas take premultiplied colours as they are, so unlike in the blend mode tests nothing
// is divided by alpha.
TEST(Compositing, FollowsTheOperators) {
  // Applies the function to alpha as well as to the colours: the minimum of two images also has
  // the smaller alpha.
  const auto each = [](auto f) {
    return [=](vec4 s, vec4 d) { return vec4{f(s.x, d.x), f(s.y, d.y), f(s.z, d.z), f(s.w, d.w)}; };
  };
  // Only alpha is limited to 1. With alphas of 0.85 and 0.7 the sum is opaque, while its colours
  // may go beyond white.
  const auto sum = [](vec4 s, vec4 d) { return vec4{s.x + d.x, s.y + d.y, s.z + d.z, std::min(s.w + d.w, 1.f)}; };
  const struct {
    const char* name;
    std::function<vec4(vec4, vec4)> formula;
    bool leavesOther = false;  // returns the other image if one is empty
  } cases[] = {
      {"VLSourceOverCompositing", [](vec4 s, vec4 d) { return s + d * (1 - s.w); }, true},
      {"VLSourceInCompositing", [](vec4 s, vec4 d) { return s * d.w; }},
      {"VLSourceOutCompositing", [](vec4 s, vec4 d) { return s * (1 - d.w); }},
      {"VLSourceAtopCompositing", [](vec4 s, vec4 d) { return s * d.w + d * (1 - s.w); }},
      {"VLAdditionCompositing", sum, true},
      {"VLMultiplyCompositing", [](vec4 s, vec4 d) { return s * d; }},
      {"VLMinimumCompositing", each([](float a, float b) { return std::min(a, b); })},
      {"VLMaximumCompositing", each([](float a, float b) { return std::max(a, b); })},
      {"VLPlusLighterCompositing", sum, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    expectPicture(fore()->imageByApplyingFilter(c.name, {{"inputBackgroundImage", back()}}), kRect,
                  [&](int x, int y) { return c.formula(foreAt(x, y), backAt(x, y)); });
    // An operator without a background has no result at all. The blend modes differ:
    // VLHueBlendMode, tested at the end, returns its input.
    EXPECT_FALSE(fore()->imageByApplyingFilter(c.name));
    // Kept in a variable because the check below is about getting back this very image, and back()
    // makes a picture on each call.
    const auto b = back();
    if (c.leavesOther)
      EXPECT_EQ(VLImage::emptyImage()->imageByApplyingFilter(c.name, {{"inputBackgroundImage", b}}), b);
  }
}

// An empty label, for example, is nil.
TEST(Compositing, WithNilReturnsTheOtherImage) {
  const auto page = back(), none = VLFilter::filterWithName("VLTextImageGenerator", {{"inputText", ""}})->outputImage();
  EXPECT_FALSE(none);
  // The first and the last of these calls are made on nil itself, which must work like passing nil
  // as the argument. Only nil on both sides gives nil.
  EXPECT_EQ(none->imageByCompositingOverImage(page), page);
  EXPECT_EQ(page->imageByCompositingOverImage(none), page);
  EXPECT_FALSE(none->imageByCompositingOverImage(none));
}

// Such as the "no data" values of an elevation model, or an extremely bright lamp. A NaN or infinite pixel must have no
// influence where any other colour would have none.
TEST(Compositing, HiddenNaNAndInfinitePixelsHaveNoInfluence) {
  constexpr LXRect kAll{0, 0, 48, 12};
  // Three columns of 16 pixels with an alpha of 0, 0.5 and 1 cross the three rows of the mask
  // below, so the 48 by 12 pixels hold all nine combinations.
  const auto cover = picture(48, 12, [](int x, int) {
    const float a = float(x / 16) / 2;  // transparent, half transparent and opaque
    return vec4{0.8f, 0.4f, 0.3f, 1} * a;
  });
  const auto mask = picture(48, 12, [](int, int y) {
    const float v = float(y / 4) / 2;
    // The same value in all four channels lets one picture serve the filters that read red, blue
    // or alpha as the mask.
    return vec4{v, v, v, v};
  });
  constexpr const char* kKeys[] = {"inputImage", "inputBackgroundImage"};
  for (const char* name : {"VLSourceOverCompositing", "VLSourceInCompositing", "VLSourceOutCompositing",
                           "VLSourceAtopCompositing", "VLMultiplyCompositing", "VLBlendWithMask", "VLBlendWithRedMask",
                           "VLBlendWithBlueMask", "VLBlendWithAlphaMask"})
    for (const int hidden : {0, 1}) {
      SCOPED_TRACE(std::string(name) + ", " + kKeys[hidden]);
      const auto with = [&](Renderer renderer, vec4 color) {
        const auto filter = VLFilter::filterWithName(name);
        filter->setValue(picture(48, 12, [=](int, int) { return color; }), kKeys[hidden]);
        // The cover goes to the input that the tested colour doesn't take, so both orders are
        // tried.
        filter->setValue(cover, kKeys[1 - hidden]);
        // The operators have two inputs, and a third one marks the filters that blend with a mask.
        if (filter->inputKeys().size() > 2) filter->setValue(mask, "inputMaskImage");
        // A float format, since bytes could hold neither NaN nor infinity and would hide a broken
        // pixel.
        return rendered(renderer, filter->outputImage(), kAll, kVLFormatRGBAf);
      };
      for (const Renderer renderer : kRenderers) {
        // Where a black and a white picture give the same result, its colour has no influence, and
        // a broken one must give that result too. This finds the hidden pixels without a formula
        // for each filter.
        const Picture black = with(renderer, {0, 0, 0, 1}), white = with(renderer, {1, 1, 1, 1});
        for (const float value : {NAN, INFINITY, -1e38f}) {
          const Picture broken = with(renderer, {value, value, value, 1});
          // Under the opaque part of the cover, for example, black and white backgrounds agree, so
          // the cover's colour is expected. The plain formula s + d * (1 - s.w) would fail there,
          // as NaN times 0 is NaN. Where black and white differ, the pixel is compared with
          // itself, which leaves it out.
          const auto expected = [&](int x, int y) {
            const vec4 c = black.at(x, y);
            return c == white.at(x, y) ? c : broken.at(x, y);
          };
          // The tolerance is 0 because a pixel without influence must not change the result even
          // slightly.
          EXPECT_EQ(differences(broken, expected, 0).first, "") << nameOf(renderer) << ", " << value;
        }
      }
    }
}

TEST(BlendModes, FollowTheirFormulasWhereBothImagesAre) {
  using Blend = std::function<vec3(vec3 s, vec3 b)>;
  // Works on three components, without alpha, because blend modes mix colours only. How much of
  // the mixture shows is up to the formula in the loop.
  const auto each = [](auto f) -> Blend {
    return [=](vec3 s, vec3 b) { return vec3{f(s.x, b.x), f(s.y, b.y), f(s.z, b.z)}; };
  };
  // Both halves give b at s = 0.5, so there is no step. With b = 0.6, a source of 0.25 darkens to
  // 0.3 and one of 0.75 brightens to 0.8. Overlay is the same function with its arguments swapped.
  const auto hard = [](float s, float b) { return s <= 0.5f ? 2 * s * b : 1 - 2 * (1 - s) * (1 - b); };
  const struct {
    const char* name;
    Blend blend;
  } cases[] = {
      {"VLMultiplyBlendMode", each([](float s, float b) { return s * b; })},
      {"VLScreenBlendMode", each([](float s, float b) { return s + b - s * b; })},
      {"VLDarkenBlendMode", each([](float s, float b) { return std::min(s, b); })},
      {"VLLightenBlendMode", each([](float s, float b) { return std::max(s, b); })},
      {"VLDifferenceBlendMode", each([](float s, float b) { return std::fabs(s - b); })},
      {"VLExclusionBlendMode", each([](float s, float b) { return s + b - 2 * s * b; })},
      {"VLHardLightBlendMode", each(hard)},
      {"VLOverlayBlendMode", each([=](float s, float b) { return hard(b, s); })},
      {"VLLinearDodgeBlendMode", each([](float s, float b) { return std::min(s + b, 1.0f); })},
      {"VLLinearBurnBlendMode", each([](float s, float b) { return std::max(s + b - 1, 0.0f); })},
      {"VLSubtractBlendMode", each([](float s, float b) { return std::max(b - s, 0.0f); })},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto mixed = [&](int x, int y) {
      const vec4 s = foreAt(x, y), b = backAt(x, y);
      const vec3 m = c.blend({s.x / s.w, s.y / s.w, s.z / s.w}, {b.x / b.w, b.y / b.w, b.z / b.w});
      const vec4 both{m.x, m.y, m.z, 1};
      // Three shares: where both images are, the blended colour; where only one is, that one
      // unchanged. With alphas of 0.25 and 0.2 the shares are 0.05, 0.2 and 0.15, which add up to
      // the 0.4 of a normal composite. s and b are premultiplied already, so only the blended
      // colour needs the product of both alphas.
      return both * (s.w * b.w) + s * (1 - b.w) + b * (1 - s.w);
    };
    expectPicture(fore()->imageByApplyingFilter(c.name, {{"inputBackgroundImage", back()}}), kRect, mixed);
  }
}

// The kernels' own formulas are tested with the kernels.
TEST(BlendModes, ApplyTheKernelOfTheirName) {
  using K = VLBlendKernel;
  const std::pair<const char*, Ref<K>> cases[] = {{"VLColorDodgeBlendMode", K::colorDodge()},
                                                  {"VLColorBurnBlendMode", K::colorBurn()},
                                                  {"VLSoftLightBlendMode", K::softLight()},
                                                  {"VLDivideBlendMode", K::divide()},
                                                  {"VLPinLightBlendMode", K::pinLight()},
                                                  {"VLVividLightBlendMode", K::vividLight()},
                                                  {"VLLinearLightBlendMode", K::linearLight()},
                                                  {"VLHardMixBlendMode", K::hardMix()},
                                                  {"VLHueBlendMode", K::hue()},
                                                  {"VLSaturationBlendMode", K::saturation()},
                                                  {"VLColorBlendMode", K::color()},
                                                  {"VLLuminosityBlendMode", K::luminosity()},
                                                  {"VLPlusDarkerCompositing", K::plusDarker()}};
  const auto f = fore(), b = back();
  for (const auto& [name, kernel] : cases) {
    const auto filtered = f->imageByApplyingFilter(name, {{"inputBackgroundImage", b}});
    // Both sides use the software renderer and the same two images, so a difference points to the
    // wrong kernel or to swapped arguments, not to the renderer.
    const Differences d = differences(rendered(Renderer::Software, filtered, kRect),
                                      rendered(Renderer::Software, kernel->applyWithForeground(f, b), kRect));
    EXPECT_EQ(d.first, "") << name;
  }
}

// Sums may be brighter than white, which bytes can't store. The wider format of the intermediate must not change the
// colours.
TEST(Compositing, AddingBlackChangesNoByte) {
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  // The copy only gives sum the same size and format. It is made before the photo is filled and is
  // overwritten by render().
  Pixels photo(5, 3, kVLFormatRGBA8), sum = photo;
  // A row has 5 pixels of 4 bytes, and each fourth byte is an opaque alpha. The other values wrap
  // around on purpose of variety: 13 * 18 + 40 * 2 = 314 is stored as 58.
  for (size_t y = 0; y < 3; ++y)
    for (size_t x = 0; x < 20; ++x) photo.row<uint8_t>(y)[x] = x % 4 == 3 ? 255 : uint8_t(13 * x + 40 * y);
  const auto black = VLImage::blackImage()->imageByCroppingToRect({0, 0, 5, 3});
  for (const char* name : {"VLAdditionCompositing", "VLPlusLighterCompositing"})
    for (const bool software : {false, true}) {
      // The photo is tagged as sRGB and the sum is rendered to sRGB, so each byte makes the round
      // trip through the working space and must come back without even a rounding error.
      const auto image = photo.image({{kVLImageColorSpace, sRGB}});
      sum.render(softwareOrDefault(software), image->imageByApplyingFilter(name, {{"inputBackgroundImage", black}}), {},
                 sRGB);
      for (size_t y = 0; y < 3; ++y)
        EXPECT_TRUE(std::equal(sum.row<uint8_t>(y), sum.row<uint8_t>(y) + 20, photo.row<uint8_t>(y))) << name;
    }
}

// For example, a light leak is added to a photo. Later filters must treat the sum as an opaque image. The blend
// kernel's sum has an alpha of 2 instead, by which it can be divided.
TEST(Compositing, SumsOfOpaqueImagesAreOpaque) {
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto gray = [](double v) {
    return VLImage::imageWithColor(VLColor::colorWithRed(v / 255, v / 255, v / 255))
        ->imageByCroppingToRect({0, 0, 4, 4});
  };
  const auto white = VLImage::whiteImage();
  const auto blended = VLBlendKernel::componentAdd()->applyWithForeground(gray(200), gray(100));
  // unpremultiply() divides by the alpha of 2, which turns the kernel's sum of two images into
  // their mean.
  const auto mean =
      VLColorKernel::kernelWithString("kernel vec4 mean(__sample s) { return vec4(unpremultiply(s).rgb, 1.0); }");
  for (const char* name : {"VLAdditionCompositing", "VLPlusLighterCompositing"}) {
    // The counterpart to the kernel's sum. Its alpha must be 1: with 2, compositing over white
    // would add white times 1 - 2 = -1 and darken the picture.
    const auto sum = gray(200)->imageByApplyingFilter(name, {{kVLInputBackgroundImageKey, gray(100)}});
    const auto laid = [&](const char* how) {
      return sum->imageByApplyingFilter(how, {{kVLInputBackgroundImageKey, white}});
    };
    // The expected bytes come from linear light. The grays 200 and 100 are about 0.578 and 0.127
    // there. Their sum of 0.705 is byte 219, their mean of 0.352 is 160, and the inverted sum of
    // 0.295 is 148. Multiplying by white keeps 219, while soft light on white and a white shape
    // cut out by an opaque image stay white.
    const std::tuple<const char*, Ref<VLImage>, int> cases[]{
        {"mean", mean->applyWithExtent(blended->extent(), {blended}), 160},
        {"divided", blended->imageByApplyingFilter("VLUnpremultiply"), 160},
        {"blended", blended, 219},
        {"itself", sum, 219},
        {"turned", sum->imageByApplyingTransform({0.8, 0.6, -0.6, 0.8, 1, -1}), 219},
        {"blurred", sum->imageByClampingToExtent()->imageByApplyingFilter("VLBoxBlur"), 219},
        {"over white", sum->imageByCompositingOverImage(white), 219},
        {"inverted", sum->imageByApplyingFilter("VLColorInvert"), 148},
        {"multiplied", laid("VLMultiplyBlendMode"), 219},
        {"softly lit", sum->imageByApplyingFilter("VLSoftLightBlendMode", {{kVLInputBackgroundImageKey, white}}), 255},
        {"in", laid("VLSourceInCompositing"), 219},
        {"shape", white->imageByApplyingFilter("VLSourceInCompositing", {{kVLInputBackgroundImageKey, sum}}), 255}};
    for (const auto& [what, image, expected] : cases)
      for (const bool software : {false, true}) {
        // Reads the one pixel at (1, 1). It also lies inside the turned image: its centre (1.5,
        // 1.5) comes from (1.9, 1.7) of the 4 by 4 square.
        const Pixels p = Pixels(1, 1, kVLFormatRGBA8).render(softwareOrDefault(software), image, {1, 1}, sRGB);
        // One colour byte is enough for a gray. The tolerance of 1 leaves room for rounding, but
        // the alpha must be exact.
        EXPECT_NEAR(p.bytes[0], expected, 1) << name << " " << what << " " << software;
        EXPECT_EQ(p.bytes[3], 255) << name << " " << what << " " << software;
      }
  }
}

TEST(BlendModes, ColorsBeyondBlackAndWhiteCountAsBlackAndWhite) {
  const auto gray = [](float v) { return picture(2, 2, [=](int, int) { return vec4{v, v, v, 1}; }); };
  const auto expectAll = [&](const char* name, float s, float b, float expected) {
    SCOPED_TRACE(name);
    expectPicture(gray(s)->imageByApplyingFilter(name, {{"inputBackgroundImage", gray(b)}}), {0, 0, 2, 2},
                  [=](int, int) { return vec4{expected, expected, expected, 1}; });
  };
  // The first three modes take their lightness from the background and VLLuminosityBlendMode takes
  // it from the foreground, so the extreme value changes sides. The other image is a medium gray,
  // which adds no hue.
  for (const auto& [light, expected] : {std::pair{1.001f, 1.f}, {2, 1}, {-0.5f, 0}}) {
    for (const char* name : {"VLHueBlendMode", "VLSaturationBlendMode", "VLColorBlendMode"})
      expectAll(name, 0.5f, light, expected);
    expectAll("VLLuminosityBlendMode", light, 0.5f, expected);
  }
  for (const char* name : {"VLMultiplyBlendMode", "VLScreenBlendMode", "VLOverlayBlendMode", "VLHardLightBlendMode",
                           "VLSoftLightBlendMode"}) {
    // Without limiting the inputs, multiplying would give 6 and screening 2 + 3 - 6 = -1.
    expectAll(name, 2, 3, 1);
    // Here the unlimited product would be 0.125, as two negative factors make a positive one.
    expectAll(name, -0.5f, -0.25f, 0);
  }
}

// Earlier steps round each channel separately, which must not give grays a hue. The faintest and the darkest colours of
// a file still have one.
TEST(BlendModes, GraysHaveNoHueInSpiteOfRounding) {
  const auto over = [](const char* name, const Colors& fore, const Colors& back) {
    return picture(40, 18, fore)->imageByApplyingFilter(name, {{"inputBackgroundImage", picture(40, 18, back)}});
  };
  const LXRect all{0, 0, 40, 18};
  const auto orange = [](int, int) { return vec4{0.8f, 0.4f, 0.2f, 1}; };
  // A cubic ramp from about 0.000016 to 1, which puts many of the 40 columns into the dark tones,
  // where a small error is large in proportion.
  const auto tone = [](int x) { return std::pow(float(x + 1) / 40, 3.0f); };
  const auto gray = [=](int x, int y) {
    // One part in 1024 is the largest relative step between neighbouring 16-bit floats.
    const float v = tone(x), digit = v / 1024;
    // Red changes with each row and green with every third, by one step down, none or one up. Nine
    // rows hold all combinations against a fixed blue.
    return vec4{v + float(y % 3 - 1) * digit, v + float(y / 3 % 3 - 1) * digit, v, 1};
  };
  // The result is a gray as bright as the orange: 0.3 * 0.8 + 0.59 * 0.4 + 0.11 * 0.2 = 0.498. A
  // hue taken from the rounding would give a strong colour instead.
  expectPicture(over("VLHueBlendMode", gray, orange), all, [](int, int) { return vec4{0.498f, 0.498f, 0.498f, 1}; });
  expectPicture(over("VLSaturationBlendMode", orange, gray), all,
                [=](int x, int) { return vec4{tone(x), tone(x), tone(x), 1}; });
  // In linear light, 0.991 is the byte 254 and 0.0003 the byte 1, so these are the weakest yellow
  // and the darkest red of an 8-bit file.
  const auto ofBytes = [](int x, int) { return x % 2 ? vec4{1, 1, 0.991f, 1} : vec4{0.0003f, 0, 0, 1}; };
  // The hue gets the orange's saturation of 0.6 and brightness of 0.498. Red becomes (0.6, 0, 0),
  // with a brightness of 0.18, and is raised by 0.318. Yellow would end with a blue of -0.036, so
  // it is pulled towards gray until blue is 0, which leaves 0.5595.
  expectPicture(over("VLHueBlendMode", ofBytes, orange), all,
                [](int x, int) { return x % 2 ? vec4{0.5595f, 0.5595f, 0, 1} : vec4{0.918f, 0.318f, 0.318f, 1}; });
}

TEST(BlendModes, KeepTheFormulasOfVersion0) {
  const auto one = [](vec4 c) { return picture(2, 2, [=](int, int) { return c; }); };
  const auto blended = [&](const char* name, vec4 s, vec4 b, int version) {
    return one(s)->imageByApplyingFilter(name, {{"inputBackgroundImage", one(b)}, {"__inputVersion", version}});
  };
  const vec4 middle{0.5f, 0.5f, 0.5f, 1}, orange{0.8f, 0.4f, 0.2f, 1};
  const vec4 navy{0.1f, 0.1f, 0.3f, 1};  // lightness 0.2 and saturation 0.5; orange has 0.5 and 0.6
  const struct {
    const char* name;
    // Version 0 mixes hue, saturation and lightness. Navy's hue with the orange's saturation of
    // 0.6 and lightness of 0.5 spans 0.2 to 0.8, and a gray counts as red. Linear burn uses the
    // premultiplied source: 0.5 + 0.8 - 1 = 0.3, and half of that plus half of 0.8 is 0.55.
    vec4 over, result;
  } cases[] = {
      {"VLHueBlendMode", middle, {0.8f, 0.2f, 0.2f, 1}},
      {"VLHueBlendMode", navy, {0.2f, 0.2f, 0.8f, 1}},
      {"VLSaturationBlendMode", middle, middle},
      {"VLSaturationBlendMode", navy, {0.75f, 5.f / 12, 0.25f, 1}},
      {"VLColorBlendMode", navy, {0.25f, 0.25f, 0.75f, 1}},
      {"VLLuminosityBlendMode", navy, {0.32f, 0.16f, 0.08f, 1}},
      {"VLLinearBurnBlendMode",
       {0.5f, 0.5f, 0.5f, 0.5f},
       {0.55f, 0.2f, 0.1f, 1}},  // a half-transparent white darkens as well
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    expectPicture(blended(c.name, c.over, orange, 0), {0, 0, 2, 2}, [&](int, int) { return c.result; });
  }
  // There is no version 2, so the filter must give nil rather than fall back to another formula.
  EXPECT_FALSE(blended("VLHueBlendMode", middle, orange, 2));
  // A filter that was made without its defaults has the current version as well.
  const auto bare = VLFilter::filterWithNameSetDefaults("VLHueBlendMode", false);
  bare->setValue(one(middle), kVLInputImageKey);
  bare->setValue(one(orange), kVLInputBackgroundImageKey);
  const vec4 gray{0.498f, 0.498f, 0.498f, 1};  // as bright as the orange; version 0 returns a red
  expectPicture(bare->outputImage(), {0, 0, 2, 2}, [&](int, int) { return gray; });
  const auto only = one(orange);
  // Without a background the foreground itself comes back.
  EXPECT_EQ(only->imageByApplyingFilter("VLHueBlendMode"), only);
}

}  // namespace
}  // namespace VL
