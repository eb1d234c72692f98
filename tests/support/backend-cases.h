// Tests for every backend that compiles programs from source texts. They compare its results with the software
// renderer's. A test program includes this file once and names its backend:
//
//   VL_BACKEND_CASES("OpenCL", [](const Ref<BWDictionary>& options) { return …; });
//
// A driver may take a second to compile a program, so the tests use few. Set VL_TEST_ALL_FILTERS in the environment to
// compare all filters, not only some of each family. For filters that magnify rounding, add VL_WORKING_FORMAT=RGBAf.
#pragma once
#include <gtest/gtest.h>

#include "Mediary/CameraCalibration.h"
#include "Velorin/Velorin.h"
#include "core/settings.h"
#include "showcase/showcase.h"
#include "support/exact-copies.h"
#include "support/formats.h"
#include "support/own-memory.h"
#include "support/scene-around.h"
#include "support/software-context.h"
#include "support/video-input.h"

namespace backend_cases {

using formats::colors;
using formats::Kind;
using formats::Memory;
using formats::Samples;

struct Backend {
  // Becomes part of the names of the tests, in which gtest permits only letters, digits and
  // underscores.
  const char* name;
  // A plain function pointer, so a lambda given here can't capture anything.
  Ref<VLContext> (*context)(const Ref<BWDictionary>& options);  // may change the options
};
// gtest finds this by its name and argument type. `PrintToStringParamName` uses it to name the
// tests after the backend.
inline void PrintTo(const Backend& b, std::ostream* out) { *out << b.name; }

// The tolerance for a driver's bilinear filtering, and for rounding between programs.
inline constexpr double kStep = 1.5 / 255;

// The null colour space turns off colour matching, so that the tests compare the numbers that the
// programs computed. Each call returns a new dictionary, which a caller may extend, as the test of
// tiles does.
inline Ref<BWDictionary> unmanaged(VLFormat working = kVLFormatRGBAh) {
  return {{kVLContextWorkingColorSpace, BWNull::null()}, {kVLContextWorkingFormat, working}};
}

// Renders to floats, without clamping and colour matching.
inline Pixels computed(const Ref<VLContext>& context, const Ref<VLImage>& image, const LXRect& rect) {
  Pixels p(size_t(rect.width), size_t(rect.height), kVLFormatRGBAf);
  // The destination writes straight into the memory of `p`, which therefore has to outlive the
  // rendering.
  const auto to = VLRenderDestination::withBitmapData(p.bytes.data(), p.width, p.height, p.rowBytes, p.format);
  to->setColorSpace(nullptr);
  to->setClamped(false);
  // Brings the rectangle's corner to the destination's origin. For a rectangle at -6, -6 the image
  // moves by 6 in both directions.
  const auto moved = image->imageByApplyingTransform({1, 0, 0, 1, -rect.x, -rect.y});
  // An image that misses the rectangle isn't rendered, and `p` stays as it was constructed.
  // `render` returns an error message, which is empty on success.
  if (!LXRectIsEmpty(LXRectIntersection(image->extent(), rect))) EXPECT_EQ(formats::render(context, moved, to), "");
  return p;
}

// Some filters have a threshold, where rounding changes the result. So `singlePixels` may differ by any amount.
inline void expectAlike(const Pixels& got, const Pixels& want, size_t singlePixels = 0, double step = kStep) {
  // Counts pixels, not channels. Both arguments must hold RGBA floats and have the same size,
  // since the loops go by the size of `got`.
  size_t wrong = 0;
  std::string first;
  for (size_t y = 0; y < got.height; ++y)
    for (size_t x = 0; x < got.width; ++x) {
      const float *a = got.at<float>(x, y), *b = want.at<float>(x, y);
      // The test for equality lets equal infinities pass, whose difference would be NaN. A NaN
      // never passes. The tolerance is absolute up to 1 and relative above: with a step of 0.006,
      // a wanted 0.5 may be off by 0.006 and a wanted 10 by 0.06.
      const auto near = [&](float u, float v) {
        return u == v || std::fabs(u - v) <= step * std::max(1.f, std::fabs(v));
      };
      // The counter is incremented only for a pixel that differs, and the text is made only for
      // the first of them.
      if (!std::equal(a, a + 4, b, near) && !wrong++)
        first = bwFormat("column %d, row %d is %g %g %g %g, not %g %g %g %g", x, y, a[0], a[1], a[2], a[3], b[0], b[1],
                         b[2], b[3]);
    }
  EXPECT_LE(wrong, singlePixels) << first;
}

struct OnBackend : testing::TestWithParam<Backend> {
  // The default argument makes a new dictionary for each call, because the backend may change the
  // options.
  static Ref<VLContext> newContext(const Ref<BWDictionary>& options = make<BWDictionary>()) {
    return GetParam().context(options);
  }
  // The software side is rendered without colour matching, so the context must come from
  // `unmanaged` options too. Otherwise the results would differ by the colour conversion.
  static void expectAsInSoftware(const Ref<VLImage>& image, const LXRect& rect, const Ref<VLContext>& context) {
    ASSERT_TRUE(image);
    expectAlike(computed(context, image, rect), computed(softwareContext(unmanaged()), image, rect));
  }
};

TEST_P(OnBackend, RendersAsPreciselyFarFromTheOrigin) {
  constexpr LXRect kShown = kSceneAroundOrigin;
  const auto context = newContext();
  // Both sides use the backend itself, only the place differs. Near 40000, neighbouring 32-bit
  // floats are 1/256 apart, so coordinates lose most of their fraction there. That is why the
  // tolerance is twice the usual one.
  expectAlike(computed(context, sceneAround({40000, -30000}), LXRectOffset(kShown, 40000, -30000)),
              computed(context, sceneAround({}), kShown), 0, 3.0 / 255);
}

TEST_P(OnBackend, HidesNaNAndInfinityBelowOpaquePixels) {
  // The null colour space keeps the values from being converted on their way in.
  const auto plain = [](auto color) { return floatPixels(24, 8, color).image({{kVLImageColorSpace, BWNull::null()}}); };
  // The left half of the cover is transparent and the right half opaque. The ground has its odd
  // values below the opaque half: column 12 is 0.5, 13 is NaN, 14 is infinite and 15 is hugely
  // negative.
  const auto cover = plain([](size_t x, size_t) { return x < 12 ? RGBA{0, 0, 0, 0} : RGBA{0.2f, 0.6f, 0.4f, 1}; });
  const auto ground = plain([](size_t x, size_t) {
    constexpr float kValues[] = {0.5f, NAN, INFINITY, -3e38f};
    const float v = x < 12 ? 0.5f : kValues[x % 4];
    return RGBA{v, v, v, 1};
  });
  // Needs 32-bit floats, because -3e38 is beyond the range of half floats.
  const auto context = newContext(unmanaged(kVLFormatRGBAf));
  const Pixels hidden = computed(context, cover->imageByCompositingOverImage(ground), {0, 0, 24, 8});
  // Compositing adds the ground times one minus the cover's alpha. Zero times NaN or infinity is
  // NaN, so a plain product would show through the opaque half.
  expectAlike(hidden, floatPixels(24, 8, [](size_t x, size_t) {
                return x < 12 ? RGBA{0.5f, 0.5f, 0.5f, 1} : RGBA{0.2f, 0.6f, 0.4f, 1};
              }));
}

TEST_P(OnBackend, DoesntSpreadNaNAndInfinityToOtherPixels) {
  // Row 3 has a NaN in column 5 and an infinity in column 9. The rest is 0.25, so their neighbours
  // must come out as exactly 0.5.
  const auto odd = [](size_t x, size_t y) { return y == 3 && (x == 5 || x == 9) ? (x == 5 ? NAN : INFINITY) : 0.25f; };
  const auto plain = floatPixels(16, 8, [&](size_t x, size_t y) { return RGBA{odd(x, y), 0, 0, 1}; });
  const auto kernel =
      VLColorKernel::kernelWithString("kernel vec4 twice(__sample s) { return vec4(s.rgb * 2.0, 1.0); }");
  const auto image = plain.image({{kVLImageColorSpace, BWNull::null()}});
  const Pixels got = computed(newContext(unmanaged(kVLFormatRGBAf)), kernel->applyWithExtent(image->extent(), {image}),
                              image->extent());
  for (size_t y = 0; y < 8; ++y)
    for (size_t x = 0; x < 16; ++x) {
      // A NaN isn't equal to itself and needs its own condition. `expectAlike` would reject it.
      const float value = got.at<float>(x, y)[0], want = 2 * odd(x, y);
      EXPECT_TRUE(value == want || (std::isnan(value) && std::isnan(want))) << x << " " << y << ": " << value;
    }
}

// Filters.

inline std::vector<std::string> comparedFilters() {
  // The variable counts as soon as it is set, whatever its value.
  if (std::getenv("VL_TEST_ALL_FILTERS")) return showcase::allFilters();
  return {"VLGaussianBlur",
          "VLMedianFilter",
          "VLColorCube",
          "VLVibrance",
          "VLSoftLightBlendMode",
          "VLTwirlDistortion",
          "VLStarShineGenerator",
          "VLLanczosScaleTransform",
          "VLRadialGradient",
          "VLDotScreen",
          "VLAreaAverage",
          "VLAreaMinMaxRed",
          "CheapRandomness",
          "VLAreaHistogram",
          "VLBloom",
          "VLEdges",
          "VLKaleidoscope",
          "VLSwipeTransition",
          "VLPerspectiveTile",
          "VLPortraitBlurNoise"};
}

struct FilterOnBackend : testing::TestWithParam<std::tuple<Backend, std::string>> {};

// Each filter is a test of its own, so a failure names the filter. The settings come from the
// first line that the showcase has for it, or are the defaults if there is none.
TEST_P(FilterOnBackend, GivesWhatTheSoftwareRendererDoes) {
  const auto& [backend, name] = GetParam();
  // Reaches 6 pixels beyond the pictures of 128 x 128 on each side, so it also shows what a filter
  // does outside of its input.
  constexpr LXRect kShown{-6, -6, 140, 140};
  // Shrinks the photo from 512 to 128 pixels and renders it in software beforehand. Both renderers
  // then start from the same stored pixels, and differences come from the filter alone.
  const auto stored = [](const Ref<VLImage>& image) {
    const auto small = image->imageByApplyingTransform(LXAffineTransformMakeScale(0.25, 0.25));
    return computed(softwareContext(), small, {0, 0, 128, 128}).image({{kVLImageColorSpace, BWNull::null()}});
  };
  const auto photo = showcase::photo();
  // Orientation 6 is a quarter turn. As the photo is square, the second picture keeps the extent
  // of the first, which `Pictures` requires.
  const auto filter =
      showcase::filter(showcase::linesOf(name)[0], {stored(photo), stored(photo->imageByApplyingOrientation(6))});
  const auto image = filter->outputImage();
  // Some filters give no image with these inputs, and there is nothing to compare then.
  if (!image) return;
  const Pixels got = computed(backend.context(unmanaged()), image, kShown);
  // One pixel in 500 may differ by any amount, for filters with thresholds. If the image fills the
  // whole area of 140 x 140, that makes 39 pixels. If nothing of it is shown, no pixel may differ.
  const LXRect shown = LXRectIntersection(image->extent(), kShown);
  expectAlike(got, computed(softwareContext(unmanaged()), image, kShown),
              LXRectIsEmpty(shown) ? 0 : size_t(shown.width * shown.height / 500));
}

// Kernels of applications.

TEST_P(OnBackend, TakesEveryKindOfArgument) {
  // Each parameter contributes to the result, so an argument that arrives in the wrong place or
  // layout changes the colours. The two calls of `pow` cover an exponent of zero and a base of
  // zero.
  const auto color = VLColorKernel::kernelWithString(R"(
    kernel vec4 all(__sample s, float f, vec2 two, vec3 three, vec4 four, __color c, mat2 m2, mat3 m3, mat4 m4, int n) {
      vec4 r = m4 * s * f + four + c * float(n);
      return vec4(m3 * r.rgb + three, r.a) + vec4(m2 * two, pow(s.r, 0.0), pow(0.0, 2.0));
    })");
  const auto warp =
      VLWarpKernel::kernelWithString("kernel vec2 lean(float by) { return destCoord() * vec2(by, 1.0); }");
  // Has a number between its two samplers, so samplers and plain values must be matched to their
  // own parameters.
  const auto general = VLKernel::kernelWithString(R"(
    kernel vec4 two(sampler a, float step, sampler b) {
      return sample(a, samplerTransform(a, destCoord() + step)) - sample(b, samplerCoord(b)) + samplerExtent(b) / 100.0;
    })");
  const auto vector = [](const char* text) { return VLVector::vectorWithString(text); };
  const auto source = colors(40, 30);
  const LXRect all = source->extent();
  // The arguments follow the order of the kernel's parameters. Matrices are passed as vectors of
  // 4, 9 and 16 numbers.
  const auto mixed = color->applyWithExtent(
      all, {source, 0.5, vector("[1 2]"), vector("[.1 .2 .3]"), vector("[.4 .3 .2 .1]"),
            VLColor::colorWithRed(0.1, 0.2, 0.3), vector("[.1 .2 .3 .4]"), vector("[1 .1 .2 .3 1 .4 .5 .6 1]"),
            vector("[1 .1 .2 .3 .4 1 .5 .6 .7 .8 1 .9 .1 .3 .5 1]"), 2});
  const auto leaning = warp->applyWithExtent(all, [=](int, LXRect) { return all; }, mixed, {0.75});
  // The region grows by 3 pixels on each side, enough for the step of 1.5 and the neighbours that
  // interpolation reads. The second image is shifted, so the two samplers have different extents.
  const auto image = general->applyWithExtent(all, [](int, LXRect r) { return LXRectInset(r, -3, -3); },
                                              {leaning, 1.5, source->imageByApplyingTransform({1, 0, 0, 1, 4, -3})});
  const auto context = newContext(unmanaged());
  // The second rectangle doesn't start at the origin. It shows whether `destCoord` still refers to
  // the image and not to the part being rendered.
  for (const LXRect rect : {all, LXRect{7, 9, 21, 13}}) expectAsInSoftware(image, rect, context);
}

// Pixels that a kernel doesn't write are transparent, whatever the memory contained before.
TEST_P(OnBackend, LetsKernelsWriteTheirPixels) {
  // Each pair has a kernel that writes its pixels and one that returns the same colours. The third
  // pair leaves the columns from 9 on unwritten, which must equal a returned zero. In the fourth,
  // the returned colour must win over the written one.
  const struct {
    const char *writing, *returning;
  } kernels[] = {
      {"kernel void a(sampler s) { writeImage(sample(s, samplerCoord(s)) * 0.5, writeCoord()); }",
       "kernel vec4 b(sampler s) { return sample(s, samplerCoord(s)) * 0.5; }"},
      {"void put(vec4 c) { writeImage(c, writeCoord()); } kernel void a(__sample s) { put(s.bgra); }",
       "kernel vec4 b(__sample s) { return s.bgra; }"},
      {"kernel void a(__sample s) { if (destCoord().x < 9.0) writeImage(s, writeCoord()); }",
       "kernel vec4 b(__sample s) { return destCoord().x < 9.0 ? s : vec4(0.0); }"},
      {"kernel vec4 a(__sample s) { writeImage(vec4(1.0), writeCoord()); return s; }",
       "kernel vec4 b(__sample s) { return s; }"},
  };
  const auto source = colors(40, 30);
  const auto context = newContext(unmanaged());
  for (const auto& k : kernels) {
    // Adds the kernel's source to the message of a failure.
    SCOPED_TRACE(k.writing);
    const auto apply = [&](const char* text) {
      return VLKernel::kernelWithString(text)->applyWithExtent(source->extent(), [](int, LXRect r) { return r; },
                                                               {source});
    };
    const auto stored = [](const Ref<VLImage>& image) { return image->imageByInsertingIntermediate(); };
    const auto clamped = [](const Ref<VLImage>& image) { return image->imageByClampingToExtent(); };
    // The intermediate is rendered twice because the second rendering may get memory that already
    // has contents. The plus signs turn the lambdas into function pointers, as the list needs
    // elements of one type.
    for (const auto& read : {+stored, +stored, +clamped}) {
      // Two pixels more on each side show the surroundings: transparent around the intermediate,
      // repeated edge pixels around the clamped image.
      const LXRect around = LXRectInset(source->extent(), -2, -2);
      expectAlike(computed(context, read(apply(k.writing)), around),
                  computed(softwareContext(unmanaged()), read(apply(k.returning)), around));
    }
  }
}

// Samplers use the image's coordinates, however the image was made, and wherever its pixels are stored.
TEST_P(OnBackend, ReadsSamplersInTheImagesCoordinates) {
  // The first term depends on where the sampler reads, the second shows the coordinates themselves
  // as a colour. An error in either is visible.
  const auto beside = VLKernel::kernelWithString(R"(
    kernel vec4 beside(sampler s) {
      return sample(s, samplerCoord(s) + vec2(1.0, 2.0)) + vec4((samplerCoord(s) - samplerOrigin(s)) / 100.0, 0.0, 0.0);
    })");
  // Computes what `beside` should give, but without a sampler's coordinates. The image is moved by
  // -1, -2 beforehand, so the pixel from x + 1, y + 2 arrives at x, y, and the origin is passed as
  // an argument.
  const auto model = VLColorKernel::kernelWithString(
      "kernel vec4 model(__sample s, vec2 origin) { return s + vec4((destCoord() - origin) / 100.0, 0.0, 0.0); }");
  const auto source = colors(40, 30);
  const auto context = newContext(unmanaged());
  // These images differ in how their coordinates relate to stored pixels: directly, by an
  // intermediate, turned, and blurred with an origin off zero.
  for (const auto& image : {source, source->imageByInsertingIntermediate(), source->imageByApplyingOrientation(4),
                            source->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 1}})
                                ->imageByApplyingTransform(LXAffineTransformMakeTranslation(3, -5))}) {
    const LXRect all = image->extent();
    // Two pixels cover the offset of 1, 2 at which the kernel reads.
    const auto region = [](int, LXRect r) { return LXRectInset(r, -2, -2); };
    expectAlike(computed(context, beside->applyWithExtent(all, region, {image}), all),
                computed(softwareContext(unmanaged()),
                         model->applyWithExtent(all, {image->imageByApplyingTransform({1, 0, 0, 1, -1, -2}),
                                                      VLVector::vectorWithX(all.x, all.y)}),
                         all));
  }
}

// `gatherX` returns the red values of the four pixels whose centres surround the point.
TEST_P(OnBackend, GathersThePixelsAroundAPoint) {
  // Gives each pixel a value of its own that a float holds exactly, e.g. 35/256 for x = 3, y = 2.
  // The result thus tells which pixels were read.
  const auto value = [](int x, int y) { return float(x + 16 * y) / 256; };  // y counts from the bottom
  // `floatPixels` counts rows from the top, so the row is turned round here.
  const auto source = floatPixels(16, 16, [&](size_t x, size_t y) {
                        return RGBA{value(int(x), 15 - int(y)), 0, 0, 1};
                      }).image({{kVLImageColorSpace, BWNull::null()}});
  const auto kernel = VLKernel::kernelWithString(
      "kernel vec4 around(sampler s, vec2 by) { return gatherX(s, samplerTransform(s, destCoord() + by)); }");
  const auto context = newContext(unmanaged(kVLFormatRGBAf));
  // The margin of 2 keeps the four pixels inside the source for the offsets below, the lowest of
  // which reaches one pixel to the left and down.
  constexpr LXRect kInside{2, 2, 12, 12};
  for (const LXPoint by : {LXPoint{0.5, 0.5}, {0.2, 0.3}, {-0.3, 0.4}, {0.45, -0.1}, {-0.9, -0.7}}) {
    SCOPED_TRACE(bwFormat("%g %g", by.x, by.y));
    const auto region = [](int, LXRect r) { return LXRectInset(r, -2, -2); };
    const Pixels got = computed(context, kernel->applyWithExtent(kInside, region, {source, by}), kInside);
    expectAlike(got,
                floatPixels(12, 12,
                            [&](size_t column, size_t row) {
                              // `destCoord` is a pixel's centre. In column 0 with an offset of
                              // -0.3, the point is at 2.5 - 0.3 = 2.2, between the centres 1.5 and
                              // 2.5. So the left pixel is 1, which is 2 + 0 + floor(-0.3).
                              const int x = 2 + int(column) + int(std::floor(by.x)),
                                        y = 13 - int(row) + int(std::floor(by.y));
                              // The order is lower left, lower right, upper right, upper left. The
                              // tolerance of 0.001 is less than the 1/256 between horizontal
                              // neighbours, so a swapped pair fails.
                              return RGBA{value(x, y), value(x + 1, y), value(x + 1, y + 1), value(x, y + 1)};
                            }),
                0, 1e-3);
  }
}

// A kernel must get the sampler's own size and transform, though a table comes before it.
TEST_P(OnBackend, KnowsTheSizeOfSamplersAfterATable) {
  // Red and green carry the size of the image divided by 100, blue and alpha two values from the
  // table. With the size of the table, which is 8 x 8, red would be near 0.08 instead of 0.4.
  const auto kernel = VLKernel::kernelWithString(R"(
    kernel vec4 behind(sampler2D table, sampler image) {
      return vec4(samplerSize(image) / 100.0, texture2D(table, vec2(1.5)).rg) + sample(image, samplerCoord(image)) * 0.1;
    })");
  const auto table = VLImage::withImageProvider(
      [](void* memory, size_t rowBytes, size_t, size_t, size_t width, size_t height) {
        // Fills row by row, because `rowBytes` may be more than the 16 bytes per pixel need.
        for (size_t y = 0; y < height; ++y)
          std::fill_n(reinterpret_cast<float*>(static_cast<uint8_t*>(memory) + y * rowBytes), 4 * width, 0.25f);
      },
      8, 8, kVLFormatRGBAf, nullptr, {{kVLImageFlipped, false}});
  const auto source = colors(40, 30);
  const auto image = kernel->applyWithExtent(source->extent(), [](int, LXRect r) { return r; }, {table, source});
  expectAsInSoftware(image, source->extent(), newContext(unmanaged()));
  // Also checks the software renderer by itself, since the comparison above would pass if both
  // used the same wrong size.
  const Pixels pixels = computed(softwareContext(unmanaged()), image, source->extent());
  EXPECT_GE(pixels.at<float>(0, 0)[0], 0.4f);  // the width of 40, divided by 100
}

// The tables are four times as long as the widest texture.
TEST_P(OnBackend, ReadsTablesOfAnyLength) {
  constexpr size_t kEntries = 65536;
  std::vector<float> curves, distances;
  // Each entry has three curves, for red, green and blue, which differ so that mixed-up channels
  // or entries show. The distances rise evenly from 0 to 0.3.
  for (size_t i = 0; i < kEntries; ++i) {
    const float place = float(i) / (kEntries - 1);
    for (const float v : {std::sqrt(place), 1 - place, place * place}) curves.push_back(v);
    distances.push_back(place * 0.3f);
  }
  const auto context = newContext(unmanaged(kVLFormatRGBAf)), software = softwareContext(unmanaged(kVLFormatRGBAf));
  // The domain is so wide that the image uses only the first few hundred entries.
  const auto source = colors(40, 30);
  const auto curved = source->imageByApplyingFilter(
      "VLColorCurves", {{"inputCurvesData", BWData::withBytes(curves.data(), curves.size() * sizeof(float))},
                        {"inputCurvesDomain", LXPoint{0, 200}}});
  // The image is 40 x 30 with the centre of distortion in its middle. The distances are moved, so
  // they can't be used again below.
  const auto calibration = make<RQCameraCalibrationData>(
      RQCameraCalibrationData::Values{{{}, {40, 30}, {}, {}, {20, 15}, std::move(distances), {}}});
  const auto bent = source->imageByApplyingFilter("VLCameraCalibrationLensCorrection",
                                                  {{"inputRQCameraCalibrationData", calibration}});
  for (const auto& image : {curved, bent})
    expectAlike(computed(context, image, source->extent()), computed(software, image, source->extent()));
}

// Interpolating 8-bit values of a colour cube or an enlarged image gives floats, so shadows have no banding.
TEST_P(OnBackend, InterpolatesBytesWithoutBanding) {
  // Rises from 0 to just under 4/255 over 256 pixels, so one 8-bit step is spread over 64 columns.
  const auto ramp = floatPixels(256, 1, [](size_t x, size_t) {
                      const float light = float(x) / 256 * 4 / 255;
                      return RGBA{light, light, light, 1};
                    }).image({{kVLImageColorSpace, BWNull::null()}});
  const uint32_t darkest[] = {0xff000000, 0xff040404};
  // The two pixels have their centres at 0.5 and 1.5. Scaling by 256 and moving by -128 puts these
  // at 0 and 256, so the rendered area is exactly the transition between them, the same ramp as
  // above.
  const auto bytes =
      VLImage::imageWithBitmapData(BWData::withBytes(darkest, sizeof darkest), 8, {2, 1}, kVLFormatRGBA8, nullptr)
          ->imageByClampingToExtent()
          ->imageByApplyingTransform({256, 0, 0, 1, -128, 0});
  const auto context = newContext(unmanaged(kVLFormatRGBAf));
  for (const auto& image : {ramp->imageByApplyingFilter("VLColorCube"), bytes}) {
    const Pixels got = computed(context, image, {0, 0, 256, 1});
    // The tolerance is about a fortieth of an 8-bit step. Values rounded to bytes would be off by
    // up to half a step and fail.
    for (size_t x = 0; x < 256; ++x) EXPECT_NEAR(got.at<float>(x, 0)[1], float(x) / 256 * 4 / 255, 1e-4) << x;
  }
}

// Processors.

TEST_P(OnBackend, HandsProcessorsTheFormatsThatTheyAskFor) {
  // Used before and after the processor. So its input has to be rendered for it, and its output is
  // read by a further program.
  const auto dimmed = [](const Ref<VLImage>& i) {
    return i->imageByApplyingFilter("VLGammaAdjust", {{"inputPower", 2}});
  };
  const auto context = newContext(unmanaged());
  for (const VL::PixelFormat format :
       {VL::kVLFormatRGBAf, VL::kVLFormatBGRA8, VL::kVLFormatR8, VL::kVLFormatRh, VL::kVLFormatRGh, VL::kVLFormatRGf}) {
    SCOPED_TRACE(VL::name_for_format(format));
    // Turning the rows round proves that the processor's output is used, and that input and output
    // agree on which row comes first.
    const auto upsideDown = [format](const Ref<VLImageProcessorInput>& in, const Ref<VLImageProcessorOutput>& out) {
      ASSERT_EQ(in->format(), format);
      ASSERT_EQ(in->region(), out->region());
      const auto rows = size_t(out->region().height);
      // Input and output may pad their rows differently, so each has its own stride and only the
      // bytes of the pixels are copied.
      for (size_t y = 0; y < rows; ++y)
        std::memcpy(static_cast<uint8_t*>(out->baseAddress()) + y * out->bytesPerRow(),
                    static_cast<const uint8_t*>(in->baseAddress()) + (rows - 1 - y) * in->bytesPerRow(),
                    VL::format_bytes_per_row(format, size_t(out->region().width)));
    };
    const auto source = dimmed(colors(37, 19));
    const auto image =
        dimmed(source->imageWithExtent(source->extent(), "turn", 1, format, format, nullptr, nullptr, upsideDown));
    // The second pass with the same context covers whatever it kept from the first.
    for (int again = 0; again < 2; ++again) expectAsInSoftware(image, source->extent(), context);
  }
}

TEST_P(OnBackend, CopiesNumbersExactly) { expectExactCopies(newContext()); }

TEST_P(OnBackend, HandsProcessorsVideo) { expectVideoForProcessors(newContext()); }

// Tiles and intermediates.

inline Ref<VLImage> recipeOfSeveralPrograms(size_t width, size_t height) {
  // The shift by fractions of a pixel needs interpolation, and the intermediate separates it from
  // the convolution. The weights are asymmetric, so a flipped or transposed kernel would show.
  // They add up to 1, which keeps the brightness.
  const auto source = colors(width, height);
  return source->imageByApplyingTransform({1, 0, 0, 1, 0.5, 0.25})
      ->imageByInsertingIntermediate()
      ->imageByApplyingFilter("VLConvolution3X3",
                              {{"inputWeights", VLVector::vectorWithString("[0 .2 0 .1 .3 0 0 0 .4]")}})
      ->imageByCompositingOverImage(source);
}

TEST_P(OnBackend, RendersTheSameInTiles) {
  const auto image = recipeOfSeveralPrograms(500, 300);
  const auto limited = unmanaged();
  // The limit is far below what the image needs, so the context has to get by with as little as it
  // can.
  limited->set(kVLContextMemoryLimit, 1);
  expectAsInSoftware(image, {0, 0, 500, 300}, newContext(limited));
  // A texture size of 190 is less than the image in both directions, 500 and 300. The new context
  // is created while the override is in force.
  for (const auto& [name, text] : {std::pair{"VL_MAX_TEXTURE_SIZE", "190"}, {"VL_PLEXA_INTERMEDIATES", "0"}}) {
    SCOPED_TRACE(name);
    const VL::SettingOverride setting(name, text);
    expectAsInSoftware(image, {0, 0, 500, 300}, newContext(unmanaged()));
  }
}

// An enlarged image stays opaque up to its edge. An edge that a crop shares with the image is antialiased once, not
// twice.
TEST_P(OnBackend, AntialiasesTheEdgesOfSourcesOnce) {
  // The half shares its left, right and lower edges with the source and has only the upper one to
  // itself.
  const auto source = colors(40, 30), half = source->imageByCroppingToRect({0, 0, 40, 15});
  const auto context = newContext(unmanaged());
  expectAsInSoftware(source->imageByApplyingTransform({2, 0, 0, 2, 0, 0}), {0, 0, 80, 60}, context);
  // With a shift of 0.4, the left edge covers 0.6 of its pixel. Antialiasing it twice would leave
  // 0.36.
  expectAsInSoftware(half->imageByApplyingTransform({1, 0, 0, 1, 0.4, 0.3}), {-2, -2, 44, 20}, context);
}

// Each pixel reads both ends of an image that is longer than the backend's textures. The device's textures are large
// enough.
TEST_P(OnBackend, ReadsImagesLongerThanItsTextures) {
  constexpr double kLength = 17000;
  const auto source = colors(size_t(kLength), 3);
  // Averages the pixel at x with the one at 17000 - x. The first column therefore needs the
  // centres 0.5 and 16999.5, and no tile smaller than the image contains both.
  const auto folded = VLKernel::kernelWithString(R"(
    kernel vec4 folded(sampler s, float end) {
      vec2 at = destCoord();
      return 0.5 * (sample(s, samplerTransform(s, at)) + sample(s, samplerTransform(s, vec2(end - at.x, at.y))));
    })");
  // Asks for the whole source whatever part is rendered, as the kernel reads from both ends.
  const auto all = [=](int, LXRect) { return source->extent(); };
  const auto context = newContext(unmanaged());
  expectAsInSoftware(folded->applyWithExtent(source->extent(), all, {source, kLength}), {0, 0, 300, 3}, context);
  expectAsInSoftware(
      source->imageByApplyingFilter("VLAreaHistogram", {{"inputExtent", VLVector::vectorWithLXRect(source->extent())}}),
      {0, 0, 64, 1}, context);
}

TEST_P(OnBackend, KeepsIntermediatesInEveryWorkingFormat) {
  const auto image = recipeOfSeveralPrograms(64, 40);
  for (const VL::PixelFormat working : {VL::kVLFormatRGBA8, VL::kVLFormatBGRA8, VL::kVLFormatRGBAf}) {
    SCOPED_TRACE(VL::name_for_format(working));
    // The software side keeps its half floats, while two of the formats store intermediates in 8
    // bits. The wide tolerance allows for their rounding.
    expectAlike(computed(newContext(unmanaged(working)), image, {0, 0, 64, 40}),
                computed(softwareContext(unmanaged()), image, {0, 0, 64, 40}), 0, 0.1);
  }
}

inline Ref<VLImage> blackAndWhiteColumns() {
  uint32_t columns[16];
  // Even columns are black and odd ones white, both opaque.
  for (size_t x = 0; x < 16; ++x) columns[x] = x % 2 ? 0xffffffff : 0xff000000;
  return VLImage::imageWithBitmapData(BWData::withBytes(columns, sizeof columns), sizeof columns, {16, 1},
                                      kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
}

// The average of black and white is half of the light, also if 8-bit intermediates store sRGB values.
TEST_P(OnBackend, InterpolatesLinearLightInEveryWorkingFormat) {
  const auto source = blackAndWhiteColumns();
  // A shift by half a pixel makes each shown pixel the average of a black and a white column.
  const auto between = source->imageByInsertingIntermediate()->imageByApplyingTransform({1, 0, 0, 1, 0.5, 0});
  for (const VL::PixelFormat working : {VL::kVLFormatRGBA8, VL::kVLFormatBGRA8, VL::kVLFormatRGBAh}) {
    SCOPED_TRACE(VL::name_for_format(working));
    // These options leave colour matching on, unlike `unmanaged`. Averaging the sRGB values and
    // then decoding would give about 0.21 instead of 0.5. Column 0 is left out because it blends
    // with the transparency beside the image.
    const Pixels got = computed(newContext({{kVLContextWorkingFormat, working}}), between, {1, 0, 15, 1});
    for (size_t x = 0; x < 15; ++x) EXPECT_NEAR(got.at<float>(x, 0)[1], 0.5, 0.01) << x;
  }
}

// The same for a mask whose kernel has its own output format. The mask is read alone, and together with another image.
TEST_P(OnBackend, InterpolatesLinearLightOfKernelsWithTheirOwnFormats) {
  const auto source = blackAndWhiteColumns();
  // With the same image for both arguments the maximum is simply `a`, so the mask equals the
  // source's red.
  const auto lighter =
      VLColorKernel::kernelWithString("kernel vec4 lighter(__sample a, __sample b) { return max(a, 0.5 * b); }");
  const auto mask =
      lighter->applyWithExtent(source->extent(), nullptr, {source, source}, {{kVLKernelOutputFormat, kVLFormatR8}});
  const auto between = VLKernel::kernelWithString(
      "kernel vec4 between(sampler m) { return sample(m, samplerTransform(m, destCoord() - vec2(0.5, 0.0))); }");
  // The source is opaque, so its alpha is 1 and the result is the mask's share. Reading it still
  // makes the program handle two images with different formats.
  const auto beside = VLKernel::kernelWithString(R"(
    kernel vec4 beside(sampler m, sampler s) {
      float share = sample(m, samplerTransform(m, destCoord() - vec2(0.5, 0.0))).r;
      return share * sample(s, samplerTransform(s, destCoord())).aaaa;
    })");
  // One more column on each side covers the shift by half a pixel. Rows aren't mixed.
  const auto around = [](int, LXRect r) { return LXRectInset(r, -1, 0); };
  const auto context = newContext();
  for (const auto& image : {between->applyWithExtent(source->extent(), around, {mask}),
                            beside->applyWithExtent(source->extent(), around, {mask, source})}) {
    const Pixels got = computed(context, image, {1, 0, 15, 1});
    for (size_t x = 0; x < 15; ++x) EXPECT_NEAR(got.at<float>(x, 0)[0], 0.5, 0.01) << x;
  }
}

// Formats, grouped by the size of their samples, because formats of one size share many programs.

struct FormatsOnBackend : testing::TestWithParam<std::tuple<Backend, int>> {
  template <class Check>
  static void forEachFormat(Check check) {
    const int bits = std::get<1>(GetParam());
    const int count = formats::forEachFormat([&](Kind kind, VL::PixelFormat format) {
      // The test for floats comes first, so a float format is in the group of 32 even if it also
      // counts as deep.
      const int own = VL::format_is_float(format) ? 32 : VL::format_is_deep(format) ? 16 : 8;
      // Skips pixel buffers and formats of other groups before `check` runs. `check` returns
      // whether it could compare the format.
      return kind != Kind::PixelBuffer && own == bits && check(kind, format);
    });
    // Makes sure that a group doesn't pass just because nearly all of its formats were skipped.
    EXPECT_GT(count, 20);
  }
  // Without colour matching, which would need a program for each kind of image.
  const Ref<VLContext> context = std::get<0>(GetParam()).context(unmanaged()), software = softwareContext(unmanaged());
};

TEST_P(FormatsOnBackend, AreRead) {
  forEachFormat([&](Kind kind, VL::PixelFormat format) {
    const Memory source(kind, format, 37, 19);
    const auto image = source.image();
    // This kind of memory can't be read in this format, so it doesn't count as checked.
    if (!image) return false;
    // The transform samples between pixels and beyond the edges. Packed formats aren't interpolated here, because a
    // backend may unpack them first, which rounds differently.
    const bool unpacked =
        VL::format_is_ycc(format) ? VL::format_is_packed(format) : format == VL::kVLFormatRGB10WideGamut;
    // Unpacked formats move by whole pixels. The others are enlarged, and their 37 x 19 pixels
    // then end at 37 * 1.25 + 2.25 = 48.5 and 19 * 1.5 + 1.5 = 30, within the 52 x 32 that are
    // compared.
    const auto shown = image->imageByApplyingTransform(unpacked ? LXAffineTransform{1, 0, 0, 1, 2, 1}
                                                                : LXAffineTransform{1.25, 0, 0, 1.5, 2.25, 1.5});
    expectAlike(computed(context, shown, {0, 0, 52, 32}), computed(software, shown, {0, 0, 52, 32}));
    return true;
  });
}

TEST_P(FormatsOnBackend, AreWritten) {
  forEachFormat([&](Kind kind, VL::PixelFormat format) {
    // Takes the last entry of the list, so a new way appended there would change what this test
    // does.
    const formats::Way& part = std::rbegin(formats::kWays)[0];
    // The first size is odd and the second even, which matters to formats that share samples
    // between pixels. If the first comparison returns false, the second is skipped.
    return formats::expectSameWritten(context, software, kind, format, 37, 19, part) &&
           formats::expectSameWritten(context, software, kind, format, 36, 18, {"whole", part.set});
  });
}

TEST_P(OnBackend, RendersImagesIntoTheirOwnMemory) {
  const auto context = newContext();
  for (const Kind kind : {Kind::Bitmap, Kind::Surface})
    own_memory::expectSameInPlace(context, kind, VL::kVLFormatBGRA8, 38, 20);
  // The larger image together with the tiny memory limit makes it likely that rendering takes
  // several steps, while the image is read from the memory being written. Only the named cases
  // run, to save time.
  own_memory::expectSameInPlace(newContext({{kVLContextMemoryLimit, 1}}), Kind::Surface, VL::kVLFormatBGRA8, 700, 500,
                                {"inverted", "upside down", "blurred"});
}

TEST_P(OnBackend, WritesWithEveryDestinationSetting) {
  // Both contexts keep their default options here, so the settings are also compared with colour
  // matching.
  const auto context = newContext(), software = softwareContext();
  for (const formats::Way& way : formats::kWays)
    formats::expectSameWritten(context, software, Kind::Surface, VL::kVLFormatBGRA8, 37, 19, way);
}

}  // namespace backend_cases

// The arguments initialise a `Backend`: its name, then the function that makes a context. They are
// variadic because commas in the lambda's body would otherwise split it. The list of filters is
// evaluated when the tests are registered, so the environment must be set before the program
// starts. The sizes 8, 16 and 32 are those that `forEachFormat` assigns, and a format of another
// size would never run.
#define VL_BACKEND_CASES(...)                                                                                 \
  namespace backend_cases {                                                                                   \
  const Backend kBackend{__VA_ARGS__};                                                                        \
  INSTANTIATE_TEST_SUITE_P(, OnBackend, testing::Values(kBackend), testing::PrintToStringParamName());        \
  INSTANTIATE_TEST_SUITE_P(, FilterOnBackend,                                                                 \
                           testing::Combine(testing::Values(kBackend), testing::ValuesIn(comparedFilters())), \
                           [](const auto& p) { return std::get<1>(p.param); });                               \
  INSTANTIATE_TEST_SUITE_P(, FormatsOnBackend,                                                                \
                           testing::Combine(testing::Values(kBackend), testing::Values(8, 16, 32)),           \
                           [](const auto& p) { return std::to_string(std::get<1>(p.param)); });               \
  }
