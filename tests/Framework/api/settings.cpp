// Settings that change how an image is rendered, but not what it looks like.
#include "core/settings.h"

#include <gtest/gtest.h>

#include <regex>

#include "Velorin/Velorin.h"
#include "showcase/showcase.h"
#include "support/log-capture.h"
#include "support/renderers.h"

namespace {

using VL::SettingOverride;
using Bytes = std::vector<uint8_t>;
// Small images are rendered with one setting overridden at a time, and the bytes are compared with
// those of a render without it. Most tests allow a difference of a step or two; a few demand a
// visible one, or look for a change in the log. An override lasts as long as its object, so the
// usual pixels must be taken before it is made, and contexts under test are made after it. Images,
// buffers and the rendered area share the size given here.
constexpr size_t kWidth = 48, kHeight = 32;
constexpr LXRect kAll{0, 0, kWidth, kHeight};

Ref<LXColorSpace> space(const char* name) { return LXColorSpaceCreateWithName(name); }

// Makes an opaque gradient in which the channels rise at different rates, so mixed up channels,
// mirrored rows or shifted columns change the bytes. With seed 0, the pixel in column 10 of row 4
// is 24, 28, 33. The largest value, with seed 40, is 228, so no byte wraps. The format must have
// four bytes a pixel.
Ref<VLImage> source(uint8_t seed, const char* spaceName, VLFormat format = kVLFormatRGBA8) {
  Bytes bytes(kWidth * kHeight * 4, 255);
  for (size_t i = 0; i < bytes.size(); i++)
    if (i % 4 != 3) bytes[i] = uint8_t(seed + i % (kWidth * 4) / 2 + i / (kWidth * 4) * (1 + i % 4));
  return VLImage::imageWithBitmapData(BWData::withBytes(bytes.data(), bytes.size()), kWidth * 4, {kWidth, kHeight},
                                      format, space(spaceName));
}

// A processor reads this image's source as it is stored, without a program between them.
Ref<VLImage> softPhoto() {
  return source(0, kLXColorSpaceSRGB, kVLFormatRGBX8)->imageByApplyingFilter("VLBoxBlur", {{"inputRadius", 9}});
}

// Two sources, kernels of each kind, a processor, and a crop that cuts nothing.
Ref<VLImage> recipe() {
  // The weights add up to 1 and keep the brightness, but have no symmetry, so a flipped or
  // mirrored kernel would show.
  const auto lopsided = VLVector::vectorWithString("[0 .2 0 .1 .3 0 0 0 .4]");
  // The mirror maps x to 48 - x, which keeps the second image on the same area.
  const auto other = source(40, kLXColorSpaceDisplayP3)->imageByApplyingTransform({-1, 0, 0, 1, kWidth, 0});
  return source(0, kLXColorSpaceSRGB)
      ->imageByClampingToExtent()
      ->imageByApplyingFilter("VLConvolution3X3", {{"inputWeights", lopsided}})
      ->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 2}})
      ->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 0.5}})
      ->imageByApplyingFilter("VLPixellate", {{"inputScale", 2}})
      ->imageByApplyingFilter("VLEdges", nullptr)
      ->imageByApplyingFilter("VLScreenBlendMode", {{"inputBackgroundImage", other}})
      ->imageByCroppingToRect(kAll);
}

// A kernel that reads its neighbour, with steps on both sides that are merged with it, and a step that moves below a
// warp.
Ref<VLImage> mergingRecipe() {
  const auto neighbour = VLKernel::kernelWithString(
      "kernel vec4 neighbour(sampler s) { return sample(s, samplerTransform(s, destCoord() + vec2(1.0, 0.0))); }");
  const auto mirrored = source(0, kLXColorSpaceLinearSRGB)->imageByApplyingTransform({-1, 0, 0, 1, kWidth, 0});
  // The negative inset widens the region by a column on each side, as the kernel reads one pixel
  // to the right of the one it computes.
  const auto moved =
      neighbour->applyWithExtent(kAll, [](int, const LXRect& r) { return LXRectInset(r, -1, 0); }, {mirrored});
  return moved->_imageByApplyingGamma(1.2)
      ->imageByInsertingIntermediate()
      ->imageByApplyingTransform({1, 0, 0, -1, 0, kHeight})
      ->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -1}})
      ->imageByApplyingFilter("VLScreenBlendMode", {{"inputBackgroundImage", recipe()}});
}

// Uses the same area, format and colour space for each render, so that bytes from different
// contexts can be compared.
Bytes pixelsOf(const Ref<VLContext>& context, const Ref<VLImage>& image) {
  Bytes pixels(kWidth * kHeight * 4);
  context->render(image, pixels.data(), kWidth * 4, kAll, kVLFormatRGBA8, space(kLXColorSpaceSRGB));
  return pixels;
}

// Returns the largest difference of two bytes. They are subtracted as ints, so the result can't
// wrap. The second buffer must be at least as long as the first.
int farthestApart(const Bytes& a, const Bytes& b) {
  int most = 0;
  for (size_t i = 0; i < a.size(); i++) most = std::max(most, std::abs(a[i] - b[i]));
  return most;
}

struct Settings : OnBothRenderers {
  struct Outcome {
    Bytes pixels;
    std::string graphs;  // without the numbers that differ from render to render
  };

  // Renders the merging recipe and returns its pixels with the printed trees. The overrides and
  // the capture must exist before the render, and the context is new, so that its graphs are built
  // and printed again.
  static Outcome outcome() {
    const SettingOverride tree("VL_PRINT_TREE", "6"), file("VL_LOG_FILE", "oslog");
    const LogCapture log;
    Bytes pixels = pixelsOf(newContext(), mergingRecipe());
    // Numbers differ from render to render. Of two equal programs, either may be the one that has a compile time.
    const std::regex changing("compileTime=\\S+ |[0-9A-F][0-9A-Fa-fx]*");
    // Digits and capital hex letters are cut out wherever they occur, even from words: "tile 12"
    // becomes "tile ", and "Edge" becomes "ge". As both texts compared are cut alike, a changed
    // graph still differs.
    return {std::move(pixels), std::regex_replace(log.text(), changing, "")};
  }
};
VL_ON_BOTH_RENDERERS(Settings);

TEST_P(Settings, ChangeTheGraphButNotTheImage) {
  const Outcome usual = outcome();
  // Two runs without an override must log the same text; otherwise a difference found below would
  // say nothing about the setting.
  ASSERT_EQ(outcome().graphs, usual.graphs);
  for (const auto& [name, text] : {std::pair{"VL_DISABLE_MERGING", "1"},
                                   {"VL_DISABLE_MERGING_PRE_GENERAL", "1"},
                                   {"VL_DISABLE_MERGING_POST_GENERAL", "1"},
                                   {"VL_GRAPH_ALLOW_REORDER", "0"},
                                   {"VL_FORCE_INSERT_NOOPS", "Y"},
                                   {"VL_GRAPH_FORCE_CROP", "1"},
                                   {"VL_MAX_PROGRAM_INPUT_TEXTURES", "1"}}) {
    const SettingOverride setting(name, text);
    const Outcome changed = outcome();
    // Proves that the setting had an effect, without which equal pixels would mean little. A plain
    // condition keeps both long logs out of the failure message.
    EXPECT_TRUE(changed.graphs != usual.graphs) << name;
    EXPECT_LE(farthestApart(changed.pixels, usual.pixels), 2) << name;
  }
}

TEST_P(Settings, LeavePixelArtSharpWhereNothingIsMerged) {
  // Each pixel becomes a block of 7 by 5, upside down. The choice of nearest sampling comes before
  // the exposure, and must still reach the enlargement when the steps are kept apart; otherwise
  // the edges of the blocks would be blended.
  const auto enlarged = source(0, kLXColorSpaceSRGB)
                            ->imageBySamplingNearest()
                            ->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 0.5}})
                            ->imageByApplyingTransform({7, 0, 0, -5, 0, kHeight});
  const Bytes usual = pixelsOf(context, enlarged);
  const SettingOverride setting("VL_DISABLE_MERGING", "1");
  EXPECT_LE(farthestApart(pixelsOf(newContext(), enlarged), usual), 1);
}

TEST_P(Settings, DontChangeTheImage) {
  // Both reference renders are taken here, before the first override.
  const Bytes usual = pixelsOf(context, recipe()), soft = pixelsOf(context, softPhoto());
  for (const auto& [name, text] : {std::pair{"VL_ASSEMBLE_INPUT_TILES", "0"},
                                   {"VL_CACHE_PROGRAM_GRAPH", "0"},
                                   {"VL_ENABLE_KERNEL_CACHE", "0"},
                                   {"VL_ENABLE_QKB", "0"},
                                   {"VL_ENABLE_QUARN_BLIT", "0"},
                                   {"VL_ENABLE_QUARN_DEBUG", "1"},
                                   {"VL_ENABLE_QUARN_LABEL", "0"},
                                   {"VL_ENABLE_SUBDIVIDE_ROI", "0"},
                                   {"VL_EXTENDED_PCS", "0"},
                                   {"VL_FLIP_IMAGE_PROCESSOR", "0"},
                                   {"VL_FORCE_INSERT_NOOPS", "N"},
                                   {"VL_INPUT_SRGB_TEXTURES", "0"},
                                   {"VL_INPUT_SRGB_TEXTURES", "1"},
                                   {"VL_INTERMEDIATE_SRGB_TEXTURES", "0"},
                                   {"VL_OUTPUT_SRGB_TEXTURES", "0"},
                                   {"VL_USE_ARCHIVED_KERNELS", "0"},
                                   {"VL_USE_INFLIGHT_INTERMEDIATES", "0"},
                                   {"VL_VERBOSE_SIGNPOSTS", "1"}}) {
    const SettingOverride setting(name, text);
    const auto fresh = newContext();
    // The second pass uses the same context and may find programs or results that the first one
    // left there.
    for (int pass = 0; pass < 2; pass++)
      EXPECT_LE(farthestApart(pixelsOf(fresh, recipe()), usual), 2) << name << "=" << text << " in pass " << pass;
    // The blurred photo is tested as well, since its processor reads the source directly, which
    // the recipe doesn't do.
    EXPECT_LE(farthestApart(pixelsOf(fresh, softPhoto()), soft), 2) << name << "=" << text;
  }
}

TEST_P(Settings, KeepTheLibrarysProcessorsUprightInEitherRowOrder) {
  const auto photo = showcase::photo();
  for (const char* name : {"VLAreaHoughTransform", "VLMotionBlur", "VLPersonSegmentation", "VLRowAverage",
                           "VLSaliencyMapFilter", "VLVariableBoxBlur", "VLZoomBlur"}) {
    // Renders the filter anew on each call, with a new context, so the second call can't show what
    // the first one stored. The result is scaled to the common size, as the filters' outputs may
    // differ in theirs.
    const auto pixels = [&] {
      const auto made = showcase::plainFilter(name, {photo, photo})->outputImage()->imageByInsertingIntermediate();
      const LXSize size{made->extent().width, made->extent().height};
      return pixelsOf(newContext(),
                      made->imageByApplyingTransform({kWidth / size.width, 0, 0, kHeight / size.height, 0, 0}));
    };
    const Bytes usual = pixels();
    // Input or output with its rows in the wrong order would turn the picture upside down and
    // exceed the tolerance below.
    const SettingOverride setting("VL_FLIP_IMAGE_PROCESSOR", "0");
    EXPECT_LE(farthestApart(pixels(), usual), 2) << name;
  }
}

TEST_P(Settings, TintTheOutputOnRequest) {
  const auto image = source(0, kLXColorSpaceSRGB);
  const Bytes usual = pixelsOf(context, image);
  const SettingOverride setting("VL_DEBUG_CONTEXT_COLOR", "1");
  // Here the setting must be visible, so the difference has to exceed 10.
  EXPECT_GT(farthestApart(pixelsOf(newContext(), image), usual), 10);
}

// Returns how often an intermediate reuses the texture of an earlier one.
ptrdiff_t texturesRecycled() {
  const SettingOverride plain("VL_PLEXA_INTERMEDIATES", "0"), logs("VL_LOG_TEXTURE_CACHE", "1");
  auto image = source(0, kLXColorSpaceSRGB);
  // Five steps in a row each store their result. Once a step has been read by the next, its
  // texture is free for a later one.
  for (int i = 0; i < 5; i++)
    image = image->imageByApplyingFilter("VLColorInvert", nullptr)->imageByInsertingIntermediate();
  testing::internal::CaptureStderr();
  pixelsOf(VLContext::contextWithOptions(nullptr), image);
  const std::string text = testing::internal::GetCapturedStderr();
  // A miss must be logged, as the first intermediate finds no texture to reuse. This proves that
  // the log was captured, so a count of zero matches can be believed.
  EXPECT_NE(text.find("TextureCache Missed: context:"), text.npos) << text;
  const std::regex hit("TextureCache Matched");
  return std::distance(std::sregex_iterator(text.begin(), text.end(), hit), {});
}

TEST(GPUSettings, DecideWhetherTexturesAreRecycled) {
  // Without overrides there must be some reuse; otherwise the zeros expected below would prove
  // nothing.
  EXPECT_GT(texturesRecycled(), 0);
  for (const char* name : {"VL_RECYCLE_QUARN_TEXTURES", "VL_INTERMEDIATE_CACHE_SIZE"}) {
    const SettingOverride off(name, "0");
    EXPECT_EQ(texturesRecycled(), 0) << name;
  }
}

TEST(GPUSettings, CanLeaveOutAllDrawing) {
  const auto image = source(9, kLXColorSpaceSRGB)->imageByApplyingFilter("VLColorInvert", nullptr);
  // The lambda ends the override before the second render, which has to draw as usual.
  const Bytes undrawn = [&] {
    const SettingOverride setting("VL_NO_RENDER", "1");
    return pixelsOf(VLContext::contextWithOptions(nullptr), image);
  }();
  EXPECT_GT(farthestApart(undrawn, pixelsOf(VLContext::contextWithOptions(nullptr), image)), 100);
}

}  // namespace
