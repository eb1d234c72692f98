// Images that the library makes itself, colour models, choices of a render, and images made step by step.
#include <gtest/gtest.h>

#include "Basework/Null.h"
#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLColorKernel.h"
#include "Velorin/VLImageAccumulator.h"
#include "support/log-capture.h"
#include "support/pixels.h"

namespace {

// Renders single pixels of images that the library generates, converts, chooses or accumulates,
// and compares them with numbers worked out in the tests. colorAt() does the rendering and by
// default uses this shared context, which has no working space, so that numbers pass through
// unconverted. Tests about colour spaces make their own contexts instead. The accumulator tests
// hold on to images that were taken out earlier and look at them again after later updates,
// because such images must not change.
const Ref<VLContext>& context() {
  static const Ref<VLContext> c = VLContext::contextWithOptions({{kVLContextWorkingColorSpace, BWNull::null()}});
  return c;
}
// Returns one pixel, without colour matching.
RGBA colorAt(const Ref<VLImage>& image, double x = 0, double y = 0, const Ref<VLContext>& on = context()) {
  const Pixels p = Pixels(1, 1, kVLFormatRGBAf).render(on, image, {x, y});
  const float* c = p.at<float>(0, 0);
  return {c[0], c[1], c[2], c[3]};
}
// A tolerance of 0 asks for exactly equal values, which many tests here do for plain copies.
void expectColor(const RGBA& got, const RGBA& want, double tolerance, const char* what) {
  for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(got[i], want[i], tolerance) << what << " " << i;
}
// The colour is given with plain components, while colorAt() returns premultiplied ones: a red of
// 0.25 with an alpha of 0.25 comes back as 0.0625. The crop gives the endless colour a finite
// extent.
Ref<VLImage> colored(double r, double g, double b, double a = 1, const LXRect& extent = {0, 0, 8, 4}) {
  return VLImage::withColorR(r, g, b, a)->imageByCroppingToRect(extent);
}

TEST(Noise, IsAlwaysTheSameAndLeavesTheHostsGeneratorAlone) {
  // Notes the number that follows seed 7 and then seeds again. If making the noise drew from or
  // reseeded the host's generator, the next random() would differ from it.
  srandom(7);
  const long first = random();
  srandom(7);
  EXPECT_EQ(VLImage::noiseImage(), VLImage::noiseImage());
  const auto padded = VLImage::noiseImagePadded();
  EXPECT_EQ(random(), first);

  // The expected pixels are the sequence of random() after seed 42, of which the low eight bits
  // are used. Later versions of the noise must keep this sequence, as the test compares real
  // values.
  srandom(42);
  double expected[4];
  for (double& e : expected) e = static_cast<double>(random() & 255) / 255;
  // The generator's first number is the alpha of the top left pixel.
  const RGBA c = colorAt(VLImage::noiseImage(), 0, 255);
  expectColor(c, {expected[1], expected[2], expected[3], expected[0]}, 1e-4, "first pixel");
  // The padded image has a border of one pixel around 256 x 256, so its inner pixels run from 1 to
  // 256. Column 0 repeats column 256 and column 257 repeats column 1, and the rows do the same, so
  // that filtering across an edge sees the opposite side.
  for (const double at : {1.0, 77.0, 256.0}) {
    expectColor(colorAt(padded, 0, at), colorAt(padded, 256, at), 0, "left border");
    expectColor(colorAt(padded, 257, at), colorAt(padded, 1, at), 0, "right border");
    expectColor(colorAt(padded, at, 0), colorAt(padded, at, 256), 0, "bottom border");
    expectColor(colorAt(padded, at, 257), colorAt(padded, at, 1), 0, "top border");
  }
}

TEST(ColorModels, ConvertThereAndBack) {
  const auto image = colored(0.8, 0.4, 0.2);
  // Goes through 32 combinations. The same matrix, range and precision must be used in both
  // directions, or the colour wouldn't return.
  for (const int matrix : {601, 709, 2020, 240})
    for (const bool full : {true, false})
      for (const int precision : {0, 8, 10, 16}) {
        const auto ycc = VLImage::imageYCC444(image, matrix, full, precision, nullptr);
        const auto back = VLImage::imageWithYCCImage(ycc, matrix, full, precision, nullptr);
        expectColor(colorAt(back), {0.8, 0.4, 0.2, 1}, 2e-3, "Y'CbCr");
      }
  // In the limited range white has a luma of 235 out of 255, not 1.
  EXPECT_NEAR(colorAt(VLImage::imageYCC444(colored(1, 1, 1), 709, false, nullptr))[0], 235 / 255.0, 1e-3);
  // The conversion drops transparency: an alpha of 0.5 goes in and 1 comes out.
  EXPECT_EQ(colorAt(VLImage::imageYCC444(colored(0.2, 0.2, 0.2, 0.5), 709, false, nullptr))[3], 1);
  // An unknown matrix or precision gives null, while an empty image is returned as it is.
  EXPECT_FALSE(VLImage::imageWithYCCImage(image, 700, true, nullptr));
  EXPECT_FALSE(VLImage::imageWithYCCImage(image, 709, true, 9, nullptr));
  EXPECT_EQ(VLImage::imageWithYCCImage(VLImage::emptyImage(), 709, true, nullptr), VLImage::emptyImage());

  // A chroma plane of half the size covers the whole image.
  const auto ycc = VLImage::imageYCC444(image, 709, true, nullptr);
  const RGBA c = colorAt(ycc);
  // The chroma values sit in red and green of a plane of 4 x 2 pixels, which the scale of 2
  // stretches to 8 x 4. The pixel at 7, 3 is the far corner, which the plane wouldn't reach
  // without the scale.
  const auto joined = VLImage::imageWithYImage(ycc, colored(c[1], c[2], 0, 1, {0, 0, 4, 2}), 2, 709, true, nullptr);
  EXPECT_EQ(joined->extent(), image->extent());
  expectColor(colorAt(joined, 7, 3), {0.8, 0.4, 0.2, 1}, 2e-3, "planes");

  expectColor(colorAt(colored(1, 1, 1)->imageByConvertingWorkingSpaceToLab()), {100, 0, 0, 1}, 0.1, "white");
  expectColor(colorAt(image->imageByConvertingWorkingSpaceToLab()->imageByConvertingLabToWorkingSpace()),
              {0.8, 0.4, 0.2, 1}, 5e-3, "Lab");
}

TEST(ColorModels, LabIsTheSameInEveryWorkingSpace) {
  const auto flat = [](double r, double g, double b) {
    return VLImage::imageWithColor(VLColor::colorWithRed(r, g, b))->imageByCroppingToRect({0, 0, 8, 4});
  };
  // The images are made once, outside the loop, and rendered by each context. The conversion
  // therefore has to find out the working space during the render and not when the image is built.
  const auto red = flat(0.8, 0.3, 0.2), lab = red->imageByConvertingWorkingSpaceToLab();
  const auto difference = red->imageByApplyingFilter("VLLabDeltaE", {{"inputImage2", flat(0.2, 0.3, 0.7)}});
  for (const char* name : {kLXColorSpaceExtendedLinearSRGB, kLXColorSpaceSRGB, kLXColorSpaceExtendedLinearDisplayP3}) {
    const auto in = VLContext::contextWithOptions({{kVLContextWorkingColorSpace, LXColorSpaceCreateWithName(name)}});
    // Without a space the numbers are read as they are, which suits Lab values and differences.
    // The way back to colours is read in sRGB, so that it can be compared with the components put
    // in.
    const auto color = [&](const Ref<VLImage>& image, const Ref<LXColorSpace>& space = nullptr) {
      const Pixels p = Pixels(1, 1, kVLFormatRGBAf).render(in, image, {0, 0}, space);
      const float* c = p.at<float>(0, 0);
      return RGBA{c[0], c[1], c[2], c[3]};
    };
    expectColor(color(lab), {50.55, 50.55, 42.33, 1}, 0.1, name);
    expectColor(color(difference), {56.14, 56.14, 56.14, 56.14}, 0.2, name);
    expectColor(color(lab->imageByConvertingLabToWorkingSpace(), LXColorSpaceCreateWithName(kLXColorSpaceSRGB)),
                {0.8, 0.3, 0.2, 1}, 5e-3, name);
  }
}

TEST(Choices, AreMadeByEachRender) {
  // Red covers columns 0 to 7 and blue 4 to 11, so the extent is the union of 12 columns whichever
  // image is chosen. The pixel at 5, 1 lies in both. The choices 2 and -1 name no image and give a
  // transparent pixel.
  const auto red = colored(1, 0, 0), blue = colored(0, 0, 1, 1, {4, 0, 8, 4});
  for (const int choice : {0, 1, 2, -1}) {
    const auto image = VLImage::imageWithArrayOfImages({red, blue}, [choice](auto*) { return choice; });
    EXPECT_EQ(image->extent(), (LXRect{0, 0, 12, 4}));
    const double isRed = choice == 0, isBlue = choice == 1;
    expectColor(colorAt(image, 5, 1), {isRed, 0, isBlue, isRed + isBlue}, 0, "choice");
  }
  expectColor(colorAt(VLImage::imageForRenderingWithQuarn(red, blue), 5, 1), {1, 0, 0, 1}, 0, "device");
  const LogCapture log;
  // A null entry makes the whole call fail, and the message tells its index. An empty list fails
  // as well.
  EXPECT_FALSE(VLImage::imageWithArrayOfImages({red, nullptr}, [](auto*) { return 0; }));
  EXPECT_TRUE(log.has("object at index 1 of array is not a VLImage."));
  EXPECT_FALSE(VLImage::imageWithArrayOfImages({}, [](auto*) { return 0; }));
}

// A crop between pixels leaves the outermost ones translucent, which a clamp must not repeat.
TEST(Choices, EndWhereTheirImagesDo) {
  // Column 0 is covered by half and row 3 by a quarter. The points below lie left of the image,
  // above it and beyond its corner, where a clamp that repeated those pixels would show an alpha
  // below 1.
  const auto red = colored(1, 0, 0)->imageByCroppingToRect({0.5, 0, 7, 3.25});
  const auto blue = colored(0, 0, 1)->imageByCroppingToRect({0.5, 0, 7, 3.25});
  const auto choice = VLImage::imageWithArrayOfImages({red, blue}, [](auto*) { return 1; });
  for (const LXPoint& p : {LXPoint{-5, 1}, {3, 9}, {20, 20}})
    expectColor(colorAt(choice->imageByClampingToExtent(), p.x, p.y), {0, 0, 1, 1}, 1e-6, "clamped");
}

// The choice may depend on the application's state, so cached results don't count. It is made once in a render, so that
// all parts agree.
TEST(Choices, AreMadeAnewByTheNextRender) {
  const auto red = colored(1, 0, 0), blue = colored(0, 0, 1);
  int asked = 0;
  // The counter alternates between the images and also tells how often the callback ran. It is
  // captured by reference, so it has to outlive each render of the image.
  const auto either = VLImage::imageWithArrayOfImages({red, blue}, [&asked](auto*) { return asked++ % 2; });
  // The choice occurs twice in the recipe, once under the filter and once as the background.
  // Asking for each occurrence would raise the counter by 2 and could mix red with blue.
  const auto image = either->imageByApplyingFilter("VLMedianFilter")->imageByCompositingOverImage(either);
  for (const int software : {0, 1, 2}) {
    const auto context = VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, software}});
    for (int i = 0; i < 4; i++) {
      // Both values are read before the render, because the render itself raises the counter. An
      // even count means red and an odd one blue.
      const double isBlue = asked % 2, before = asked;
      expectColor(colorAt(image, 2, 2, context), {1 - isBlue, 0, isBlue, 1}, 1e-3, "next");
      EXPECT_EQ(asked, before + 1) << software;
    }
  }
}

TEST(Regions, OfInterestCoverWhatARenderReads) {
  const Pixels source(40, 30, kVLFormatRGBA8);
  const auto input = source.image(), image = input->imageByApplyingTransform({2, 0, 0, 2, 0, 0});
  // The image is doubled, so this region corresponds to 10.0001 to 15.0001 in the input. The
  // answer must include the whole pixels from 10 on, and a width of up to 7 leaves room for
  // rounding and for neighbours used in interpolation.
  const LXRect half = image->regionOfInterestForImage(input, {20.0002, 20, 10, 10});
  EXPECT_TRUE(LXRectContainsRect(half, {10, 10, 5, 5}) && half.width <= 7) << half.x << " " << half.width;
  // An image's region of interest in itself is the request cut to its extent of 40 x 30. A request
  // beyond the extent, or for an image that isn't part of the recipe, gives the null rectangle.
  EXPECT_EQ(input->regionOfInterestForImage(input, {35, 25, 10, 10}), (LXRect{35, 25, 5, 5}));
  EXPECT_TRUE(LXRectIsNull(image->regionOfInterestForImage(input, {100, 0, 10, 10})));
  EXPECT_TRUE(LXRectIsNull(image->regionOfInterestForImage(colored(1, 1, 1), {0, 0, 10, 10})));
  // A filter that works in the source's own space.
  const Pixels light(40, 30, kVLFormatRGBAf);
  const auto linear = light.image({{kVLImageColorSpace, LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB)}});
  // A conversion of single pixels needs no margin, so the region comes back unchanged.
  EXPECT_EQ(linear->imageByApplyingFilter("VLConvertRGBtoLab")->regionOfInterestForImage(linear, {3, 4, 5, 6}),
            (LXRect{3, 4, 5, 6}));
}

TEST(Accumulator, DoesntChangeImagesThatItReturned) {
  // The extent doesn't start at the origin, so a mix-up of image and store coordinates would show.
  const LXRect extent{10, 20, 16, 8};
  const auto store = VLImageAccumulator::imageAccumulatorWithExtent(extent, kVLFormatRGBAf);
  ASSERT_TRUE(store);
  expectColor(colorAt(store->image(), 12, 22), {0, 0, 0, 0}, 0, "new");
  store->setImage(colored(1, 0, 0, 1, {0, 0, 100, 100}));
  const auto red = store->image();
  EXPECT_EQ(red->extent(), extent);
  // Overwrites the left half. The rectangle is reduced to the whole pixels inside.
  store->setImage(VLImage::blueImage(), {9.5, 19.5, 8.7, 20});
  const auto both = store->image();
  expectColor(colorAt(red, 12, 22), {1, 0, 0, 1}, 0, "taken out");
  expectColor(colorAt(both, 17, 22), {0, 0, 1, 1}, 0, "inside");
  expectColor(colorAt(both, 18, 22), {1, 0, 0, 1}, 0, "outside");
  // The part of the rectangle that a small image doesn't cover becomes transparent.
  store->setImage(colored(0, 1, 0, 1, {10, 20, 2, 2}), {10, 20, 4, 4});
  const auto open = store->image();
  expectColor(colorAt(open, 11, 21), {0, 1, 0, 1}, 0, "covered");
  expectColor(colorAt(open, 13, 21), {0, 0, 0, 0}, 0, "open");
  expectColor(colorAt(open, 20, 27), {1, 0, 0, 1}, 0, "untouched");
  // A null image clears the entire store, even with a rectangle: the pixel at 20, 27 lies outside
  // it and becomes transparent.
  store->setImage(nullptr, {10, 20, 4, 4});
  expectColor(colorAt(store->image(), 20, 27), {0, 0, 0, 0}, 0, "cleared");
  // A small update after clearing must not bring old pixels back around it, for instance from a
  // buffer that is used again.
  store->setImage(VLImage::blueImage(), {10, 20, 1, 1});
  expectColor(colorAt(store->image(), 20, 27), {0, 0, 0, 0}, 0, "clear around the next update");
  // The image was taken out before the clearing, so it still has to show its red pixel.
  expectColor(colorAt(open, 20, 27), {1, 0, 0, 1}, 0, "held all the time");
}

// Callbacks of the application may throw on any thread.
TEST(Accumulator, KeepsTheImageWhenAnUpdateFails) {
  // Throws from the three places where a render calls the application: the choice of an image, the
  // region callback and the processor. The comma expressions below give each lambda the return
  // type that its caller needs.
  const auto fail = [] { throw std::runtime_error("mine"); };
  const auto image = colored(0, 1, 0);
  const std::pair<const char*, Ref<VLImage>> failing[]{
      {"choice", VLImage::imageWithArrayOfImages({image}, [=](const BWDictionary*) { return fail(), 0; })},
      {"region", image->imageWithExtent(
                     image->extent(), "region", 0, 0, 0, nullptr, [=](int, const LXRect& r) { return fail(), r; },
                     [](auto&...) {})},
      {"processor",
       image->imageWithExtent(image->extent(), "processor", 0, 0, 0, nullptr, nullptr, [=](auto&...) { fail(); })}};
  for (const auto& [what, update] : failing)
    for (const bool painted : {true, false}) {
      const LogCapture log;
      const auto store = VLImageAccumulator::imageAccumulatorWithExtent({0, 0, 8, 4}, kVLFormatRGBAf);
      if (painted) store->setImage(colored(1, 0, 0));
      // The pixel checked next lies inside the failed rectangle, where a half-done update would be
      // visible. A store that was never painted must stay transparent in the same way.
      store->setImage(update, {1, 1, 4, 2});
      expectColor(colorAt(store->image(), 2, 2), {painted ? 1. : 0, 0, 0, painted ? 1. : 0}, 0, what);
      EXPECT_TRUE(log.has("threw an exception: mine")) << what << log.text();
      // The failure must not block the store: a later update works, and the pixel at 1, 1 keeps
      // what it had before.
      store->setImage(VLImage::blueImage(), {2, 2, 1, 1});
      const auto next = store->image();
      expectColor(colorAt(next, 2, 2), {0, 0, 1, 1}, 0, what);
      expectColor(colorAt(next, 1, 1), {painted ? 1. : 0, 0, 0, painted ? 1. : 0}, 0, what);
    }
}

TEST(Accumulator, BlendsWithItsPreviousPixels) {
  LogCapture log;
  const auto with = [](Any kernel) {
    return VLImageAccumulator::imageAccumulatorWithExtent({10, 20, 16, 8}, kVLFormatRGBAf, {{"blend_kernel", kernel}});
  };
  const auto store = with(VLBlendKernel::componentAdd());
  // Each round adds a premultiplied red of 0.0625 and an alpha of 0.25, which makes 0.1875 and
  // 0.75 after three. The image ends at column 12, so column 13 stays transparent.
  for (int i = 0; i < 3; ++i) store->setImage(colored(0.25, 0, 0, 0.25, {0, 0, 12, 100}));
  expectColor(colorAt(store->image(), 11, 22), {0.75 * 0.25, 0, 0, 0.75}, 1e-6, "sum");
  expectColor(colorAt(store->image(), 13, 22), {0, 0, 0, 0}, 0, "beside");
  // An empty image differs from a null one: it is blended as nothing, while null would clear the
  // store.
  store->setImage(VLImage::emptyImage());  // such as that of an empty text
  expectColor(colorAt(store->image(), 11, 22), {0.75 * 0.25, 0, 0, 0.75}, 1e-6, "nothing added");
  EXPECT_EQ(log.text(), "");
  // An invalid kernel is reported and ignored, so the caller still gets a store.
  EXPECT_TRUE(with("no kernel"));
  EXPECT_TRUE(log.has("blendKernel ignored (invalid value of type 'BWString')."));
}

// Half-transparent white over black is 128 if stored values are mixed, as in painting programs, or 188 in linear light.
TEST(Accumulator, MixesStoredValuesUnlessItHasASpace) {
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto stroke = VLImage::withColorR(1, 1, 1, 0.5);
  for (const VLFormat format : {kVLFormatBGRA8, kVLFormatRGBAf})
    for (const auto& space : {Ref<LXColorSpace>(), sRGB})
      for (const auto& blend : {Ref<VLBlendKernel>(), VLBlendKernel::sourceOver()}) {
        const auto store = VLImageAccumulator::imageAccumulatorWithExtent(
            {0, 0, 2, 2}, format, {{"color_space", space}, {"blend_kernel", blend}});
        store->setImage(VLImage::blackImage());
        // Without a blend kernel an update replaces pixels, so the stroke is laid over black
        // beforehand. With source-over the store does the mixing. Both ways must give the same
        // number.
        store->setImage(blend ? stroke : stroke->imageByCompositingOverImage(VLImage::blackImage()));
        const Pixels mixed = Pixels(1, 1, kVLFormatRGBA8).render(VLContext::context(), store->image(), {0, 0}, sRGB);
        EXPECT_NEAR(mixed.bytes[0], space ? 188 : 128, 1) << format << " " << bool(blend);
      }
}

TEST(Accumulator, KeepsTheColorsOfAnySpace) {
  const auto usual = VLContext::context();
  for (const VLFormat format : {kVLFormatRGBA8, kVLFormatRGBAh})
    for (const char* space : {kLXColorSpaceSRGB, kLXColorSpaceLinearSRGB, kLXColorSpaceDisplayP3}) {
      // Half floats can hold a red of 1.6, whereas eight bits end at 1, so that format is tested
      // with 0.8.
      const float stored[] = {format == kVLFormatRGBAh ? 1.6f : 0.8f, 0.1f, 0.3f, 1};
      const auto image =
          VLImage::imageWithBitmapData(BWData::withBytes(stored, sizeof stored), sizeof stored, {1, 1}, kVLFormatRGBAf,
                                       {{kVLImageColorSpace, LXColorSpaceCreateWithName(space)}});
      const auto store = VLImageAccumulator::imageAccumulatorWithExtent({0, 0, 1, 1}, format, nullptr);
      store->setImage(image);
      const auto red = [&](const Ref<VLImage>& i) {
        return *Pixels(1, 1, kVLFormatRGBAf).render(usual, i, {0, 0}).at<float>(0, 0);
      };
      // The store and the original are rendered by the same context, so whatever the store does to
      // the colours on the way in must be undone on the way out.
      EXPECT_NEAR(red(store->image()), red(image), 0.003) << space;
    }
}

// An application that paints on a gray photo may pass the photo's own colour space.
TEST(Accumulator, KeepsColorsThatItsSpaceCannotHold) {
  const LogCapture log;
  const auto context = VLContext::context();
  const auto gray = LXColorSpaceCreateWithName(kLXColorSpaceLinearGray);
  // A gray space has a single component and can't keep red, green and blue apart. The store
  // reports it, goes on without it, and must return the three different components of the paint.
  const auto store = VLImageAccumulator::imageAccumulatorWithExtent({0, 0, 1, 1}, kVLFormatRGBAh, gray);
  EXPECT_TRUE(log.has("colorSpace ignored"));
  const auto paint = colored(0.5, 0.25, 0.125);
  store->setImage(paint);
  const Pixels wanted = Pixels(1, 1, kVLFormatRGBAf).render(context, paint),
               got = Pixels(1, 1, kVLFormatRGBAf).render(context, store->image());
  for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(got.at<float>(0, 0)[i], wanted.at<float>(0, 0)[i], 1e-3) << i;
}

// Masks have no colour space, so their values stay the same in each working space, while colours are converted into it.
TEST(Accumulator, KeepsMasksTheSameInAllWorkingSpaces) {
  const float quarter[] = {0.25f, 0.25f, 0.25f, 1};
  const auto mask = VLImage::imageWithBitmapData(BWData::withBytes(quarter, sizeof quarter), sizeof quarter, {1, 1},
                                                 kVLFormatRGBAf, {{kVLImageColorSpace, BWNull::null()}});
  const auto quarterKernel = VLColorKernel::kernelWithString("kernel vec4 f() { return vec4(vec3(0.25), 1.0); }");
  constexpr double kQuarterLight = 0.0509, kHalfLight = 0.214;  // linear light of 0.25 and 0.5 in sRGB
  for (const bool linear : {false, true}) {
    const auto space = LXColorSpaceCreateWithName(linear ? kLXColorSpaceLinearSRGB : kLXColorSpaceSRGB);
    const auto context = VLContext::contextWithOptions({{kVLContextWorkingColorSpace, space}});
    const auto red = [&](const Ref<VLImage>& i) {
      return *Pixels(1, 1, kVLFormatRGBAf).render(context, i).at<float>(0, 0);
    };
    for (const VLFormat format : {kVLFormatRGBA8, kVLFormatRGBAh}) {
      const auto store = VLImageAccumulator::imageAccumulatorWithExtent({0, 0, 2, 1}, format);
      // White is 1 in both spaces, so putting it beside the mask doesn't force an interpretation
      // on the mask's numbers. The helper red() reads the mask's pixel, which stays at 0.25.
      store->setImage(mask, {0, 0, 1, 1});
      store->setImage(VLImage::whiteImage(), {1, 0, 1, 1});
      EXPECT_NEAR(red(store->image()), 0.25, 0.003);
      // A real colour beside the mask does force one. The stored 0.25 now counts as an sRGB value,
      // which a linear context reads as 0.0509.
      store->setImage(colored(0.5, 0.25, 0.125), {1, 0, 1, 1});
      EXPECT_NEAR(red(store->image()), linear ? kQuarterLight : 0.25, 0.003);

      // This store is told to do no matching, so the numbers of a mask or of a kernel stay at 0.25
      // in either context.
      const auto unmatched = VLImageAccumulator::imageAccumulatorWithExtent(
          {0, 0, 1, 1}, format, {{kVLContextWorkingColorSpace, BWNull::null()}});
      for (const auto& numbers : {mask, quarterKernel->applyWithExtent(LXRect{0, 0, 1, 1}, {})}) {
        // Clearing makes sure that each image is judged by itself and not by what was stored
        // before it.
        unmatched->clear();
        unmatched->setImage(numbers);
        EXPECT_NEAR(red(unmatched->image()), 0.25, 0.003);
      }
      // A colour still gets converted for the working space of the reading context, so 0.5 becomes
      // 0.214 in linear light.
      unmatched->setImage(colored(0.5, 0.25, 0.125));
      EXPECT_NEAR(red(unmatched->image()), linear ? kHalfLight : 0.5, 0.003);
    }
  }
}

TEST(Accumulator, RendersWithTheOptionsOfContexts) {
  // Sends one colour through a store made with the given options and reads it back without
  // conversion. Differences thus come from the options of the store.
  const auto stored = [](VLFormat format, const Ref<BWDictionary>& options) {
    const auto store = VLImageAccumulator::imageAccumulatorWithExtent({0, 0, 1, 1}, format, options);
    store->setImage(colored(0.8, 0.4, 0.2));
    return colorAt(store->image());
  };
  for (const VLFormat format : {kVLFormatRGBA8, kVLFormatRGBAf}) {
    const auto unmatched = BWDictionary::of({{kVLContextWorkingColorSpace, BWNull::null()}});
    expectColor(stored(format, unmatched), {0.8, 0.4, 0.2, 1}, 1e-3, "numbers as they are");
    const auto limited = BWDictionary::of({{kVLContextUseSoftwareRenderer, 2}, {kVLContextEnableBlending, true}});
    expectColor(stored(format, limited), stored(format, nullptr), 1e-3, "in software");
  }
}

TEST(Accumulator, KeepsPixelsWhereTheyAre) {
  // Sixteenths are exact in binary, so a tolerance of 0 is possible below. Red and green tell the
  // position, and the checkerboard in blue shows any blending of neighbours.
  const auto source =
      floatPixels(12, 8, [](size_t x, size_t y) { return RGBA{x / 16., y / 16., (x ^ y) & 1 ? 1. : 0, 1}; });
  const auto picture = source.image();
  // Both rectangles cover 1.5 to 10.25 by 1.25 to 5.25, the second one written with a negative
  // size. The store starts at the whole pixel 1, 1 and measures 8 x 4.
  for (const LXRect& extent : {LXRect{1.5, 1.25, 8.75, 4}, LXRect{10.25, 5.25, -8.75, -4}}) {
    const auto store = VLImageAccumulator::imageAccumulatorWithExtent(extent, kVLFormatRGBAf,
                                                                      {{kVLContextWorkingColorSpace, BWNull::null()}});
    EXPECT_EQ(store->extent(), (LXRect{1, 1, 8, 4}));
    // The second round feeds the store its own image, so a shift or flip in a single pass would
    // add up or show.
    for (int i = 0; i < 2; i++) store->setImage(i ? store->image() : picture);
    for (const double x : {1., 4., 8.}) expectColor(colorAt(store->image(), x, 3), colorAt(picture, x, 3), 0, "pixel");
  }
}

TEST(Accumulator, RefusesWhatItCantStore) {
  const LogCapture log;
  // RGBA8 is accepted but kept as BGRA8, so callers should ask the store for its format instead of
  // assuming the one they passed.
  EXPECT_EQ(VLImageAccumulator::imageAccumulatorWithExtent({0, 0, 4, 4}, kVLFormatRGBA8)->format(), kVLFormatBGRA8);
  EXPECT_FALSE(VLImageAccumulator::imageAccumulatorWithExtent({0, 0, 4, 4}, kVLFormatL8));
  EXPECT_TRUE(log.has("failed because the format 'L8' is not supported."));
  EXPECT_FALSE(VLImageAccumulator::imageAccumulatorWithExtent({}, kVLFormatRGBA8));
  // A NaN in the extent is treated as empty, so it is refused before a size is computed from it.
  EXPECT_FALSE(VLImageAccumulator::imageAccumulatorWithExtent({NAN, 0, 4, 4}, kVLFormatRGBA8));
  EXPECT_TRUE(log.has("failed because the extent is empty."));
  // One side over 32768 pixels is enough to be refused, however small the other side is.
  EXPECT_FALSE(VLImageAccumulator::imageAccumulatorWithExtent({0, 0, 40000, 10}, kVLFormatRGBA8));
  EXPECT_TRUE(log.has("too large: 40000 x 10 pixels, where a side can have 32768."));
}

}  // namespace
