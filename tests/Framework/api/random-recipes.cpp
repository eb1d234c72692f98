// Random recipes of steps that move whole pixels. Whatever the render graph merges, moves, drops and caches, each pixel
// must equal the result of a simple function.
#include <gtest/gtest.h>

#include "Velorin/Velorin.h"
#include "support/copying-processor.h"
#include "support/dice.h"
#include "support/pictures.h"
#include "support/pixels.h"
#include "support/renderers.h"

namespace {

using VL::Colors;

// The same picture held twice: image goes through the render graph, while colors gives the
// premultiplied colour expected at pixel (x, y). A step must change both alike, or the comparison
// fails for a reason that has nothing to do with rendering. words spells out the chain of steps
// for the failure message.
struct Recipe {
  Ref<VLImage> image;
  Colors colors;
  std::string words;
};

// A pixel is the unit square whose lower corner is (x, y), and it counts as inside only if the
// whole square is. For a rect at x = -4 of width 3, these are pixels -4, -3 and -2.
bool holds(const LXRect& r, int x, int y) { return LXRectContainsRect(r, {double(x), double(y), 1, 1}); }
std::string wordsOf(const LXRect& r) { return bwFormat("%g %g %g %g", r.x, r.y, r.width, r.height); }

Colors within(const LXRect& r, Colors colors) {
  return [=](int x, int y) { return holds(r, x, y) ? colors(x, y) : vec4{}; };
}

// The last pixel is one less than the far edge: x = -4 and width 3 clamp to -4..-2. The rect must
// be finite and at least one pixel wide and high, since std::clamp needs its low bound not above
// its high one.
Colors clampedTo(const LXRect& r, Colors colors) {
  return [=](int x, int y) {
    return colors(std::clamp(x, int(r.x), int(r.x + r.width) - 1), std::clamp(y, int(r.y), int(r.y + r.height) - 1));
  };
}

class Cook {
 public:
  explicit Cook(uint32_t seed) : dice_(seed) {}

  // Each step takes the last result, or an earlier one, which then has several readers.
  Recipe recipe() {
    using Step = Recipe (Cook::*)(const Recipe&);
    // over stands here twice, so it comes up twice as often as any other step.
    static constexpr Step kSteps[] = {&Cook::moved,     &Cook::turned,   &Cook::cropped, &Cook::clamped,
                                      &Cook::recolored, &Cook::opaque,   &Cook::mixed,   &Cook::over,
                                      &Cook::over,      &Cook::smeared,  &Cook::warped,  &Cook::processed,
                                      &Cook::stored,    &Cook::replaced, &Cook::masked};
    made_ = {source()};
    for (int n = dice_.between(2, 7); n > 0; --n) {
      const Step step = kSteps[dice_.between(0, std::size(kSteps) - 1)];
      const Recipe next = (this->*step)(dice_.oneIn(5) ? other() : Recipe(made_.back()));
      // A crop or mask may leave nothing. Such a result is dropped and the next step starts from
      // an earlier one, so each recipe in made_ has a non-empty extent, which clamped() relies on
      // when it clamps to the extent itself.
      if (!LXRectIsEmpty(next.image->extent())) made_.push_back(next);
    }
    return made_.back();
  }

  // Whole numbers with sides of at least 1, so edges never cut a pixel. Braces evaluate left to
  // right, which keeps the order of the four rolls fixed for a seed.
  LXRect rect() {
    return {double(dice_.between(-12, 12)), double(dice_.between(-12, 12)), double(dice_.between(1, 24)),
            double(dice_.between(1, 24))};
  }

 private:
  // Either a fresh source, moved so that it overlaps only in part, or any recipe kept so far, the
  // latest included. The second choice is what makes a graph where one image is read along several
  // paths.
  Recipe other() { return dice_.oneIn(2) ? moved(source()) : made_[size_t(dice_.between(0, int(made_.size()) - 1))]; }

  Recipe source() {
    if (dice_.oneIn(3)) {
      const vec4 c{float(dice_.between(0, 1)), dice_.oneIn(3) ? 0.5f : 0, dice_.oneIn(3) ? 0.25f : 0, 1};
      const Recipe fill{VLImage::withColorR(c.x, c.y, c.z, c.w), [=](int, int) { return c; },
                        bwFormat("color(%g %g %g)", c.x, c.y, c.z)};
      // A plain colour has no bounds; most are cropped, but some stay infinite so that later steps
      // meet infinite extents too.
      return dice_.oneIn(4) ? fill : cropped(fill);
    }
    const int width = dice_.between(1, 5) * 4, height = dice_.between(1, 3) * 7, phase = dice_.between(0, 2);
    const bool opaque = dice_.oneIn(2), clamps = dice_.oneIn(4), provided = dice_.oneIn(2);
    const Colors colors = [=](int x, int y) {
      const vec4 c = VL::testColor(3 * x + phase, 2 * y);
      return opaque ? vec4{c.x, c.y, c.z, 1} : c;
    };
    Pixels pixels = floatPixels(size_t(width), size_t(height), [&](size_t x, size_t y) {
      // Rows in memory run from the top while y in the image runs upward, so with height 7 row 0
      // holds y = 6.
      const vec4 c = colors(int(x), height - 1 - int(y));
      return RGBA{c.x, c.y, c.z, c.w};
    });
    const Ref<BWDictionary> options = {{kVLImageAlphaOne, opaque}, {kVLImageClampToEdge, clamps}};
    if (dice_.oneIn(2)) options->set(kVLImageProviderTileSize, 8);
    // The pixels are captured by value because the provider can be called at render time, after
    // source() has returned. It may be asked for just a part, and rowBytes is the stride of the
    // target, not of the source.
    const auto provide = [pixels](void* memory, size_t rowBytes, size_t x, size_t y, size_t w, size_t h) {
      ASSERT_TRUE(x + w <= pixels.width && y + h <= pixels.height);
      for (size_t row = 0; row < h; ++row)
        std::memcpy(static_cast<uint8_t*>(memory) + row * rowBytes, pixels.at<float>(x, y + row), w * sizeof(vec4));
    };
    const LXRect all{0, 0, double(width), double(height)};
    return {provided ? VLImage::withImageProvider(provide, pixels.width, pixels.height, pixels.format, nullptr, options)
                     : pixels.image(options),
            clamps ? clampedTo(all, colors) : within(all, colors),
            bwFormat("%s(%d %d%s%s)", provided ? "provider" : "bitmap", width, height, opaque ? " opaque" : "",
                     clamps ? " clamped" : "")};
  }

  Recipe replaced(const Recipe&) { return source(); }

  Recipe moved(const Recipe& r) {
    const int dx = dice_.between(-20, 20), dy = dice_.between(-20, 20);
    // The expected function looks backward: after a move by 5, pixel 7 shows what was at pixel 2.
    return {r.image->imageByApplyingTransform({1, 0, 0, 1, double(dx), double(dy)}),
            [=](int x, int y) { return r.colors(x - dx, y - dy); }, r.words + bwFormat(".move(%d %d)", dx, dy)};
  }

  // Both transforms map edges, so 9 turns into 8 for pixels: a flip takes the square from y to y +
  // 1 to the one from 8 - y to 9 - y. The turn sends (x, y) to (9 - y, x), hence the swapped
  // arguments in its function.
  Recipe turned(const Recipe& r) {
    if (dice_.oneIn(2))
      return {r.image->imageByApplyingTransform({1, 0, 0, -1, 0, 9}), [=](int x, int y) { return r.colors(x, 8 - y); },
              r.words + ".flip"};
    return {r.image->imageByApplyingTransform({0, 1, -1, 0, 9, 0}), [=](int x, int y) { return r.colors(y, 8 - x); },
            r.words + ".turn"};
  }

  Recipe cropped(const Recipe& r) {
    const LXRect to = rect();
    return {r.image->imageByCroppingToRect(to), within(to, r.colors), r.words + ".crop(" + wordsOf(to) + ")"};
  }

  Recipe clamped(const Recipe& r) {
    // An infinite extent has no edge pixels and can't be turned into ints, so it always gets a
    // random rect. That rect may reach past the image, and then transparent edge pixels are what
    // spreads.
    const LXRect extent = r.image->extent(), to = LXRectIsInfinite(extent) || dice_.oneIn(2) ? rect() : extent;
    return {r.image->imageByClampingToRect(to), clampedTo(to, r.colors), r.words + ".clamp(" + wordsOf(to) + ")"};
  }

  Recipe recolored(const Recipe& r) {
    const float bias = dice_.oneIn(2) ? 0.125f : 0, alpha = dice_.oneIn(3) ? 0.5f : 1;
    const float alphaBias = alpha < 1 && dice_.oneIn(2) ? 0.25f : 0;
    const Ref<BWDictionary> inputs = {{"inputRVector", VLVector::vectorWithX(0.5, 0.25, 0, 0)},
                                      {"inputAVector", VLVector::vectorWithX(0, 0, 0, alpha)},
                                      {"inputBiasVector", VLVector::vectorWithX(0, bias, 0, alphaBias)}};
    return {r.image->imageByApplyingFilter("VLColorMatrix", inputs),
            [=](int x, int y) {
              // The matrix works on colour without its alpha, so divide first and multiply by the
              // new alpha last. With bias 0.125 and alpha 1, (0.2, 0.4, 0, 0.5) becomes u = (0.4,
              // 0.8, 0), then (0.4, 0.925, 0), and ends as (0.2, 0.4625, 0, 0.5). Zero alpha gives
              // u = 0, yet with alphaBias 0.25 such a pixel still comes out visible.
              const vec4 c = r.colors(x, y), u = c * (c.w > 0 ? 1 / c.w : 0);
              return vec4{0.5f * u.x + 0.25f * u.y, u.y + bias, u.z, 1} * (alpha * c.w + alphaBias);
            },
            r.words + bwFormat(".matrix(%g %g %g)", bias, alpha, alphaBias)};
  }

  // Alpha is overwritten without rescaling the colour, so a transparent pixel inside both rects
  // turns black. Outside their intersection the result stays transparent.
  Recipe opaque(const Recipe& r) {
    const LXRect to = dice_.oneIn(2) ? rect() : r.image->extent();
    const Colors colors = [=](int x, int y) {
      const vec4 c = r.colors(x, y);
      return vec4{c.x, c.y, c.z, 1};
    };
    return {r.image->imageBySettingAlphaOneInExtent(to), within(LXRectIntersection(to, r.image->extent()), colors),
            r.words + ".opaque(" + wordsOf(to) + ")"};
  }

  Recipe mixed(const Recipe& r) {
    static const auto kernel =
        VLColorKernel::kernelWithString("kernel vec4 mixed(__sample a, __sample b) { return 0.25 * a + 0.75 * b; }");
    const Recipe b = other();
    // The union is needed because a pixel present in just one input still contributes its 0.25 or
    // 0.75 share.
    return {kernel->applyWithExtent(LXRectUnion(r.image->extent(), b.image->extent()), nullptr, {r.image, b.image}),
            [=](int x, int y) { return r.colors(x, y) * 0.25f + b.colors(x, y) * 0.75f; },
            r.words + ".mix(" + b.words + ")"};
  }

  Recipe over(const Recipe& r) {
    const Recipe b = other();
    return {r.image->imageByCompositingOverImage(b.image),
            [=](int x, int y) {
              const vec4 c = r.colors(x, y);
              return c + b.colors(x, y) * std::max(1 - c.w, 0.f);  // an alpha above 1 hides no more than 1
            },
            r.words + ".over(" + b.words + ")"};
  }

  Recipe masked(const Recipe& r) {
    const Recipe b = other();
    return {VLBlendKernel::sourceIn()->applyWithForeground(r.image, b.image),
            [=](int x, int y) { return r.colors(x, y) * b.colors(x, y).w; }, r.words + ".in(" + b.words + ")"};
  }

  Recipe smeared(const Recipe& r) {
    static const auto kernel = VLKernel::kernelWithString(
        "kernel vec4 smeared(sampler s) {"
        "  return 0.5 * (sample(s, samplerTransform(s, destCoord() + vec2(2.0, 0.0))) +"
        "                sample(s, samplerTransform(s, destCoord() - vec2(0.0, 1.0)))); }");
    // Serves both as the region to read for a given output and as the output extent. Reads go 2 to
    // the right and 1 down, so colour spreads 2 to the left and 1 up; a margin of 2 on all sides
    // covers both. The offsets are whole pixels, so no sample falls between two.
    const auto around = [](int, LXRect dest) { return LXRectInset(dest, -2, -2); };
    return {kernel->applyWithExtent(around(0, r.image->extent()), around, {r.image}),
            [=](int x, int y) { return (r.colors(x + 2, y) + r.colors(x, y - 1)) * 0.5f; }, r.words + ".smear"};
  }

  Recipe warped(const Recipe& r) {
    static const auto kernel =
        as<VLWarpKernel>(VLKernel::kernelWithString("kernel vec2 warped() { return destCoord() - vec2(3.0, 1.0); }"));
    // The kernel returns where to read, 3 left and 1 down, so the picture moves the opposite way.
    // The extent moves by (3, 1) and the region to read by (-3, -1); mixing up the signs would cut
    // off an edge.
    const auto back = [](int, LXRect dest) { return LXRectOffset(dest, -3, -1); };
    return {kernel->applyWithExtent(VL::Rectangle(r.image->extent()).translate(3, 1), back, r.image, {}),
            [=](int x, int y) { return r.colors(x - 3, y - 1); }, r.words + ".warp"};
  }

  Recipe processed(const Recipe& r) { return {copiedByProcessor(r.image), r.colors, r.words + ".copy"}; }

  // Keeping an intermediate, cached or not, must not change a pixel, so colors passes through
  // untouched.
  Recipe stored(const Recipe& r) {
    const bool cached = dice_.oneIn(2);
    return {r.image->imageByInsertingIntermediate(cached), r.colors, r.words + (cached ? ".cache" : ".store")};
  }

  // Every choice comes from this one seeded source, so the seed in a failure message is enough to
  // rebuild the recipe. Adding or reordering a roll changes what existing seeds produce.
  Dice dice_;
  std::vector<Recipe> made_;
};

using RandomRecipes = OnBothRenderers;
VL_ON_BOTH_RENDERERS(RandomRecipes);

TEST_P(RandomRecipes, GiveThePixelsOfAPlainLoop) {
  // One context for all, so that what it has cached is tried on other recipes.
  const auto plain =
      newContext({{kVLContextWorkingColorSpace, BWNull::null()}, {kVLContextWorkingFormat, kVLFormatRGBAf}});
  // The device compiles a program for nearly each recipe.
  for (const uint32_t seed : seeds(GetParam() ? 1500 : 25)) {
    Cook cook(seed);
    const Recipe recipe = cook.recipe();
    // First a window from -24 to 40 on both axes, then a random smaller one, so the same graph is
    // also asked for just a part of its result.
    for (const LXRect& rect : {LXRect{-24, -24, 64, 64}, cook.rect()}) {
      // Bounds infinite images to the window. A random rect can miss the image altogether, and
      // then there is nothing to compare.
      const LXRect shown = LXRectIntersection(rect, recipe.image->extent());
      if (LXRectIsEmpty(shown)) continue;
      const auto width = uint64_t(shown.width), height = uint64_t(shown.height);
      const VL::Picture got{shown, make<VL::Bitmap>(width, height, VL::kVLFormatRGBAf, true, nullptr, width * 16)};
      // All bits set makes each float a NaN, so a pixel the render never wrote doesn't pass for
      // transparent black.
      std::memset(got.bitmap->pixels, 0xff, height * width * 16);
      const auto to =
          VLRenderDestination::withBitmapData(got.bitmap->pixels, width, height, width * 16, kVLFormatRGBAf);
      // The wait has to come before the comparison, which reads the same memory the task writes.
      EXPECT_TRUE(plain->startTaskToRender(recipe.image, shown, to, {})->waitUntilCompleted()) << recipe.words;
      const VL::Differences d = VL::differences(got, recipe.colors, 1e-3f);
      EXPECT_EQ(d.count, 0) << "seed " << seed << ": " << recipe.words << " in " << wordsOf(shown) << ": " << d.first;
    }
  }
}

}  // namespace
