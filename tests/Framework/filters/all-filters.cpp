// Tests that run on every filter class of the library, whether it is listed or not.
#include <unistd.h>

#include <csignal>
#include <random>

#include "Velorin/filter/filter-registry.h"
#include "filters/blur/gaussian-blur.vlkl.h"
#include "filters/filter-kit.h"
#include "showcase/showcase.h"
#include "support/pictures.h"

namespace VL {
namespace {

constexpr int kWidth = 200, kHeight = 140;

// The result of a kernel, so that filters render only the region of interest. All values are multiples of 1/256, which
// half floats hold exactly, because a render may store intermediates as such.
Ref<VLImage> computedPicture(int width, int height, int shift) {
  const auto source = picture(width - 6, height - 6, [=](int x, int y) {
    const auto step = [](float v) { return std::round(v * 256) / 256; };
    const vec4 c = testColor(x + shift, y);
    return vec4{step(c.x), step(c.y), step(c.z), step(c.w)};
  });
  return kernelImage(_gaussianBlur3, {0, 0, double(width), double(height)}, grownBy(3),
                     {source->imageByApplyingTransform(LXAffineTransformMakeTranslation(3, 4)), vec(3, 1, 0, 0)});
}
showcase::Pictures computedPictures(int width, int height) {
  return {computedPicture(width, height, 0), computedPicture(width, height, 7)};
}

// Sets every input that has a slider to a random slider position. Returns false if there is none.
bool moveSliders(VLFilter& filter, unsigned seed) {
  std::minstd_rand random(seed * 7919);
  const auto attributes = filter.attributes();
  bool moved = false;
  for (const auto& key : filter.inputKeys()) {
    const auto input = as<BWDictionary>((*attributes)[key]);
    const auto low = (*input)[kVLAttributeSliderMin], high = (*input)[kVLAttributeSliderMax];
    if (!as<BWNumber>(low) || !as<BWNumber>(high)) continue;
    // Mostly near the lower end, because large radii and scales leave nothing of a small image.
    const double share = std::pow(double(random() % 1000 + 1) / 1000, 2);
    filter.setValue(std::lerp(low->doubleValue(), high->doubleValue(), share), key);
    moved = true;
  }
  return moved;
}

// The filter with its defaults, with its showcase settings, and with random slider positions.
std::vector<Ref<VLFilter>> variantsOf(const std::string& name) {
  const showcase::Pictures pictures = computedPictures(kWidth, kHeight);
  const auto lines = showcase::linesOf(name);
  std::vector<Ref<VLFilter>> variants{showcase::plainFilter(name, pictures)};
  for (const auto& line : lines)
    if (const auto filter = showcase::filter(line, pictures); filter->inputKeys().size() > 1 || !line.settings.empty())
      variants.push_back(filter);
  for (const unsigned seed : {1, 2})
    if (const auto filter = showcase::filter(lines[0], pictures); moveSliders(*filter, seed))
      variants.push_back(filter);
  return variants;
}

// The tolerance grows with values above 1, as the steps of half floats do. NaN counts as a difference.
Differences relativeDifferences(const Picture& p, const Picture& other, float tolerance) {
  Differences found;
  for (int y = int(p.rect.y); y < int(LXRectGetMaxY(p.rect)); y++)
    for (int x = int(p.rect.x); x < int(LXRectGetMaxX(p.rect)); x++) {
      const vec4 a = p.at(x, y), b = other.at(x, y);
      const float limit = tolerance * std::max({1.f, std::fabs(b.x), std::fabs(b.y), std::fabs(b.z), std::fabs(b.w)});
      const auto same = [&](float u, float v) { return u == v || std::fabs(u - v) <= limit; };
      if (same(a.x, b.x) && same(a.y, b.y) && same(a.z, b.z) && same(a.w, b.w)) continue;
      if (!found.count++)
        found.first =
            bwFormat("(%d, %d) is %g %g %g %g, not %g %g %g %g", x, y, a.x, a.y, a.z, a.w, b.x, b.y, b.z, b.w);
    }
  return found;
}

// Divisions by almost 0, and thresholds, may change single pixels. A real fault changes at least a whole edge.
constexpr int kSinglePixels = 30;
constexpr LXRect kShown{-10, -10, kWidth + 20, kHeight + 20};

// These filters amplify differences as small as the rounding of half floats, and renderers round at different steps.
PixelFormat workingFormatFor(const std::string& name) {
  constexpr std::string_view kMagnifyRounding[] = {"VLAreaHoughTransform", "VLCannyEdgeDetector", "VLEdgeWork"};
  return std::ranges::count(kMagnifyRounding, name) ? VL::kVLFormatRGBAf : VL::kVLFormatRGBAh;
}

// If a filter's region of interest is too small, tiles differ from the whole image.
void expectPiecesToFit(Renderer renderer, const Ref<VLImage>& image, const Picture& whole, PixelFormat working) {
  // A coordinate halfway between two pixels may round the other way in a tile, and so may the half float that is read.
  constexpr float kStep = 1e-3f;
  Differences all;
  for (const LXPoint p : {LXPoint{0, 0}, {100, 0}, {0, 70}, {100, 70}}) {
    const Differences d = relativeDifferences(rendered(renderer, image, {p.x, p.y, 100, 70}, working), whole, kStep);
    if (!all.count) all.first = d.first;
    all.count += d.count;
  }
  EXPECT_LT(all.count, kSinglePixels) << "in a tile " << nameOf(renderer) << " " << all.first;
}

class AllFilters : public testing::TestWithParam<std::string> {};
INSTANTIATE_TEST_SUITE_P(, AllFilters, testing::ValuesIn(showcase::allFilters()), [](auto& p) { return p.param; });

TEST_P(AllFilters, RenderTheSameInTilesAndOnBothRenderers) {
  const PixelFormat working = workingFormatFor(GetParam());
  for (const auto& filter : variantsOf(GetParam())) {
    const auto image = filter->outputImage();
    if (!image) continue;
    SCOPED_TRACE(filter->description());
    const Picture gpu = rendered(Renderer::GPU, image, kShown, working);
    const Picture software = rendered(Renderer::Software, image, kShown, working);
    for (const Picture* p : {&gpu, &software}) EXPECT_EQ(relativeDifferences(*p, *p, 0).first, "") << "NaN";
    expectPiecesToFit(Renderer::GPU, image, gpu, working);
    expectPiecesToFit(Renderer::Software, image, software, working);

    // In small images every pixel counts.
    const LXRect shown = LXRectIntersection(image->extent(), kShown);
    const Differences d = relativeDifferences(gpu, software, kRendererStep);
    EXPECT_LE(d.count, std::min(kSinglePixels, int(shown.width * shown.height / 1000)))
        << "on the GPU " << d.first << " as in software";
  }
}

// Unlisted classes that return no image on their own.
bool returnsNothingAlone(std::string_view name) {
  constexpr std::string_view kNames[] = {
      // Base classes.
      "VLAreaCentroid", "VLAreaReductionFilter", "VLBlendModeFilter", "VLLumaMap", "VLPDFNonSeparableBlendMode",
      "VLPhotoEffect", "VLPhotoEffect3D", "VLPlanarize", "VLReductionFilter", "VLTPWPercent", "VLTile2Filter",
      "VLTileFilter", "_VLCompositeFilter", "_VLScreenFilter",
      // These wrap other filters, a kernel or a file, which the test doesn't set.
      "VLComposedFilter", "VLFilterGeneratorVLFilter", "VLPlugInStandardFilter", "VLQuarnWrapper", "VLRAWFilter",
      "VLRAWFilterImpl",
      // Steps of other filters, which pass them the parameters.
      "VLConvolution", "VLDepthEffectApplyBlurMapBackground", "VLDepthEffectApplyBlurMapRemainder",
      "VLDisparityRefinementV3", "VLFaceMaskDelta", "VLFusionDelta", "VLHighlightRecovery", "VLLocalLightMapPrepare",
      "VLPortraitBlurV2", "VLRAWTemperatureAdjust"};
  return std::ranges::count(kNames, name);
}

// The other tests here pass for a filter that never returns an image.
TEST_P(AllFilters, ReturnAnImage) {
  const showcase::Pictures pictures = computedPictures(kWidth, kHeight);
  for (const auto& line : showcase::linesOf(GetParam())) {
    const auto filter = showcase::filter(line, pictures);
    const bool gives = !LXRectIsEmpty(filter->outputImage()->extent());
    EXPECT_TRUE(gives || (line.family.empty() && returnsNothingAlone(GetParam()))) << filter->description();
  }
}

// The background must stay visible around the result, also around images without an alpha channel.
TEST_P(AllFilters, DrawNothingBeyondTheirExtent) {
  const auto opaque = [](const Ref<VLImage>& image) { return image->imageBySettingAlphaOneInExtent(image->extent()); };
  const showcase::Pictures pictures = computedPictures(60, 40);
  const auto filter =
      showcase::filter(showcase::linesOf(GetParam())[0], {opaque(pictures.photo), opaque(pictures.other)});
  const auto image = filter->outputImage();
  const LXRect extent = LXRectIntegral(image->extent());
  if (LXRectIsEmpty(extent) || LXRectIsInfinite(extent) || extent.width > 1000 || extent.height > 1000) return;
  const Picture seen =
      rendered(Renderer::GPU, image->imageByCompositingOverImage(VLImage::greenImage()), LXRectInset(extent, -8, -8));
  const auto expected = [&](int x, int y) {
    return LXRectContainsRect(extent, {double(x), double(y), 1, 1}) ? seen.at(x, y) : vec4{0, 1, 0, 1};
  };
  const Differences d = differences(seen, expected, 1e-3f);
  EXPECT_EQ(d.count, 0) << filter->description() << " " << d.first;
}

// Contexts find cached intermediates by the digest of the recipe.
TEST_P(AllFilters, ReturnEqualRecipesForEqualInputs) {
  const showcase::Pictures pictures = computedPictures(kWidth, kHeight);
  const auto filter = showcase::filter(showcase::linesOf(GetParam())[0], pictures);
  EXPECT_EQ(filter->outputImage()->digest(), filter->outputImage()->digest());
}

// If a test hangs for 5 minutes, ends the process and prints what the test was doing.
class Watchdog {
 public:
  explicit Watchdog(std::string doing) {
    doing_ = "Hangs with " + doing + "\n";
    std::signal(SIGALRM, [](int) { _exit(write(STDERR_FILENO, doing_.data(), doing_.size()) < 0 ? 2 : 1); });
    alarm(300);
  }
  ~Watchdog() { alarm(0); }

 private:
  static inline std::string doing_;
};

std::vector<Any> hostileValues(const std::string& className, const Ref<BWObject>& usual) {
  std::vector<Any> values{nullptr};
  if (className == "VLImage") {
    const auto image = as<VLImage>(usual);
    return {nullptr,
            VLImage::emptyImage(),
            image->imageByCroppingToRect({5, 5, 1, 1}),
            image->imageByClampingToExtent(),
            image->imageByApplyingTransform(LXAffineTransformMakeTranslation(-1000, 13)),
            image->imageByApplyingTransform(LXAffineTransformMakeScale(1e-9, 1e-9)),
            image->imageByApplyingTransform(LXAffineTransformMakeScale(1e9, 1e9))};
  }
  for (const double v : {double(NAN), HUGE_VAL, -HUGE_VAL, 0.0, -3.0, 1e20}) {
    if (className == "BWNumber") values.push_back(v);
    if (className == "VLColor" || className == "BWAffineTransform")
      values.push_back(VLFilterValue{v, v, v, v, v, v}.object(className));
    if (className == "VLVector") {
      const std::vector<double> numbers(usual ? as<VLVector>(usual)->count() : 4, v);
      values.push_back(VLVector::vectorWithValues(numbers.data(), numbers.size()));
    }
  }
  return values;
}

// The filter may return any image or nil, and the render may fail, but nothing may crash or hang.
TEST_P(AllFilters, SurviveAnyValue) {
  const auto filter = showcase::filter(showcase::linesOf(GetParam())[0], computedPictures(40, 30));
  const Ref<Context> contexts[] = {plainContext(Renderer::GPU), plainContext(Renderer::Software)};
  for (const auto& key : filter->inputKeys()) {
    const auto usual = filter->valueForKey(key);
    for (const Any& value : hostileValues(showcase::classOfInput(*filter, key), usual)) {
      const Watchdog watchdog(key + " = " + (value ? value->description() : "nil"));
      filter->setValue(value, key);
      const auto image = filter->outputImage();
      if (image)
        for (const auto& context : contexts) renderInto(blankPicture({-2, -2, 20, 12}), context, image);
    }
    filter->setValue(usual, key);
  }
  EXPECT_NO_THROW(VLFilter::filterWithName(GetParam())->outputImage()) << "without its images";
}

TEST(AllFiltersListed, AreDescribedAndShown) {
  const auto all = showcase::allFilters();
  for (const char* name : builtinFilterNames()) {
    const auto filter = VLFilter::filterWithName(name);
    ASSERT_TRUE(filter && std::ranges::binary_search(all, name)) << name << " is listed, but there is no such class";
    const auto attributes = filter->attributes();
    EXPECT_TRUE((*attributes)[kVLAttributeDescription]) << name << " has no description";
    EXPECT_NE(showcase::linesOf(name)[0].family, "") << name << " has no line in tests/showcase";
  }
  for (const auto& line : showcase::lines()) EXPECT_TRUE(std::ranges::binary_search(all, line.filter)) << line.filter;
}

}  // namespace
}  // namespace VL
