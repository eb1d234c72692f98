// Kernels from texts and from the library, and the arguments that they accept.
#include <gtest/gtest.h>

#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLFilterShape.h"
#include "Velorin/VLSampler.h"
#include "Velorin/VLVector.h"
#include "Velorin/VLWarpKernel.h"
#include "support/graphs.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace {

// Builds kernels from source strings or takes the library's own, applies them to small images, and
// checks the class, extent, pixels or log text that comes back. Where just extents, identities or
// recipes matter, the images come from source(); where pixels matter, the tests paint flat or
// patterned pictures and compare the rendered blend with a formula evaluated on the CPU. The table
// kBlends feeds the two tests that must hold for a whole list of blends. Tests that look for
// messages create their LogCapture before the call that should log.
constexpr LXRect kExtent{0, 0, 10, 10};
// The signatures of the three texts decide the kind. A __sample parameter with a vec4 result makes
// a colour kernel, a vec2 result makes a warp kernel, and a sampler parameter, which lets the
// kernel read at positions of its choice, makes a plain VLKernel.
constexpr const char* kFade = "kernel vec4 fade(__sample s, float amount) { return s * amount; }";
constexpr const char* kShift = "kernel vec2 shift(vec2 by) { return destCoord() + by; }";
constexpr const char* kNear = "kernel vec4 near(sampler s, vec4 c) { return sample(s, samplerCoord(s)) + c; }";

// Each call makes a new TestSource, so a test that compares images by identity has to keep the
// result in a variable, as TakesShortcutsForEmptyImages does. The tests using it look at extents,
// identities and recipes, not at its pixels.
Ref<VLImage> source(const LXRect& e = kExtent) {
  return VLImage::imageWithInternalRepresentation(make<VL::TestSource>("source", e));
}

TEST(Kernel, HasTheClassOfItsKind) {
  EXPECT_TRUE(VLKernel::kernelWithString(kFade)->isKindOf<VLColorKernel>());
  EXPECT_TRUE(VLKernel::kernelWithString(kShift)->isKindOf<VLWarpKernel>());
  // isKindOf would also accept a subclass, so the class objects are compared by address. A general
  // kernel must be exactly a VLKernel and not one of the specialised kinds.
  EXPECT_EQ(&VLKernel::kernelWithString(kNear)->isa(), &VLKernel::class_);
  // With two kernels in one text, the singular form returns the first and the plural form returns
  // both.
  EXPECT_EQ(VLKernel::kernelWithString(std::string(kFade) + kShift)->name(), "fade");
  EXPECT_EQ(VLKernel::kernelsWithString(std::string(kFade) + kShift).size(), 2u);

  const LogCapture log;
  // A factory called on a specialised class returns null for a valid text of another kind, instead
  // of a kernel of the wrong class. Callers must therefore test the result.
  EXPECT_FALSE(VLWarpKernel::kernelWithString(kFade));
  EXPECT_TRUE(log.has("[VLWarpKernel kernelWithString:] failed because 'fade', the first kernel in the string"));
  EXPECT_FALSE(VLColorKernel::kernelWithString(kNear));
  EXPECT_FALSE(VLKernel::kernelWithString(""));
  EXPECT_TRUE(log.has("+[VLKernel kernelWithString:] passed an empty or nil string."));
  // A function without the word "kernel" is just a helper, so this text compiles to nothing that
  // could be applied.
  EXPECT_FALSE(VLKernel::kernelWithString("vec4 f() { return vec4(0.0); }"));
  EXPECT_TRUE(log.has("no valid kernels"));
  EXPECT_FALSE(VLBlendKernel::kernelWithString(kFade));
  EXPECT_TRUE(log.has("'fade', the first kernel in the string, takes something other than two images"));
  // The body uses the undeclared name t, so the text has a kernel but doesn't compile. The result
  // is then empty, and the reasons are appended to the array that the caller passed.
  const auto messages = make<BWArray>();
  EXPECT_TRUE(VLKernel::kernelsWithString("kernel vec4 f(__sample s) { return t; }", messages).empty());
  EXPECT_GT(messages->count(), 0u);
}

TEST(Kernel, CachesDistinguishClassesAndExtentTypes) {
  const char* add = "kernel vec4 add(__sample a, __sample b) { return a + b; }";
  EXPECT_EQ(VLKernel::cachedKernelWithString(add), VLKernel::cachedKernelWithString(add));
  const auto all = VLBlendKernel::cachedKernelWithString(add, VLBlendKernel::Union);
  const auto common = VLBlendKernel::cachedKernelWithString(add, VLBlendKernel::Intersection);
  // The foreground spans 0 to 10 and the background 5 to 15 on both axes, so the union is 15 wide
  // and the intersection 5 wide. If the cache ignored the extent type, both lookups would return
  // one kernel and one of these two lines would fail.
  EXPECT_EQ(all->applyWithForeground(source(), source({5, 5, 10, 10}))->extent(), (LXRect{0, 0, 15, 15}));
  EXPECT_EQ(common->applyWithForeground(source(), source({5, 5, 10, 10}))->extent(), (LXRect{5, 5, 5, 5}));
  const LogCapture log;
  // The text is already cached as a blend kernel. A hit on the text alone would return that kernel
  // here, where a warp kernel was asked for and null is expected.
  EXPECT_FALSE(VLWarpKernel::cachedKernelWithString(add));
  EXPECT_TRUE(log.has("calling convensions of a VLWarpKernel"));
  EXPECT_TRUE(VLColorKernel::cachedKernelWithString(add));
  VLKernel::clearCache();
  // The variable all still holds the old kernel, so its address can't be reused. A different
  // pointer therefore proves that the cache was emptied.
  EXPECT_NE(VLBlendKernel::cachedKernelWithString(add, VLBlendKernel::Union), all);
}

// Each parameter type with values that it takes and values that it refuses.
TEST(Kernel, TestsItsArguments) {
  // Makes a vector of n zeros. Just the count matters to the checks, and n may be at most 16, the
  // size of the array.
  const auto vector = [](size_t n) {
    const double values[16] = {};
    return Any(VLVector::vectorWithValues(values, n));
  };
  // The rules aren't uniform. A vec2 takes a longer vector, even one of 5, while a vec4 takes 3 or
  // 4 values but refuses 5. A vec4 also takes a colour, or an image whose extent is one pixel wide
  // and high, but not one of 2 x 1. A mat3 takes 6 or 9 values, and a __color takes a vector but
  // no plain number.
  const struct {
    const char* type;
    std::vector<Any> taken, refused;
  } cases[] = {
      {"float", {1, vector(1)}, {"1", vector(2), nullptr}},
      {"vec2", {vector(2), vector(5)}, {vector(1), 1}},
      {"vec3", {vector(3), vector(4)}, {vector(2)}},
      {"vec4",
       {vector(3), vector(4), VLColor::redColor(), source({3, 3, 1, 1})},
       {vector(2), vector(5), source({0, 0, 2, 1})}},
      {"mat3", {vector(6), vector(9)}, {vector(8)}},
      {"int", {1}, {vector(1)}},
      {"__color", {VLColor::redColor(), vector(1)}, {1}},
      {"__sample", {source(), VLSampler::samplerWithImage(source())}, {1}},
  };
  const LogCapture log;
  for (const auto& c : cases) {
    // The tested type is the second parameter, which the messages call parameter 1. The body
    // ignores v, so the result depends on the argument check and not on what the kernel computes.
    const auto kernel =
        VLColorKernel::kernelWithString(bwFormat("kernel vec4 k(__sample s, %s v) { return s; }", c.type));
    // Stops the test here, because the loops below dereference the kernel.
    ASSERT_TRUE(kernel) << c.type;
    for (const Any& v : c.taken)
      EXPECT_TRUE(kernel->applyWithExtent(kExtent, {source(), v})) << c.type << " " << v->description();
    for (const Any& v : c.refused)
      EXPECT_FALSE(kernel->applyWithExtent(kExtent, {source(), v})) << c.type << " " << v->description();
  }
  // This message comes from the vec2 row, where the number 1 is refused.
  EXPECT_TRUE(
      log.has("type mismatch for kernel 'k' parameter 1. Expected a VLVector of count 2 or more. Got BWNumber."));
  const auto fade = VLColorKernel::kernelWithString(kFade);
  // kFade declares two parameters and gets one argument. The count is checked too, not just the
  // types.
  EXPECT_FALSE(fade->applyWithExtent(kExtent, {source()}));
  EXPECT_TRUE(log.has("expected 2 but saw 1."));
  // With an empty extent, arguments aren't checked.
  EXPECT_EQ(fade->applyWithExtent({}, {}), VLImage::emptyImage());
}

TEST(Kernel, AppliesWithTheArgumentsOfItsClass) {
  const LogCapture log;
  // A warp kernel receives its image apart from the arguments, so the list named by holds the
  // vector alone. The form without an input image is refused with a message that names the right
  // method.
  const auto shift = VLWarpKernel::kernelWithString(kShift);
  const VLKernel::Arguments by{VLVector::vectorWithX(1, 2)};
  EXPECT_TRUE(shift->applyWithExtent(kExtent, nullptr, source(), by));
  // A missing input image isn't an error here: the result is the empty image and not null.
  EXPECT_EQ(shift->applyWithExtent(kExtent, nullptr, Ref<VLImage>(), by), VLImage::emptyImage());
  EXPECT_FALSE(shift->applyWithExtent(kExtent, nullptr, by));
  EXPECT_TRUE(log.has("is not supported.  Use applyWithExtent:roiCallback:inputImage:arguments:options: instead."));

  const auto near = VLKernel::kernelWithString(kNear);
  const VLKernel::Arguments arguments{source(), VLColor::redColor()};
  // The lambda dereferences the result, so an image must come back even for a format that isn't
  // supported. RGBA8 turns into BGRA8, Rh is kept, and A16 leaves the output format at 0 with a
  // message in the log.
  const auto format = [&](VLFormat f) {
    return near->applyWithExtent(kExtent, nullptr, arguments, {{kVLKernelOutputFormat, f}})->outputFormat();
  };
  EXPECT_EQ(format(kVLFormatRGBA8), kVLFormatBGRA8);
  EXPECT_EQ(format(kVLFormatRh), kVLFormatRh);
  EXPECT_EQ(format(kVLFormatA16), 0);
  EXPECT_TRUE(log.has("kVLKernelOutputFormat value (A16) is not supported."));

  // The first 13 characters are enough to tell the class; what follows in the description isn't
  // compared.
  EXPECT_EQ(VLColorKernel::kernelWithString(kFade)->debugDescription().substr(0, 13), "<VLColorKerne");
  // Index 1 is the vec4 parameter c of kNear, so the described vector size is 4.
  EXPECT_EQ((*as<BWDictionary>((*near->parameters())[1]))["VLVectorSize"]->intValue(), 4);
}

TEST(Kernel, MayCoverAQuarterOfThePlane) {
  // A kernel without parameters can fill a region that has no input. The extent is far larger than
  // integer coordinates can express, and the rendered square of 4 x 4 pixels lies across its
  // corner at the origin, so 4 of the 16 pixels must be white.
  const auto white = VLColorKernel::kernelWithString("kernel vec4 white() { return vec4(1.0); }");
  VL::expectPicture(white->applyWithExtent({0, 0, 1e300, 1e300}, {}), {-2, -2, 4, 4},
                    [](int x, int y) { return x < 0 || y < 0 ? vec4{} : vec4{1, 1, 1, 1}; });
}

TEST(Kernel, BuiltInOnesCannotBeChanged) {
  const auto kernel = VLBlendKernel::sourceIn();
  // The setter returns normally but has no effect on a kernel of the library. Code that needs
  // other settings has to make its own kernel.
  kernel->setIsClearIfBackIsClear(false);
  EXPECT_TRUE(kernel->isClearIfBackIsClear());
  const auto matrix = VLKernel::colorMatrixBiasKernel();
  // The current value is read first and then its opposite is set, so an accepted change would show
  // whichever value the library uses.
  const bool before = matrix->preservesRange();
  matrix->setPreservesRange(!before);
  EXPECT_EQ(matrix->preservesRange(), before);
}

TEST(BlendKernel, TakesShortcutsForEmptyImages) {
  const auto s = source(), none = VLImage::emptyImage();
  // With one side empty, source-over returns the other image itself rather than a new image that
  // wraps it. That is why s and none are kept in variables and compared with the results.
  EXPECT_EQ(VLBlendKernel::sourceOver()->applyWithForeground(s, none), s);
  EXPECT_EQ(VLBlendKernel::sourceOver()->applyWithForeground(none, s), s);
  EXPECT_EQ(VLBlendKernel::sourceIn()->applyWithForeground(s, none), none);
  EXPECT_EQ(VLBlendKernel::source()->applyWithForeground(none, s), none);
  // A background that reaches beyond the foreground doesn't enlarge the result, since source-out
  // shows nothing but foreground.
  EXPECT_EQ(VLBlendKernel::sourceOut()->applyWithForeground(s, source({5, 5, 50, 50}))->extent(), kExtent);
}

// Shortcuts for missing images must return what the formula returns.
TEST(BlendKernel, CompositesOverItsExtent) {
  // The foreground covers columns 0 to 3 and the background columns 2 to 5. Columns 2 and 3 hold
  // both, and the union is 6 columns wide.
  constexpr LXRect kFore{0, 0, 4, 4}, kBack{2, 0, 4, 4}, kBoth{2, 0, 2, 4}, kEither{0, 0, 6, 4};
  // Premultiplied colours, so no component exceeds its alpha. The alphas add up to 0.9, which
  // keeps the two adding kernels below one, and green is the one component that is smaller in the
  // foreground, so that componentMin has to choose for each component.
  const vec4 fore{0.3f, 0.1f, 0.5f, 0.6f}, back{0.1f, 0.2f, 0.05f, 0.3f}, clear{0, 0, 0, 0};
  const auto a = VL::picture(4, 4, [&](int, int) { return fore; }),
             b = VL::picture(4, 4, [&](int, int) {
                   return back;
                 })->imageByApplyingTransform(LXAffineTransformMakeTranslation(2, 0));
  using K = VLBlendKernel;
  // The extent is what the kernel promises for the pair a and b, and it may be larger than the
  // visible part: clear still reports the union. The formula gets premultiplied pixels.
  // Source-atop in column 3, for example, gives a red of 0.3 * 0.3 + 0.1 * (1 - 0.6) = 0.13, and
  // in column 1, without background, it gives 0.
  const struct {
    Ref<K> kernel;
    LXRect extent;
    vec4 (*formula)(vec4 s, vec4 d);
  } cases[] = {
      {K::componentAdd(), kEither, [](vec4 s, vec4 d) { return s + d; }},
      {K::componentMultiply(), kBoth, [](vec4 s, vec4 d) { return s * d; }},
      {K::componentMin(), kBoth,
       [](vec4 s, vec4 d) { return s.w > d.w ? vec4{d.x, std::min(s.y, d.y), d.z, d.w} : s; }},
      {K::clear(), kEither, [](vec4 s, vec4) { return s * 0.f; }},
      {K::source(), kEither, [](vec4 s, vec4) { return s; }},
      {K::destination(), kEither, [](vec4, vec4 d) { return d; }},
      {K::sourceOver(), kEither, [](vec4 s, vec4 d) { return s + d * (1 - s.w); }},
      {K::destinationOver(), kEither, [](vec4 s, vec4 d) { return d + s * (1 - d.w); }},
      {K::sourceIn(), kBoth, [](vec4 s, vec4 d) { return s * d.w; }},
      {K::destinationIn(), kBoth, [](vec4 s, vec4 d) { return d * s.w; }},
      {K::sourceOut(), kFore, [](vec4 s, vec4 d) { return s * (1 - d.w); }},
      {K::destinationOut(), kEither, [](vec4 s, vec4 d) { return d * (1 - s.w); }},
      {K::sourceAtop(), kEither, [](vec4 s, vec4 d) { return s * d.w + d * (1 - s.w); }},
      {K::destinationAtop(), kEither, [](vec4 s, vec4 d) { return d * s.w + s * (1 - d.w); }},
      {K::exclusiveOr(), kEither, [](vec4 s, vec4 d) { return s * (1 - d.w) + d * (1 - s.w); }},
      {K::plusLighter(), kEither, [](vec4 s, vec4 d) { return s + d; }},
  };
  const auto none = VLImage::emptyImage();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.kernel->name());
    EXPECT_EQ(c.kernel->applyWithForeground(a, b)->extent(), c.extent);
    // Runs each kernel with both images and then with one of them missing. All three pictures are
    // compared over the union, so pixels outside the promised extent must be transparent as well.
    for (const auto& pair : {std::pair(a, b), std::pair(a, none), std::pair(none, b)})
      VL::expectPicture(c.kernel->applyWithForeground(pair.first, pair.second), kEither, [&](int x, int) {
        // A missing image counts as clear in every column. The background needs no upper bound,
        // because the compared region ends where it does, at column 6.
        return c.formula(pair.first == a && x < kFore.width ? fore : clear,
                         pair.second == b && x >= kBack.x ? back : clear);
      });
  }
}

// Separable modes of two colours, and the results of the others for colours worked out by hand.
TEST(BlendKernel, ComputesItsFormula) {
  // Both colours are opaque, so premultiplied and plain values are the same and the result has an
  // alpha of 1. The channels lie on both sides of 0.5, and the red of the foreground lies exactly
  // on it, to reach different branches of the formulas.
  const vec4 fore{0.5f, 0.2f, 0.75f, 1}, back{0.25f, 0.6f, 0.4f, 1};
  const auto a = VL::picture(4, 4, [&](int, int) { return fore; }),
             b = VL::picture(4, 4, [&](int, int) { return back; });
  // Each formula works on one channel at a time and is called three times per pixel. Hard mix, for
  // instance, sees sums of 0.75, 0.8 and 1.15 and gives 0, 0 and 1.
  const struct {
    const char* name;
    Ref<VLBlendKernel> kernel;
    std::function<float(float s, float d)> formula;
  } cases[] = {
      {"multiply", VLBlendKernel::multiply(), [](float s, float d) { return s * d; }},
      {"screen", VLBlendKernel::screen(), [](float s, float d) { return s + d - s * d; }},
      {"overlay", VLBlendKernel::overlay(),
       [](float s, float d) { return d < 0.5f ? 2 * s * d : 1 - 2 * (1 - s) * (1 - d); }},
      {"hardLight", VLBlendKernel::hardLight(),
       [](float s, float d) { return s < 0.5f ? 2 * s * d : 1 - 2 * (1 - s) * (1 - d); }},
      {"colorDodge", VLBlendKernel::colorDodge(), [](float s, float d) { return std::min(d / (1 - s), 1.0f); }},
      {"colorBurn", VLBlendKernel::colorBurn(), [](float s, float d) { return std::max(1 - (1 - d) / s, 0.0f); }},
      {"softLight", VLBlendKernel::softLight(),
       [](float s, float d) {
         // The polynomial and the square root meet at d = 0.25, where both give 0.5, so the curve
         // has no jump.
         const float e = d <= 0.25f ? ((16 * d - 12) * d + 4) * d : std::sqrt(d);
         return s <= 0.5f ? d - (1 - 2 * s) * d * (1 - d) : d + (2 * s - 1) * (e - d);
       }},
      {"vividLight", VLBlendKernel::vividLight(),
       [](float s, float d) { return std::clamp(s < 0.5f ? 1 - (1 - d) / (2 * s) : d / (2 * (1 - s)), 0.0f, 1.0f); }},
      {"pinLight", VLBlendKernel::pinLight(),
       [](float s, float d) { return s < 0.5f ? std::min(d, 2 * s) : std::max(d, 2 * s - 1); }},
      {"hardMix", VLBlendKernel::hardMix(), [](float s, float d) { return s + d > 1 ? 1.0f : 0.0f; }},
      {"divide", VLBlendKernel::divide(), [](float s, float d) { return std::min(d / s, 1.0f); }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    VL::expectPicture(c.kernel->applyWithForeground(a, b), {0, 0, 4, 4}, [&](int, int) {
      return vec4{c.formula(fore.x, back.x), c.formula(fore.y, back.y), c.formula(fore.z, back.z), 1};
    });
  }
  // Luminosity is 0.3505 of the foreground and 0.473 of the background.
  const auto lum = [](vec4 c) { return 0.3f * c.x + 0.59f * c.y + 0.11f * c.z; };
  // The pictures are flat, so one pixel stands for the whole result.
  const auto pixel = [&](const Ref<VLBlendKernel>& k) {
    return VL::rendered(k->applyWithForeground(a, b), {0, 0, 4, 4}).at(1, 1);
  };
  // Colour, hue and saturation take over some property of the foreground but keep the luminosity
  // of the background. The luminosity blend does the reverse.
  EXPECT_NEAR(lum(pixel(VLBlendKernel::color())), lum(back), 1e-3);
  EXPECT_NEAR(lum(pixel(VLBlendKernel::hue())), lum(back), 1e-3);
  EXPECT_NEAR(lum(pixel(VLBlendKernel::saturation())), lum(back), 1e-3);
  EXPECT_NEAR(lum(pixel(VLBlendKernel::luminosity())), lum(fore), 1e-3);
  // These two choose a whole colour by its luminosity and not the smaller or larger value of each
  // channel. The foreground is darker, so its red of 0.5 is expected although the background's red
  // is 0.25. A blend by channel would swap the two results.
  EXPECT_NEAR(pixel(VLBlendKernel::darkerColor()).x, fore.x, 1e-3);
  EXPECT_NEAR(pixel(VLBlendKernel::lighterColor()).x, back.x, 1e-3);
  // The foreground is half transparent.
  const auto half = VL::picture(4, 4, [&](int, int) { return fore * 0.5f; });
  // The constant is the product of the two opaque colours. At half coverage, half of the
  // background stays and half is replaced by the product, so red is 0.125 + 0.0625 = 0.1875.
  VL::expectPicture(VLBlendKernel::multiply()->applyWithForeground(half, b), {0, 0, 4, 4},
                    [&](int, int) { return back * 0.5f + vec4{0.125f, 0.12f, 0.3f, 1} * 0.5f; });
  // The formula takes the square root of the background, which negative colours don't have.
  const auto gray = [](float v) { return VL::picture(4, 4, [=](int, int) { return vec4{v, v, v, 1}; }); };
  VL::expectPicture(VLBlendKernel::softLight()->applyWithForeground(gray(-0.5f), gray(-0.3f)), {0, 0, 4, 4},
                    [](int, int) { return vec4{0, 0, 0, 1}; });
}

// Also with a low alpha, by which the device divides a little less exactly.
TEST(BlendKernel, BurningWhiteWithBlackKeepsWhite) {
  // White at 256 alphas, from 1/257 to 256/257, premultiplied. Burning it with black leads to 0 /
  // 0 in the formula, and a slightly inexact division by alpha would turn that into a large
  // negative value and hence black.
  const auto white = VL::picture(256, 1, [](int x, int) { return vec4{1, 1, 1, 1} * (float(x + 1) / 257); });
  const auto black = VLImage::blackImage()->imageByCroppingToRect(white->extent());
  for (const auto& kernel : {VLBlendKernel::colorBurn(), VLBlendKernel::vividLight()}) {
    // One row of 256 pixels with four floats each, so the size of the array is also the number of
    // bytes per row.
    std::array<float, 1024> p{};
    VLContext::context()->render(kernel->applyWithForeground(black, white), p.data(), sizeof p, white->extent(),
                                 kVLFormatRGBAf, Ref<LXColorSpace>());
    // The foreground is opaque, so it fills the uncovered part of each pixel with black. Red then
    // equals the alpha of the white pixel.
    for (size_t x = 0; x < 256; x++) EXPECT_NEAR(p[4 * x], float(x + 1) / 257, 1e-3) << kernel->name() << x;
  }
}

// After these filters, white and black have rounding errors, which must not change the result.
TEST(BlendKernel, TreatsFilteredBlackAndWhiteAsExact) {
  const auto white = VL::picture(4, 4, [](int, int) { return vec4{1, 1, 1, 1}; });
  const auto black = VL::picture(4, 4, [](int, int) { return vec4{0, 0, 0, 1}; });
  // In each pair the formula comes to 0 / 0, where the background must win. If white arrives as
  // 0.9999, an unguarded burn computes 1 - 0.0001 / 0 and gives black instead of white.
  const struct {
    Ref<VLBlendKernel> kernel;
    Ref<VLImage> fore, back;
  } cases[] = {{VLBlendKernel::colorBurn(), black, white},
               {VLBlendKernel::vividLight(), black, white},
               {VLBlendKernel::colorDodge(), white, black},
               {VLBlendKernel::vividLight(), white, black},
               {VLBlendKernel::divide(), black, black}};
  for (const auto& c : cases)
    for (const char* filter : {"VLPhotoEffectTonal", "VLHueAdjust", "VLVibrance"}) {
      SCOPED_TRACE(c.kernel->name() + " over " + filter);
      // The expected result is the background itself: 1 where it is white and 0 where it is black.
      const float tone = c.back == white;
      const auto paper = c.back->imageByApplyingFilter(filter, BWDictionary::of({}));
      VL::expectPicture(c.kernel->applyWithForeground(c.fore, paper), {0, 0, 4, 4},
                        [=](int, int) { return vec4{tone, tone, tone, 1}; });
    }
}

using K = VLBlendKernel;
// Holds functions instead of kernels, so the table can be a constant and the kernels are fetched
// when a test calls them. A blend that is added to the library needs an entry here to be covered
// by the two tests below.
constexpr Ref<K> (*kBlends[])() = {K::componentAdd,    K::componentMultiply,
                                   K::componentMin,    K::componentMax,
                                   K::clear,           K::source,
                                   K::destination,     K::sourceOver,
                                   K::destinationOver, K::sourceIn,
                                   K::destinationIn,   K::sourceOut,
                                   K::destinationOut,  K::sourceAtop,
                                   K::destinationAtop, K::exclusiveOr,
                                   K::plusDarker,      K::plusLighter,
                                   K::multiply,        K::screen,
                                   K::overlay,         K::darken,
                                   K::lighten,         K::colorDodge,
                                   K::colorBurn,       K::hardLight,
                                   K::softLight,       K::difference,
                                   K::exclusion,       K::subtract,
                                   K::divide,          K::linearBurn,
                                   K::linearDodge,     K::vividLight,
                                   K::linearLight,     K::pinLight,
                                   K::hardMix,         K::darkerColor,
                                   K::lighterColor,    K::hue,
                                   K::saturation,      K::color,
                                   K::luminosity};

TEST(BlendKernel, OnlySumsCanExceedAnAlphaOfOne) {
  constexpr LXRect kFrame{0, 0, 5, 5};
  // The foreground's alpha grows with x and the background's with y, both in steps of a quarter,
  // so the 25 pixels contain each pairing of the alphas 0, 0.25, 0.5, 0.75 and 1.
  const auto fore = VL::picture(5, 5, [](int x, int) { return vec4{0.9f, 0.2f, 0.6f, 1} * (float(x) / 4); });
  const auto back = VL::picture(5, 5, [](int, int y) { return vec4{0.7f, 0.8f, 0.1f, 1} * (float(y) / 4); });
  const auto green = VLImage::greenImage()->imageByCroppingToRect(kFrame);
  for (const auto& make : kBlends) {
    // These two add the alphas as well, so two opaque pixels may give 2.
    if (make == K::componentAdd || make == K::plusLighter) continue;
    const auto blended = make()->applyWithForeground(fore, back);
    const VL::Picture alone = VL::rendered(blended, kFrame),
                      laid = VL::rendered(blended->imageByCompositingOverImage(green), kFrame);
    for (int i = 0; i < 25; i++) {
      // The index runs through the rows, so 7 is the pixel at x = 2 and y = 1. A NaN fails the
      // next check too, since both of its comparisons are then false.
      const float alpha = alone.at(i % 5, i / 5).w;
      EXPECT_TRUE(alpha >= 0 && alpha <= 1.001f) << make()->name() << " " << i << ": " << alpha;
      EXPECT_NEAR(laid.at(i % 5, i / 5).w, 1, 1e-3) << make()->name() << " " << i;
    }
  }
}

// Where one image is transparent, blends either keep or remove the other one. This holds outside and inside the first
// image's extent, also for negative and infinite colours.
struct BlendsOfBrightColors : testing::TestWithParam<float> {};
// The parameter is the blue component. 2.5 is brighter than white but finite, while infinity turns
// into NaN as soon as a blend multiplies it by 0.
INSTANTIATE_TEST_SUITE_P(, BlendsOfBrightColors, testing::Values(2.5f, INFINITY));

TEST_P(BlendsOfBrightColors, KeepAnImageWhereTheOtherIsTransparent) {
  constexpr LXRect kFrame{0, 0, 12, 4};
  const auto colors = [](int first) -> VL::Colors {
    return [=](int x, int y) {
      // The alpha runs through 0, 0.5 and 1. The two images start at 0 and 4, which shifts their
      // patterns against each other by one step, so their overlap has pixels where just one of
      // them is transparent.
      const float alpha = float((x + 2 * y + first) % 3) / 2;
      // Transparent pixels return early, because infinity times an alpha of 0 would be NaN and not
      // 0.
      if (x < first || x >= first + 8 || alpha == 0) return vec4{};
      return vec4{-0.4f, 0.2f + float(x) / 20, GetParam(), 1} * alpha;
    };
  };
  // The crop makes the extents exact: columns 0 to 7 for the foreground and 4 to 11 for the
  // background. Transparency then occurs both inside an extent and outside it.
  const auto laid = [&](int first) {
    return VL::picture(12, 4, colors(first))->imageByCroppingToRect({double(first), 0, 8, 4});
  };
  const auto fore = laid(0), back = laid(4);
  for (const auto& make : kBlends) {
    const auto kernel = make();
    SCOPED_TRACE(kernel->name());
    const auto blended = kernel->applyWithForeground(fore, back);
    const VL::Picture whole = VL::rendered(blended, kFrame);
    // Each column lies entirely on one side of the edges at 4 and 8, so a render of it may take
    // another path than the whole picture. Both must give the same pixels.
    for (int x = 0; x < 12; ++x) {
      const LXRect column{double(x), 0, 1, 4};
      EXPECT_EQ(VL::differences(VL::rendered(blended, column), whole).first, "");
    }
    // Where both images show, any result is accepted by comparing it with itself. Elsewhere the
    // pixel must either vanish, with its colours at 0 too, or equal the one visible image, which
    // is s + d because the other is zero.
    const VL::Colors expected = [&](int x, int y) {
      const vec4 s = colors(0)(x, y), d = colors(4)(x, y), got = whole.at(x, y);
      return s.w > 0 && d.w > 0 ? got : got.w == 0 ? vec4{} : s + d;
    };
    EXPECT_EQ(VL::differences(whole, expected, 2e-3f).first, "");
  }
}

TEST(Sampler, TurnsOptionsIntoOperations) {
  const auto recipe = [](const Ref<BWDictionary>& options) {
    return VL::in_words(VLSampler::samplerWithImage(source(), options)->_internalRepresentation());
  };
  // The recipe reads from the inside out: the image is clamped at its extent first, and the matrix
  // is applied to the endless result. Nearest sampling is noted on both levels.
  EXPECT_EQ(recipe({{kVLSamplerWrapMode, kVLSamplerWrapClamp},
                    {kVLSamplerFilterMode, kVLSamplerFilterNearest},
                    {kVLSamplerAffineMatrix, BWArray::of(2, 0, 0, 2, 0, 0)}}),
            "samplemode nearest(affine [2 0 0 2 0 0](samplemode nearest(clampRect [0 0 10 10](source))))");
  const LogCapture log;
  // The matrix has five numbers instead of six, and the colour space is a number. None of the
  // three options changes the recipe, and the sampler is still made.
  EXPECT_EQ(recipe({{kVLSamplerAffineMatrix, BWArray::of(2, 0, 0, 2, 0)},
                    {kVLSamplerWrapMode, kVLSamplerWrapPeriodic},
                    {kVLSamplerColorSpace, 1}}),
            "source");
  EXPECT_TRUE(log.has("kVLSamplerAffineMatrix value because it is not a valid object"));
  EXPECT_FALSE(VLSampler::samplerWithImage(nullptr));
  // An infinite image has no border, where a blur would fade.
  const auto red = VLImage::redImage()->imageByCroppingToRect({0, 0, 10, 10});
  // The clamp has to come before the blur. In the other order the blur would fade the edges, and
  // the clamp would repeat the faded pixels.
  const auto endless =
      VLSampler::samplerWithImage(red, {{kVLSamplerBlur, 4}, {kVLSamplerWrapMode, kVLSamplerWrapClamp}});
  const auto image = VLImage::imageWithInternalRepresentation(endless->_internalRepresentation());
  // The region reaches 40 pixels beyond the red square on each side, ten times the blur value, and
  // must be evenly red.
  VL::expectPicture(image, {-40, -40, 90, 90}, [](int, int) { return vec4{1, 0, 0, 1}; });
}

TEST(FilterShape, KeepsWholeEdges) {
  const auto shape = [](const LXRect& r) { return VLFilterShape::shapeWithRect(r); };
  const auto s = shape({0.5, 0.5, 1, 1}), everywhere = make<VLFilterShape>();
  // A shape holds whole pixels. The rectangle from 0.5 to 1.5 is rounded outwards to 0 to 2. A
  // shape made without a rectangle is infinite, so it changes nothing in an intersection and
  // swallows everything in a union.
  EXPECT_EQ(s->extent(), (LXRect{0, 0, 2, 2}));
  // A negative size is turned round first: from 2 back by 2 is the range 0 to 2.
  EXPECT_EQ(shape({2, 2, -2, -2})->extent(), (LXRect{0, 0, 2, 2}));
  EXPECT_TRUE(s->intersectWith(shape({5, 5, 1, 1}))->description().ends_with("[empty]>"));
  EXPECT_EQ(s->intersectWith(everywhere)->extent(), s->extent());
  EXPECT_TRUE(LXRectIsInfinite(s->unionWith(everywhere)->extent()));
  EXPECT_FALSE(s->unionWith(nullptr));
  const LXAffineTransform half{1, 0, 0, 1, 0.5, 0};
  // Shifted by a half, the shape spans 0.5 to 2.5 in x. The flag chooses the rounding: false takes
  // each touched pixel, 0 to 3, and true keeps the pixels that are wholly inside, 1 to 2.
  EXPECT_EQ(s->transformBy(half, false)->extent(), (LXRect{0, 0, 3, 2}));
  EXPECT_EQ(s->transformBy(half, true)->extent(), (LXRect{1, 0, 1, 2}));
  EXPECT_TRUE(LXRectIsInfinite(everywhere->insetByX(3, 3)->extent()));
}

}  // namespace
