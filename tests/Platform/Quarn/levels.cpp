// The device computes the same bits on every CPU.
#include <cstdlib>

#include "Quarn/TextureFunctions.h"
#include "device.h"

namespace {

// Runs a program that samples an image straight and rotated, calls functions of the language, and writes a texture, in
// several formats. Returns a digest of all results.
std::string digestOfWork() {
  const auto program = pipeline(R"(
kernel void f(texture2d<float> from, texture2d<float, access::write> to, device float4* out,
              uint2 at [[thread_position_in_grid]]) {
  constexpr sampler s(coord::pixel, filter::linear);
  float2 p = float2(at) + 0.5;
  float4 a = from.sample(s, p), b = from.sample(s, float2(0.98 * p.x + 0.1 * p.y, p.y - 0.1 * p.x + 9.0));
  float4 c = pow(a, b * 3.0) * sin(b * 9.0) + log(a + 0.5) / sqrt(b + 1.0) + atan2(a, b) * float4(half4(a) * half4(b));
  c.rgb += ordinary_power<five_twelfths>(exp(b.rgb * 30.0 - 28.0)) - ordinary_power<twelve_fifths>(a.rgb + 0.1);
  out[at.y * 150 + at.x] = c;
  to.write(c, at);
})",
                                "f");
  std::string bytes;
  for (auto format : {QRNPixelFormatBGRA8Unorm, QRNPixelFormatRGBA8Unorm_sRGB, QRNPixelFormatRGBA16Float}) {
    const uint32_t size = QRNPixelFormatGetInfoForDevice(nullptr, format).bytesPerPixel;
    std::vector<uint8_t> noise(150 * 30 * size);
    for (size_t i = 0; i < noise.size(); i++) noise[i] = (i * i / 7 + i * 31) & (size == 8 ? 0x3b : 0xff);
    auto from = texture(format, 150, 30), to = texture(format, 150, 30);
    auto out = buffer(std::vector<float>(150 * 30 * 4));
    fill(from, noise);
    run([&](QRNComputeCommandEncoder& e) {
      e.setComputePipelineState(program);
      e.setTexture(from, 0);
      e.setTexture(to, 1);
      e.setBuffer(out, 0, 0);
      e.dispatchThreads({150, 30, 1}, {8, 8, 1});
    });
    for (const auto& part : {texels<char>(to, size), values<char>(out)}) bytes.append(part.begin(), part.end());
  }
  return std::to_string(std::hash<std::string>()(bytes));
}

}  // namespace

// The test starts anew in a second process, which finds the first one's result in its environment.
TEST(Levels, NarrowVectorsGiveTheSameBitsAsWideOnes) {
  const bool second = std::getenv("DIGEST_OF_WIDE_VECTORS");
  if (!second && quarnProcessorLevel() < 4) GTEST_SKIP() << "no wide vectors here";
  const std::string digest = digestOfWork();
  setenv("DIGEST_OF_WIDE_VECTORS", digest.c_str(), false);
  setenv("QRN_NARROW_VECTORS", "1", true);
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(_exit(quarnProcessorLevel() != 3 || digest != std::getenv("DIGEST_OF_WIDE_VECTORS")),
              testing::ExitedWithCode(0), "");
  unsetenv("DIGEST_OF_WIDE_VECTORS");
  unsetenv("QRN_NARROW_VECTORS");
}
