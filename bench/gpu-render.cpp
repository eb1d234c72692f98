// Whole renders of 4000 x 3000 pixels into a bitmap, on the device and on the software renderer, beside a copy of the
// same bytes on all cores.
#include <benchmark/benchmark.h>

#include "Work/ForEach.h"
#include "gpu/quarn-context.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/pixel-images.h"
#include "software/sw-context.h"
#include "support/renderings.h"
#include "values/vector.h"
#include "velorin-bench/kernels.vlkl.h"

namespace VL {
namespace {

constexpr int kWidth = 4000, kHeight = 3000;
constexpr LXRect kAll{0, 0, kWidth, kHeight};

// Without colour management, so that the times are those of the recipe rather than of conversions
// between colour spaces.
ContextOptions plain() {
  ContextOptions o;
  o.colorManaged = false;
  return o;
}
Ref<Context> gpu() {
  return make<QuarnContext>(VLQuarnCommandQueueCreate("bench", VLQuarnCopyDefaultDevice()), "bench", plain());
}
Ref<Context> software() { return make<SWContext>(plain()); }

// The recipe that adds nothing: its time is what a render costs by itself, to be subtracted from
// that of the others.
Ref<Image> same(Ref<Image> i) { return i; }
// Five images in a chain, each with the one before as its input. None of them moves pixels, so the
// chain shows what colour steps cost when they follow each other.
Ref<Image> colors(Ref<Image> i) {
  i = make<GammaImage>(i, 0.8);
  i = make<ColorKernelImage>(_bench_mix, ObjectArray{i, make<Vector>(1.1f, 0.1f, 0.9f, 0.f)}, kAll, nullptr);
  i = make<ColorKernelImage>(_bench_mix, ObjectArray{i, make<Vector>(0.9f, 0.2f, 1.1f, 0.f)}, kAll, nullptr);
  i = make<PremultiplyImage>(i, -1);
  return make<GammaImage>(i, 1.2);
}
// A turn by about ten degrees, as atan(0.17 / 0.98) is 9.8°, and a scale of 0.995. Results
// therefore fall between the pixels of the source, which a whole-pixel shift would avoid.
Ref<Image> turned(Ref<Image> i) { return make<AffineImage>(i, Affine(0.98, 0.17, -0.17, 0.98, 200, -100)); }
Ref<Image> turnedColors(Ref<Image> i) { return colors(turned(i)); }
Ref<Image> blurred(Ref<Image> i) {
  // Two passes, the first with its step across and the second with its step down. The second reads
  // the result of the first.
  for (const bool down : {false, true})
    i = make<GeneralKernelImage>(_bench_blur9,
                                 ObjectArray{i, down ? make<Vector>(0.f, 1.3f) : make<Vector>(1.3f, 0.f),
                                             make<Vector>(0.2f, 0.15f, 0.1f, 0.08f)},
                                 std::vector<LXRect>{kAll}, kAll,
                                 [](int32_t, const LXRect& r) { return LXRectInset(r, -7, -7); });
  return i;
}

// Takes functions instead of finished objects, so that context and image are made when the
// benchmark runs and not when it is registered.
void render(benchmark::State& state, Ref<Context> (*makeContext)(), Ref<Image> (*recipe)(Ref<Image>), PixelFormat f) {
  const Ref<Context> context = makeContext();
  const Ref<Image> image = recipe(imageOf(surfaceOf(kWidth, kHeight, f,
                                                    [](int x, int y) {
                                                      // Red and green are ramps that start again every 256
                                                      // pixels: x = 300 gives 44 / 255, about 0.17. Alpha
                                                      // is 1 everywhere.
                                                      return vec4{float(x % 256) / 255, float(y % 256) / 255, 0.5f, 1};
                                                    }),
                                          f));
  // Rounds the row up to a multiple of 64 bytes. At 4000 pixels of four bytes, the 16000 bytes are
  // one already; 4001 pixels would need 16004 and get 16064.
  const size_t row = (format_bytes_per_row(f, kWidth) + 63) / 64 * 64;
  const auto bitmap = make<Bitmap>(kWidth, kHeight, f, true, nullptr, row);
  const auto once = [&] {
    context->frameNumber++;
    const auto task = image_render_to_bitmap(context, image, kAll, nullptr, bitmap, nullptr);
    // Marks the benchmark as failed in the report. If the call ahead of the loop fails, the
    // library doesn't enter the loop at all.
    if (!task->error().empty()) state.SkipWithError(task->error().c_str());
  };
  once();  // compiles the program, and takes memory
  for (auto _ : state) once();
}
// Three benchmarks for each recipe; the software renderer runs only with 8 bits. Real time
// decides, because processor time doesn't contain what the device does.
#define RENDER(recipe)                                                                                           \
  BENCHMARK_CAPTURE(render, recipe##_8bit, gpu, recipe, kVLFormatRGBA8)->MeasureProcessCPUTime()->UseRealTime(); \
  BENCHMARK_CAPTURE(render, recipe##_half, gpu, recipe, kVLFormatRGBAh)->MeasureProcessCPUTime()->UseRealTime(); \
  BENCHMARK_CAPTURE(render, recipe##_8bit_software, software, recipe, kVLFormatRGBA8)                            \
      ->MeasureProcessCPUTime()                                                                                  \
      ->UseRealTime();
RENDER(same)
RENDER(colors)
RENDER(turned)
RENDER(turnedColors)
RENDER(blurred)

void copyOnAllCores(benchmark::State& state, size_t pixel) {
  const size_t row = kWidth * pixel;
  // Both vectors are written in full here, so their memory is already in place and the first round
  // doesn't pay for page faults.
  std::vector<uint8_t> from(row * kHeight, 1), to(from.size());
  // Copies 60 bands of 50 rows, 800,000 bytes each at four bytes per pixel. The height must be a
  // multiple of 50, or the last rows would be left out.
  for (auto _ : state)
    work::forEach(kHeight / 50, 8, [&](size_t i) { memcpy(&to[i * 50 * row], &from[i * 50 * row], 50 * row); });
}
BENCHMARK_CAPTURE(copyOnAllCores, 8bit, 4)->MeasureProcessCPUTime()->UseRealTime();
BENCHMARK_CAPTURE(copyOnAllCores, half, 8)->MeasureProcessCPUTime()->UseRealTime();

// A program that this process has not seen, to its pipeline.
void compile(benchmark::State& state) {
  const Ref<Context> context = gpu();
  // Grows with each gamma step and is never set back during a run, so no exponent occurs twice.
  double gamma = 1;
  const Ref<Image> from = imageOf(surfaceOf(8, 8, kVLFormatRGBA8, [](int, int) { return vec4{}; }), kVLFormatRGBA8);
  const auto bitmap = make<Bitmap>(8, 8, kVLFormatRGBA8, true, nullptr, 64);
  int depth = 0;
  for (auto _ : state) {
    Ref<Image> image = from;
    // The bits of depth, lowest first, choose the kernels: 1 for gamma, 0 for premultiply. Depth
    // 6, binary 110, gives premultiply, gamma, gamma. The highest bit is always 1, so two depths
    // never give the same sequence.
    for (int i = 0, d = ++depth; d; ++i, d /= 2)  // another order of kernels each time
      image = d & 1 ? Ref<Image>(make<GammaImage>(image, gamma += 0.01))
                    : Ref<Image>(make<PremultiplyImage>(image, i & 1 ? 1 : -1));
    image_render_to_bitmap(context, image, {0, 0, 8, 8}, nullptr, bitmap, nullptr);
  }
}
// A fixed number of rounds keeps depth between 1 and 20, and the chains between one and five
// kernels. Left to choose, the library could run many more rounds with longer chains.
BENCHMARK(compile)->Iterations(20);

}  // namespace
}  // namespace VL
