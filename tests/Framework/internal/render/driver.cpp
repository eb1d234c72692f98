// Renders whole recipes with the software renderer, and compares them with simple loops.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <mutex>
#include <thread>

#include "core/settings.h"
#include "format/pixel-format-type.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/pixel-images.h"
#include "render/render-destination.h"
#include "render/render.h"
#include "render/tiles/parts.h"
#include "software/sw-context.h"
#include "support/renderings.h"
#include "test-render/kernels.vlkl.h"
#include "values/vector.h"

namespace VL {
namespace {

// Renders recipes on the software context and compares every pixel with colours computed by plain
// functions. source() holds the pattern of colorAt, blurred() and other kernel images build on it,
// tryToRender runs the recipe, and expectColors checks the task's error before the pixels. Several
// tests also look at the task's pass totals or its node, because extra work or a missed reuse
// would not show in the colours.
constexpr int kWidth = 300, kHeight = 200;
// Outside the image the colour is clear, as expected of a render beyond the extent. The divisors
// are powers of two, so floats hold the values exactly and tests can ask for a tolerance of 0.
// Pixel (40, 20) is (40 / 512, 20 / 256, 20 / 64, 1), as (280 + 60) % 64 = 20.
vec4 colorAt(int x, int y) {
  if (x < 0 || y < 0 || x >= kWidth || y >= kHeight) return {};
  return {float(x) / 512, float(y) / 256, float((x * 7 + y * 3) % 64) / 64, 1};
}

Ref<Image> source() { return imageOf(surfaceOf(kWidth, kHeight, kVLFormatRGBAf, colorAt), kVLFormatRGBAf); }

// Reads `reach` pixels to each side.
Ref<Image> blurred(Ref<Image> image, float reach) {
  // Negative insets enlarge a rectangle. The extent grows because pixels up to `reach` outside the
  // image still get colour, and the callback enlarges a request likewise, to cover the input it
  // reads.
  const LXRect extent = LXRectInset(image->extent(), -reach, -reach);
  return make<GeneralKernelImage>(_test_spread, ObjectArray{image, make<Vector>(reach)}, extent,
                                  [reach](int32_t, const LXRect& r) { return LXRectInset(r, -reach, -reach); });
}
// The mean of the pixels `reach` to the left, right, bottom and top. Those outside the image count
// as clear and darken the edges.
vec4 blurredAt(int x, int y, int reach) {
  return (colorAt(x - reach, y) + colorAt(x + reach, y) + colorAt(x, y - reach) + colorAt(x, y + reach)) * 0.25f;
}

// `expected` gets positions in the image, not in the rectangle.
void expectColors(const Rendering& r, const LXRect& rect, const std::function<vec4(int, int)>& expected,
                  float tolerance = 2e-3f) {
  // Leaves only this helper when it fails; the calling test goes on.
  ASSERT_EQ(r.task->error(), "");
  expectRendering(r, rect, [&](int x, int y) { return expected(x + int(rect.x), y + int(rect.y)); }, tolerance);
}

Ref<Context> context(uint64_t memoryMB = 0) {
  ContextOptions o;
  o.colorManaged = false;
  o.memoryLimitMB = memoryMB;
  return make<SWContext>(o);
}

// The size of the textures that a part needs, which never exceeds that of the image.
TEST(Driver, KnowsHowMuchAPartReads) {
  const LXRect all{0, 0, kWidth, kHeight}, part{100, 50, 90, 60};
  const auto read = [](const Ref<Image>& image, const LXRect& r) {
    return largest_read(*make<CropImage>(image, r), r);
  };
  EXPECT_EQ(read(source(), part), (LXSize{90, 60}));
  // 90 + 2 * 5 + 2 = 102 and 60 + 2 * 5 + 2 = 72. For the whole image the same sums, 312 and 212,
  // are cut to 300 and 200.
  EXPECT_EQ(read(blurred(source(), 5), part), (LXSize{102, 72}));  // with a margin for bilinear sampling
  EXPECT_EQ(read(blurred(source(), 5), all), (LXSize{kWidth, kHeight}));
}

TEST(Driver, RendersAnyRectangle) {
  const auto c = context();
  const Ref<Image> image = source();
  for (const LXRect rect :
       {LXRect{0, 0, kWidth, kHeight}, LXRect{-10, -20, 77, 51}, LXRect{250, 150, 90, 101}, LXRect{100, 100, 1, 1}})
    expectColors(tryToRender(c, image, rect), rect, colorAt, 0);
  // The pixel centre x + 0.5 comes from 300 - (x + 0.5), so pixel 10 shows pixel 289.
  const Ref<Image> halfTurn = make<AffineImage>(image, Affine(-1, 0, 0, -1, kWidth, kHeight));
  const LXRect rect{10, 10, 150, 150};
  expectColors(tryToRender(c, halfTurn, rect), rect,
               [](int x, int y) { return colorAt(kWidth - 1 - x, kHeight - 1 - y); });
}

TEST(Driver, InputsOfSeveralReadersAreRenderedOnce) {
  const Ref<Image> once = blurred(source(), 3);
  const Ref<Image> both = make<ColorKernelImage>(
      _test_mean, ObjectArray{blurred(once, 5), make<AffineImage>(once, Affine(1, 0, 0, 1, 4, 0))},
      LXRect{0, 0, kWidth, kHeight}, [](int32_t, const LXRect& r) { return r; });
  const auto twice = [](int x, int y) {
    return (blurredAt(x - 5, y, 3) + blurredAt(x + 5, y, 3) + blurredAt(x, y - 5, 3) + blurredAt(x, y + 5, 3)) * 0.25f;
  };
  const LXRect rect{0, 0, kWidth, kHeight};
  const auto r = tryToRender(context(), both, rect);
  expectColors(r, rect, [&](int x, int y) { return (twice(x, y) + blurredAt(x - 4, y, 3)) * 0.5f; });
  // The colours would be right even if `once` were rendered for each of its readers, so only the
  // number of passes can reveal that.
  EXPECT_LE(r.task->totals().passes, 4u);
}

TEST(Driver, ColorsEndWithTheirExtent) {
  const auto region = [](int32_t, const LXRect& r) { return r; };
  // The kernel gives one colour wherever it runs, so only the extent ends the patch. Beyond it,
  // the mean must take in a clear colour.
  const Ref<Image> patch = make<ColorKernelImage>(_test_flat, ObjectArray{}, LXRect{10, 10, 20, 20}, nullptr);
  const Ref<Image> both =
      make<ColorKernelImage>(_test_mean, ObjectArray{patch, source()}, LXRect{0, 0, 60, 60}, region);
  const LXRect rect{0, 0, 60, 60};
  expectColors(tryToRender(context(), both, rect), rect, [](int x, int y) {
    const bool inside = x >= 10 && x < 30 && y >= 10 && y < 30;
    return (colorAt(x, y) + (inside ? vec4{0.25f, 0.5f, 0.75f, 1} : vec4{})) * 0.5f;
  });
}

TEST(Driver, TilesMeetWithoutSeams) {
  const Ref<Image> image = blurred(blurred(source(), 6), 4);
  // The two blurs reach 6 + 4 = 10 pixels beyond the image, and the rectangle 20, so clear borders
  // are compared too.
  const LXRect rect{-20, -20, kWidth + 40, kHeight + 40};
  const auto whole = tryToRender(context(), image, rect), tiled = tryToRender(context(1), image, rect);
  // Makes sure that the limit of 1 MB really split the work; otherwise the comparison would prove
  // nothing about tiles.
  EXPECT_GT(tiled.task->totals().passes, whole.task->totals().passes);
  // at() counts from the corner of the rectangle, hence the 20. With a tolerance of 0, tiles must
  // match the whole render exactly.
  expectColors(tiled, rect, [&](int x, int y) { return whole.at(x + 20, y + 20); }, 0);
}

TEST(Driver, EqualRequestsShareTheirGraph) {
  const auto c = context();
  const LXRect rect{0, 0, 50, 50};
  // Both recipes are built from scratch, down to the source image, and still the tasks must point
  // to the very same node.
  const auto first = tryToRender(c, make<GammaImage>(source(), 2.0), rect);
  const auto second = tryToRender(c, make<GammaImage>(source(), 2.0), rect);
  EXPECT_EQ(first.task->node, second.task->node);
  const auto square = [](int x, int y) {
    const vec4 v = colorAt(x, y);
    return vec4{v.x * v.x, v.y * v.y, v.z * v.z, v.w};
  };
  expectColors(second, rect, square);
}

TEST(Driver, WritesEveryFormat) {
  const Ref<Image> image = source();
  const LXRect rect{0, 0, 64, 33};
  for (const PixelFormat f : {kVLFormatRGBA8, kVLFormatBGRA8, kVLFormatARGB8, kVLFormatRGBX8, kVLFormatRGBA16,
                              kVLFormatRGBAh, kVLFormatRGBf, kVLFormatR8, kVLFormatRG8}) {
    const auto bitmap = make<Bitmap>(64, 33, f, true, nullptr, format_bytes_per_row(f, 64));
    const auto task = image_render_to_bitmap(context(), image, rect, bitmap, nullptr);
    ASSERT_EQ(task->error(), "") << name_for_format(f);
    const auto read = make<BitmapSampler>(bitmap->pixels, 64, 33, bitmap->rowBytes, f, nullptr);
    // The two excluded formats are only checked for a render without an error. For the others red
    // alone is compared, as R8 has no other channel.
    const bool native = f != kVLFormatARGB8 && f != kVLFormatRGBX8;
    if (!native) continue;
    const vec4 got = read->read(vec2{40.5f, 20.5f}), want = colorAt(40, 20);
    EXPECT_NEAR(got.x, want.x, 1 / 255.0) << name_for_format(f);
  }
}

TEST(Driver, SurfacesInTwoPlanes) {
  // The flat colour (0.25, 0.5, 0.75, 1) is expected unconverted: its first value in plane 0, the
  // next two in plane 1, whose second channel is thus 0.75. The odd size makes halved planes
  // round.
  const Ref<Image> luma = make<ColorKernelImage>(_test_flat, ObjectArray{}, LXRect{0, 0, 37, 21}, nullptr);
  for (const PixelFormat f : {kVLFormatYCC420f, kVLFormatYCC422f, kVLFormatYCC444f}) {
    const Ref<Plexa> s = CreateSurface(37, 21, 0, PixelFormatType_from_format(f), true);
    ASSERT_TRUE(s);
    const auto task = make<RenderToSurface>(s)->render(luma, LXRectInfinite, context());
    ASSERT_EQ(task->error(), "") << name_for_format(f);
    constexpr Sampling nearest{.nearest = true};
    const auto y = make<BitmapSampler>(s, 0, nearest), c = make<BitmapSampler>(s, 1, nearest);
    EXPECT_NEAR(y->read(vec2{30.5f, 18.5f}).x, 0.25, 1 / 255.0) << name_for_format(f);
    EXPECT_NEAR(c->read(vec2{10.5f, 5.5f}).y, 0.75, 1 / 255.0) << name_for_format(f);
  }
}

// Records the order in which programs are made and parts are rendered.
class SlowCompiler final : public SWContext {
 public:
  using SWContext::SWContext;
  std::string steps() const {
    const std::lock_guard lock(mutex_);
    return steps_;
  }

  // Notes its step before the work, while render_root_node notes its own afterwards.
  Ref<MainProgram> createMainProgram(const ProgramRequest& r, ObjectArray& a) override {
    note('m');
    return SWContext::createMainProgram(r, a);
  }
  void render_root_node(TileTask& task, const parentROI& self, Closure scheduled, Closure completed) override {
    SWContext::render_root_node(task, self, std::move(scheduled), std::move(completed));
    task.setCompileTimeForNode(*self.node, 1);
    note('r');
  }

 private:
  // Programs can be made on several threads at once, so the string is guarded here and in steps().
  void note(char step) {
    const std::lock_guard lock(mutex_);
    steps_ += step;
  }
  mutable std::mutex mutex_;
  std::string steps_;
};

// Each part shows another number of images, and so needs another program.
TEST(Driver, ProgramsOfPartsAreCompiledInParallel) {
  constexpr int kColumns = 5, kRows = 5;
  const LXRect all{0, 0, kColumns * kWidth, kRows * kHeight};
  Ref<Image> sheet = make<ColorKernelImage>(_test_flat, ObjectArray{}, all, nullptr);
  // Cell i gets i / 4 + 1 layers: one for cells 0 to 3, seven for cell 24.
  for (int i = 0; i < kColumns * kRows; i++)
    for (int layer = 0; layer <= i / 4; layer++)
      sheet = make<ColorKernelImage>(
          _test_mean,
          ObjectArray{make<AffineImage>(source(), Affine(1, 0, 0, 1, i % kColumns * kWidth, i / kColumns * kHeight)),
                      sheet},
          all, nullptr);
  ContextOptions options;
  options.colorManaged = false;
  const auto slow = make<SlowCompiler>(options);
  const size_t parts = parts_by_content(*sheet, all).size();
  ASSERT_GT(parts, 2u);
  EXPECT_EQ(tryToRender(slow, sheet, all).task->error(), "");
  const std::string steps = slow->steps();
  EXPECT_EQ(std::ranges::count(steps, 'r'), static_cast<ptrdiff_t>(parts)) << steps;
  // The second render must come after the last program was begun, so at most one part is rendered
  // early: "mrmmrr" passes, "mrmrmr" fails.
  EXPECT_GT(steps.find('r', steps.find('r') + 1), steps.rfind('m')) << steps;
}

TEST(Driver, FailuresSayWhy) {
  const auto c = context();
  const LXRect outside{1000, 1000, 10, 10}, inside{0, 0, 10, 10};
  EXPECT_EQ(tryToRender(c, source(), outside).task->error(), "No need to render");
  // The flag stays set until it is cleared, and the same context must render again after that.
  c->setAbortflag(true);
  EXPECT_EQ(tryToRender(c, source(), inside).task->error(), "Render aborted");
  c->setAbortflag(false);
  EXPECT_EQ(tryToRender(c, source(), inside).task->error(), "");
}

TEST(Driver, ManyContextsShareARecipe) {
  const Ref<Image> image = blurred(source(), 2);
  const LXRect rect{0, 0, kWidth, kHeight};
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; i++)
    threads.emplace_back([&] {
      expectColors(tryToRender(context(), image, rect), rect, [](int x, int y) { return blurredAt(x, y, 2); });
    });
  // The threads hold references to `image` and `rect`, so they have to end before these do.
  for (auto& t : threads) t.join();
}

}  // namespace
}  // namespace VL
