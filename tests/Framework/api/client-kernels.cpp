// Kernels that clients write, in the kernel language and in the GPU language, rendered by both renderers.
#include <gtest/gtest.h>

#include <filesystem>

#include "Quarn/Quarn.h"
#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLVector.h"
#include "Velorin/VLWarpKernel.h"
#include "gpu/quarn-context.h"
#include "gpu/quarn-utilities.h"
#include "software/sw-context.h"
#include "support/log-capture.h"
#include "support/renderings.h"

namespace {

constexpr int kWidth = 150, kHeight = 40;
constexpr LXRect kAll{0, 0, kWidth, kHeight}, kInside{10, 10, 130, 20};

vec4 colorAt(int x, int y) { return {float(x) / 256, float(y) / 64, float((x * 7 + y * 3) % 64) / 64, 1}; }
Ref<VLImage> source(VL::PixelFormat f = VL::kVLFormatRGBAf) {
  return VLImage::imageWithInternalRepresentation(VL::imageOf(VL::surfaceOf(kWidth, kHeight, f, colorAt), f));
}

VL::ContextOptions plain() {
  VL::ContextOptions o;
  o.colorManaged = false;
  return o;
}
std::vector<Ref<VL::Context>> renderers() {
  return {make<VL::SWContext>(plain()),
          make<VL::QuarnContext>(VLQuarnCommandQueueCreate("test", VLQuarnCopyDefaultDevice()), "test", plain())};
}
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
  const VLKernel::ROICallback around = [](int, const LXRect& r) { return LXRectInset(r, -4, -4); };
  VLKernel::Arguments arguments;
  for (Any& v : values) arguments.push_back(std::move(v));
  if (const auto warp = as<VLWarpKernel>(kernel)) return warp->applyWithExtent(kAll, around, image, arguments);
  arguments.insert(arguments.begin(), image);
  return kernel->applyWithExtent(kAll, around, arguments);
}

struct Case {
  const char *text, *functions;
  std::vector<Any> values;
  std::function<vec4(int x, int y)> want;
};
std::vector<Case> cases() {
  const double turn[] = {0, 1, 0, 0, 0, 1, 1, 0, 0};
  return {
      {"kernel vec4 fade(__sample s, float amount, __color c) { return mix(s, c, amount); }",
       "using namespace quarn;\n"
       "[[stitchable]] float4 fade(velorin::sample_t s, float amount, float4 c) { return mix(s, c, amount); }",
       {0.25, VLVector::vectorWithX(1, 0.5, 0, 1)},
       [](int x, int y) {
         return colorAt(x, y) * 0.75f + vec4{1, 0.5f, 0, 1} * 0.25f;
       }},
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
    ASSERT_EQ(compiled.size(), 1u) << error->localizedDescription();
    EXPECT_EQ(&compiled[0]->isa(), &written->isa()) << c.text;
    EXPECT_EQ(compiled[0]->name(), written->name());
    for (const VL::PixelFormat f : {VL::kVLFormatRGBAf, VL::kVLFormatRGBA8}) {
      expectEverywhere(apply(written, source(f), c.values), c.want, c.text, 5e-3f);
      expectEverywhere(apply(compiled[0], source(f), c.values), c.want, c.functions, 5e-3f);
    }
  }
}

// The last of a chain sees what the others and a built-in kernel made.
TEST(ClientKernels, FuseWithOthers) {
  for (const bool functions : {false, true}) {
    Ref<VLImage> image = source();
    for (const Case& c : cases()) {
      image = apply(functions ? VLKernel::kernelsWithQuarnString(c.functions)[0] : VLKernel::kernelWithString(c.text),
                    image, c.values);
      image = VLBlendKernel::componentMultiply()->applyWithForeground(
          image, VLImage::imageWithColor(VLColor::colorWithRed(0.5, 0.5, 0.5)));
    }
    const auto faded = [](int x, int y) { return colorAt(x, y) * 0.75f + vec4{1, 0.5f, 0, 1} * 0.25f; };
    expectEverywhere(
        image,
        [&](int x, int y) {
          const vec4 c = (faded(x, y - 2) + faded(x + 6, y - 2)) * 0.5f;
          return vec4{c.z / 16, c.x / 16, c.y / 16, c.w};
        },
        functions ? "functions" : "texts");
  }
}

TEST(ClientKernels, FaultsInTheSourceHaveTheirPlaces) {
  const LogCapture log;
  Ref<BWError> error;
  EXPECT_TRUE(VLKernel::kernelsWithQuarnString("#include <Velorin/VLKernel.h>\n"
                                               "[[stitchable]] float4 f(velorin::sample_t s) { return t; }",
                                               &error)
                  .empty());
  EXPECT_EQ(error->code(), 13);
  EXPECT_NE(error->localizedDescription().find("kernel:2:55: error: use of undeclared identifier 't'"),
            std::string::npos)
      << error->localizedDescription();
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
    error = nullptr;
    EXPECT_TRUE(VLKernel::kernelsWithQuarnString(r.source, &error).empty()) << r.source;
    EXPECT_EQ(error->code(), r.code) << r.source;
    EXPECT_EQ(as<BWError>((*error->userInfo())[kBWUnderlyingErrorKey])->code(), r.cause) << r.source;
  }
}

TEST(ClientKernels, ComeFromLibraryFiles) {
  const auto built = QRNCreateSystemDefaultDevice()->newLibraryWithSource(
      "using namespace quarn;\n"
      "constant float gain [[function_constant(0)]];\n"
      "constant float3 tint [[function_constant(1)]];\n"
      "[[stitchable]] float4 scaled(float4 s) { return float4(s.rgb * tint * gain, s.a); }\n"
      "[[stitchable]] float4 sum(float4 a, float4 b) { return a + b; }",
      {});
  ASSERT_TRUE(built);
  const std::string path = testing::TempDir() + "client-kernels.quarnlib";
  const auto url = BWURL::fileURLWithPath(path);
  ASSERT_TRUE(built->serializeToURL(url));
  const auto data = BWData::withContentsOfFile(path);
  EXPECT_EQ(VLKernel::kernelNamesFromQuarnLibrary(data), (std::vector<std::string>{"scaled", "sum"}));

  const LogCapture log;
  const auto options = [](Any gain, Any tint) {
    return BWDictionary::of({{kVLKernelFunctionConstants, BWDictionary::of({{"gain", gain}, {"tint", tint}})}});
  };
  const auto good = options(0.5, BWArray::of(1, 0.5, 0));
  expectEverywhere(
      apply(VLKernel::kernelWithFunctionName("scaled", data, good), source(), {}),
      [](int x, int y) {
        const vec4 c = colorAt(x, y);
        return vec4{c.x * 0.5f, c.y * 0.25f, 0, c.w};
      },
      "constants");
  const auto code = [&](const auto& make) {
    Ref<BWError> error;
    EXPECT_FALSE(make(&error));
    return error->code();
  };
  EXPECT_EQ(code([&](auto* e) { return VLKernel::kernelWithFunctionName("scaled", data, options(nullptr, 1), e); }), 9);
  EXPECT_EQ(code([&](auto* e) { return VLKernel::kernelWithFunctionName("scaled", data, options("1", 1), e); }), 10);
  EXPECT_EQ(code([&](auto* e) { return VLKernel::kernelWithFunctionName("scaled", data, options(1, 1), e); }), 11);
  EXPECT_EQ(code([&](auto* e) { return VLKernel::kernelWithFunctionName("other", data, nullptr, e); }), 1);
  EXPECT_EQ(code([&](auto* e) { return VLWarpKernel::kernelWithFunctionName("sum", data, nullptr, e); }), 12);
  EXPECT_EQ(code([&](auto* e) { return VLBlendKernel::kernelWithFunctionName("scaled", data, nullptr, e); }), 17);
  EXPECT_TRUE(VLBlendKernel::kernelWithFunctionName("sum", url));

  const auto cached = [&](const Ref<BWDictionary>& o) {
    return VLKernel::cachedKernelWithFunctionName("scaled", url, o);
  };
  EXPECT_EQ(cached(good), cached(options(0.5, BWArray::of(1, 0.5, 0))));
  EXPECT_NE(cached(good), cached(options(0.25, BWArray::of(1, 0.5, 0))));

  // A damaged file is an error, which lasts until the cache is cleared.
  const auto damaged = BWData::withBytes(data->bytes(), data->length() - 9);
  EXPECT_EQ(code([&](auto* e) { return VLKernel::kernelWithFunctionName("sum", damaged, nullptr, e); }), 6);
  VLKernel::clearCache();
  damaged->writeToFile(path);
  const auto fromFile = [&](Ref<BWError>* e) { return VLKernel::cachedKernelWithFunctionName("sum", url, nullptr, e); };
  EXPECT_EQ(code(fromFile), 6);
  data->writeToFile(path);
  EXPECT_EQ(code(fromFile), 6);
  VLKernel::clearCache();
  EXPECT_TRUE(fromFile(nullptr));
  std::filesystem::remove(path);
}

}  // namespace
