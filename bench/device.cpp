// The kernel bank alone on pictures of 4000 × 3000 pixels, and the compiler's front end. Times are the device's own;
// the processor time is that of all threads together.
#include <benchmark/benchmark.h>

#include "Quarn/Quarn.h"

namespace {

constexpr uint64_t kWidth = 4000, kHeight = 3000;
const Ref<QRNDevice>& device() { return QRNCreateSystemDefaultDevice(); }

// Uploads the picture row by row, so that the host holds a single row of 4000 pixels instead of
// the whole picture.
Ref<QRNTexture> picture(uint32_t format) {
  QRNTextureDescriptor d;
  d.pixelFormat = format, d.width = kWidth, d.height = kHeight, d.usage = 3;
  auto t = device()->newTextureWithDescriptor(d);
  const uint64_t row = kWidth * QRNPixelFormatGetInfoForDevice(nullptr, format).bytesPerPixel;
  std::vector<uint8_t> bytes(row);
  for (uint64_t y = 0; y < kHeight; y++) {
    for (uint64_t i = 0; i < row; i++) bytes[i] = static_cast<uint8_t>((i * 7 + y * 3) & 0x3b);
    t->replaceRegion({{0, y, 0}, {kWidth, 1, 1}}, bytes.data(), row);
  }
  return t;
}

// Commands encoded by f, over and over.
template <class F>
void repeat(benchmark::State& state, F encode) {
  // The queue is made once, outside the rounds, while each round needs a command buffer of its
  // own, as one can be committed only once.
  auto queue = device()->newCommandQueue();
  for (auto _ : state) {
    auto commands = queue->commandBuffer();
    encode(commands);
    commands->commit();
    // The device's times are known only after the work has completed, so the wait must come before
    // they are read.
    commands->waitUntilCompleted();
    // Counts only with UseManualTime, which the registrations below set. The value is in seconds
    // and leaves out encoding and waiting.
    state.SetIterationTime(commands->GPUEndTime() - commands->GPUStartTime());
  }
}

// Make is a template parameter since each kernel has its own type. Textures and kernel are made
// before the rounds, so their cost stays out of the device's time.
template <class Make>
void bank(benchmark::State& state, Make make) {
  auto from = picture(QRNPixelFormatRGBA8Unorm), to = picture(QRNPixelFormatRGBA8Unorm);
  auto kernel = make();
  kernel->setEdgeMode(QKBImageEdgeModeClamp);
  repeat(state, [&](const Ref<QRNCommandBuffer>& commands) { kernel->encodeToCommandBuffer(commands, from, to); });
}

// The kernel's factory is variadic because the preprocessor splits arguments at commas within
// braces, as in the list of weights for convolution_3x3. __VA_ARGS__ joins the pieces again.
#define TIMED(function, name, ...)               \
  BENCHMARK_CAPTURE(function, name, __VA_ARGS__) \
      ->UseManualTime()                          \
      ->MeasureProcessCPUTime()                  \
      ->Unit(benchmark::kMillisecond)
TIMED(bank, blur_2, [] { return QKBImageGaussianBlur::withDevice(device(), 2); });
TIMED(bank, blur_10, [] { return QKBImageGaussianBlur::withDevice(device(), 10); });
TIMED(bank, blur_50, [] { return QKBImageGaussianBlur::withDevice(device(), 50); });
TIMED(bank, convolution_3x3, [] {
  // A horizontal Sobel operator with 1 added in the centre. The weights sum to 1, so even areas
  // keep their value while vertical edges stand out.
  const float w[9] = {-1, 0, 1, -2, 1, 2, -1, 0, 1};
  return QKBImageConvolution::withDevice(device(), 3, 3, w);
});
TIMED(bank, box_21, [] { return QKBImageBox::withDevice(device(), 21, 21); });
TIMED(bank, median_3, [] { return QKBImageMedian::withDevice(device(), 3); });
TIMED(bank, threshold, [] { return QKBImageThresholdBinary::withDevice(device(), 0.5f, 1); });
TIMED(bank, mean, [] { return QKBImageStatisticsMean::withDevice(device()); });

void histogram(benchmark::State& state) {
  auto from = picture(QRNPixelFormatRGBA8Unorm);
  auto h = QKBImageHistogram::withDevice(device(), {});
  // The kernel tells how large its result is for this source format, so the buffer can be made
  // only after the kernel and the picture.
  auto counts = device()->newBufferWithLength(h->histogramSizeForSourceFormat(from->pixelFormat()));
  repeat(state, [&](const Ref<QRNCommandBuffer>& commands) { h->encodeToCommandBuffer(commands, from, counts, 0); });
}
BENCHMARK(histogram)->UseManualTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

// The factor in the source goes 0.0, 1.0, 2.0 and so on, so no two rounds of one run compile the
// same text and a cache of sources couldn't answer for the compiler.
void compileSource(benchmark::State& state) {
  for (int i = 0; auto _ : state)
    benchmark::DoNotOptimize(device()->newLibraryWithSource(
        "extern \"C\" [[stitchable]] float4 f(float4 c) { return c * " + std::to_string(i++) + ".0; }", {}));
}
// Without UseManualTime, as this work has no command buffer to take a time from; the library's own
// clock counts.
BENCHMARK(compileSource)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
