// Whole renders of 4000 x 3000 pixels through the public interface, each beside a copy of the same bytes.
#include <benchmark/benchmark.h>

#include <cstring>
#include <thread>

#include "Basework/Null.h"
#include "Velorin/VLContext.h"

namespace {

constexpr size_t kWidth = 4000, kHeight = 3000, kRow = kWidth * 4;
constexpr LXRect kWhole{0, 0, kWidth, kHeight};

Ref<VLImage> photo() {
  static const auto& image = *new Ref<VLImage>([] {
    uint8_t* bytes = nullptr;
    const auto data = BWData::withLength(kRow * kHeight, &bytes);
    for (size_t i = 0; i < kRow * kHeight; ++i)
      bytes[i] = i % 4 == 3 ? 255 : uint8_t(i / 4 % kWidth / 16 + i / kRow / 32);
    const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
    return VLImage::imageWithBitmapData(data, kRow, {kWidth, kHeight}, kVLFormatRGBX8, sRGB);
  }());
  return image;
}

// Exposure, contrast, a gamma, a mix of the channels and saturation: with the conversions from sRGB and back, one
// program.
Ref<VLImage> colorChain() {
  return photo()
      ->_imageByApplyingColorMatrixRed({1.2f, 0, 0}, {0, 1.2f, 0}, {0, 0, 1.2f}, {})
      ->_imageByApplyingGamma(0.9)
      ->_imageByApplyingColorMatrixRed({0.9f, 0.1f, 0}, {0.1f, 0.8f, 0.1f}, {0, 0.1f, 0.9f}, {0.01f, 0, 0})
      ->_imageByApplyingGamma(1.2)
      ->_imageByApplyingColorMatrixRed({1.1f, -0.05f, -0.05f}, {-0.05f, 1.1f, -0.05f}, {-0.05f, -0.05f, 1.1f}, {});
}
Ref<VLImage> turned() { return photo()->imageByApplyingTransform({0.98, 0.17, -0.17, 0.98, 200, -300}); }
Ref<VLImage> same() { return photo(); }
template <int sigma>
Ref<VLImage> blurred() {
  return photo()->imageByApplyingGaussianBlurWithSigma(sigma);
}
// Exposure, saturation, rotation, blur and blend.
Ref<VLImage> wholeChain() {
  return photo()
      ->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 0.5}})
      ->imageByApplyingFilter("VLColorControls", {{"inputSaturation", 1.2}})
      ->imageByApplyingTransform({0.98, 0.17, -0.17, 0.98, 200, -300})
      ->imageByApplyingGaussianBlurWithSigma(2)
      ->imageByApplyingFilter("VLSoftLightBlendMode", {{"inputBackgroundImage", photo()}});
}

void render(benchmark::State& state, Ref<VLImage> (*make)(), bool managed) {
  const auto sRGB = managed ? LXColorSpaceCreateWithName(kLXColorSpaceSRGB) : nullptr;
  const auto context =
      managed ? VLContext::context()
              : VLContext::contextWithOptions({{kVLContextWorkingColorSpace, Ref<BWObject>(BWNull::null())}});
  const auto image = make();
  std::vector<uint8_t> to(kRow * kHeight);
  for (auto _ : state) context->render(image, to.data(), kRow, kWhole, kVLFormatRGBA8, sRGB);
}
void copy(benchmark::State& state) {
  const std::vector<uint8_t> from(kRow * kHeight, 1);
  std::vector<uint8_t> to(from.size());
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), from.size());
    benchmark::DoNotOptimize(to.data());
    benchmark::ClobberMemory();
  }
}

#define PICTURE(name, ...) \
  BENCHMARK_CAPTURE(render, name, __VA_ARGS__)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond)
BENCHMARK(copy)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
PICTURE(blur_2, blurred<2>, true);
PICTURE(blur_10, blurred<10>, true);
PICTURE(blur_50, blurred<50>, true);
PICTURE(whole_chain, wholeChain, true);
PICTURE(five_color_operations, colorChain, true);
PICTURE(affine, turned, true);
PICTURE(affine_without_color_management, turned, false);
PICTURE(same_pixels, same, true);

}  // namespace
