// A kernel of your own. Prints the compiler's messages for a kernel with errors. Then draws the correct one, alone and
// between filters of the library, with which it is fused into one pass.
//   own-kernel [file.png]
#include <Velorin/Velorin.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

constexpr int kSide = 800;

// Draws a map: hills made of a few waves, coloured by height, with contour lines.
constexpr const char* kMap = R"(
float height(vec2 p) {
  float h = sin(p.x * 1.1 + 1.3 * sin(p.y * 0.7)) + sin(p.y * 1.3 + 1.7 * sin(p.x * 0.5 + 1.0));
  return 0.5 + 0.18 * h + 0.07 * sin(p.x * 2.3 + p.y * 1.9);
}
kernel vec4 map(float scale, float steps) {
  vec2 p = destCoord() / scale;
  float h = height(p), e = 1.0 / scale;
  float slope = length(vec2(height(p + vec2(e, 0.0)) - h, height(p + vec2(0.0, e)) - h)) * steps;
  float toLine = abs(fract(h * steps + 0.5) - 0.5) / max(slope, 0.0001);
  vec3 color = h < 0.4 ? mix(vec3(0.02, 0.09, 0.25), vec3(0.15, 0.45, 0.6), h / 0.4)
                       : mix(vec3(0.25, 0.4, 0.12), vec3(0.95, 0.85, 0.65), (h - 0.4) / 0.6);
  return vec4(color * mix(0.45, 1.0, clamp(toLine - 0.3, 0.0, 1.0)), 1.0);
}
)";

// The same in the GPU language. You can also compile it beforehand, `quarnc -vlkernel -o map.quarnlib map.qrn`, and
// load it by VLColorKernel::kernelWithFunctionName("map", BWURL::fileURLWithPath("map.quarnlib")).
constexpr const char* kSameMap = R"(
#include <Velorin/Velorin.h>
using namespace quarn;

inline float height(float2 p) {
  float h = sin(p.x * 1.1 + 1.3 * sin(p.y * 0.7)) + sin(p.y * 1.3 + 1.7 * sin(p.x * 0.5 + 1.0));
  return 0.5 + 0.18 * h + 0.07 * sin(p.x * 2.3 + p.y * 1.9);
}
[[stitchable]] float4 map(float scale, float steps, velorin::destination destination) {
  float2 p = destination.coord() / scale;
  float h = height(p), e = 1.0 / scale;
  float slope = length(float2(height(p + float2(e, 0)) - h, height(p + float2(0, e)) - h)) * steps;
  float toLine = abs(fract(h * steps + 0.5) - 0.5) / max(slope, 0.0001);
  float3 color = h < 0.4 ? mix(float3(0.02, 0.09, 0.25), float3(0.15, 0.45, 0.6), h / 0.4)
                         : mix(float3(0.25, 0.4, 0.12), float3(0.95, 0.85, 0.65), (h - 0.4) / 0.6);
  return float4(color * mix(0.45, 1.0, clamp(toLine - 0.3, 0.0, 1.0)), 1);
}
)";

Ref<VLImage> draw(const Ref<VLKernel>& kernel) {
  return kernel->applyWithExtent({0, 0, kSide, kSide}, nullptr, {120, 16});
}

std::vector<float> pixels(const Ref<VLContext>& context, const Ref<VLImage>& image) {
  std::vector<float> all(size_t{4} * kSide * kSide);
  context->render(image, all.data(), 16 * kSide, {0, 0, kSide, kSide}, kVLFormatRGBAf, nullptr);
  return all;
}

int main(int argc, char** argv) {
  // The messages have the position of each error, in the log and in the array that is returned.
  const auto messages = make<BWArray>();
  VLKernel::kernelsWithString("kernel vec4 faulty(__sample s) {\n  return s * strength;\n}", messages);
  for (const auto& entry : *messages) {
    const BWDictionary& message = *as<BWDictionary>(entry);
    std::printf("Line %d of the faulty kernel: %s\n", message[kVLKernelMessageLineNumber]->intValue(),
                message[kVLKernelMessageDescription]->description().c_str());
  }

  Ref<BWError> error;
  const auto kernel = VLColorKernel::kernelWithString(kMap);
  const auto same = VLKernel::kernelsWithQuarnString(kSameMap, &error);
  if (!kernel || same.empty()) {
    std::fprintf(stderr, "%s\n", error->localizedDescription().c_str());
    return 1;
  }
  const auto context = VLContext::context();
  const auto one = pixels(context, draw(kernel)), other = pixels(context, draw(same[0]));
  float difference = 0;
  for (size_t i = 0; i < one.size(); ++i) difference = std::max(difference, std::fabs(one[i] - other[i]));
  std::printf("Its two languages differ by %g\n", difference);

  // Alone on the left; on the right between filters of the library.
  const auto night = draw(kernel)
                         ->imageByApplyingFilter("VLHueAdjust", {{"inputAngle", 2.4}})
                         ->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 0.5}})
                         ->imageByApplyingFilter("VLColorInvert")
                         ->imageByCroppingToRect({0, 0, kSide, kSide});
  std::vector<uint32_t> memory(size_t{kSide} * kSide);
  const auto destination = VLRenderDestination::withBitmapData(memory.data(), kSide, kSide, 4 * kSide, kVLFormatRGBA8);
  std::printf("With three filters it takes %d pass over the pixels\n",
              static_cast<int>(context->startTaskToRender(night, destination)->waitUntilCompleted()->passCount()));
  const auto both = night->imageByApplyingTransform(LXAffineTransformMakeTranslation(kSide, 0))
                        ->imageByCompositingOverImage(draw(kernel));
  const char* path = argc > 1 ? argv[1] : "own-kernel.png";
  if (!context->writePNGRepresentationOfImage(both, BWURL::fileURLWithPath(path), kVLFormatRGBX8,
                                              LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr, &error)) {
    std::fprintf(stderr, "%s\n", error->localizedDescription().c_str());
    return 1;
  }
  std::printf("%s\n", path);
}
