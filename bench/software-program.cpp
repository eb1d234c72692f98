// One thread of the software renderer: programs by rows and pixel by pixel, beside a copy of the same bytes. The
// counter tells nanoseconds a pixel.
#include "support/software-program.h"

#include <benchmark/benchmark.h>

#include "bench/kernels.vlkl.h"
#include "graph/nodes/node-kernels.vlkl.h"

namespace VL {
namespace {

constexpr int kWidth = 2048, kHeight = 256;

// Each add() takes the result of the one before as its first input, and finish() gets the last.
// The colors are made linear before the two matrices and encoded again after them.
void colorChain(Program& p, const Pixels& from) {
  Input c = p.add(builtin::read_pixel(), {p.texture(from), p.transform(kSame), kPlace});
  c = p.add(_vl_srgb_to_lin.software(), {c, kPlace});
  c = p.add(_vl_colormatrix.software(),
            {c, p.slot(vec4{0.9f, 0.1f, 0, 0}), p.slot(vec4{0, 1, 0.1f, 0}), p.slot(vec4{0, 0.2f, 0.7f, 0}),
             p.slot(vec4{0, 0, 0, 1}), p.slot(vec4{0.01f, 0, 0, 0}), kPlace});
  c = p.add(_vl_colormatrixdiag.software(), {c, p.slot(vec3{1.4f, 1.4f, 1.4f}), kPlace});
  p.finish(p.add(_vl_lin_to_srgb.software(), {c, kPlace}));
}
void affine(Program& p, const Pixels& from) {
  // The first entries turn by about ten degrees, so that reading goes across the rows of the
  // source.
  const mat3 turned{0.98f, 0.17f, -3, -0.17f, 0.98f, 60, 0, 0, 1, 0};
  p.finish(p.add(builtin::read_pixel(), {p.texture(from), p.transform(turned), kPlace}));
}
void half(Program& p, const Pixels& from) {
  // Doubled coordinates step over two source pixels for each one made.
  const mat3 twice{2, 0, 0, 0, 2, 0, 0, 0, 1, 1};
  p.finish(p.add(builtin::read_pixel(), {p.texture(from), p.transform(twice), kPlace}));
}
void copy(Program& p, const Pixels& from) {
  p.finish(p.add(builtin::read_pixel(), {p.texture(from), p.transform(kSame), kPlace}));
}
// The direction is a template parameter so that both variants have the plain signature that run()
// takes as a function pointer.
template <bool Down>
void nineTaps(Program& p, const Pixels& from) {
  p.finish(p.add(_bench_blur9.software(), {p.sampler(from, kSame), p.slot(Down ? vec2{0, 1.3f} : vec2{1.3f, 0}),
                                           p.slot(vec4{0.2f, 0.15f, 0.1f, 0.08f}), kPlace}));
}

// Seconds for a gigapixel, which are nanoseconds for a pixel.
void countPixels(benchmark::State& state) {
  // The library multiplies by the iterations, divides by the time and inverts the result. One
  // iteration is 2048 * 256 pixels, or 0.000524 gigapixels. If it takes 1 ms, the counter shows
  // 0.001 / 0.000524 = 1.9.
  state.counters["gigapixel"] = benchmark::Counter(
      1e-9 * kWidth * kHeight, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

// The program is built once, outside the timing. Each iteration draws the picture in 32 strips of
// 8 rows, so kHeight must remain a multiple of 8, or the last strip would reach past the picture.
void run(benchmark::State& state, void (*build)(Program&, const Pixels&), PixelFormat format, bool byRows) {
  Pixels from(format, kWidth, kHeight), to(format, kWidth, kHeight);
  from.fill(1);
  Program program;
  build(program, from);
  for (auto _ : state)
    for (int y = 0; y < kHeight; y += 8) program.run({0, y, kWidth, 8}, to, byRows);
  countPixels(state);
}
// Registers each program twice, by rows and pixel by pixel, so that the two can be compared.
#define PROGRAM(name, build, format)                 \
  BENCHMARK_CAPTURE(run, name, build, format, true); \
  BENCHMARK_CAPTURE(run, name##_by_pixels, build, format, false);
PROGRAM(copy_8bit, copy, kVLFormatRGBA8)
PROGRAM(copy_half, copy, kVLFormatRGBAh)
PROGRAM(four_color_kernels_8bit, colorChain, kVLFormatRGBA8)
PROGRAM(four_color_kernels_half, colorChain, kVLFormatRGBAh)
PROGRAM(affine_8bit, affine, kVLFormatRGBA8)
PROGRAM(affine_half, affine, kVLFormatRGBAh)
PROGRAM(half_size_8bit, half, kVLFormatRGBA8)
PROGRAM(half_size_half, half, kVLFormatRGBAh)
PROGRAM(nine_taps_across_half, nineTaps<false>, kVLFormatRGBAh)
PROGRAM(nine_taps_down_half, nineTaps<true>, kVLFormatRGBAh)

void copyBytes(benchmark::State& state) {
  // Four bytes a pixel, as in the 8-bit programs, so that their counters compare directly.
  std::vector<uint8_t> from(kWidth * kHeight * 4), to(from.size());
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), from.size());
    // Nobody reads the copy. This and the next line keep the compiler from dropping it.
    benchmark::DoNotOptimize(to.data());
    benchmark::ClobberMemory();
  }
  countPixels(state);
}
BENCHMARK(copyBytes);

}  // namespace
}  // namespace VL
