// Kernels that applications write in the kernel language and in the GPU language, run by both renderers.
#include <gtest/gtest.h>

#include <array>
#include <bit>

#include "Basework/Null.h"
#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/VLVector.h"
#include "Velorin/VLWarpKernel.h"
#include "core/settings.h"
#include "gpu/quarn-context.h"
#include "gpu/quarn-utilities.h"
#include "software/sw-context.h"
#include "support/folder.h"
#include "support/kernel-language.h"
#include "support/log-capture.h"
#include "support/pixels.h"
#include "support/renderings.h"

namespace {

constexpr int kWidth = 150, kHeight = 40;
// kInside stays ten pixels away from each edge of kAll, so kernels that read a few pixels to the
// side don't meet the end of the image.
constexpr LXRect kAll{0, 0, kWidth, kHeight}, kInside{10, 10, 130, 20};

// Red and green tell the position, and blue changes by 7/64 from one column to the next, so a
// shift by a single pixel exceeds the tolerances. No value exceeds 1, so 8-bit formats can hold
// the picture too.
vec4 colorAt(int x, int y) { return {float(x) / 256, float(y) / 64, float((x * 7 + y * 3) % 64) / 64, 1}; }
Ref<VLImage> source(VL::PixelFormat f = VL::kVLFormatRGBAf) {
  return VLImage::imageWithInternalRepresentation(VL::imageOf(VL::surfaceOf(kWidth, kHeight, f, colorAt), f));
}

// Without colour management, kernels get exactly the numbers that colorAt() gives.
VL::ContextOptions plain() {
  VL::ContextOptions o;
  o.colorManaged = false;
  return o;
}
// The software renderer comes first and the GPU last, which ReadOpaqueImagesInEveryChannelOrder
// relies on when it takes back(). Each call makes new contexts, so nothing is kept from one call
// to the next.
std::vector<Ref<VL::Context>> renderers() {
  return {make<VL::SWContext>(plain()),
          make<VL::QuarnContext>(VLQuarnCommandQueueCreate("test", VLQuarnCopyDefaultDevice()), "test", plain())};
}
// Draws the image with each renderer and compares every pixel of kInside. `want` gets the image's
// own coordinates, while the rendering counts from the corner of kInside: its pixel (0, 0) is
// asked for as (10, 10). A null image ends only this function, not the test that calls it.
void expectEverywhere(const Ref<VLImage>& image, const std::function<vec4(int, int)>& want, const std::string& what,
                      float tolerance = 2e-3f) {
  ASSERT_TRUE(image) << what;
  for (const auto& context : renderers())
    VL::expectRendering(
        VL::renderImage(context, image->_internalRepresentation(), kInside), kInside,
        [&](int x, int y) { return want(x + int(kInside.x), y + int(kInside.y)); }, tolerance,
        what + " by the " + context->name());
}

Ref<VLImage> apply(const Ref<VLKernel>& kernel, const Ref<VLImage>& image, std::vector<Any> values) {
  // A negative inset enlarges the region by four pixels on each side. That covers the farthest
  // reach among the kernels that are applied here, which is three pixels.
  const VLKernel::ROICallback around = [](int, const LXRect& r) { return LXRectInset(r, -4, -4); };
  VLKernel::Arguments arguments;
  for (Any& v : values) arguments.push_back(std::move(v));
  // A warp kernel has no parameter for its image, so the image is passed beside the arguments. For
  // other kernels it becomes the first argument.
  if (const auto warp = as<VLWarpKernel>(kernel)) return warp->applyWithExtent(kAll, around, image, arguments);
  arguments.insert(arguments.begin(), image);
  return kernel->applyWithExtent(kAll, around, arguments);
}

// The same kernel in the kernel language and in the GPU language. TakeArgumentsOfEveryKind leaves
// one of the two null. The values are the arguments after the image.
struct Case {
  const char *text, *functions;
  std::vector<Any> values;
  std::function<vec4(int x, int y)> want;
};
// FuseWithOthers applies these cases in this order and has its own formula for the result. A case
// that is added, moved or changed needs a change there as well.
std::vector<Case> cases() {
  // The nine numbers are the matrix by columns: (0, 1, 0), (0, 0, 1) and (1, 0, 0). The product
  // with (r, g, b) is then (b, r, g). Read by rows, it would be (g, b, r).
  const double turn[] = {0, 1, 0, 0, 0, 1, 1, 0, 0};
  return {
      {"kernel vec4 fade(__sample s, float amount, __color c) { return mix(s, c, amount); }",
       "using namespace quarn;\n"
       "[[stitchable]] float4 fade(velorin::sample_t s, float amount, float4 c) { return mix(s, c, amount); }",
       {0.25, VLVector::vectorWithX(1, 0.5, 0, 1)},
       [](int x, int y) { return colorAt(x, y) * 0.75f + vec4{1, 0.5f, 0, 1} * 0.25f; }},
      {"kernel vec2 shift(vec2 by) { return destCoord() + by; }",
       "[[stitchable]] float2 shift(float2 by, velorin::destination d) { return d.coord() + by; }",
       {VLVector::vectorWithX(3, -2)},
       [](int x, int y) { return colorAt(x + 3, y - 2); }},
      {"kernel vec4 sides(sampler s, int reach) {\n"
       "  vec2 d = destCoord(), r = vec2(float(reach), 0.0);\n"
       "  return 0.5 * (sample(s, samplerTransform(s, d - r)) + sample(s, samplerTransform(s, d + r)));\n}",
       "#include <Velorin/VLKernel.h>\n"
       "[[stitchable]] float4 sides(velorin::sampler s, int reach, velorin::destination dest) {\n"
       "  float2 d = dest.coord(), r = float2(reach, 0);\n"
       "  return 0.5 * (s.sample(s.transform(d - r)) + s.sample(s.transform(d + r)));\n}",
       {3},
       [](int x, int y) { return (colorAt(x - 3, y) + colorAt(x + 3, y)) * 0.5f; }},
      {"kernel vec4 turn(__sample s, mat3 m) { return vec4(m * s.rgb, s.a); }",
       "[[stitchable]] float4 turn(velorin::sample_t s, float3x3 m) { return float4(m * s.rgb, s.a); }",
       {VLVector::vectorWithValues(turn, 9)},
       [](int x, int y) {
         const vec4 c = colorAt(x, y);
         return vec4{c.z, c.x, c.y, c.w};
       }},
  };
}

TEST(ClientKernels, GiveTheSamePixelsInBothLanguagesAndRenderers) {
  for (const Case& c : cases()) {
    const auto written = VLKernel::kernelWithString(c.text);
    ASSERT_TRUE(written) << c.text;
    Ref<BWError> error;
    const auto compiled = VLKernel::kernelsWithQuarnString(c.functions, &error);
    // gtest evaluates the streamed message only if the assertion fails, so the error may be null
    // when it succeeds.
    ASSERT_EQ(compiled.size(), 1u) << error->localizedDescription();
    // Both languages must lead to the same class of kernel, since apply() decides by the class how
    // to pass the image.
    EXPECT_EQ(&compiled[0]->isa(), &written->isa()) << c.text;
    EXPECT_EQ(compiled[0]->name(), written->name());
    // The tolerance of 0.005 is a little more than one step of an 8-bit channel, 1/255 ≈ 0.0039.
    for (const VL::PixelFormat f : {VL::kVLFormatRGBAf, VL::kVLFormatRGBA8}) {
      expectEverywhere(apply(written, source(f), c.values), c.want, c.text, 5e-3f);
      expectEverywhere(apply(compiled[0], source(f), c.values), c.want, c.functions, 5e-3f);
    }
  }
}

// Runs each case as a stitched program, in the software renderer, and as generated source.
TEST(ClientKernels, MayUseAllOfTheLanguage) {
  // Every pixel has the same colour, so each language case has a single expected result. Its
  // tolerance of 1e-6 leaves hardly more than rounding.
  const auto given = VLImage::imageWithInternalRepresentation(VL::imageOf(
      VL::surfaceOf(kWidth, kHeight, VL::kVLFormatRGBAf, [](int, int) { return std::bit_cast<vec4>(kGivenColor); }),
      VL::kVLFormatRGBAf));
  for (const char* stitched : {"1", "0"}) {
    const VL::SettingOverride form("VL_USE_QRN_DAG_FOR_VLKL_SRC", stitched);
    for (const LanguageCase& c : kLanguageCases) {
      const LogCapture log;
      expectEverywhere(
          apply(VLKernel::kernelWithString(c.text), given, {}), [&](int, int) { return std::bit_cast<vec4>(c.color); },
          c.text, 1e-6f);
      // The pixels could be right in spite of a message from the compiler, so the log is checked
      // as well.
      EXPECT_FALSE(log.has("compile:")) << log.text();
    }
  }
}

// Neighbouring GPU threads may take different branches, or leave a loop earlier than others.
TEST(ClientKernels, KeepEachPixelsOwnValueBesideLoops) {
  // The function returns from within its loop. The pixel with p = 17.5 takes the sine twice, for i
  // = 16 and i = 17, and leaves at i = 18, while its neighbour on the right goes on.
  const std::string begin =
      "float late(float p, float x) {\n"
      "  for (int i = 16; i < 20; i++) { if (p < float(i)) return x; x = sin(x); }\n"
      "  return x;\n}\n"
      "kernel vec4 f(float a, float x) {\n"
      "  float p = destCoord().x, r = a;\n";
  // Red is the result that is checked. x goes to blue, so the loops that change it can't be
  // dropped as unused.
  const std::string end = "  return vec4(r, 0.0, x, 1.0);\n}";
  const struct {
    const char* text;
    // Gets the pixel's column x, whose centre p is x + 0.5. In the first two kernels column 14
    // keeps 0 and column 15, with p = 15.5, gets 1. In the third, columns 15, 16 and 17 pass one,
    // two and three of the comparisons with 15 + k.
    std::function<float(int)> red;
  } cases[] = {
      {"  if (p > 15.0) { for (int i = 0; i < 4; i++) { if (p < 17.0) continue; x = sin(x + 1.0); } r = a + 1.0; }\n"
       "  else { for (int i = 0; i < 5; i++) if (p > 13.0) break; }\n",
       [](int x) { return x < 15 ? 0 : 1; }},
      {"  if (p > 15.0) { x = late(p, x); r = a + 1.0; }\n"
       "  else { for (int i = 0; i < 5; i++) if (p > 13.0) break; }\n",
       [](int x) { return x < 15 ? 0 : 1; }},
      {"  for (int k = 0; k < 3; k++) {\n"
       "    if (p > float(15 + k)) { for (int i = 0; i < 4; i++) { if (p < 17.0) continue; x = sin(x); } r += 1.0; }\n"
       "    else { for (int i = 0; i < 5; i++) if (p > 13.0) break; }\n  }\n",
       [](int x) { return std::clamp(x - 14, 0, 3); }},
      // The inner loop says when the outer one ends.
      {"  for (int k = 0; k < 9; k++) {\n"
       "    int i = 0; r = a + float(k);\n"
       "    while (i < 3 && p > float(10 + 3 * k + i)) i++;\n"
       "    if (i < 3) break;\n  }\n",
       [](int x) { return std::min((x - 9) / 3, 8); }},
  };
  // In the last kernel, column 12 has p = 12.5. For k = 0 it exceeds 10, 11 and 12, so i reaches 3
  // and the outer loop goes on. For k = 1 it doesn't exceed 13, and the loop ends with r = 1,
  // which is (12 - 9) / 3. From column 33 on, all nine rounds are run and r stays at 8.
  for (const auto& c : cases) {
    // These kernels read no image, so they need no region callback. The numbers are a = 0, which
    // makes red a plain count, and x = 0.3.
    const auto image =
        VLKernel::kernelWithString(begin + c.text + end)->applyWithExtent(LXRectInfinite, nullptr, {0.0, 0.3});
    for (const auto& context : renderers()) {
      const auto got = VL::renderImage(context, image->_internalRepresentation(), kInside);
      // The columns 10 to 39 include every place where the expected value changes. Red is made by
      // adding whole numbers, so it can be compared exactly.
      for (int x = 0; x < 30; x++)
        EXPECT_EQ(got.at(x, 0).x, c.red(x + 10)) << c.text << " at " << x + 10 << " by the " << context->name();
    }
  }
}

// Hashes and random numbers need this.
TEST(ClientKernels, IntegersWrapAround) {
  // Already in the first columns the square is far above 2^31, and the colour shows the sign bit
  // of what remains. Arithmetic in floats, or arithmetic that stops at the largest integer, would
  // give another pattern.
  const auto kernel = VLKernel::kernelWithString(
      "kernel vec4 f() { int h = (int(destCoord().x) + 3) * 48271; h = h * h; return vec4(h < 0 ? 1.0 : 0.0); }");
  expectEverywhere(
      kernel->applyWithExtent(LXRectInfinite, nullptr, {}),
      [](int x, int) {
        // The expectation is computed with unsigned numbers, because overflow of signed ones is
        // undefined in C++. The conversion back gives the sign.
        const uint32_t h = static_cast<uint32_t>(x + 3) * 48271;
        return vec4{1, 1, 1, 1} * (static_cast<int32_t>(h * h) < 0 ? 1.f : 0.f);
      },
      "hash");
}

// Blend kernels draw nothing beyond their extent, also over another image.
TEST(ClientKernels, ThatBlendEndWithTheirExtent) {
  const auto white = VLImage::imageWithColor(VLColor::colorWithRed(1, 1, 1));
  // The two images cover the columns 0 to 39 and 20 to 79, and the rows 0 to 24 and 15 to 39. They
  // overlap in 20 × 10 pixels, so all four extents differ.
  const auto one = white->imageByCroppingToRect({0, 0, 40, 25}), other = white->imageByCroppingToRect({20, 15, 60, 25});
  // The table is indexed by the extent type, so its order has to be that of the enumeration:
  // union, intersection, foreground, background.
  const LXRect extents[] = {{0, 0, 80, 40}, {20, 15, 20, 10}, {0, 0, 40, 25}, {20, 15, 60, 25}};
  for (uint32_t type = VLBlendKernel::Union; type <= VLBlendKernel::Background; ++type)
    expectEverywhere(
        VLBlendKernel::kernelWithString("kernel vec4 f(__sample a, __sample b) { return vec4(0.5, 0.5, 0.5, 1.0); }",
                                        VLBlendKernel::ExtentType(type))
            ->applyWithForeground(one, other)
            ->imageByCompositingOverImage(white),
        [&](int x, int y) {
          // The kernel's gray is opaque, so a pixel is 0.5 within the extent. Elsewhere the white
          // below has to show.
          const float shade = LXRectContainsPoint(extents[type], {x + 0.5, y + 0.5}) ? 0.5f : 1;
          return vec4{shade, shade, shade, 1};
        },
        bwFormat("extent type %u", type));
}

// Kernels may return a colour for transparent pixels. This must not show outside their extent, even if the image ends
// within a pixel.
TEST(ClientKernels, ThatColorTransparentPixelsEndWithTheirExtent) {
  const auto white = VLImage::imageWithColor(VLColor::colorWithRed(1, 1, 1));
  // The kernel ignores its sample, so it returns gray even where the photo has no pixels.
  const auto gray = VLKernel::kernelWithString("kernel vec4 f(__sample s) { return vec4(0.5, 0.5, 0.5, 1.0); }");
  // With 60.5 the photo covers half of column 60, and the kernel has to draw that column fully.
  // With 60 the last column is 59.
  for (const double end : {60.0, 60.5}) {
    const auto photo = white->imageByCroppingToRect({20, 12, end - 20, 11});
    const auto made = gray->applyWithExtent(photo->extent(), nullptr, {photo});
    // Stored, the kernel's result is first drawn into an image of its own. Otherwise it can be
    // drawn together with the page. Both ways must end at the same pixels.
    for (const bool stored : {false, true})
      expectEverywhere((stored ? made->imageByInsertingIntermediate(false) : made)->imageByCompositingOverImage(white),
                       [&](int x, int y) {
                         const float shade = x >= 20 && x < end && y >= 12 && y < 23 ? 0.5f : 1;
                         return vec4{shade, shade, shade, 1};
                       },
                       bwFormat("up to %g, %s", end, stored ? "stored" : "at once"));
  }
}

// Pixels that a kernel blurs or moves over the edge of its extent must not show on the page below.
TEST(ClientKernels, ThatReadOtherPixelsEndWithTheirExtent) {
  const auto white = VLImage::imageWithColor(VLColor::colorWithRed(1, 1, 1));
  // The photo is black and opaque, so over white a pixel becomes one minus the alpha that the
  // kernel returns. Its edges at the columns 40 and 100 and at row 23 lie within kInside.
  const auto photo = VLImage::imageWithColor(VLColor::colorWithRed(0, 0, 0))->imageByCroppingToRect({40, 5, 60, 18});
  // Both kernels read two pixels to the side, and the region grows by just as much.
  const VLKernel::ROICallback around = [](int, LXRect r) { return LXRectInset(r, -2, -2); };
  const auto blur = VLKernel::kernelWithString(
      "kernel vec4 f(sampler s) {\n"
      "  vec2 d = destCoord(), by = vec2(2.0, 2.0);\n"
      "  return 0.5 * (sample(s, samplerTransform(s, d - by)) + sample(s, samplerTransform(s, d + by)));\n}");
  const auto move = VLWarpKernel::kernelWithString("kernel vec2 f() { return destCoord() + vec2(2.0, 2.0); }");
  // Tells whether a pixel belongs to the photo, whose extent is also that of both kernels.
  const auto covers = [](int x, int y) { return x >= 40 && x < 100 && y >= 5 && y < 23; };
  const auto expectOverWhite = [&](const Ref<VLImage>& image, const std::function<float(int, int)>& alpha,
                                   const std::string& what) {
    for (const bool stored : {false, true})
      expectEverywhere(
          (stored ? image->imageByInsertingIntermediate(false) : image)->imageByCompositingOverImage(white),
          [&](int x, int y) {
            // Beyond the extent the page has to stay white, even where the kernel alone would have
            // a result.
            const float shade = covers(x, y) ? 1 - alpha(x, y) : 1;
            return vec4{shade, shade, shade, 1};
          },
          what + (stored ? " stored" : " at once"));
  };
  // Pixel (40, 10) averages (38, 8), which is transparent, and (42, 12), which is black, so its
  // alpha is 0.5. Pixel (39, 10) would also reach the photo, at (41, 12), but lies outside the
  // extent and stays white.
  expectOverWhite(
      blur->applyWithExtent(photo->extent(), around, {photo}),
      [&](int x, int y) { return 0.5f * (covers(x - 2, y - 2) + covers(x + 2, y + 2)); }, "blurred");
  // Pixel (98, 10) reads (100, 12), just beyond the photo, and is transparent. Pixel (38, 10)
  // would read (40, 12), which is black, but lies outside the extent.
  expectOverWhite(
      move->applyWithExtent(photo->extent(), around, photo, {}),
      [&](int x, int y) { return covers(x + 2, y + 2) ? 1.f : 0.f; }, "moved");
}

// With nearest sampling, a pixel shows as a whole or not at all, as after a transform.
TEST(ClientKernels, CutNoPixelsThatAreSampledNearest) {
  // The centre of pixel (x, y) is read at (x + 0.8, y - 2.1), which lies in pixel (x, y - 3). Row
  // 17 reads at 14.9 and gets the whole of row 14, the first one. Row 16 reads at 13.9 and gets
  // nothing. An edge that was softened or cut would show a mixture in between.
  const LXRect part{20, 14, 50, 9};
  const auto picture = source()->imageBySamplingNearest()->imageByCroppingToRect(part);
  for (const char* text : {"kernel vec2 moved() { return destCoord() + vec2(0.3, -2.6); }",
                           "kernel vec4 read(sampler s) { return sample(s, destCoord() + vec2(0.3, -2.6)); }"})
    expectEverywhere(
        apply(VLKernel::kernelWithString(text), picture, {}),
        [&](int x, int y) { return LXRectContainsPoint(part, {x + 0.8, y - 2.1}) ? colorAt(x, y - 3) : vec4(0); },
        text);
}

// The storage format and the opaque alpha each swizzle the channels. Samplers must apply both.
TEST(ClientKernels, ReadOpaqueImagesInEveryChannelOrder) {
  // The kernel writes its pixel itself instead of returning it, so it reads through a sampler.
  const auto writer = VLKernel::kernelWithString(
      "kernel void same(sampler s) { writeImage(sample(s, samplerCoord(s)), writeCoord()); }");
  const struct {
    VL::PixelFormat format;
    size_t size;
    // The bytes of one pixel in memory, where 51, 102 and 153 are 0.2, 0.4 and 0.6. In BGRA order
    // the first one is blue, so red is 0.6. The format L8 has one byte per pixel, and its four
    // entries are equal so that the same loop can fill it.
    std::array<uint8_t, 4> stored;
    vec4 want;
  } cases[] = {{VL::kVLFormatL8, 1, {51, 51, 51, 51}, {0.2f, 0.2f, 0.2f, 1}},
               {VL::kVLFormatBGRA8, 4, {51, 102, 153, 255}, {0.6f, 0.4f, 0.2f, 1}},
               {VL::kVLFormatARGB8, 4, {255, 51, 102, 153}, {0.2f, 0.4f, 0.6f, 1}}};
  for (const auto& c : cases) {
    std::vector<uint8_t> bytes(c.size * kWidth * kHeight);
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = c.stored[i % 4];
    const auto picture =
        VLImage::imageWithBitmapData(BWData::withBytes(bytes.data(), bytes.size()), c.size * kWidth, {kWidth, kHeight},
                                     static_cast<VLFormat>(c.format), {{kVLImageColorSpace, BWNull::null()}});
    // Setting alpha to one adds the second change of channels to the one that the format needs.
    const auto read = apply(writer, picture->imageBySettingAlphaOneInExtent(kAll), {});
    // Only the last renderer, the GPU, is used, since the software renderer can't run kernels that
    // write their pixels.
    VL::expectRendering(
        VL::renderImage(renderers().back(), read->_internalRepresentation(), kInside), kInside,
        [&](int, int) { return c.want; }, 2e-3f, VL::name_for_format(c.format));
  }
}

// Kernels that the software renderer can't run use the device, unless the application allows only the CPU.
TEST(ClientKernels, ThatWriteTheirPixelsRunOnTheDevice) {
  const auto writer = VLKernel::kernelWithString(
      "kernel void half_(sampler s) {\n"
      "  writeImage(sample(s, samplerCoord(s)) * 0.5, writeCoord());\n}");
  Ref<BWError> error;
  // The same kernel in the GPU language, under another name so that the error message below can be
  // told apart.
  const auto compiled = VLKernel::kernelsWithQuarnString(
      "[[stitchable]] void put(velorin::sampler s, velorin::priv::destination d) {\n"
      "  d.write(s.sample(s.coord()) * 0.5, d.gid());\n}",
      &error);
  ASSERT_EQ(compiled.size(), 1u) << error->localizedDescription();
  const auto software = VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, 2}});
  for (const auto& [kernel, name] : {std::pair{writer, "half_"}, {compiled[0], "put"}}) {
    SCOPED_TRACE(name);
    const auto image = apply(kernel, source(), {});
    // The callback picks the second image, the kernel's, so the need for the device lies behind a
    // choice between images.
    const auto chosen = VLImage::imageWithArrayOfImages({source(), image}, [](const BWDictionary*) { return 1; });
    for (const auto& [context, shown] :
         {std::pair{VLContext::context(), image}, {software, image}, {software, chosen}}) {
      Pixels p(kWidth, kHeight, kVLFormatRGBAf);
      // The pixels are written straight into the memory of `p`, which therefore has to outlive the
      // task. waitUntilCompleted() makes sure of that before the values are read.
      const auto to = VLRenderDestination::withBitmapData(p.bytes.data(), p.width, p.height, p.rowBytes, p.format);
      to->setColorSpace(nullptr);
      EXPECT_TRUE(context->startTaskToRender(shown, to, &error)->waitUntilCompleted()) << error->localizedDescription();
      // Red depends only on the column: 140 / 256 × 0.5 ≈ 0.27. A value above 0.2 shows that the
      // kernel has drawn.
      EXPECT_GT(p.at<float>(140, 5)[0], 0.2f);
    }
    // With cpuOnly the renderer may not turn to the device, so starting the task fails, and the
    // error names the kernel.
    const auto alone = make<VL::SWContext>([] {
      VL::ContextOptions o = plain();
      o.cpuOnly = true;
      return o;
    }());
    Pixels p(kWidth, kHeight, kVLFormatRGBAf);
    EXPECT_FALSE(VLContext::_withInternalRepresentation(alone, "test")
                     ->startTaskToRender(
                         image,
                         VLRenderDestination::withBitmapData(p.bytes.data(), p.width, p.height, p.rowBytes, p.format),
                         &error));
    EXPECT_NE(error->localizedDescription().find(name), std::string::npos) << error->localizedDescription();
  }
  // The kernel returns nothing and writes nothing, so its text is refused.
  EXPECT_FALSE(VLKernel::kernelWithString("kernel void idle(__sample s) {}"));
}

// Tests a stitched program, and one from generated source.
TEST(ClientKernels, ReadOneImageInBothPrecisions) {
  const auto kernel = VLColorKernel::kernelWithString("kernel vec4 f(__hsample a, __sample b) { return a + b; }");
  // One image goes to a parameter of half precision and to one of full precision in the same
  // program. If one of them were dropped or read wrongly, the sum wouldn't be twice the colour.
  const auto given = source();
  for (const char* dag : {"1", "0"}) {
    const VL::SettingOverride form("VL_ENABLE_QUARN_DAG", dag);
    expectEverywhere(
        kernel->applyWithExtent(kAll, {given, given}), [](int x, int y) { return colorAt(x, y) * 2; }, dag);
    // Here the half-precision read belongs to another kernel, whose result is the first argument
    // of the sum: 0.5 + 1 = 1.5 times the colour.
    const auto one = VLColorKernel::kernelWithString("kernel vec4 g(__hsample a) { return a * 0.5; }");
    expectEverywhere(
        VLColorKernel::kernelWithString("kernel vec4 h(__sample a, __sample b) { return a + b; }")
            ->applyWithExtent(kAll, {one->applyWithExtent(kAll, {given}), given}),
        [](int x, int y) { return colorAt(x, y) * 1.5f; }, dag);
  }
}

TEST(ClientKernels, TakeArgumentsOfEveryKind) {
  // Serves as the structure and as the list. In the structure, gain is (0, 2), then two floats of
  // padding follow because a float4 begins at a multiple of 16 bytes, and add is (0.5, 0.25,
  // 0.125, 0). As a list, its element 4 is 0.5. The kernel thus returns s × 2 + add × 0.5.
  const float table[] = {0, 2, 0, 0, 0.5f, 0.25f, 0.125f, 0};
  // One case passes only the first 20 bytes, which end after the first float of add. The rest has
  // to read as zero, so only red gets its 0.25.
  const auto data = BWData::withBytes(table, sizeof table);
  const char* tone =
      "struct Tone { float2 gain; float4 add; };\n"
      "[[stitchable]] float4 f(float4 s, constant Tone& t, int2 i, constant float* list) {\n"
      "  return s * t.gain.y + t.add * list[i.y];\n}";
  // The same picture, two pixels farther right: at x it has the colour of x - 2. Images that are
  // swapped or read in the wrong place change the difference.
  const auto other = source()->imageByApplyingTransform(LXAffineTransformMakeTranslation(2, 0));
  // Expected where a kernel's factor works out to 1. For instance, 16777217 - 16777216 is 1, but a
  // float would round the first number to 16777216 and leave black. In the case with three
  // unsigned integers, (7 - 2 - 1) × 0.25 is 1.
  const auto itself = [](int x, int y) { return colorAt(x, y); };
  const auto difference = [](int x, int y) { return colorAt(x, y) - colorAt(x - 2, y); };
  const auto red = [](int x, int y) { return vec4{colorAt(x, y).x, 0, 0, 1}; };
  // An image of one pixel for a parameter that the kernel language declares as a plain vector. The
  // kernel has to get this pixel's colour everywhere, not a sample at its own position, which
  // would be transparent almost everywhere.
  const auto pixel = source()->imageByCroppingToRect({3, 2, 1, 1});
  const auto timesPixel = [](int x, int y) { return colorAt(x, y) * colorAt(3, 2); };
  const Case cases[] = {
      {"kernel vec4 f(__hsample a, __sample b) { return a - b; }", nullptr, {other}, difference},
      {"kernel vec4 f(__sample a, hsampler b) { return a - sample(b, samplerCoord(b)); }",
       nullptr,
       {other},
       difference},
      {"kernel vec4 f(__sample a, vec4 b) { return a * b; }", nullptr, {pixel}, timesPixel},
      {"kernel vec4 f(__sample a, hvec4 b) { return a * vec4(b); }", nullptr, {pixel}, timesPixel},
      {nullptr, "[[stitchable]] float4 f(float4 a, half4 b) { return a - float4(b); }", {other}, difference},
      {nullptr,
       "extern \"C\" { namespace velorin {\n"
       "  float4 f(sampler a, sampler_h b, destination d) { return a.sample(a.coord()) - float4(b.sample(b.coord())); "
       "}\n"
       "}}",
       {other},
       difference},
      // Integer divisions that would trap on a CPU.
      {"kernel vec4 f(__sample s, int zero) {\n"
       "  int k = int(s.r * 9.0), sum = k / zero + k % zero + (0x80000000 + zero) / (zero - 1);\n"
       "  return s + vec4(float(sum)) * float(zero);\n}",
       nullptr,
       {0},
       itself},
      {nullptr,
       tone,
       {data, BWArray::of(0, 4), data},
       [](int x, int y) { return colorAt(x, y) * 2.f + vec4{0.25f, 0.125f, 0.0625f, 0}; }},
      // The data is too short for the structure. The kernel must not read what follows it.
      {nullptr,
       tone,
       {data->subdata(0, 20), BWArray::of(0, 4), data},
       [](int x, int y) { return colorAt(x, y) * 2.f + vec4{0.25f, 0, 0, 0}; }},
      // Integers that floats would round, and unsigned ones.
      {"kernel vec4 f(__sample s, int i) { return s * float(i - 16777216); }", nullptr, {16777217}, itself},
      {nullptr,
       "[[stitchable]] float4 f(float4 s, uint u, int2 i, uint4 v) {\n"
       "  return s * float(u - 0xfffffffe) * float(i.x + 2147483647) * float(i.y - 2147483646) * float(v.w == ~0u);\n}",
       {0xffffffffu, BWArray::of(-2147483646, 2147483647), BWArray::of(0, 1, 2, -1)},
       itself},
      {nullptr,
       "[[stitchable]] float4 f(float4 s, uint3 u, float k) { return s * float(u.z - u.y - u.x) * k; }",
       {BWArray::of(1, 2, 7), 0.25},
       itself},
      {nullptr,
       "using namespace velorin;\n"
       "[[stitchable]] vec4 f(__sample s, destination d) { return vec4(vec2(s.rg), vec3(1.0).x * s.b, s.a); }",
       {},
       itself},
      {"kernel vec4 f(sampler s) {\n"
       "  return vec4(gatherX(s, samplerTransform(s, destCoord() + vec2(0.2, 0.3))).x, 0.0, 0.0, 1.0);\n}",
       nullptr,
       {},
       red},
      // Samplers are read in the image's coordinates.
      {"kernel vec4 f(sampler s) { return sample(s, samplerCoord(s) + vec2(1.0, 2.0)); }",
       nullptr,
       {},
       [](int x, int y) { return colorAt(x + 1, y + 2); }},
      {nullptr,
       "[[stitchable]] float4 f(velorin::sampler s) { return s.sample(s.coord() + float2(1, 2)); }",
       {},
       [](int x, int y) { return colorAt(x + 1, y + 2); }},
      // Kernels that write four pixels at once.
      {nullptr,
       "[[stitchable]] void f(velorin::sampler s, velorin::group::destination d) {\n"
       "  auto at = [&](float x, float y) { return s.sample(s.transform(d.coord() + float2(x, y))); };\n"
       "  d.write(at(0, 0), at(1, 0), at(0, 1), at(1, 1));\n}",
       {},
       itself},
      {nullptr,
       "extern \"C\" void f(velorin::sampler_h s, velorin::group::destination_h d) {\n"
       "  half4 r = s.gatherX(s.transform(d.coord() + 0.5));\n"
       "  d.write(half4(r.x, 0, 0, 1), half4(r.y, 0, 0, 1), half4(r.w, 0, 0, 1), half4(r.z, 0, 0, 1));\n}",
       {},
       red},
  };
  for (const Case& c : cases) {
    // One of the two texts is null, and the other decides which compiler is used.
    const auto kernels = c.text ? VLKernel::kernelsWithString(c.text) : VLKernel::kernelsWithQuarnString(c.functions);
    ASSERT_EQ(kernels.size(), 1u) << (c.text ? c.text : c.functions);
    expectEverywhere(apply(kernels[0], source(), c.values), c.want, c.text ? c.text : c.functions);
  }
}

TEST(ClientKernels, ThatNeedTheGPUFailEveryRenderWithoutIt) {
  // The kernel exists only as a GPU function, so a context without the GPU has nothing to run in
  // its place. The composition puts it inside a larger image.
  const auto image =
      apply(VLKernel::kernelsWithQuarnString("[[stitchable]] float4 f(float4 s) { return s; }")[0], source(), {})
          ->imageByCompositingOverImage(source());
  const auto context = VLContext::contextWithOptions({{kVLContextUseQuarnRenderer, false}});
  std::vector<uint32_t> pixels(kWidth * kHeight, 7);
  const auto to = VLRenderDestination::withBitmapData(pixels.data(), kWidth, kHeight, 4 * kWidth, kVLFormatRGBA8);
  // The second attempt must fail as the first did, and not take something that was kept from it
  // for a finished result.
  for (int again = 0; again < 2; ++again) {
    Ref<BWError> error;
    EXPECT_FALSE(context->startTaskToRender(image, to, &error));
    EXPECT_EQ(error->localizedDescription(), "Cannot render image (with Quarn kernel 'f') using an opengl context.");
  }
  // The failures must not spoil the context, which still draws an ordinary image.
  EXPECT_TRUE(context->startTaskToRender(source(), to));
}

TEST(ClientKernels, SayThatTheyHaveTooManyImages) {
  std::string parameters = "__sample s", sum = "s";
  VLKernel::Arguments images{source()};
  // With the first one, the kernel reads 31 images, one more than the message allows. They are
  // separate objects, so they can't be counted as one.
  for (int i = 0; i < 30; ++i) {
    parameters += bwFormat(", __sample s%d", i);
    sum += bwFormat(" + s%d", i);
    images.push_back(source());
  }
  const auto kernel = VLColorKernel::kernelWithString("kernel vec4 f(" + parameters + ") { return " + sum + "; }");
  // A single pixel is enough, because the task must fail before it draws.
  std::array<float, 4> pixel{};
  const auto to = VLRenderDestination::withBitmapData(pixel.data(), 1, 1, sizeof pixel, kVLFormatRGBAf);
  Ref<BWError> error;
  EXPECT_FALSE(VLContext::context()->startTaskToRender(kernel->applyWithExtent(kAll, images), to, &error));
  EXPECT_NE(error->localizedDescription().find("a kernel reads more than 30 images"), std::string::npos)
      << error->localizedDescription();
}

// Two kernels of the same function may get their images in different parameters.
TEST(ClientKernels, OfOneFunctionMayHaveDifferentImageParameters) {
  constexpr const char* kText = "[[stitchable]] float4 f(float4 a, float4 b) { return a - b; }";
  const vec4 one{1, 1, 1, 1};
  const auto white = VLVector::vectorWithX(1, 1, 1, 1);
  // The image is in the first parameter here and in the second one below, with a constant in the
  // other. The text is compiled twice, so these are two kernels with one function.
  const auto first = VLKernel::kernelsWithQuarnString(kText)[0]->applyWithExtent(kAll, nullptr, {source(), white});
  const auto second = VLKernel::kernelsWithQuarnString(kText)[0]->applyWithExtent(kAll, nullptr, {white, source()});
  // The product brings both into one rendering: (c - 1) × (1 - c). If the second kernel were
  // treated like the first, the sign of the product would be wrong.
  expectEverywhere(
      VLBlendKernel::componentMultiply()->applyWithForeground(first, second),
      [&](int x, int y) { return (colorAt(x, y) - one) * (one - colorAt(x, y)); }, kText);
}

TEST(ClientKernels, RegionsOfWarpsAreTested) {
  const Ref<VLWarpKernel> kernels[] = {
      VLWarpKernel::kernelWithString("kernel vec2 zoom(vec2 by) { return destCoord() * vec2(0.5, 1.0) + by; }"),
      as<VLWarpKernel>(VLKernel::kernelsWithQuarnString(
          "[[stitchable]] float2 zoom(float2 by, vl::destination d) { return d.coord() * float2(0.5, 1) + by; }")[0])};
  // The warp reads at (x / 2 + 20, y + 3).
  const VLKernel::Arguments by{VLVector::vectorWithX(20, 3)};
  for (const auto& kernel : kernels) {
    // The first column's centre, 10.5, is read at 25.25, and bilinear sampling reaches half a
    // pixel farther, to 24.75. The last, 139.5, is read at 89.75 and reaches 90.25, so the width
    // is 65.5. The rows run from 13 to 33 in the same way.
    const LXRect estimate = kernel->autogenerateROI(by, kInside), want{24.75, 13, 65.5, 20};
    // Each rectangle has to lie within the other one enlarged by 0.001, which means that they are
    // equal but for rounding.
    EXPECT_TRUE(LXRectContainsRect(LXRectInset(want, -0.001, -0.001), estimate) &&
                LXRectContainsRect(estimate, LXRectInset(want, 0.001, 0.001)))
        << estimate.x << " " << estimate.y << " " << estimate.width << " " << estimate.height;
    // For an infinite rectangle there is no estimate, and the result is the null rectangle.
    EXPECT_TRUE(LXRectIsNull(kernel->autogenerateROI(by, LXRectInfinite)));
    // Adds one for the expected message and one for any text in the log. So 0 means silence, 2
    // means the expected complaint, and 1 would mean that something else was logged.
    const auto complains = [&](const char* setting, const LXRect& region) {
      const VL::SettingOverride on("VL_AUTOTEST_ROI", setting);
      const LogCapture log;
      // The region is tested when the kernel is applied; nothing is rendered here. A wrong region
      // only leads to a message, and the image is made all the same.
      EXPECT_TRUE(kernel->applyWithExtent(kInside, [=](int, LXRect) { return region; }, source(), by));
      return log.has("provided rect for kernel zoom is {30,13 61 x 20} but should be at least {24.75,13 65.5 x 20}") +
             !log.text().empty();
    };
    EXPECT_EQ(complains("1", want), 0);
    // The region begins at 30 although the warp already reads at 24.75. The next line shows that
    // nothing is said about it when the setting is off.
    EXPECT_EQ(complains("1", {30, 13, 61, 20}), 2);
    EXPECT_EQ(complains("0", {30, 13, 61, 20}), 0);
  }
  // The check accepts regions without the neighbours that bilinear sampling reads, also for infinite extents.
  const auto twice = VLWarpKernel::kernelWithString("kernel vec2 twice(float y) { return destCoord() * 0.5 + y; }");
  const auto complaint = [&](const LXRect& extent, double y) {
    const VL::SettingOverride on("VL_AUTOTEST_ROI", "1");
    const LogCapture log;
    // For an extent from 0 to 60 the region runs from 3 to 33. The first and last centres are read
    // at 3.25 and 32.75, which lie within it, though bilinear sampling would reach 2.75 and 33.25.
    // With y = 2 the rows end at 32, and the read at 32.75 is outside.
    const auto region = [=](int, LXRect r) { return LXRect{r.x / 2 + 3, r.y / 2 + y, r.width / 2, r.height / 2}; };
    EXPECT_TRUE(twice->applyWithExtent(extent, region, source(), {3}));
    return log.text();
  };
  for (const LXRect& extent : {LXRect{0, 0, 60, 60}, LXRectInfinite}) {
    EXPECT_EQ(complaint(extent, 3), "");
    EXPECT_NE(complaint(extent, 2), "");
  }
  // Where a warp divides by zero, here in the first column, nothing is read.
  const auto pole =
      VLWarpKernel::kernelWithString("kernel vec2 f() { return vec2(1.0 / (destCoord().x - 0.5), 7.0); }");
  // The first column has its centre at 0.5 and divides by zero. The next one, at 1.5, reads at 1,
  // and bilinear sampling reaches 1.5. Later columns read farther left. If the infinite position
  // counted, the region would have no end.
  EXPECT_NEAR(LXRectGetMaxX(pole->autogenerateROI({}, {0, 0, 16, 16})), 1.5, 0.001);
}

// The region of interest may depend on the images: this kernel reads the title only where the mask is white.
TEST(ClientKernels, ReadMoreOfOneFrameThanOfAnother) {
  const auto lay = VLKernel::kernelWithString(R"(
    kernel vec4 lay(sampler photo, sampler title, sampler mask) {
      return mix(sample(photo, samplerCoord(photo)), sample(title, samplerCoord(title)),
                 sample(mask, samplerCoord(mask)).r);
    })");
  // Makes a frame that shows only the title or only the photo. The photo is the title's negative,
  // so a mistake between the two can't go unnoticed.
  const auto frameWith = [&](bool titled) {
    const auto photo = [](int x, int y) { return 1.0f - colorAt(x, y); };
    const auto mask = [=](int, int) { return vec4(titled ? 1.0f : 0.0f); };
    const auto picture = [](const std::function<vec4(int, int)>& color) {
      constexpr VL::PixelFormat f = VL::kVLFormatRGBAf;
      return VLImage::imageWithInternalRepresentation(VL::imageOf(VL::surfaceOf(kWidth, kHeight, f, color), f));
    };
    // The index counts the images: 0 is the photo, 1 the title and 2 the mask. The null rectangle
    // says that the covered one of the first two isn't read. The mask is always needed.
    const auto region = [=](int i, const LXRect& r) { return i == (titled ? 0 : 1) ? LXRectNull : r; };
    return lay->applyWithExtent(kAll, region, {picture(photo), source(), picture(mask)});
  };
  // Each context draws all four frames. If it kept from one frame that an image can be left out,
  // the next frame would be wrong. The alternation tests this in both directions.
  for (const auto& context : renderers())
    for (const bool titled : {false, true, false, true})
      VL::expectRendering(
          VL::renderImage(context, frameWith(titled)->_internalRepresentation(), kInside), kInside,
          [&](int x, int y) {
            const vec4 color = colorAt(x + int(kInside.x), y + int(kInside.y));
            return titled ? color : 1.0f - color;
          },
          2e-3f, bwFormat("%s, titled %d", context->name(), titled));
}

// Chains all cases, with a built-in kernel after each.
TEST(ClientKernels, FuseWithOthers) {
  for (const bool functions : {false, true}) {
    Ref<VLImage> image = source();
    for (const Case& c : cases()) {
      image = apply(functions ? VLKernel::kernelsWithQuarnString(c.functions)[0] : VLKernel::kernelWithString(c.text),
                    image, c.values);
      // Halves the three colours after each case and leaves alpha at 1. The built-in kernel also
      // stands between the cases, so different kinds of kernels have to work together in one
      // image.
      image = VLBlendKernel::componentMultiply()->applyWithForeground(
          image, VLImage::imageWithColor(VLColor::colorWithRed(0.5, 0.5, 0.5)));
    }
    // The first case, which is applied before any of the halvings.
    const auto faded = [](int x, int y) { return colorAt(x, y) * 0.75f + vec4{1, 0.5f, 0, 1} * 0.25f; };
    expectEverywhere(
        image,
        [&](int x, int y) {
          // The second case reads at (x + 3, y - 2), and the third averages the columns x - 3 and
          // x + 3, so together they read x and x + 6. The fourth turns the channels. These steps
          // are linear, so the four halvings can be collected into one factor of 1/16.
          const vec4 c = (faded(x, y - 2) + faded(x + 6, y - 2)) * 0.5f;
          return vec4{c.z / 16, c.x / 16, c.y / 16, c.w};
        },
        functions ? "functions" : "texts");
  }
}

TEST(ClientKernels, SourceErrorsHaveTheirPositions) {
  const LogCapture log;
  const auto messages = make<BWArray>();
  // Captures what is printed to the standard error stream, which keeps the expected error out of
  // the test's output.
  testing::internal::CaptureStderr();
  // One broken kernel doesn't take the other with it: the good one is still returned.
  EXPECT_EQ(VLKernel::kernelsWithString("kernel vec4 good(__sample s) { return s; }\nkernel vec4 bad() { return t; }",
                                        messages)
                .size(),
            1u);
  testing::internal::GetCapturedStderr();
  // The line counts from 1, but the offset counts from 0 and from the start of the whole text. The
  // first line takes 43 characters with its end, and the name t comes 27 characters later, which
  // makes 70.
  EXPECT_TRUE(messages->isEqual(*BWArray::of(BWDictionary::of({{kVLKernelMessageType, kVLKernelMessageTypeError},
                                                               {kVLKernelMessageLineNumber, 2},
                                                               {kVLKernelMessageOffset, 70},
                                                               {kVLKernelMessageDescription, "unknown name 't'"}}))))
      << messages->description();

  Ref<BWError> error;
  EXPECT_TRUE(VLKernel::kernelsWithQuarnString("#include <Velorin/VLKernel.h>\n"
                                               "[[stitchable]] float4 f(velorin::sample_t s) { return t; }",
                                               &error)
                  .empty());
  EXPECT_EQ(error->code(), 13);
  // Line and column count from 1 in the caller's own text. The name t is the 55th character of the
  // second line.
  EXPECT_NE(error->localizedDescription().find("kernel:2:55: error: use of undeclared identifier 't'"),
            std::string::npos)
      << error->localizedDescription();
  // The code is that of the outer error, and the cause that of the error beneath it. The first
  // text has no function at all. The texts with code 14 compile, but their parameters or results
  // don't suit a kernel, and the cause tells them apart. The last one tries to include a file by
  // its absolute path.
  const struct {
    const char* source;
    int code, cause;
  } refused[] = {
      {"constant float k = 1;", 12, 0},
      {"[[stitchable]] float f(float x) { return x; }", 14, 2},
      {"[[stitchable]] float4 f(float4 x, short y) { return x; }", 14, 3},
      {"[[stitchable]] float4 f(velorin::destination d, float4 x) { return x; }", 14, 4},
      {"[[stitchable]] float2 f(velorin::sampler s, velorin::destination d) { return d.coord(); }", 14, 5},
      {"[[stitchable]] float2 f(float2 p) { return p; }", 14, 6},
      {"#include \"/etc/passwd\"\n[[stitchable]] float4 f(float4 s) { return s; }", 13, 1},
  };
  for (const auto& r : refused) {
    // Forgets the error of the previous text, so that it can't be taken for this one's.
    error = nullptr;
    EXPECT_TRUE(VLKernel::kernelsWithQuarnString(r.source, &error).empty()) << r.source;
    EXPECT_EQ(error->code(), r.code) << r.source;
    EXPECT_EQ(as<BWError>((*error->userInfo())[kBWUnderlyingErrorKey])->code(), r.cause) << r.source;
  }
}

TEST(ClientKernels, ComeFromLibraryFiles) {
  const TestFolder folder;
  const std::string path = folder / "own.quarnlib";
  // Compiles a text to the library at `path` and returns the exit status. Every call writes to the
  // same names, so a later library replaces the earlier one, and the messages are those of the
  // last call.
  const auto quarnc = [&](const char* text) {
    return std::system(
        bwFormat(QUARNC " -vlkernel -o %s %s 2> %s", path, folder.write("own.qrn", text), folder / "messages").c_str());
  };
  EXPECT_NE(quarnc("\n[[stitchable]] float4 f() { return t; }"), 0);
  EXPECT_NE(BWData::withContentsOfFile(folder / "messages")->text().find("own.qrn:2:36: error"), std::string::npos);
  // The text starts with a UTF-8 byte order mark, which has to be accepted. `factor` isn't a
  // constant that callers set, but follows from two that they do.
  ASSERT_EQ(quarnc("\xEF\xBB\xBF#include <Velorin/Velorin.h>\n"
                   "constant float gain [[function_constant(0)]];\n"
                   "constant float3 tint [[function_constant(1)]];\n"
                   "constant float3 factor = tint * gain;\n"
                   "[[stitchable]] float4 scaled(velorin::sample_t s) { return float4(s.rgb * factor, s.a); }\n"
                   "[[stitchable]] float4 sum(float4 a, float4 b) { return a + b; }"),
            0);
  const auto url = BWURL::fileURLWithPath(path);
  // The bytes are kept in memory because the file at `path` is replaced later on.
  const auto data = BWData::withContentsOfFile(path);
  EXPECT_EQ(VLKernel::kernelNamesFromQuarnLibrary(url), (std::vector<std::string>{"scaled", "sum"}));
  EXPECT_EQ(VLKernel::kernelNamesFromQuarnLibraryData(data).size(), 2u);

  const LogCapture log;
  // The constants are one entry of the options, in a dictionary of their own.
  // kernelWithFunctionNameConstants() below takes that inner dictionary directly.
  const auto options = [](Any gain, Any tint) {
    return BWDictionary::of({{kVLKernelFunctionConstants, BWDictionary::of({{"gain", gain}, {"tint", tint}})}});
  };
  const auto good = options(0.5, BWArray::of(1, 0.5, 0));
  const auto constants = BWDictionary::of({{"gain", 0.5}, {"tint", BWArray::of(1, 0.5, 0)}});
  const auto scaled = VLColorKernel::kernelWithFunctionNameConstants("scaled", data, constants);
  constants->set("gain", 7);  // doesn't change the kernel, which has a copy
  for (const char* line : {"\n    quarn", "\n    constants: (gain = 0.5, tint = "})
    EXPECT_NE(scaled->debugDescription().find(line), std::string::npos) << scaled->debugDescription();
  expectEverywhere(
      apply(scaled, source(), {}),
      [](int x, int y) {
        // The factor is (1, 0.5, 0) × 0.5 = (0.5, 0.25, 0), and alpha is left alone.
        const vec4 c = colorAt(x, y);
        return vec4{c.x * 0.5f, c.y * 0.25f, 0, c.w};
      },
      "constants");
  // Runs a call that has to fail, and returns the code of its error. The caller passes a lambda
  // because the functions under test differ in class and arguments.
  const auto code = [&](const auto& make) {
    Ref<BWError> error;
    EXPECT_FALSE(make(&error));
    return error->code();
  };
  // A null gain and a gain given as text have different codes. The tint is wrong in both calls
  // too, and the error about the gain comes first.
  EXPECT_EQ(code([&](auto* e) { return VLKernel::kernelWithFunctionName("scaled", data, options(nullptr, 1), e); }), 9);
  EXPECT_EQ(code([&](auto* e) { return VLKernel::kernelWithFunctionName("scaled", data, options("1", 1), e); }), 10);
  // The tint needs three numbers. A single number and a list of two are refused with the same
  // code.
  for (const Any& tint : {Any(1), Any(BWArray::of(1, 0.5))})
    EXPECT_EQ(code([&](auto* e) { return VLKernel::kernelWithFunctionName("scaled", data, options(1, tint), e); }), 11);
  EXPECT_EQ(code([&](auto* e) { return VLKernel::kernelWithFunctionName("other", data, nullptr, e); }), 1);
  // The function exists, but adds two colours, so it can't be a warp. In the same way `scaled` has
  // only one sample, too few for a blend kernel. As a blend kernel, `sum` is accepted.
  EXPECT_EQ(code([&](auto* e) { return VLWarpKernel::kernelWithFunctionName("sum", data, nullptr, e); }), 12);
  EXPECT_EQ(code([&](auto* e) { return VLBlendKernel::kernelWithFunctionName("scaled", data, nullptr, e); }), 17);
  EXPECT_TRUE(VLBlendKernel::kernelWithFunctionName("sum", url));
  EXPECT_EQ(VLKernel::kernelWithFunctionName("sum", url, kVLFormatRh)->outputFormat(), kVLFormatRh);
  // The cached way has to report the same error as the direct one.
  EXPECT_EQ(code([&](auto* e) { return VLWarpKernel::cachedKernelWithFunctionName("sum", url, nullptr, e); }), 12);
  {
    const VL::SettingOverride on("VL_LOG_QUARN_FUNCTION_HASH", "1");
    EXPECT_TRUE(VLColorKernel::cachedKernelWithFunctionName("scaled", url, good));
    EXPECT_TRUE(log.has("QRNFunction scaled : gain : 0.5"));
  }

  const auto cached = [&](const Ref<BWDictionary>& o) {
    return VLKernel::cachedKernelWithFunctionName("scaled", url, o);
  };
  // The options are separate dictionaries with equal content, and lead to the same kernel. The
  // cache therefore has to compare the values and not the objects. Another gain gives another
  // kernel.
  EXPECT_EQ(cached(good), cached(options(0.5, BWArray::of(1, 0.5, 0))));
  EXPECT_NE(cached(good), cached(options(0.25, BWArray::of(1, 0.5, 0))));

  // A text describes the kernel, and the library has its function.
  constexpr const char* kSum = "kernel vec4 sum(__sample a, __sample b) { return a - b; }";
  expectEverywhere(
      apply(VLColorKernel::kernelWithString(kSum, data), source(), {source()}),
      [](int x, int y) { return colorAt(x, y) * 2.f; }, "text and library");
  // The text describes a warp, which doesn't fit the two colours that the library's `sum` takes.
  // The kernel is refused, and the log says why.
  EXPECT_FALSE(VLWarpKernel::kernelWithString("kernel vec2 sum() { return destCoord(); }", data));
  EXPECT_TRUE(log.has("Function 'sum' does not conform to the calling conventions of a VLWarpKernel."));

  // A file that is compiled anew has other functions under the same names.
  for (const float gain : {0.5f, 0.25f}) {
    // Both rounds write to the same path and use the same function name. If the first library were
    // kept in memory, the second round would still show a gain of 0.5.
    ASSERT_EQ(quarnc(bwFormat("[[stitchable]] float4 dim(float4 s) { return s * %g; }", gain).c_str()), 0);
    expectEverywhere(
        apply(VLKernel::kernelWithFunctionName("dim", url), source(), {}),
        [=](int x, int y) { return colorAt(x, y) * gain; }, "compiled anew");
  }

  // A damaged file is an error, which lasts until the cache is cleared.
  const auto damaged = BWData::withBytes(data->bytes(), data->length() - 9);
  EXPECT_EQ(code([&](auto* e) { return VLKernel::kernelWithFunctionName("sum", damaged, nullptr, e); }), 6);
  // Earlier steps have already used this path, and what was kept from them must not answer for the
  // damaged file.
  VLKernel::clearCache();
  damaged->writeToFile(path);
  const auto fromFile = [&](Ref<BWError>* e) { return VLKernel::cachedKernelWithFunctionName("sum", url, nullptr, e); };
  EXPECT_EQ(code(fromFile), 6);
  // The file is whole again, but the next call still fails with the kept error. Only after
  // clearCache() is the file read anew.
  data->writeToFile(path);
  EXPECT_EQ(code(fromFile), 6);
  VLKernel::clearCache();
  EXPECT_TRUE(fromFile(nullptr));
}

// Colours are linear between the kernels' inputs and outputs.
TEST(ClientKernels, ThatChangeNothingKeepEveryByte) {
  // Each row has one alpha and each column one colour value, so 256 × 256 pixels hold all the
  // combinations.
  constexpr size_t kSide = 256;
  std::vector<uint8_t> bytes, again(4 * kSide * kSide);
  for (unsigned alpha = 0; alpha < kSide; alpha++)
    for (unsigned i = 0; i < kSide; i++)
      for (const unsigned v : {std::min(i, alpha), alpha - std::min(i, alpha), alpha, alpha})
        bytes.push_back(static_cast<uint8_t>(v));
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto picture = VLImage::imageWithBitmapData(BWData::withBytes(bytes.data(), bytes.size()), 4 * kSide,
                                                    {kSide, kSide}, kVLFormatRGBA8, sRGB);
  const auto kernel = VLColorKernel::kernelWithString("kernel vec4 same(__sample s) { return s; }");
  // The same colour space and format go in and come out, so the conversions to linear light and
  // back have to cancel. The kernel between them makes sure that they take place.
  VLContext::context()->render(kernel->applyWithExtent(picture->extent(), {picture}), again.data(), 4 * kSide,
                               picture->extent(), kVLFormatRGBA8, sRGB);
  // There is no tolerance: a single byte that is rounded to its neighbour fails the test.
  EXPECT_EQ(again, bytes);
}

}  // namespace
