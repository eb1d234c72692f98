// Every filter over 4000 x 3000 pixels at the settings of its showcase, in a default context that keeps nothing from
// one render for the next, as "filter/<name>". The counters are the first render, which makes the programs, and how
// much memory the renders took at most.
#include <benchmark/benchmark.h>

#include <fstream>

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

double megabytesOf(const std::string& field) {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);)
    if (line.starts_with(field)) return std::stod(line.substr(field.size())) / 1024;
  return 0;
}

void render(benchmark::State& state, const std::string& name) {
  const auto filter = showcase::filter(showcase::linesOf(name)[0], pictures());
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

  std::ofstream("/proc/self/clear_refs") << "5";  // the peak starts anew
  const double before = megabytesOf("VmRSS:");
  static std::map<std::string, double> first;  // the library calls this several times, to find the count of rounds
  first.emplace(name, secondsOf(once));
  for (auto _ : state) once();
  state.counters["first_ms"] = 1000 * first[name];
  state.counters["peak_MB"] = megabytesOf("VmHWM:") - before;
}

}  // namespace

void registerFilters() {
  for (const std::string& name : showcase::allFilters())
    if (!showcase::linesOf(name)[0].family.empty())
      onAllCores(benchmark::RegisterBenchmark(("filter/" + name).c_str(), render, name));
}
