// Kernels that applications write in the GPU language, and programs that were compiled ahead of time.
#include "Basework/Array.h"
#include "Basework/Error.h"
#include "core/hash.h"
#include "gpu/kernel-archive.h"
#include "gpu/quarn-context.h"
#include "image/kernel-images.h"
#include "kernel-library/quarn-kernel.h"
#include "support/renderings.h"
#include "values/vector.h"

namespace VL {
namespace {

constexpr LXRect kAll{0, 0, 61, 33};  // odd, so that groups reach over the edge

// Without colour management the rendered numbers can be compared directly with the formulas in the
// tests.
Ref<Context> gpu() {
  ContextOptions o;
  o.colorManaged = false;
  return make<QuarnContext>(VLQuarnCommandQueueCreate("test", VLQuarnCopyDefaultDevice()), "test", o);
}
// Division by a power of two is exact in a float, so the source brings no rounding error of its
// own.
vec4 colorAt(int x, int y) { return {float(x) / 64, float(y) / 64, 0.25f, 1}; }
Ref<Image> source() { return imageOf(surfaceOf(61, 33, kVLFormatRGBAf, colorAt), kVLFormatRGBAf); }

// The values of gain and lift aren't in the text but are given when a function is made. The first
// function returns its pixel, while the second writes four pixels through its destination.
constexpr const char* kFunctions = R"(
constant float gain [[function_constant(0)]];
constant float2 lift [[function_constant(1)]];
extern "C" {
[[stitchable]] float4 tint(velorin::sample_t s, float k, velorin::destination d) {
  return float4(s.rg * gain + lift, k * d.coord().x, s.a);
}
[[stitchable]] float4 quad(velorin::sampler s, velorin::group::destination d) {
  float2 c = s.coord();
  d.write(s.sample(c), s.sample(c + float2(1, 0)), s.sample(c + float2(0, 1)), float4(1, 0, 0, 1));
  return 0;
}
})";

// Compiles the text and picks one function from it. The array for lift doesn't say what type the
// constant has, so the last dictionary names it; gain is a plain number and needs no entry.
std::unique_ptr<const QuarnKernel> function(const char* name, double gain = 2, const std::string& text = kFunctions) {
  Ref<BWError> error;
  const auto library = VLKernelLibrary::libraryWithSource(text, &error);
  EXPECT_TRUE(library) << error->localizedDescription();
  return std::make_unique<QuarnKernel>(name, library, true,
                                       BWDictionary::of({{"gain", gain}, {"lift", BWArray::of(0.5, 0.25)}}),
                                       BWDictionary::of({{"lift", QRNDataTypeFloat2}}));
}
// Takes ownership of the function. The arguments listed are those that a caller passes, s and k;
// the destination isn't among them.
Ref<const ColorKernel> tint(std::unique_ptr<const QuarnKernel> f) {
  return make<PrecompiledKernel<ColorKernel>>(
      std::move(f), KernelParts{.name = "tint", .arguments = {{kArgument_sample, kArgument_float}, {"s", "k"}}});
}

TEST(PrecompiledKernels, TakePartInPrograms) {
  const Ref<Image> image =
      make<ColorKernelImage>(*tint(function("tint")), ObjectArray{source(), make<Vector>(0.01f)}, kAll, nullptr);
  // At x = 32 the source holds 0.5, and 0.5 * 2 + 0.5 is 1.5, the same as 32 / 32 + 0.5. Blue
  // shows that the destination's coordinate lies in the middle of the pixel, hence the half.
  expectRendering(
      renderImage(gpu(), image, kAll), kAll,
      [](int x, int y) { return vec4{float(x) / 32 + 0.5f, float(y) / 32 + 0.25f, 0.01f * (float(x) + 0.5f), 1}; },
      1e-5f);
}

TEST(PrecompiledKernels, WriteGroupsOfPixels) {
  // One call covers 2 by 2 pixels and writes them itself, so the kernel has no return type.
  const auto quad = make<PrecompiledKernel<GeneralKernel>>(
      function("quad"), KernelParts{.name = "quad",
                                    .arguments = {{kArgument_sampler, kArgument_dest_coord_group_struct}, {"s"}},
                                    .returnType = KernelReturnType::None,
                                    .outputSize = {2, 2},
                                    .destCoord = DestCoord::Declared});
  // The function also samples one pixel to the right and one below, so the region it reads must be
  // larger than the one it writes. The negative inset adds two pixels on each side.
  const Ref<Image> image = make<GeneralKernelImage>(*quad, ObjectArray{source()}, kAll,
                                                    [](int32_t, const LXRect& r) { return LXRectInset(r, -2, -2); });
  // The fixed red lands where both coordinates are odd. The last group begins at (60, 32), and
  // just that one of its four pixels lies inside the 61 by 33 image.
  expectRendering(
      renderImage(gpu(), image, kAll), kAll,
      [](int x, int y) { return x & 1 && y & 1 ? vec4{1, 0, 0, 1} : colorAt(x, y); }, 1e-5f);
}

TEST(PrecompiledKernels, HaveDistinctDigestsForCodeAndConstants) {
  const auto digest = [](std::unique_ptr<const QuarnKernel> f) {
    XXHashHelper hash;
    tint(std::move(f))->add_to_digest(hash);
    return hash.digest();
  };
  // Both sides are compiled separately, so the digest may not depend on the identity of an object.
  // It does depend on the constants, and on the whole text: the added constant isn't used by tint,
  // yet it has to change the digest.
  EXPECT_EQ(digest(function("tint")), digest(function("tint")));
  EXPECT_NE(digest(function("tint", 3)), digest(function("tint")));
  EXPECT_NE(digest(function("tint", 2, std::string(kFunctions) + "\nconstant float more = 1;")),
            digest(function("tint")));
}

TEST(KernelArchive, FindsProgramsByTheirDigest) {
  // The function's name ends in the digest as 16 hexadecimal digits, and AB is what find(0xab)
  // looks for. The strings given to find appear nowhere in the library.
  const auto made = QRNCreateSystemDefaultDevice()->newLibraryWithSource(
      "using namespace quarn; kernel void vl_00000000000000AB(device float* f [[buffer(0)]]) { *f = 1; }", {});
  KernelArchive archive;
  archive.add({made, nullptr});
  EXPECT_TRUE(archive.find(0xab, "known").function);
  EXPECT_FALSE(archive.find(0xac, "other").function);
}

}  // namespace
}  // namespace VL
