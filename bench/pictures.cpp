// Whole renders of 4000 x 3000 pixels through the public interface, in a context as clients get it: each kind of work
// in each way of rendering, as "work/way". Each render is of another picture, for which nothing is kept. The counter
// "copies" is the time in copies of one picture's bytes on all cores, measured in the same run.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "Basework/Null.h"
#include "Velorin/VLColorKernel.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLVector.h"
#include "Velorin/VLWarpKernel.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"
#include "measuring.h"
#include "support/software-context.h"

namespace {

using Image = Ref<VLImage>;

// The work.

Image colorChain(const Image& photo) {
  // Builds a chain of five filters. Nothing is drawn before render() passes the resulting image to
  // a context, so the whole chain can be worked on as one.
  return photo->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 0.5}})
      ->imageByApplyingFilter("VLColorControls", {{"inputContrast", 1.1}})
      ->imageByApplyingFilter("VLColorControls", {{"inputSaturation", 1.2}})
      ->imageByApplyingFilter("VLHueAdjust", {{"inputAngle", 0.2}})
      ->imageByApplyingFilter("VLGammaAdjust", {{"inputPower", 0.8}});
}
// A turn by about 2.9 degrees, as 0.05 / 0.9988 is its tangent. With the fractional offsets,
// places fall between the source's pixels, so reading them needs interpolation.
Image turned(const Image& photo) { return photo->imageByApplyingTransform({0.9988, 0.05, -0.05, 0.9988, 60.3, -90.7}); }
Image blurred(const Image& photo, double sigma) { return photo->imageByApplyingGaussianBlurWithSigma(sigma); }
Image softLight(const Image& over, const Image& under) {
  return over->imageByApplyingFilter("VLSoftLightBlendMode", {{"inputBackgroundImage", under}});
}
Image sharpened(const Image& photo) {
  // The weights sum to 5 - 4 = 1, so even areas keep their value and only differences between
  // neighbours grow.
  const auto weights = VLVector::vectorWithString("[0 -1 0 -1 5 -1 0 -1 0]");
  return photo->imageByApplyingFilter("VLConvolution3X3", {{"inputWeights", weights}})
      ->imageByApplyingFilter("VLUnsharpMask", {{"inputRadius", 2}});
}

// Kernels of a client, one for each kind of code that filters are made of.
Image twirled(const Image& photo) {
  // Being static, the kernel is made at the first call and serves all later ones. The angle falls
  // from 3 radians at the center to 0 at the radius: 700 pixels from the center with a radius of
  // 1400, t is 0.5 and the angle 0.75. Beyond the radius t stays 0 and each pixel maps to itself.
  static const auto kernel = VLWarpKernel::kernelWithString(R"(
    kernel vec2 twirl(vec2 center, float radius) {
      vec2 p = destCoord() - center;
      float t = max(1.0 - length(p) / radius, 0.0), angle = 3.0 * t * t;
      return center + vec2(p.x * cos(angle) - p.y * sin(angle), p.x * sin(angle) + p.y * cos(angle));
    })");
  // The callback tells which part of the photo a part of the result needs. A turned pixel may come
  // from the far side of the circle, so it asks for the whole. The circle lies inside the picture:
  // its radius of 1400 is less than the 1500 from the center to the nearest edge.
  return kernel->applyWithExtent(kWhole, [](int, LXRect) { return kWhole; }, photo,
                                 {VLVector::vectorWithString("[2000 1500]"), 1400});
}
Image smeared(const Image& photo) {
  static const auto kernel = VLKernel::kernelWithString(R"(
    kernel vec4 smear(sampler image, float taps) {
      vec4 sum = vec4(0.0);
      for (float i = 0.0; i < taps; i += 1.0)
        sum += sample(image, samplerTransform(image, destCoord() + vec2(0.9, 0.4) * i));
      return sum / taps;
    })");
  // The ninth tap has i = 8 and lies 7.2 pixels across and 3.2 along the other axis. Growing the
  // rectangle by 9 covers that and the neighbour that interpolation reads. More taps would need a
  // larger margin here.
  return kernel->applyWithExtent(kWhole, [](int, LXRect r) { return LXRectInset(r, -9, -9); }, {photo, 9});
}
Image iterated(const Image& photo) {
  // Pixels leave the loop after different numbers of steps, which is what this kernel measures.
  // Over the picture, c runs from about -2.2 to 1.13 across and from -1.25 to 1.25 in the other
  // direction. Where z stays small for all 32 steps, the photo's color is returned as it is.
  static const auto kernel = VLColorKernel::kernelWithString(R"(
    kernel vec4 escape(__sample s) {
      vec2 c = destCoord() / 1200.0 - vec2(2.2, 1.25), z = c;
      for (float i = 0.0; i < 32.0; i += 1.0) {
        if (dot(z, z) > 4.0) return vec4(s.rgb * (i / 32.0), s.a);
        z = vec2(z.x * z.x - z.y * z.y, 2.0 * z.x * z.y) + c;
      }
      return s;
    })");
  // No callback for the needed region here: a color kernel gets the sample at the place of the
  // pixel it makes.
  return kernel->applyWithExtent(kWhole, {photo});
}

struct Pictures {
  Image photo, overlay;  // the one opaque, the other of all opacities
};
// The recipe is a plain function pointer, so the lambdas below can't capture anything. The bounds
// are the rectangle that render() draws and sizes its buffer by. Work whose result isn't as large
// as the photo must state them: scaling by 0.7 gives 4000 * 0.7 = 2800 by 3000 * 0.7 = 2100.
const struct Work {
  const char* name;
  Image (*recipe)(const Pictures&);
  LXRect bounds = kWhole;
} kWork[] = {
    {"same_pixels", [](auto& p) { return p.photo; }},
    {"color_chain", [](auto& p) { return colorChain(p.photo); }},
    {"affine", [](auto& p) { return turned(p.photo); }},
    {"affine_and_color_chain", [](auto& p) { return colorChain(turned(p.photo)); }},
    {"blur_2", [](auto& p) { return blurred(p.photo, 2); }},
    {"blur_10", [](auto& p) { return blurred(p.photo, 10); }},
    {"blur_50", [](auto& p) { return blurred(p.photo, 50); }},
    {"source_over", [](auto& p) { return p.overlay->imageByCompositingOverImage(p.photo); }},
    {"soft_light", [](auto& p) { return softLight(p.overlay, p.photo); }},
    {"convolution_and_unsharp_mask", [](auto& p) { return sharpened(p.photo); }},
    {"mean",
     [](auto& p) {
       // The result is a single pixel, but it depends on all 12 million of the photo.
       return p.photo->imageByApplyingFilter("VLAreaAverage", {{"inputExtent", VLVector::vectorWithLXRect(kWhole)}});
     },
     {0, 0, 1, 1}},
    {"histogram",
     [](auto& p) {
       // The result is one row with a pixel for each of the 256 counts, hence the bounds of 256 x
       // 1 below.
       return p.photo->imageByApplyingFilter(
           "VLAreaHistogram", {{"inputExtent", VLVector::vectorWithLXRect(kWhole)}, {"inputCount", 256}});
     },
     {0, 0, 256, 1}},
    {"box_blur_21", [](auto& p) { return p.photo->imageByApplyingFilter("VLBoxBlur", {{"inputRadius", 21}}); }},
    {"whole_chain", [](auto& p) { return softLight(blurred(turned(colorChain(p.photo)), 2), p.overlay); }},
    {"lanczos_to_70_percent",
     [](auto& p) { return p.photo->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", 0.7}}); },
     {0, 0, 2800, 2100}},
    {"warp_with_angles", [](auto& p) { return twirled(p.photo); }},
    {"loop_of_nine_taps", [](auto& p) { return smeared(p.photo); }},
    {"loop_with_exits", [](auto& p) { return iterated(p.photo); }},
};

// The ways.

enum class Backend { Usual, Software, OpenCL, OpenGL };

// Refer to these by reference, not by copy: newPictures() and secondsOfCopy() find their stored
// entry from the element's address within kWays. The order matters too, because program() takes
// the managed way by its index 2.
const struct Way {
  const char* name;
  // The format is that of the result and of the overlay, which needs alpha. The opaque photo has
  // its own, so that it can do without alpha.
  VLFormat format, photoFormat;
  // Must fit both formats, since rows and buffers are sized by it. With 8, pixels() writes half
  // floats, otherwise bytes.
  size_t bytesPerPixel;
  bool managed;
  Backend backend = Backend::Usual;
  VLFormat workingFormat = kVLFormatRGBAh;
} kWays[] = {
    {"stored", kVLFormatRGBA8, kVLFormatRGBA8, 4, false},  // on the values as they are, as other libraries work
    {"bytes", kVLFormatRGBA8, kVLFormatRGBA8, 4, false, Backend::Usual,
     kVLFormatRGBA8},                                      // and with 8 bits between the steps
    {"managed", kVLFormatRGBA8, kVLFormatRGBX8, 4, true},  // the default: in linear light, from sRGB and back
    {"half", kVLFormatRGBAh, kVLFormatRGBAh, 8, false},
    {"software", kVLFormatRGBA8, kVLFormatRGBA8, 4, false, Backend::Software},
    {"opencl", kVLFormatRGBA8, kVLFormatRGBA8, 4, false, Backend::OpenCL},
    {"opengl", kVLFormatRGBA8, kVLFormatRGBA8, 4, false, Backend::OpenGL},
};

// Used for the source pictures and for the destination alike, so that both ends agree. Null leaves
// the values untagged.
Ref<LXColorSpace> spaceOf(const Way& way) {
  return way.managed ? LXColorSpaceCreateWithName(kLXColorSpaceSRGB) : nullptr;
}

Ref<VLContext> contextFor(const Way& way) {
  const auto options = BWDictionary::of({{kVLContextWorkingFormat, way.workingFormat}});
  // The null object says that there shall be no working space. Leaving the key out would choose
  // the default instead.
  if (!way.managed) options->set(kVLContextWorkingColorSpace, Ref<BWObject>(BWNull::null()));
  if (way.backend == Backend::OpenCL) options->set(kVLContextUseSoftwareRenderer, true);
  if (way.backend == Backend::OpenGL) options->set(kVLContextUseQuarnRenderer, false);
  // The options are only a request. For OpenCL and OpenGL, render() asks the context what it
  // really uses.
  return softwareOrDefault(way.backend == Backend::Software, options);
}

// Ramps and a little noise.
struct Stored {
  Ref<BWData> data;
  size_t width, height;
};
// Writes four channels a pixel, row after row without padding. The start value is fixed, so each
// run measures the same pixels.
Stored pixels(const Way& way, bool opaque, size_t width = kWidth, size_t height = kHeight) {
  uint8_t* bytes = nullptr;
  const auto data = BWData::withLength(width * height * way.bytesPerPixel, &bytes);
  _Float16 halves[256];
  // A table of the 256 levels as half floats from 0 to 1, so that the loop below needn't convert
  // each channel.
  for (int i = 0; i < 256; ++i) halves[i] = static_cast<_Float16>(static_cast<float>(i) / 255);
  uint32_t random = 1;
  for (size_t y = 0; y < height; ++y)
    for (size_t x = 0; x < width; ++x) {
      // A linear congruential generator. The unsigned product wraps around at 32 bits, as it is
      // meant to.
      random = random * 1664525 + 1013904223;
      // The top three bits give noise from 0 to 7; the low bits of such a generator repeat after
      // short periods. The overlay's alpha rises by one every 8 pixels along x + y and starts
      // again at 0 after 2048.
      const size_t noise = random >> 29, alpha = opaque ? 255 : (x + y) / 8 % 256;
      // Each ramp spans about the full range once: the last column gives 3999 / 16 = 249, and
      // noise of 7 makes that 256, which wraps to 0. The fourth value, 255, becomes the alpha.
      for (const size_t v : {(x / 16 + noise) % 256, (y / 12 + noise) % 256, (x + y) / 28 % 256, size_t{255}}) {
        // Colors are stored multiplied by alpha: with alpha 51, a value of 200 becomes 200 * 51 /
        // 255 = 40, and the fourth value becomes 51 itself.
        const size_t level = v * alpha / 255;
        if (way.bytesPerPixel == 8)
          std::memcpy(bytes, &halves[level], 2);
        else
          *bytes = static_cast<uint8_t>(level);
        bytes += way.bytesPerPixel / 4;
      }
    }
  return {data, width, height};
}
// Another one each time, though the pixels are the same.
Image picture(const Way& way, const Stored& p, bool opaque) {
  return VLImage::imageWithBitmapData(p.data, p.width * way.bytesPerPixel, {double(p.width), double(p.height)},
                                      opaque ? way.photoFormat : way.format, spaceOf(way));
}
Pictures newPictures(const Way& way) {
  // Kept until the process ends, with a photo and an overlay for each way that has been used.
  // Filling them takes far longer than wrapping them in new images.
  static auto* const all = new std::array<Stored, 2>[std::size(kWays)];
  auto& [photo, overlay] = all[&way - kWays];
  // Both are filled together, so looking at the photo is enough to know about the overlay.
  if (!photo.data) photo = pixels(way, true), overlay = pixels(way, false);
  return {picture(way, photo, true), picture(way, overlay, false)};
}

// The measurements.

struct Copy {
  // Writing both buffers here brings their pages into memory before anything is timed.
  explicit Copy(const Way& way) : from(kWidth * kHeight * way.bytesPerPixel, 1), to(from) {}
  void operator()() {
    // Any remainder of this division would not be copied. There is none: 48,000,000 / 100 and
    // 96,000,000 / 100 are whole.
    const size_t parts = 100, part = from.size() / parts;
    work::forEach(parts, work::processorCount(), [&](size_t i) { std::memcpy(&to[i * part], &from[i * part], part); });
  }
  std::vector<uint8_t> from, to;
};
// Measures once for each way and keeps the median. The static array starts with zeros, and 0 means
// not measured yet.
double secondsOfCopy(const Way& way) {
  static double all[std::size(kWays)];
  double& median = all[&way - kWays];
  if (median > 0) return median;
  Copy copy(way);
  std::vector<double> times(200);
  for (size_t i = 0; i < times.size(); ++i) copy();  // until threads and caches are warm
  // secondsOf() takes its function by value. Without std::ref each call would duplicate both
  // buffers.
  for (double& t : times) t = secondsOf(std::ref(copy));
  std::ranges::sort(times);
  return median = times[times.size() / 2];
}
void copy(benchmark::State& state, const Way& way) {
  Copy copy(way);
  for (auto _ : state) copy();
}

void render(benchmark::State& state, const Work& work, const Way& way) {
  const auto context = contextFor(way);
  // Without this check a context that fell back to another backend would be measured under the
  // wrong name.
  if (way.backend == Backend::OpenCL && !context->isOpenCLBased()) return state.SkipWithError("no OpenCL driver");
  if (way.backend == Backend::OpenGL && !context->isOpenGLBased()) return state.SkipWithError("no OpenGL driver");
  const auto space = spaceOf(way);
  // Tries the recipe before timing, which also fills the stored pixels of this way.
  if (!work.recipe(newPictures(way))) return state.SkipWithError("no image");
  const size_t row = static_cast<size_t>(work.bounds.width) * way.bytesPerPixel;
  std::vector<uint8_t> to(row * static_cast<size_t>(work.bounds.height));
  const auto once = [&] {
    // The recipe runs again for each render, so building the image is part of the measured time.
    context->render(work.recipe(newPictures(way)), to.data(), ptrdiff_t(row), work.bounds, way.format, space);
  };
  for (int i = 0; i < 8; ++i) once();  // makes the programs, and the surfaces that later renders use again
  double seconds = 0;
  for (auto _ : state) seconds += secondsOf(once);
  // kAvgIterations divides by the number of iterations. If 10 renders take 0.5 s together and a
  // copy takes 0.005 s, the counter is 0.5 / 0.005 / 10 = 10 copies. The copy is measured here,
  // after the timed loop.
  state.counters["copies"] = benchmark::Counter(seconds / secondsOfCopy(way), benchmark::Counter::kAvgIterations);
}

// From a recipe to its first pixels: a transform and five filters, between the conversions from sRGB and back. Each
// number gives other filters, and so another program.
void program(benchmark::State& state, bool cached) {
  const std::pair<const char*, const char*> filters[] = {{"VLGammaAdjust", "inputPower"},
                                                         {"VLSepiaTone", "inputIntensity"},
                                                         {"VLVibrance", "inputAmount"},
                                                         {"VLColorControls", "inputContrast"}};
  const Way& way = kWays[2];
  const auto context = contextFor(way);
  // With just 64 pixels, drawing costs little, and the time is mostly that of getting the program.
  const Image photo = picture(way, pixels(way, true, 8, 8), true);
  const auto once = [&](size_t number) {
    Image image = photo->imageByApplyingTransform({0.9, 0.1, -0.1, 0.9, 0, 0});
    for (size_t i = 0, kind = 0; i < 5; ++i, number /= 3) {
      // The number's digits in base 3 choose the steps. A step is 1 to 3 among four filters, so it
      // can't end where it began. The number 5 has the digits 2, 1, 0, 0, 0 and gives the kinds 3,
      // 1, 2, 3, 0. Five digits tell 3^5 = 243 numbers apart.
      kind = (kind + 1 + number % 3) % std::size(filters);  // never the same twice, which might become one
      image = image->imageByApplyingFilter(filters[kind].first, {{filters[kind].second, 0.7}});
    }
    uint8_t to[8 * 8 * 4];
    context->render(image, to, 8 * 4, {0, 0, 8, 8}, way.format, spaceOf(way));
  };
  // Static, so that a further run in this process goes on with new numbers instead of meeting
  // programs already made.
  static size_t made = 0;
  // Draws number 0 before the timing starts. The cached variant then repeats it, while the other
  // begins with 1.
  once(0);
  for (auto _ : state) once(cached ? 0 : ++made);
}

// Nothing reads this value; its initialization registers the benchmarks before main() runs them.
// It must stay below kWork and kWays, which are initialized in the order of their definition. The
// lambdas keep references to elements of these arrays, which outlive them.
[[maybe_unused]] const bool registered = [] {
  const auto name = [](const std::string& work, const Way& way) { return work + "/" + way.name; };
  for (const Way& way : kWays) {
    onAllCores(benchmark::RegisterBenchmark(name("copy", way).c_str(), [&](auto& s) { copy(s, way); }));
    for (const Work& work : kWork)
      onAllCores(benchmark::RegisterBenchmark(name(work.name, way).c_str(), [&](auto& s) { render(s, work, way); }));
  }
  // The count is fixed because the library would otherwise choose one by time, which could exceed
  // the 242 numbers that differ from 0 and from each other.
  onAllCores(benchmark::RegisterBenchmark("program/new", program, false))->Iterations(40);
  onAllCores(benchmark::RegisterBenchmark("program/cached", program, true));
  return true;
}();

}  // namespace
