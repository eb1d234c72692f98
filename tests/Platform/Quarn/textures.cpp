// Pixel formats and sampling. Programs read and write runs of neighbouring pixels at once. The result must be the same
// as pixel by pixel.
#include <cmath>

#include "Plexa/Plexa.h"
#include "device.h"

// Writes one colour to a texture of each format, then checks the stored bytes and what the shader
// reads back.
TEST(Textures, FormatsStoreAndReturnColors) {
  struct Case {
    QRNPixelFormat format;
    // As many bytes as one texel takes; the size also tells `texels` how much to fetch per texel.
    std::vector<uint8_t> stored;  // of the colour (0.25, 0.5, 0.75, 1)
    std::array<float, 4> read;
  };
  // The colour in 8 bits: 0.25 * 255 = 63.75 is stored as 64, 127.5 as 128 and 191.25 as 191, so
  // reading gives these fractions and not the exact inputs.
  const float q = 64 / 255.f, h = 128 / 255.f, t = 191 / 255.f;
  // Colour channels that a format lacks read as 0 and a missing alpha reads as 1. A new format
  // needs its bytes in memory order and the colour after rounding.
  const Case cases[] = {
      {QRNPixelFormatA8Unorm, {255}, {0, 0, 0, 1}},
      {QRNPixelFormatR8Unorm, {64}, {q, 0, 0, 1}},
      {QRNPixelFormatRG8Unorm, {64, 128}, {q, h, 0, 1}},
      {QRNPixelFormatRGBA8Unorm, {64, 128, 191, 255}, {q, h, t, 1}},
      {QRNPixelFormatBGRA8Unorm, {191, 128, 64, 255}, {q, h, t, 1}},
      {QRNPixelFormatRGBA8Unorm_sRGB, {137, 188, 225, 255}, {0.25f, 0.5f, 0.75f, 1}},
      {QRNPixelFormatBGRA8Unorm_sRGB, {225, 188, 137, 255}, {0.25f, 0.5f, 0.75f, 1}},
      {QRNPixelFormatR16Unorm, {0x00, 0x40}, {0.25f, 0, 0, 1}},
      {QRNPixelFormatRGBA16Unorm, {0x00, 0x40, 0x00, 0x80, 0xff, 0xbf, 0xff, 0xff}, {0.25f, 0.5f, 0.75f, 1}},
      {QRNPixelFormatR16Float, {0x00, 0x34}, {0.25f, 0, 0, 1}},
      {QRNPixelFormatRG16Float, {0x00, 0x34, 0x00, 0x38}, {0.25f, 0.5f, 0, 1}},
      {QRNPixelFormatRGBA16Float, {0x00, 0x34, 0x00, 0x38, 0x00, 0x3a, 0x00, 0x3c}, {0.25f, 0.5f, 0.75f, 1}},
      {QRNPixelFormatR32Float, {0, 0, 0x80, 0x3e}, {0.25f, 0, 0, 1}},
      {QRNPixelFormatRGB10A2Unorm, {0x00, 0x01, 0xf8, 0xef}, {256 / 1023.f, 512 / 1023.f, 767 / 1023.f, 1}},
      {QRNPixelFormatBGR10A2Unorm, {0xff, 0x02, 0x08, 0xd0}, {256 / 1023.f, 512 / 1023.f, 767 / 1023.f, 1}},
      {QRNPixelFormatR10Unorm, {0x00, 0x40}, {256 / 1023.f, 0, 0, 1}},
      {QRNPixelFormatBGRA10_XR,
       {0xc0, 0xbf, 0xc0, 0x9f, 0x00, 0x80, 0x80, 0xdf},
       {128 / 510.f, 255 / 510.f, 383 / 510.f, 1}},
  };
  const auto write = pipeline(R"(
kernel void f(texture2d<float, access::write> t, uint2 p [[thread_position_in_grid]]) { t.write(float4(0.25, 0.5, 0.75, 1.0), p); })",
                              "f");
  // Each pixel gives three colours: a plain read, a sample at the centre and one a quarter texel
  // further right and down. The texels are all alike, so filtering between them must not change
  // the colour.
  const auto read = pipeline(R"(
kernel void f(texture2d<float> t, device float4* out, uint2 p [[thread_position_in_grid]]) {
  constexpr sampler s(coord::pixel, filter::linear);
  out[p.x * 3] = t.read(p); out[p.x * 3 + 1] = t.sample(s, float2(p) + 0.5); out[p.x * 3 + 2] = t.sample(s, float2(p) + 0.75);
})",
                             "f");
  for (auto& c : cases) {
    const auto* name = QRNPixelFormatGetInfoForDevice(nullptr, c.format).name;
    // 37 columns are no multiple of the 4 threads in a group's row, so the last group is cut
    // short.
    auto picture = texture(c.format, 37, 2);
    // 37 pixels with three colours of four floats.
    auto out = buffer(std::vector<float>(37 * 12));
    run([&](QRNComputeCommandEncoder& e) {
      e.setTexture(picture, 0);
      e.setBuffer(out, 0, 0);
      e.setComputePipelineState(write);
      e.dispatchThreads({37, 2, 1}, {4, 2, 1});
      // The reading kernel needs the finished result of the writing one, so the dispatches must
      // stay in this order. It reads the first row alone.
      e.setComputePipelineState(read);
      e.dispatchThreads({37, 1, 1}, {4, 1, 1});
    });
    const auto bytes = texels<uint8_t>(picture, c.stored.size());
    // The last texel of the second row is compared, so a run has to be right up to its end.
    EXPECT_EQ(std::vector<uint8_t>(bytes.end() - c.stored.size(), bytes.end()), c.stored) << name;
    const auto got = values<float>(out);
    // Each four floats are one colour, hence `i % 4`. The tolerance of 0.003 is below one step of
    // 8 bits, about 0.0039.
    for (size_t i = 0; i < got.size(); i++) ASSERT_NEAR(got[i], c.read[i % 4], 0.003) << name << " value " << i;
  }
}

// `place` maps a thread through the matrix and subtracts 8.5, so with the identity thread (9, 9)
// hits the centre of texel (0, 0). The 200 by 60 threads then run from 8.5 before the texture to
// beyond its 164 by 40 texels, which covers the borders too. Kinds 0 and 1 filter with the two
// ways of addressing, 2 reads, 4 samples in a loop, and 3 falls through to the nearest texel at
// normalized positions.
TEST(Textures, RunsOfPixelsAndSinglePixelsAgreeToTheBit) {
  // Both kernels read the same positions. `runs` reads several pixels at once; the barrier in `single` prevents that.
  const auto f = library(R"(
float2 place(uint2 p, constant float4& m) { return float2(dot(float2(p), m.xy), dot(float2(p), m.zw)) - 8.5; }
constant uint kind [[function_constant(0)]];
float4 sampled(texture2d<float> t, float2 p) {
  if (kind == 0) return t.sample(sampler(coord::pixel, filter::linear, address::clamp_to_edge), p);
  if (kind == 1) return t.sample(sampler(coord::pixel, filter::linear, address::clamp_to_zero), p);
  if (kind == 2) return t.read(uint2(int2(clamp(p, -99.0, 999.0))));
  if (kind == 4) {  // samples on and between texels in a loop, whose positions jump within the row
    float4 sum = 0;
    for (int i = 0; i < (p.x < 100 && p.y == 5 ? 140 : 6); i++)
      sum += t.sample(sampler(coord::pixel, filter::linear), p + float2(i % 9 * 0.5 + (i == 3 && p.x > 70), i % 4));
    return sum;
  }
  return t.sample(sampler(coord::normalized, filter::nearest, address::clamp_to_edge), p / 64.0);
}
kernel void runs(texture2d<float> t, device float4* out, constant float4& m, uint2 p [[thread_position_in_grid]]) {
  out[p.y * 200 + p.x] = sampled(t, place(p, m));
}
kernel void single(texture2d<float> t, device float4* out, constant float4& m, uint2 p [[thread_position_in_grid]]) {
  threadgroup_barrier(mem_flags::mem_none);
  out[p.y * 200 + p.x] = sampled(t, place(p, m));
})");
  // Positions relative to the texels:
  const std::array<float, 4> matrices[] = {{1, 0, 0, 1},               // on their centres
                                           {1, 0.25f, 0, 1},           // between columns
                                           {1, 0, 0, 0.7f},            // between rows
                                           {1, 0.3f, 0, 0.7f},         // between both
                                           {0.4f, 0.1f, -0.1f, 0.7f},  // rotated and enlarged
                                           {0.5f, 0, 0, 0.5f},         // enlarged
                                           {1.3f, 0, 0, 1},            // reduced horizontally
                                           {2, 0, 0, 2},               // reduced
                                           {1e30f, 0, NAN, 1},         // infinite and NaN
                                           {1, 0, 0.05f, 1},           // rotated slightly
                                           {-1.9f, 7, -0.2f, 1.3f},    // backwards and upwards
                                           {0.7f, 0, 0.6f, 0.3f},      // across many rows
                                           {1, 0, 1e-8f, 1},           // off the centres only by rounding
                                           {0, 0.7f, 0, 0.7f}};        // the same texel for a whole row
  for (auto format : {QRNPixelFormatRGBA8Unorm, QRNPixelFormatBGRA8Unorm, QRNPixelFormatRGBA16Float,
                      QRNPixelFormatR8Unorm, QRNPixelFormatRG8Unorm, QRNPixelFormatRGBA8Unorm_sRGB,
                      QRNPixelFormatRGB10A2Unorm, QRNPixelFormatRGBA32Float, QRNPixelFormatRGBA16Unorm,
                      QRNPixelFormatR16Float, QRNPixelFormatRG16Float, QRNPixelFormatBGRA8Unorm_sRGBUnderAlpha}) {
    auto t = texture(format, 164, 40);
    // The bytes per pixel size the noise, so a format added to the list needs no other change
    // unless it holds floats.
    const uint32_t bytes = QRNPixelFormatGetInfoForDevice(nullptr, format).bytesPerPixel;
    std::vector<uint8_t> noise(164 * 40 * bytes);
    // An exponent of all ones would be infinity or NaN. The mask 0x7b clears bit 2 of each byte,
    // which in the highest byte of a half or a float is an exponent bit. It clears the sign as
    // well.
    const bool floats = format == QRNPixelFormatRGBA16Float || format == QRNPixelFormatRGBA32Float ||
                        format == QRNPixelFormatR16Float || format == QRNPixelFormatRG16Float;  // must be finite
    // Computed from the index, so the noise is the same in each run and a failure can be repeated.
    for (size_t i = 0; i < noise.size(); i++) noise[i] = (i * i / 7 + i * 31) & (floats ? 0x7b : 0xff);
    fill(t, noise);
    for (uint32_t kind = 0; kind < 5; kind++)
      for (auto& m : matrices) {
        std::vector<uint32_t> results[2];
        // Index 0 holds the result of `runs` and index 1 that of `single`. Both kernels get the
        // same texture, constant and matrix, so the barrier is the one difference.
        for (int single = 0; single < 2; single++) {
          auto constants = make<QRNFunctionConstantValues>();
          constants->setConstantValue(&kind, QRNDataTypeUInt, "kind");
          // Four floats for each of the 200 * 60 threads, as the kernels index with p.y * 200 +
          // p.x.
          auto out = buffer(std::vector<float>(200 * 60 * 4));
          run([&](QRNComputeCommandEncoder& e) {
            e.setComputePipelineState(pipeline(f->newFunctionWithName(single ? "single" : "runs", constants)));
            e.setTexture(t, 0);
            e.setBuffer(out, 0, 0);
            e.setBytes(m.data(), 16, 1);
            e.dispatchThreads({200, 60, 1}, {8, 8, 1});
          });
          // Read as integers to compare bit patterns. As floats a NaN would differ from itself,
          // and 0 would equal -0.
          results[single] = values<uint32_t>(out);
        }
        EXPECT_EQ(results[0], results[1]) << "format " << format << ", sampler " << kind << ", matrix " << m[0];
      }
  }
}

TEST(Textures, PremultipliedSRGBIsReadAsPremultipliedLight) {
  // The row is the alpha and the column the red value, so each pair that can occur is tested.
  const auto t = texture(QRNPixelFormatRGBA8Unorm_sRGBUnderAlpha, 256, 256);  // alpha grows downwards
  std::vector<uint8_t> stored;
  // Red is cut off at alpha because a premultiplied colour cannot exceed it. Green is half of
  // alpha and blue equals it, the case of full intensity.
  for (int a = 0; a < 256; a++)
    for (int c = 0; c < 256; c++)
      for (const int v : {std::min(c, a), a / 2, a, a}) stored.push_back(static_cast<uint8_t>(v));
  fill(t, stored);
  const auto out = buffer(std::vector<float>(stored.size()));
  run([&](QRNComputeCommandEncoder& e) {
    e.setComputePipelineState(pipeline(R"(
kernel void f(texture2d<float> t, device float4* out, uint2 p [[thread_position_in_grid]]) { out[p.x + 256 * p.y] = t.read(p); })",
                                       "f"));
    e.setTexture(t, 0);
    e.setBuffer(out, 0, 0);
    e.dispatchThreads({256, 256, 1}, {16, 1, 1});
  });
  const auto got = values<float>(out);
  for (size_t i = 0; i < got.size(); i++) {
    // `i | 3` is the alpha of the same texel: values 4 to 7 use value 7. The colour is divided by
    // alpha, decoded to light and multiplied by alpha again. Red 64 under alpha 128 gives s = 0.5,
    // light 0.214 and a result of about 0.107; decoding 64 directly would give about 0.051. Alpha
    // 0 gives 0 instead of a division by zero.
    const double alpha = stored[i | 3] / 255.0, s = alpha > 0 ? stored[i] / 255.0 / alpha : 0,
                 light = s <= 0.04045 ? s / 12.92 : std::pow((s + 0.055) / 1.055, 2.4);
    // Alpha is no sRGB value and is returned as stored.
    ASSERT_NEAR(got[i], i % 4 == 3 ? alpha : light * alpha, 1e-5) << "value " << i;
  }
}

// The value v grows from -0.1 to about 1.1 over the four rows. `sqrt` is NaN while v is below 0.5,
// and the last row has huge values of both signs in alpha. Pixel (100, 1) is never written. In row
// 2 the threads after column 170 write one pixel further right, which leaves out column 171.
TEST(Textures, RunsOfPixelsAreWrittenAsSinglePixelsAre) {
  // Colours in and out of range, and NaN. The rows end beyond the texture, and two of them skip a pixel.
  const auto f = library(R"(
void put(texture2d<float, access::write> t, uint2 p) {
  float v = float(p.x + 300 * p.y) / 1020.0 - 0.1;
  if (p.x != 100 || p.y != 1) t.write(float4(v, 1.0 - v, sqrt(v - 0.5), p.y == 3 ? 1e12 * (v - 0.9) : 3.0 * v), p + uint2(p.x > 170 && p.y == 2, 0));
}
kernel void runs(texture2d<float, access::write> t, uint2 p [[thread_position_in_grid]]) { put(t, p); }
kernel void single(texture2d<float, access::write> t, uint2 p [[thread_position_in_grid]]) {
  threadgroup_barrier(mem_flags::mem_none);
  put(t, p);
})");
  for (auto format : {QRNPixelFormatRGBA8Unorm, QRNPixelFormatBGRA8Unorm, QRNPixelFormatRGBA8Unorm_sRGB,
                      QRNPixelFormatRGBA16Float, QRNPixelFormatRGBA16Unorm}) {
    // Each call takes a new texture, so pixels that one kernel leaves alone are compared with what
    // the other left there.
    const auto written = [&](const char* name) {
      // The fifth row has no threads, so a write that strays into it would show.
      auto t = texture(format, 287, 5);
      run([&](QRNComputeCommandEncoder& e) {
        e.setComputePipelineState(pipeline(f->newFunctionWithName(name)));
        e.setTexture(t, 0);
        // The threads from column 287 on write outside the texture, which must not spill into the
        // next row.
        e.dispatchThreads({330, 4, 1}, {8, 2, 1});
      });
      // Comparing stored bytes also covers how NaN and values out of range are converted.
      return texels<uint8_t>(t, QRNPixelFormatGetInfoForDevice(nullptr, format).bytesPerPixel);
    };
    EXPECT_EQ(written("runs"), written("single")) << "format " << format;
  }
}

// In odd groups of 64, such as threads 64 to 127, a second read happens 60 columns further right.
// A run of threads that crosses column 64 must not make the others read too. Threads 240 to 255
// reach columns 300 to 315, past the row's end, and must get 0.
TEST(Textures, OnlySomeThreadsOfARowMaySample) {
  // All threads sample the first row: forwards, backwards, or a single texel. In every second group of 64, they also
  // read the next row, up to its end.
  const auto program = pipeline(R"(
kernel void f(texture2d<float> t, device float* out, constant int& way, uint2 p [[thread_position_in_grid]]) {
  constexpr sampler s(coord::pixel, filter::linear, address::clamp_to_zero);
  float sum = t.sample(s, float2(float(p.x) * float(way) + (way < 0 ? 299.5 : 0.5), 0.5)).r;
  if (p.x / 64 % 2) sum += t.read(p + uint2(60, 1)).r;
  out[p.x] = 255.0 * sum;
})",
                                "f");
  constexpr int kWidth = 300;
  // Stays below 251, so it fits the lowest byte of a stored pixel, which is red; the other
  // channels are 0. Columns past the end give the 0 that the shader must see there.
  const auto texel = [](int x, int y) { return x < kWidth ? (7 * x + y) % 251 : 0; };
  std::vector<uint32_t> stored;
  for (int i = 0; i < 2 * kWidth; i++) stored.push_back(texel(i % kWidth, i / kWidth));
  auto t = texture(QRNPixelFormatRGBA8Unorm, kWidth, 2);
  fill(t, stored);
  // The factor for the column: 1 reads forwards, -1 starts at 299.5 and goes back, and 0 keeps to
  // the first texel.
  for (const int way : {1, -1, 0}) {
    auto out = buffer(std::vector<float>(kWidth));
    run([&](QRNComputeCommandEncoder& e) {
      e.setComputePipelineState(program);
      e.setTexture(t, 0);
      e.setBuffer(out, 0, 0);
      e.setBytes(&way, sizeof way, 1);
      e.dispatchThreads({kWidth, 1, 1}, {32, 1, 1});
    });
    const auto got = values<float>(out);
    // The shader multiplies by 255, so whole numbers are compared. With way 1, thread 70 gets
    // texel (70, 0) = 239 plus texel (130, 1) = 158, which is 397.
    for (int x = 0; x < kWidth; x++)
      ASSERT_NEAR(got[x], texel(way < 0 ? kWidth - 1 - x : way * x, 0) + x / 64 % 2 * texel(x + 60, 1), 0.01)
          << "way " << way << ", thread " << x;
  }
}

TEST(Textures, SurfacesShareTheirMemory) {
  PlexaProperties p;
  // The rows have no padding, so the last pixel can be found below as 33 * 7 - 1.
  p.width = 33, p.height = 7, p.bytesPerRow = 33 * 4, p.bytesPerElement = 4, p.pixelFormat = 'BGRA';
  auto surface = PlexaCreate(p);
  ASSERT_TRUE(surface);
  QRNTextureDescriptor d;
  d.pixelFormat = QRNPixelFormatBGRA8Unorm, d.width = 33, d.height = 7;
  auto t = device()->newTextureWithDescriptor(d, surface, 0);
  ASSERT_TRUE(t);
  EXPECT_EQ(t->plexa(), surface);
  // Filled through the texture and looked up in the surface, which works only if both use the same
  // memory.
  fill(t, std::vector<uint32_t>(33 * 7, 0x11223344));
  EXPECT_EQ(static_cast<uint32_t*>(PlexaGetBaseAddress(surface))[33 * 7 - 1], 0x11223344u);
  // One row more than the surface has must be refused.
  d.height = 8;
  EXPECT_FALSE(device()->newTextureWithDescriptor(d, surface, 0));
  // The height is put back so that the width alone is too large.
  d.height = 7, d.width = 34;
  EXPECT_FALSE(device()->newTextureWithDescriptor(d, surface, 0));
}
