// The software device on pictures of 4000 × 3000 pixels, beside a copy of the same bytes by as many threads; and how
// long programs take to make. Times are the
// device's own; the processor time is that of all threads together.
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstring>

#include "Basework/Error.h"
#include "Quarn/Quarn.h"
#include "Work/ForEach.h"

namespace {

constexpr uint64_t kWidth = 4000, kHeight = 3000;
const Ref<QRNDevice>& device() { return QRNCreateSystemDefaultDevice(); }

constexpr const char* kSource = R"(
using namespace quarn;
extern "C" {
[[stitchable]] float2 place(uint2 gid) { return float2(gid) + 0.5; }
[[stitchable]] float4 read(texture2d<float> t, sampler s, float2 p, constant float3x3& m) { return t.sample(s, (float3(p, 1) * m).xy); }
[[stitchable]] void write(texture2d<float, access::write> t, float4 c, uint2 gid) { t.write(c, gid); }
[[stitchable]] float4 exposure(float4 s, constant float& e) { s.rgb *= e; return s; }
[[stitchable]] float4 matrix_(float4 s, constant float3x3& m) { return float4(m * s.rgb, s.a); }
[[stitchable]] float4 saturation(float4 s, constant float& k) {
  return float4(mix(float3(dot(s.rgb, float3(0.2126, 0.7152, 0.0722))), s.rgb, k), s.a);
}
[[stitchable]] float4 contrast(float4 s, constant float& k) { return float4((s.rgb - 0.5) * k + 0.5, s.a); }
[[stitchable]] float4 clamped(float4 s) { return clamp(s, 0.0, 1.0); }
[[stitchable]] float4 gamma(float4 s, constant float& k) { return float4(powr(max(s.rgb, 0.0), k), s.a); }
})";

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
  auto queue = device()->newCommandQueue();
  for (auto _ : state) {
    auto commands = queue->commandBuffer();
    encode(commands);
    commands->commit();
    commands->waitUntilCompleted();
    state.SetIterationTime(commands->GPUEndTime() - commands->GPUStartTime());
  }
}

void copy(benchmark::State& state, uint32_t format) {
  auto from = picture(format), to = picture(format);
  const uint64_t row = kWidth * QRNPixelFormatGetInfoForDevice(nullptr, format).bytesPerPixel, size = row * kHeight;
  std::vector<uint8_t> a(size, 1), b(size, 2);
  repeat(state, [&](const Ref<QRNCommandBuffer>& commands) {
    commands->addHostCommand([&] {
      work::forEach(kHeight / 8, 8, [&](size_t i) { std::memcpy(&b[i * 8 * row], &a[i * 8 * row], 8 * row); });
    });
  });
}

using Node = QRNFunctionStitchingNode;
QRNStitchedLibraryDescriptor chain(const Ref<QRNLibrary>& functions, const std::vector<const char*>& kernels,
                                   int variant = 0) {
  QRNStitchedLibraryDescriptor d;
  Node::Nodes nodes;
  const auto call = [&](const char* name, Node::Nodes arguments) {
    d.functions.push_back(functions->newFunctionWithName(name));
    nodes.push_back(Node::function(name, std::move(arguments)));
    return nodes.back();
  };
  const auto value = [&](uint64_t offset) { return Node::bufferAddress(0, offset, true); };
  auto place = call("place", {Node::threadPositionInGrid()});
  auto colour = call("read", {Node::texture(1), Node::sampler(0), place, value(0)});
  for (auto* name : kernels) {
    const std::string_view n = name;
    if (n == "clamped")
      colour = call(name, {colour});
    else
      colour = call(name, {colour, value(n == "matrix_" ? 48 : 96 + 4 * static_cast<uint64_t>(variant))});
  }
  call("write", {Node::texture(0), colour, Node::threadPositionInGrid()});
  d.functionGraphs.push_back({"program", nodes});
  return d;
}
const std::vector<const char*> kFive = {"exposure", "matrix_", "saturation", "contrast", "clamped"};

void program(benchmark::State& state, uint32_t format, bool turned, std::vector<const char*> kernels) {
  auto functions = device()->newLibraryWithSource(kSource, {});
  auto f = device()->newLibraryWithDescriptor(chain(functions, kernels))->newFunctionWithName("program");
  auto pipeline = device()->newComputePipelineStateWithFunction(f);
  auto from = picture(format), to = picture(format);
  const float a = turned ? 0.05f : 0;
  float values[32] = {std::cos(a),
                      std::sin(a),
                      turned ? -60.3f : 0,
                      0,
                      -std::sin(a),
                      std::cos(a),
                      turned ? 90.7f : 0,
                      0,
                      0,
                      0,
                      1,
                      0,
                      0.9f,
                      0.05f,
                      0.05f,
                      0,
                      0.05f,
                      0.9f,
                      0.05f,
                      0,
                      0.05f,
                      0.05f,
                      0.9f,
                      0,
                      1.1f};
  QRNSamplerDescriptor s;
  s.minFilter = s.magFilter = QRNSamplerFilterLinear, s.normalizedCoordinates = false;
  auto sampler = device()->newSamplerStateWithDescriptor(s);
  repeat(state, [&](const Ref<QRNCommandBuffer>& commands) {
    auto e = commands->computeCommandEncoder();
    e->setComputePipelineState(pipeline);
    e->setTexture(to, 0);
    e->setTexture(from, 1);
    e->setSamplerState(sampler, 0);
    e->setBytes(values, sizeof values, 0);
    e->dispatchThreads({kWidth, kHeight, 1}, {32, 32, 1});
  });
}

template <class Make>
void bank(benchmark::State& state, Make make) {
  auto from = picture(QRNPixelFormatRGBA8Unorm), to = picture(QRNPixelFormatRGBA8Unorm);
  auto kernel = make();
  kernel->setEdgeMode(QKBImageEdgeModeClamp);
  repeat(state, [&](const Ref<QRNCommandBuffer>& commands) { kernel->encodeToCommandBuffer(commands, from, to); });
}

#define TIMED(function, name, ...)               \
  BENCHMARK_CAPTURE(function, name, __VA_ARGS__) \
      ->UseManualTime()                          \
      ->MeasureProcessCPUTime()                  \
      ->Unit(benchmark::kMillisecond)
TIMED(copy, bytes_8bit, QRNPixelFormatRGBA8Unorm);
TIMED(copy, bytes_half, QRNPixelFormatRGBA16Float);
TIMED(program, affine_and_five_kernels_8bit, QRNPixelFormatRGBA8Unorm, true, kFive);
TIMED(program, affine_and_five_kernels_half, QRNPixelFormatRGBA16Float, true, kFive);
TIMED(program, affine_8bit, QRNPixelFormatRGBA8Unorm, true, {});
TIMED(program, colour_chain_with_gamma_8bit, QRNPixelFormatRGBA8Unorm, false,
      {"exposure", "contrast", "saturation", "matrix_", "gamma"});
TIMED(program, colour_chain_with_gamma_half, QRNPixelFormatRGBA16Float, false,
      {"exposure", "contrast", "saturation", "matrix_", "gamma"});
TIMED(bank, blur_2, [] { return QKBImageGaussianBlur::withDevice(device(), 2); });
TIMED(bank, blur_10, [] { return QKBImageGaussianBlur::withDevice(device(), 10); });
TIMED(bank, blur_50, [] { return QKBImageGaussianBlur::withDevice(device(), 50); });
TIMED(bank, convolution_3x3, [] {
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
  auto counts = device()->newBufferWithLength(h->histogramSizeForSourceFormat(from->pixelFormat()));
  repeat(state, [&](const Ref<QRNCommandBuffer>& commands) { h->encodeToCommandBuffer(commands, from, counts, 0); });
}
BENCHMARK(histogram)->UseManualTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

void compileSource(benchmark::State& state) {
  for (int i = 0; auto _ : state)
    benchmark::DoNotOptimize(device()->newLibraryWithSource(
        "extern \"C\" [[stitchable]] float4 f(float4 c) { return c * " + std::to_string(i++) + ".0; }", {}));
}
BENCHMARK(compileSource)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

void makeProgram(benchmark::State& state, bool known) {
  auto functions = device()->newLibraryWithSource(kSource, {});
  static int next = 0;
  for (auto _ : state) {
    auto f =
        device()->newLibraryWithDescriptor(chain(functions, kFive, known ? 0 : ++next))->newFunctionWithName("program");
    benchmark::DoNotOptimize(device()->newComputePipelineStateWithFunction(f));
  }
}
BENCHMARK_CAPTURE(makeProgram, new_one_of_eight_functions, false)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(makeProgram, known, true)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
