// Every filter over 4000 x 3000 pixels at the settings of its showcase, in a default context that keeps nothing from
// one render for the next, as "filter/<name>". The counters are the first render, which makes the programs, and how
// much memory the renders took at most. The depth effect also in each of its versions, as "portrait/version<n>".
#include <benchmark/benchmark.h>

#include <cmath>

#include "Velorin/VLContext.h"
#include "measuring.h"
#include "showcase/showcase.h"

namespace {

// The image's pixels in memory, as a decoded file has them.
Ref<VLImage> stored(const Ref<VLImage>& image) {
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  uint8_t* bytes = nullptr;
  const auto data = BWData::withLength(kWidth * kHeight * 4, &bytes);
  VLContext::context()->render(image, bytes, kWidth * 4, kWhole, kVLFormatRGBA8, sRGB);
  return VLImage::imageWithBitmapData(data, kWidth * 4, {kWidth, kHeight}, kVLFormatRGBX8, sRGB);
}

const showcase::Pictures& pictures() {
  static const auto& both = *new showcase::Pictures([] {
    const auto small = showcase::photo();
    const double scale = kWidth / small->extent().width;
    const auto large = small->imageByClampingToExtent()->imageByApplyingTransform(
        {scale, 0, 0, scale, 0, double(kHeight) - double(kWidth)});
    return showcase::Pictures{stored(large), stored(large->imageByApplyingTransform({-1, 0, 0, -1, kWidth, kHeight}))};
  }());
  return both;
}

void measure(benchmark::State& state, const std::string& name, const Ref<VLFilter>& filter) {
  const auto context = VLContext::contextWithOptions({{kVLContextCacheIntermediates, false}});
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  static std::vector<uint8_t> to(kWidth * kHeight * 4, 1);
  // With the recipe, since some filters look at their picture while they make it.
  const auto once = [&] {
    const auto image = filter->outputImage();
    const LXRect bounds = LXRectIntegral(LXRectIntersection(image->extent(), kWhole));
    if (!LXRectIsEmpty(bounds)) context->render(image, to.data(), kWidth * 4, bounds, kVLFormatRGBA8, sRGB);
  };
  if (!filter->outputImage()) return state.SkipWithError("no image");

  const PeakMemory memory;
  static std::map<std::string, double> first;  // the library calls this several times, to find the count of rounds
  first.emplace(name, secondsOf(once));
  for (auto _ : state) once();
  state.counters["first_ms"] = 1000 * first[name];
  state.counters["peak_MB"] = memory.megabytes();
}

void render(benchmark::State& state, const std::string& name) {
  measure(state, name, showcase::filter(showcase::linesOf(name)[0], pictures()));
}

// A person in the middle: 255 for her, and `behind` around.
Ref<VLImage> portraitMap(size_t width, size_t height, uint8_t behind) {
  uint8_t* bytes = nullptr;
  const auto data = BWData::withLength(width * height, &bytes);
  for (size_t y = 0; y < height; ++y)
    for (size_t x = 0; x < width; ++x)
      *bytes++ = std::hypot(double(x) / width - 0.5, (double(y) / height - 0.6) / 2) < 0.2 ? 255 : behind;
  return VLImage::imageWithBitmapData(data, width, {double(width), double(height)}, kVLFormatR8, Ref<LXColorSpace>());
}

void portrait(benchmark::State& state, int version) {
  measure(state, "portrait" + std::to_string(version),
          VLFilter::filterWithName("VLDepthBlurEffect",
                                   {{"inputImage", pictures().photo},
                                    {"inputDisparityImage", portraitMap(768, 576, 64)},
                                    {"inputMatteImage", portraitMap(kWidth / 2, kHeight / 2, 0)},
                                    {"inputLeftEyePositions", LXPoint{0.45, 0.65}},
                                    {"inputRightEyePositions", LXPoint{0.55, 0.65}},
                                    {"inputNosePositions", LXPoint{0.5, 0.58}},
                                    {"inputChinPositions", LXPoint{0.5, 0.45}},
                                    {"inputAuxDataMetadata", BWDictionary::of({{"Version", version}})}}));
}

}  // namespace

void registerFilters() {
  for (const std::string& name : showcase::allFilters())
    if (!showcase::linesOf(name)[0].family.empty())
      onAllCores(benchmark::RegisterBenchmark(("filter/" + name).c_str(), render, name));
  for (const int version : {1, 2, 3})
    onAllCores(benchmark::RegisterBenchmark(("portrait/version" + std::to_string(version)).c_str(), portrait, version));
}
