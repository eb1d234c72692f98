// Render graphs drop steps, store fewer channels, and reuse results of earlier renders. None of this may change a
// pixel.
#include <gtest/gtest.h>

#include "Velorin/Velorin.h"
#include "core/settings.h"
#include "device/surface-cache.h"
#include "support/copying-processor.h"
#include "support/exact-copies.h"
#include "support/pictures.h"
#include "support/pixels.h"
#include "support/renderers.h"

namespace {

// Small image graphs are rendered into memory and the result is held against known numbers, a
// second render, or a count of passes, programs or processor runs. Tests of this fixture run on
// both renderers, and most checks of single pixels go through expectPixel. The context plain has
// no working colour space, so the numbers of a colour reach the pixel unconverted; a test that
// depends on conversion takes the inherited context instead. Tests that alter a limit or a setting
// make a context of their own, since a context may keep results of earlier renders.
struct RenderGraphs : OnBothRenderers {
  const Ref<VLContext> plain = newContext({{kVLContextWorkingColorSpace, BWNull::null()}});

  // Renders 17 by 17 pixels and reads the one in the middle, so the point is computed as part of a
  // larger area. For {5, 5} this area runs from -3 to 14 and holds the edges of a ten pixel square
  // with its border. The tolerance of 0.002 is just over half a step of 8 bits, 1/510.
  static void expectPixel(const Ref<VLContext>& c, const Ref<VLImage>& image, LXPoint at, const RGBA& expected) {
    constexpr size_t kAround = 8;
    Pixels p(2 * kAround + 1, 2 * kAround + 1, kVLFormatRGBAf);
    p.render(c, image, {at.x - kAround, at.y - kAround});
    for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(p.at<float>(kAround, kAround)[i], expected[i], 2e-3) << "channel " << i;
  }
  // Cuts a solid colour to ten by ten pixels, so that a point such as {14, 5} lies outside and
  // must be transparent.
  static Ref<VLImage> square(const Ref<VLImage>& color) { return color->imageByCroppingToRect({0, 0, 10, 10}); }
};
VL_ON_BOTH_RENDERERS(RenderGraphs);

TEST_P(RenderGraphs, ImagesOfFewChannelsKeepTheirTransparentBorder) {
  const auto black = square(VLImage::blackImage());
  const auto overWhite = black->imageByInsertingIntermediate()->imageByCompositingOverImage(VLImage::whiteImage());
  // Inside, opaque black hides the white. Outside, at x = 14, white must show through: an
  // intermediate that dropped alpha because its pixels are all opaque would turn that point black.
  expectPixel(plain, overWhite, {5, 5}, {0, 0, 0, 1});
  expectPixel(plain, overWhite, {14, 5}, {1, 1, 1, 1});
  Pixels soft(1, 1, kVLFormatRGBAf);
  // The centre of pixel 10 is at 10.5, half a pixel past the edge. With sigma 1.5 that is a third
  // of a sigma, where a blurred edge has fallen to about 0.37.
  soft.render(plain, black->imageByApplyingGaussianBlurWithSigma(1.5), {10, 5});
  EXPECT_NEAR(soft.at<float>(0, 0)[3], 0.37, 0.02);
}

TEST_P(RenderGraphs, CopyNumbersExactly) { expectExactCopies(newContext()); }

// The kernel gets one image twice, or two equal ones. Its region of interest may end with the image.
TEST_P(RenderGraphs, SamplersFindNothingBeyondAnImage) {
  const auto kernel = VLKernel::kernelWithString(
      "kernel vec4 shifted(sampler a, sampler b) {\n"
      "  return 0.5 * sample(a, samplerCoord(a)) + 0.5 * sample(b, samplerTransform(b, destCoord() + vec2(6.0, "
      "0.0)));\n"
      "}\n");
  constexpr LXRect kExtent{0, 0, 10, 10};
  // The format L8 stores no alpha, so there the half alpha expected at x = 5 can only come from
  // the bounds of the image.
  for (const VLFormat format : {kVLFormatRGBA8, kVLFormatL8, kVLFormatRGBAf}) {
    const auto white = [&] {
      Pixels p(10, 10, format);
      // Four bytes are filled at a time: one float, one pixel of RGBA8, or four pixels of L8.
      for (size_t i = 0; i < p.bytes.size() / 4; ++i) {
        if (format == kVLFormatRGBAf)
          reinterpret_cast<float*>(p.bytes.data())[i] = 1;
        else
          std::fill_n(&p.bytes[4 * i], 4, uint8_t{255});
      }
      return p.image({{kVLImageColorSpace, BWNull::null()}});
    };
    const auto a = white();
    for (const auto& b : {a, white()}) {
      // The region is the same whatever is asked for, and ends at x = 10, though the kernel reads
      // b up to six pixels further right.
      const auto image = kernel->applyWithExtent(kExtent, [=](int, const LXRect&) { return kExtent; }, {a, b});
      // At x = 3 the second sample is taken at 9, still inside, and both halves add up to 1. At x
      // = 5 it is taken at 11, finds nothing, and only the half from a remains, in alpha too.
      expectPixel(plain, image, {3, 5}, {1, 1, 1, 1});
      expectPixel(plain, image, {5, 5}, {0.5, 0.5, 0.5, 0.5});
    }
  }
}

// Some steps can only compute their whole output, and one is needed as a whole by its reader.
TEST_P(RenderGraphs, ComputeOnceWhatAllTilesNeed) {
  constexpr size_t kSide = 400;
  constexpr LXRect kExtent{0, 0, 64, 48};
  int runs[2] = {};
  // Makes a processor step that copies its input and counts its runs under its number. It asks for
  // the whole input whatever part of its output is wanted, so step 0 is needed as a whole by step
  // 1 even when both allow partial output.
  const auto copied = [&](const Ref<VLImage>& image, int step, bool isWhole) {
    return image->imageWithExtent(
        kExtent, "copy", 1, kVLFormatRGBAf, kVLFormatRGBAf, {{kVLImageProcessorAllowPartialOutputRegion, !isWhole}},
        [=](int, const LXRect&) { return kExtent; },
        [&runs, step](const auto& input, const auto& output) {
          ++runs[step];
          copyPixels(input, output);
        });
  };
  // With partial output allowed, step 1 may run once for each part, so its count is checked only
  // in the round where it must compute everything.
  for (const bool isWhole : {true, false}) {
    // Later steps need surfaces of the same size and format, and of many others.
    const auto image = copied(copied(VL::testPicture(), 0, isWhole)->imageByApplyingFilter("VLColorInvert"), 1, isWhole)
                           ->imageByApplyingFilter("VLColorInvert")
                           ->imageByInsertingIntermediate()
                           ->imageByApplyingTransform({kSide / 64.0, 0, 0, kSide / 48.0, 0, 0})
                           ->imageByInsertingIntermediate()
                           ->imageByApplyingFilter("VLMedianFilter");
    Pixels once(kSide, kSide, kVLFormatRGBAf), tiled(kSide, kSide, kVLFormatRGBAf);
    once.render(context, image, {});
    // The first render ran the processors as well; without this reset its runs would be counted
    // with those of the tiled one.
    runs[0] = runs[1] = 0;
    const VL::SettingOverride noPieces("VL_ENABLE_SUBDIVIDE_ROI", "0"), tree("VL_PRINT_TREE", "4"),
        file("VL_LOG_FILE", "stderr");
    testing::internal::CaptureStderr();
    // A memory limit of 1 forces tiles, and with caching of intermediates off, a count of one
    // can't be owed to results stored by an earlier render.
    tiled.render(newContext({{kVLContextCacheIntermediates, false}, {kVLContextMemoryLimit, 1}}), image, {});
    // The printed tree must name a second tile. If the image were rendered in one piece, the
    // counts below would be one without proving anything.
    EXPECT_NE(testing::internal::GetCapturedStderr().find(" tile 2)"), std::string::npos);
    EXPECT_EQ(runs[0], 1);
    if (isWhole) EXPECT_EQ(runs[1], 1);
    // Every seventh pixel in both directions is compared, eight pixels away from the border; the
    // first difference ends the test.
    for (size_t y = 8; y < kSide - 8; y += 7)
      for (size_t x = 8; x < kSide - 8; x += 7)
        for (size_t c = 0; c < 4; ++c)
          ASSERT_NEAR(tiled.at<float>(x, y)[c], once.at<float>(x, y)[c], 2e-3) << x << " " << y;
  }
}

// Counts the programs made while renders runs, by the lines in the log that start with the
// setting's name. The log is sent to stderr, which is captured; googletest allows one such capture
// at a time, so renders must not start another.
static int programsMadeBy(const std::function<void()>& renders) {
  const VL::SettingOverride programs("VL_PRINT_PROGRAM", "1"), file("VL_LOG_FILE", "stderr");
  testing::internal::CaptureStderr();
  renders();
  // The added line break lets the search find an entry on the very first line too.
  const std::string log = "\n" + testing::internal::GetCapturedStderr();
  int made = 0;
  for (size_t at = 0; (at = log.find("\nVL_PRINT_PROGRAM ", at)) != std::string::npos; ++at) made++;
  return made;
}

// Confetti: each frame shows other squares, and their colours in another order.
TEST(MovingLayers, NeedAtMostOneProgramForEachNumberOfLayers) {
  constexpr int kLayers = 12, kFrames = 64;
  constexpr double kSide = 32;
  const auto context = softwareOrDefault(true);
  // Squares move down by one to five pixels a frame and wrap at 64, while only 32 rows are
  // rendered. In frame 0, layer 1 is at y = 11 and visible, layer 3 is at 33 and not. So the
  // number of visible layers changes along with their places.
  const auto draw = [&](int frame) {
    auto image = VL::testPicture();
    for (int i = 0; i < kLayers; ++i) {
      const auto color = VLColor::colorWithRed(i % 3 / 2.0, 0, 1);
      const double y = (i * 11 + frame * (1 + i % 5)) % 64;
      image =
          VLImage::imageWithColor(color)->imageByCroppingToRect({2.0 * i, y, 4, 4})->imageByCompositingOverImage(image);
    }
    Pixels(kSide, kSide, kVLFormatRGBA8).render(context, image, {});
  };
  const int made = programsMadeBy([&] {
    for (int frame = 0; frame < kFrames; ++frame) draw(frame);
  });
  // More than one program shows that the count works and that frames do differ in their layers.
  EXPECT_GT(made, 1);
  // From none to all twelve layers can be visible over the picture, which makes thirteen cases.
  EXPECT_LE(made, kLayers + 1);
}

// A slider between the images before and after an edit: the edited part gets smaller and smaller.
TEST(MovingLayers, UncoverAnImageWithOneProgram) {
  const auto context = softwareOrDefault(true);
  const auto photo = VL::testPicture(), edited = photo->imageByApplyingFilter("VLSepiaTone");
  const LXRect whole = photo->extent();
  // The edge starts at 1 and stops short of the full width, so both images stay visible in each
  // frame. One context serves them all, or each frame would need its own program.
  EXPECT_EQ(programsMadeBy([&] {
              for (double x = 1; x < whole.width; ++x) {
                const auto right = edited->imageByCroppingToRect({x, 0, whole.width - x, whole.height});
                Pixels(whole.width, whole.height, kVLFormatRGBA8)
                    .render(context, right->imageByCompositingOverImage(photo), {});
              }
            }),
            1);
}

// One program may read an image at two positions, and need more of it at one than at the other.
TEST_P(RenderGraphs, ReadAsMuchOfAnImageAsEachUseNeeds) {
  // Writes opaque pixels whose colour is 20 times their column in the whole image, not in the
  // tile: column 9 gets 180. A tile put in the wrong place therefore shows wrong numbers.
  const auto provide = [](void* memory, size_t rowBytes, size_t left, size_t top, size_t width, size_t height) {
    for (size_t y = 0; y < height; ++y)
      for (size_t x = 0; x < 4 * width; ++x)
        static_cast<uint8_t*>(memory)[y * rowBytes + x] = x % 4 == 3 ? 255 : uint8_t(20 * (left + x / 4));
  };
  // Cuts the image at x = 5 and joins the halves again. The picture stays the same, but is now
  // read through two crops, and through more when this is applied twice.
  const auto stitched = [](const Ref<VLImage>& i) {
    return i->imageByCroppingToRect({-2, -2, 7, 31})
        ->imageByCompositingOverImage(i->imageByCroppingToRect({5, -2, 14, 31}));
  };
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto image = stitched(stitched(VLImage::withImageProvider(
      provide, 10, 27, kVLFormatRGBA8, sRGB, {{kVLImagePremultiplied, false}, {kVLImageProviderTileSize, 16}})));
  // The image lies over a larger copy of itself, so one program reads the same source at two
  // scales and positions.
  const auto both = image->imageByCompositingOverImage(image->imageByApplyingTransform({1.54, 0, 0, 1.54, 5.37, 6.5}));
  Pixels p(21, 49, kVLFormatRGBA8);
  p.render(context, both, {}, sRGB);
  // Rows count from the top: row 40 of 49 is at y = 8, within the 27 rows of the small image. That
  // one covers the larger copy there, so column x shows 20 times x.
  for (size_t x = 0; x < 10; ++x) EXPECT_NEAR(p.at<uint8_t>(x, 40)[0], 20 * x, 1) << x;
}

TEST_P(RenderGraphs, PureColorsHaveThreeChannelsInOtherSpaces) {
  const auto p3 = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
  const auto red = VLImage::imageWithColor(VLColor::colorWithRed(1, 0, 0, p3));
  // Only red is set in Display P3, but in the working space green and blue become slightly
  // negative. An intermediate that kept red alone, or cut values at 0, would lose them. This needs
  // context, as plain would not convert the colour.
  expectPixel(context, red->imageByInsertingIntermediate(), {}, {1.2249, -0.0421, -0.0196, 1});
}

TEST_P(RenderGraphs, AlphaBiasSurroundsAnImage) {
  const auto biased =
      square(VLImage::whiteImage())
          ->imageByApplyingFilter("VLColorMatrix", {{"inputBiasVector", VLVector::vectorWithX(0, 0, 0, 0.25)}});
  // The bias is added to transparent pixels too, so the result goes on beyond the square: at x =
  // 20 alpha is 0 + 0.25.
  expectPixel(plain, biased, {20, 5}, {0, 0, 0, 0.25});
}

TEST_P(RenderGraphs, AreNotSharedBySourcesOfOtherSizesOrTiles) {
  const struct {
    size_t width, tile;
  } sources[] = {{10, 16}, {4, 16}, {10, 5}};
  // The three sources are rendered by the same context and differ only in width or tile size. A
  // graph reused from the first would ask the second for columns beyond 4, or the third for tiles
  // wider than 5, and the checks in provide would fail.
  for (const auto& source : sources) {
    const auto provide = [&](void* memory, size_t rowBytes, size_t x, size_t, size_t width, size_t height) {
      EXPECT_LE(x + width, source.width);
      EXPECT_LE(width, source.tile);
      // The last row is filled only to the end of its pixels, since the memory need not go on to a
      // full rowBytes there.
      std::memset(memory, 0xff, rowBytes * (height - 1) + 4 * width);
    };
    const auto image =
        VLImage::withImageProvider(provide, source.width, 4, kVLFormatRGBA8, nullptr,
                                   {{kVLImageClampToEdge, true}, {kVLImageProviderTileSize, source.tile}});
    // For the source of width 4, x = 5 lies outside; the clamp repeats its edge, so white is right
    // there as well.
    expectPixel(plain, image, {5, 2}, {1, 1, 1, 1});
  }
}

TEST_P(RenderGraphs, AreNotSharedByStepsOfOtherFormats) {
  const auto kernel =
      VLColorKernel::kernelWithString("kernel vec4 twice(__sample s) { return vec4(2.0 * s.rgb, 1.0); }");
  const auto half =
      VLColorKernel::kernelWithString("kernel vec4 halved(__sample s) { return vec4(0.5 * s.rgb, 1.0); }");
  const struct {
    VLFormat format;
    // White doubled is 2. Half floats keep it, and halving gives 1; 8 bits cut it to 1, which
    // gives 0.5. With red alone stored, green and blue come back as 0, and the second kernel sets
    // alpha to 1.
    RGBA expected;
  } cases[] = {{kVLFormatRGBAh, {1, 1, 1, 1}}, {kVLFormatRGBA8, {0.5, 0.5, 0.5, 1}}, {kVLFormatRh, {1, 0, 0, 1}}};
  const auto white = square(VLImage::whiteImage());
  for (const auto& c : cases) {
    const auto stored = kernel->applyWithExtent(white->extent(), nullptr, {white}, {{kVLKernelOutputFormat, c.format}})
                            ->imageByInsertingIntermediate();
    const auto image = half->applyWithExtent(white->extent(), nullptr, {stored})->imageByInsertingIntermediate();
    expectPixel(plain, image, {5, 5}, c.expected);
  }
  for (const VLFormat format : {kVLFormatRGBAf, kVLFormatBGRA8}) {
    VLFormat seen = 0;
    // Only notes the format in which the input arrives and leaves its output unwritten, so the
    // rendered pixels are not looked at.
    const auto look = [&](const auto& in, const auto&) { seen = in->format(); };
    Pixels(4, 4, kVLFormatRGBAf)
        .render(plain, white->imageWithExtent(white->extent(), "look", 1, format, 0, nullptr, nullptr, look));
    EXPECT_EQ(seen, format);
  }
}

TEST_P(RenderGraphs, DataArgumentsMayChangeTheirLength) {
  const auto kernels = VLKernel::kernelsWithQuarnString(
      "[[stitchable]] float4 last(constant float* table, int count, float blue) {"
      "  return float4(table[count - 1], 0, blue, 1); }");
  // Has to stop the test here, because kernels[0] is used below.
  ASSERT_EQ(kernels.size(), 1u);
  // The length grows, then shrinks back to 4. Only the last entry is 0.5, so a table cut at an
  // earlier length or left over from one would give another red. The argument blue follows the
  // table and shows that later arguments are still found.
  for (const int count : {4, 64, 1 << 20, 4}) {
    std::vector<float> table(static_cast<size_t>(count));
    table.back() = 0.5;
    const auto data = BWData::withBytes(table.data(), table.size() * sizeof(float));
    expectPixel(plain, kernels[0]->applyWithExtent({0, 0, 10, 10}, nullptr, {data, count, 0.25}), {5, 5},
                {0.5, 0, 0.25, 1});
  }
}

TEST_P(RenderGraphs, ProcessorsGetTheirInputInTiles) {
  // Has no working colour space, like plain, so that the two renders differ in their memory limit
  // and not in their numbers.
  const auto small = newContext({{kVLContextWorkingColorSpace, BWNull::null()}, {kVLContextMemoryLimit, 1}});
  // Sharpening reads neighbouring pixels, and does so twice here, so a tile given too little
  // around it would show a seam.
  const auto sharp = VL::testPicture(420, 330)
                         ->imageByApplyingFilter("VLSharpenLuminance")
                         ->imageByApplyingFilter("VLSharpenLuminance");
  Pixels whole(420, 330, kVLFormatRGBAf), pieces = whole;
  whole.render(plain, sharp);
  pieces.render(small, copiedByProcessor(sharp));
  size_t wrong = 0;
  // Compares the red channel and gathers the misses in one number, so a bad render reports one
  // failure and not up to 138600.
  for (size_t y = 0; y < 330; ++y)
    for (size_t x = 0; x < 420; ++x) wrong += std::fabs(*whole.at<float>(x, y) - *pieces.at<float>(x, y)) > 0.005;
  EXPECT_EQ(wrong, 0u);
}

TEST_P(RenderGraphs, AProcessorThatThrowsFailsOneRender) {
  const auto input = square(VLImage::whiteImage())->imageByApplyingGaussianBlurWithSigma(1);
  // The processor holds this by reference, so the same image can fail first and succeed later,
  // without a new graph.
  bool throws = true;
  const auto image = input->imageWithExtent(input->extent(), "moody", 1, kVLFormatRGBAf, kVLFormatRGBAf, nullptr,
                                            nullptr, [&](const auto& in, const auto& out) {
                                              if (throws) throw std::runtime_error("not today");
                                              copyPixels(in, out);
                                            });
  Pixels p(10, 10, kVLFormatRGBAf);
  const auto to = VLRenderDestination::withBitmapData(p.bytes.data(), p.width, p.height, p.rowBytes, p.format);
  Ref<BWError> error;
  // The exception must not leave the render: the wait returns null and fills in the error, whose
  // underlying error carries the exception's text.
  EXPECT_FALSE(plain->startTaskToRender(image, to)->waitUntilCompleted(&error));
  EXPECT_TRUE((*error->userInfo())[kBWUnderlyingErrorKey]->description().find("not today") != std::string::npos);

  const auto accumulator = VLImageAccumulator::imageAccumulatorWithExtent({0, 0, 10, 10}, kVLFormatRGBAh);
  accumulator->setImage(image);
  // Rendering into an accumulator meets the same exception, and it must not escape from here
  // either.
  accumulator->commitUpdates();

  throws = false;
  // The failed renders must leave nothing behind that is taken for the result of this image.
  expectPixel(plain, image, {5, 5}, {1, 1, 1, 1});
}

TEST_P(RenderGraphs, AClampToLessThanAPixelShowsThatPixel) {
  const vec4 c = VL::testColor(9, 2);
  // The rectangle runs from 9.25 to 9.75 and holds no whole pixel. Rounded inwards it would be
  // empty; it has to grow to pixel {9, 2}, whose colour then shows even at {-30, 40}.
  const auto clamped = VL::testPicture()->imageByClampingToRect({9.25, 2.25, 0.5, 0.5});
  for (const LXPoint at : {LXPoint{9, 2}, {-30, 40}}) expectPixel(plain, clamped, at, {c.x, c.y, c.z, c.w});
}

// Also if the rendered part shows only one image of a composite.
TEST_P(RenderGraphs, TransparentPixelsThatAClampRepeatsMayBecomeOpaque) {
  static const auto opaque =
      VLColorKernel::kernelWithString("kernel vec4 opaque(__sample s) { return vec4(s.rgb, 1.0); }");
  const auto one = VL::picture(10, 10, VL::testColor), other = one->imageByApplyingTransform({1, 0, 0, 1, 20, 20});
  // Of x from 5 to 15, only the first five columns show the image one; the other image starts at
  // 20.
  constexpr LXRect kPart{5, 5, 10, 4};  // half of it beside the image
  // Both clamps reach to 30, so what they repeat is the edge of the larger area, not of the ten
  // pixels that are visible in the part.
  for (const auto& clamped :
       {one->imageByCompositingOverImage(other)->imageByClampingToExtent(), one->imageByClampingToRect({0, 0, 30, 30})})
    for (const auto& image : {clamped->imageBySettingAlphaOneInExtent(kPart),
                              opaque->applyWithExtent(LXRectInfinite, {clamped})->imageByCroppingToRect(kPart)}) {
      const auto page = image->imageByInsertingIntermediate()->imageByCompositingOverImage(VLImage::clearImage());
      // Pixel 12 is transparent in the clamped image and becomes opaque black. If the clamp were
      // narrowed to the visible image, its edge colour would be smeared here. Pixel 16 is outside
      // the part and stays clear.
      expectPixel(plain, page, {12, 6}, {0, 0, 0, 1});
      expectPixel(plain, page, {16, 6}, {});
    }
}

TEST_P(RenderGraphs, TasksWriteTheGapBetweenDistantImages) {
  const auto near = square(VLImage::whiteImage());
  const auto both = near->imageByCompositingOverImage(near->imageByApplyingTransform({1, 0, 0, 1, 500, 500}));
  // The area from 0 to 60 touches one of the squares, the one from 100 to 160 neither, though both
  // lie within the extent of the composite.
  for (const auto alpha : {VLRenderDestination::Premultiplied, VLRenderDestination::AlphaMode{}})
    for (const double from : {0.0, 100.0}) {
      Pixels p(60, 60, kVLFormatRGBA8);
      const auto to = VLRenderDestination::withBitmapData(p.bytes.data(), p.width, p.height, p.rowBytes, p.format);
      to->setAlphaMode(alpha);
      EXPECT_TRUE(plain->startTaskToRender(both, {from, from, 60, 60}, to, {})->waitUntilCompleted());
      // The pixel lies in the gap. It is stored as transparent when alpha is premultiplied, and as
      // opaque black in the other mode, where the top byte is alpha.
      EXPECT_EQ(*p.at<uint32_t>(40, 20, 1), alpha == VLRenderDestination::Premultiplied ? 0 : 0xff000000);
    }
}

TEST(UnsharpMask, IsResampledAlikeOnBothRenderers) {
  const auto steps = VL::picture(
      64, 48, [](int x, int y) { return (x / 9 + y / 7) % 2 ? vec4{0.8f, 0.8f, 0.8f, 1} : vec4{0.1f, 0.1f, 0.1f, 1}; });
  const auto turned = steps->imageByApplyingFilter("VLUnsharpMask", {{"inputIntensity", 1}})
                          ->imageByApplyingTransform(LXAffineTransformMakeRotation(0.1));
  // Turned back by 0.1, this area stays at least seven pixels inside the picture, so the
  // comparison leaves out the border.
  const LXRect inside{8, 12, 40, 30};
  const VL::Differences d = VL::differences(VL::rendered(VL::Renderer::GPU, turned, inside),
                                            VL::rendered(VL::Renderer::Software, turned, inside), 4.f / 255);
  EXPECT_EQ(d.count, 0) << d.first;
}

// Visiting every path through this graph would take 2^40 steps.
TEST_P(RenderGraphs, MayShareAClampedImageOnEveryLevel) {
  Ref<VLImage> image = square(VLImage::grayImage())->imageByClampingToExtent();
  // The larger of two equal colours is that colour, so the gray stays 0.5 however many levels
  // there are.
  for (int i = 0; i < 40; ++i) image = VLBlendKernel::componentMax()->applyWithForeground(image, image);
  expectPixel(plain, image, {20, 20}, {0.5, 0.5, 0.5, 1});
}

TEST_P(RenderGraphs, MayBeDeeperThanAStack) {
  Ref<VLImage> image = square(VLImage::whiteImage());
  // The number of inversions is even, so white returns. Code that walks this chain by calling
  // itself for each step would need tens of thousands of nested calls.
  for (int i = 0; i < 20000; ++i) image = image->imageByApplyingFilter("VLColorInvert")->imageByInsertingIntermediate();
  expectPixel(plain, image, {5, 5}, {1, 1, 1, 1});
}

TEST_P(RenderGraphs, AreCutIntoTilesForAMemoryTarget) {
  const auto image =
      VL::testPicture(420, 330)->imageByInsertingIntermediate(false)->imageByApplyingFilter("VLColorInvert");
  // Makes a new context for each call, so the passes counted are not lowered by results of the
  // call before.
  const auto passes = [&](int megabytes) {
    Pixels p(420, 330, kVLFormatRGBA8);
    const auto to = VLRenderDestination::withBitmapData(p.bytes.data(), p.width, p.height, p.rowBytes, p.format);
    const auto c = newContext({{kVLContextIntermediateMemoryTarget, megabytes}});
    return c->startTaskToRender(image, to)->waitUntilCompleted()->passCount();
  };
  EXPECT_GT(passes(1), passes(0));
}

// The newest state and the one before exceed the memory target, so the newest is rendered in tiles, which read the
// other in parts.
TEST(StoredChanges, AreRenderedOnceThoughTheyAreCutIntoTiles) {
  constexpr int kWidth = 330, kHeight = 290, kChanges = 8;
  // In half floats, 8 bytes a pixel, one state would take 765600 bytes and two 1531200, more than
  // a target of one megabyte. The context fresh stores nothing and supplies the pixels to compare
  // with.
  const auto context = VLContext::contextWithOptions({{kVLContextIntermediateMemoryTarget, 1}});
  const auto fresh = VLContext::contextWithOptions({{kVLContextCacheIntermediates, false}});
  auto picture = VL::testPicture(kWidth, kHeight);
  int32_t second = 0;
  for (int i = 1; i <= kChanges; ++i) {
    const auto soft = picture->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(3);
    // The changed patch moves with each step and ends at x = 308 and y = 266 for the eighth, still
    // inside the picture.
    picture = soft->imageByCroppingToRect({31.0 * i, 27.0 * i, 60, 50})
                  ->imageByCompositingOverImage(picture)
                  ->imageByInsertingIntermediate();
    const auto shown = picture->imageByApplyingTransform({0.4, 0, 0, 0.4, 0, 0});
    Pixels kept(132, 116, kVLFormatRGBAf), made(132, 116, kVLFormatRGBAf);
    const auto to =
        VLRenderDestination::withBitmapData(kept.bytes.data(), kept.width, kept.height, kept.rowBytes, kept.format);
    const int32_t passes = context->startTaskToRender(shown, to)->waitUntilCompleted()->passCount();
    if (i == 2) second = passes;
    // The second change is the first that builds on a stored state, so it sets the measure. If
    // tiles made earlier states anew, the passes would grow with the number of changes.
    if (i > 2) EXPECT_LE(passes, second + 2) << "change " << i;
    made.render(fresh, shown, {});
    for (size_t y = 0; y < made.height; ++y)
      for (size_t x = 0; x < made.width; ++x)
        for (size_t c = 0; c < 4; ++c)
          ASSERT_NEAR(kept.at<float>(x, y)[c], made.at<float>(x, y)[c], 2e-3) << i << ": " << x << " " << y;
  }
}

// An editor keeps the images of its states, and shows them again in any order.
TEST(StoredChanges, AreCachedForEveryUndo) {
  constexpr int kWidth = 500, kHeight = 400, kChanges = 24;
  const auto context = VLContext::context();
  const auto passes = [&](const Ref<VLImage>& image) {
    Pixels p(kWidth, kHeight, kVLFormatRGBA8);
    const auto to = VLRenderDestination::withBitmapData(p.bytes.data(), p.width, p.height, p.rowBytes, p.format);
    return context->startTaskToRender(image, to)->waitUntilCompleted()->passCount();
  };
  // Holds on to the images of all states, as their stored results are to be found again through
  // them.
  std::vector<Ref<VLImage>> states{VL::testPicture(kWidth, kHeight)};
  for (int i = 1; i <= kChanges; ++i) {
    const auto soft = states.back()->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(3);
    states.push_back(soft->imageByCroppingToRect({15.0 * i, 12.0 * i, 60, 50})
                         ->imageByCompositingOverImage(states.back())
                         ->imageByInsertingIntermediate());
    // The count is ignored; this render is what stores the state.
    passes(states.back());
  }
  // One pass is enough to draw a stored state to the destination. State 0 is left out, as it has
  // no intermediate of its own.
  for (int i = kChanges; i > 0; --i) EXPECT_EQ(passes(states[static_cast<size_t>(i)]), 1) << "state " << i;
}

TEST(StoredChanges, OfReleasedFramesLeaveTheirMemoryToTheNext) {
  const auto context = VLContext::context();
  const auto play = [&](int frames) {
    for (int i = 0; i < frames; ++i) {
      const auto soft = VL::testPicture(500, 400)->imageByApplyingGaussianBlurWithSigma(3);
      Pixels(500, 400, kVLFormatRGBA8).render(context, soft->imageByInsertingIntermediate(), {});
    }
    return VL::GetSurfaceCacheCountAllocated();
  };
  // The first 20 frames may fill the cache. Sixty more may then add three surfaces at most, so
  // those of frames that were released must be used again.
  const uint64_t before = play(20);
  EXPECT_LE(play(60), before + 3);
}

}  // namespace
