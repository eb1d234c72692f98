// The OpenGL driver must compile the generated source of every built-in kernel.
#include "Velorin/Velorin.h"
#include "opengl/gl-program.h"
#include "support/kernel-language.h"
#include "support/kernel-sum.h"

namespace VL {
namespace {

// Compiles and runs kernel source through OpenGL. The first test spreads the built-in kernels over
// 32 programs and expects an empty error text from each. The second renders short language samples
// over a single pixel and compares the four floats with the colour that each sample names.
TEST(GLSL, OfEveryBuiltinKernelIsCompiled) {
  constexpr size_t kPrograms = 32;
  const auto device = GLDevice::create(VLLXLContextCreate(nullptr, nullptr), 0);
  ASSERT_TRUE(device);
  ASSERT_GT(builtin_kernels().size(), 300u);
  for (size_t n = 0; n < kPrograms; ++n) {
    // The macros turn sampler2D and texture2D into their rectangle counterparts, so the sources
    // are compiled for rectangle textures.
    const std::string text =
        "#define sampler2D sampler2DRect\n#define texture2D texture2DRect\n" + sumOfBuiltinKernels(n, kPrograms, 0);
    EXPECT_EQ(GLProgram(MacroContext(*device->context), device, text, 0, 0).error(), "");
  }
}

TEST(GLSL, ComputesWhatTheLanguageSays) {
  const auto context = VLContext::contextWithOptions({{kVLContextUseQuarnRenderer, false}});
  const auto given = VLImage::imageWithBitmapData(BWData::withBytes(kGivenColor.data(), sizeof kGivenColor),
                                                  sizeof kGivenColor, {1, 1}, ::kVLFormatRGBAf, Ref<LXColorSpace>());
  std::vector<LanguageCase> cases(std::begin(kLanguageCases), std::end(kLanguageCases));
  // Nothing assigns a[], and keep() doesn't write its out parameter, yet one colour is expected:
  // unset elements read as 0, x keeps s.r = 0.25, and pow(0, 0) gives 1.
  cases.push_back(
      {"void keep(out float x) {}\n"
       "kernel vec4 f(__sample s) { const float c = s.g; float a[2], x = s.r; keep(x); "
       "return vec4(c, a[1], x, pow(0.0 * x, a[0])); }",
       {0.5f, 0, 0.25f, 1}});
  for (const LanguageCase& c : cases) {
    std::array<float, 4> color{};
    const auto image = VLColorKernel::kernelWithString(c.text)->applyWithExtent(given->extent(), {given});
    context->render(image, color.data(), sizeof color, given->extent(), ::kVLFormatRGBAf, nullptr);
    for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(color[i], c.color[i], 1e-6) << c.text;
  }
}

}  // namespace
}  // namespace VL
