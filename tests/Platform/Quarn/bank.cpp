// Compares the kernel bank with plain loops over doubles.
#include <cmath>

#include "Quarn/Bank/BankFunctions.h"
#include "Quarn/TextureFunctions.h"
#include "device.h"

namespace {

// The sizes are odd or otherwise uneven, so that rows don't end on a vector's boundary. The result
// is smaller than the source because it is read at an offset.
constexpr int kWidth = 301, kHeight = 77, kOutWidth = 290, kOutHeight = 70;

// Noise, edges and a slope, in four components.
std::vector<float> picture() {
  // The values come from a formula, so each call gives the same picture, stored row by row with
  // four floats per pixel. They stay between 0 and 1: at most about 0.29 of noise, 0.4 beyond the
  // edge and 0.3 of slope.
  std::vector<float> v;
  for (int y = 0; y < kHeight; y++)
    for (int x = 0; x < kWidth; x++)
      for (int k = 0; k < 4; k++)
        v.push_back(0.3f * static_cast<float>((x * 37 + y * 91 + k * 11) % 23) / 23 + (x > 120 && y > 30 ? 0.4f : 0) +
                    0.3f * static_cast<float>(x) / kWidth);
  return v;
}
// The reference for reading a source pixel: outside the picture it gives 0 in one mode and the
// nearest border pixel in the other. The plain loops read through it alone, so they need no edge
// cases of their own.
struct Reader {
  std::vector<float> pixels = picture();
  QKBImageEdgeMode mode = QKBImageEdgeModeZero;
  double operator()(int x, int y, int k) const {
    if (mode == QKBImageEdgeModeZero && (x < 0 || y < 0 || x >= kWidth || y >= kHeight)) return 0;
    return pixels[(std::clamp(y, 0, kHeight - 1) * kWidth + std::clamp(x, 0, kWidth - 1)) * 4 + k];
  }
};

using Want = std::function<double(const Reader&, int x, int y, int k)>;
// Runs a kernel in both edge modes and compares its result with `want`, which gets coordinates in
// the source, not in the result. ASSERT_TRUE leaves only this function, so after a failure the
// calling test goes on with its next kernel.
void expectKernel(const char* name, const Ref<QKBUnaryImageKernel>& kernel, double tolerance, const Want& want) {
  ASSERT_TRUE(kernel) << name;
  for (auto mode : {QKBImageEdgeModeZero, QKBImageEdgeModeClamp}) {
    Reader source;
    source.mode = mode;
    auto from = texture(QRNPixelFormatRGBA32Float, kWidth, kHeight),
         to = texture(QRNPixelFormatRGBA32Float, kOutWidth, kOutHeight);
    fill(from, source.pixels);
    // The rows read start at -3 and thus above the picture, which brings the edge mode into play
    // even for small windows. Wider ones also reach over the other borders.
    constexpr int kX = 5, kY = -3;  // where the result's first pixel is in the source
    kernel->setEdgeMode(mode);
    kernel->setOffset({kX, kY, 0});
    auto commands = device()->newCommandQueue()->commandBuffer();
    kernel->encodeToCommandBuffer(commands, from, to);
    commands->commit();
    // The texels may be read only after the commands are done.
    commands->waitUntilCompleted();
    const auto got = texels<float>(to, 4);
    // Compares every third row and one component per pixel, x % 4. All four components still get
    // their turn, and the plain loops stay affordable: the blur with sigma 9 reads 73 * 73 pixels
    // for a single value.
    for (int y = 0; y < kOutHeight; y += 3)
      for (int x = 0; x < kOutWidth; x++)
        ASSERT_NEAR(got[(y * kOutWidth + x) * 4 + x % 4], want(source, x + kX, y + kY, x % 4), tolerance)
            << name << ", edge mode " << mode << " at " << x << ", " << y;
  }
}

// Each weight is the integral of the normal distribution over a pixel.
Want gaussian(double sigma) {
  // Cuts the curve off at four sigma, for example at 7 pixels for 1.7 and at 36 for 9. Less than a
  // ten-thousandth of the mass lies beyond, far below the tolerances, so the weights aren't scaled
  // to a sum of exactly 1.
  const int r = static_cast<int>(std::ceil(4 * sigma));
  std::vector<double> mass;
  for (int i = -r; i <= r; i++)
    mass.push_back((std::erf((i + 0.5) / sigma / std::sqrt(2)) - std::erf((i - 0.5) / sigma / std::sqrt(2))) / 2);
  // Captures by value, since the function is called long after gaussian() has returned.
  return [=](const Reader& s, int x, int y, int k) {
    double sum = 0;
    for (int j = -r; j <= r; j++)
      for (int i = -r; i <= r; i++) sum += mass[j + r] * mass[i + r] * s(x + i, y + j, k);
    return sum;
  };
}
// Builds a reference from a function over a window, whose values arrive row by row. An even window
// reaches one pixel further to the left and up: a height of 22 covers -11 to 10, while a width of
// 5 covers -2 to 2.
Want over(int width, int height, std::function<double(std::vector<double>)> f) {
  return [=](const Reader& s, int x, int y, int k) {
    std::vector<double> v;
    for (int j = 0; j < height; j++)
      for (int i = 0; i < width; i++) v.push_back(s(x + i - width / 2, y + j - height / 2, k));
    return f(v);
  };
}
// Divides by the full size of the window, so pixels outside the picture count as zeros in the zero
// mode instead of being left out.
double mean(const std::vector<double>& v) {
  double sum = 0;
  for (double d : v) sum += d;
  return sum / static_cast<double>(v.size());
}

}  // namespace

TEST(KernelBank, NeighbourhoodsMatchPlainLoops) {
  const auto d = device();
  expectKernel("blur 1.7", QKBImageGaussianBlur::withDevice(d, 1.7f), 0.002, gaussian(1.7));
  expectKernel("blur 9", QKBImageGaussianBlur::withDevice(d, 9), 0.004, gaussian(9));
  std::vector<float> weights;
  // The weights range from -0.06 to 0.12 and aren't symmetric, so a kernel that mirrored them
  // would fail. The reference pairs weight i with value i of the window, without mirroring.
  for (int i = 0; i < 15; i++) weights.push_back(0.02f * static_cast<float>(i * i % 11 - 3));
  auto convolution = QKBImageConvolution::withDevice(d, 5, 3, weights.data());
  convolution->setBias(0.25f);
  expectKernel("convolution", convolution, 1e-5, over(5, 3, [=](const std::vector<double>& v) {
                 double sum = 0.25;
                 for (size_t i = 0; i < v.size(); i++) sum += v[i] * weights[i];
                 return sum;
               }));
  // From a single pixel to large windows, with even sides and flat shapes. The mean has a
  // tolerance for rounding; the least and greatest values are copies of pixels and must match
  // exactly.
  for (auto [w, h] : {std::pair{1, 1}, {3, 3}, {13, 1}, {1, 22}, {7, 10}, {21, 21}, {39, 2}}) {
    expectKernel("box", QKBImageBox::withDevice(d, w, h), 1e-5, over(w, h, mean));
    expectKernel("least", QKBImageAreaMin::withDevice(d, w, h), 0,
                 over(w, h, [](auto v) { return *std::min_element(v.begin(), v.end()); }));
    expectKernel("most", QKBImageAreaMax::withDevice(d, w, h), 0,
                 over(w, h, [](auto v) { return *std::max_element(v.begin(), v.end()); }));
  }
  for (int n : {3, 5, 7, 9})
    expectKernel("median", QKBImageMedian::withDevice(d, n), 0, over(n, n, [](auto v) {
                   std::sort(v.begin(), v.end());
                   // The window has an odd number of pixels, so there is one middle value: index 4
                   // of 9 for n = 3.
                   return v[v.size() / 2];
                 }));
  // An even side would leave no middle pixel, and the kernel is refused.
  EXPECT_FALSE(QKBImageMedian::withDevice(d, 4));
  // The comparison is strict: a value of exactly 0.5 gives 0 here and 2 in the inverse.
  expectKernel("threshold", QKBImageThresholdBinary::withDevice(d, 0.5f, 2), 0,
               over(1, 1, [](auto v) { return v[0] > 0.5f ? 2.0 : 0; }));
  expectKernel("inverse", QKBImageThresholdBinaryInverse::withDevice(d, 0.5f, 2), 0,
               over(1, 1, [](auto v) { return v[0] > 0.5f ? 0 : 2.0; }));
}

TEST(KernelBank, StencilsReadAnyStageBeforeThem) {
  using Stencils = QKBImageStencils;
  // A tap holds its stage, the stage it reads, an offset in x and y, and a weight; stage 0 is the
  // source. {2, 1, 5, -1, -0.5f} makes stage 2 read stage 1 five pixels to the right and one row
  // up. The offsets of 900 and -700 in `far` exceed the picture, so these taps read nothing but
  // its outside.
  const std::vector<Stencils::Tap> near{{1, 0, -7, 2, 0.5f},  {1, 0, 3, 9, 0.25f}, {2, 1, 0, -4, 1},
                                        {2, 1, 5, -1, -0.5f}, {3, 0, 20, -30, 1},  {3, 1, -2, 3, 0.75f},
                                        {3, 2, 1, 6, 0.125f}},
      far{{1, 0, -90, 40, 0.5f}, {1, 0, 8, 3, 0.25f}, {1, 0, 900, 2, 1}, {1, 0, 1, -700, 1}};
  for (const auto& [taps, join] : {std::pair(near, Stencils::Sum),
                                   {near, Stencils::Minimum},
                                   {near, Stencils::Maximum},
                                   {far, Stencils::Sum},
                                   {far, Stencils::Minimum},
                                   {far, Stencils::Maximum}}) {
    // Computes a pixel of a stage by recursion down to the source. It ends because taps read only
    // earlier stages. Only the source has an edge mode: an earlier stage is evaluated at places
    // outside the picture too, not cut off there, and a kernel that stores intermediate results
    // must reproduce that.
    const std::function<double(uint32_t, const Reader&, int, int, int)> stage = [&](uint32_t n, auto& s, int x, int y,
                                                                                    int k) {
      if (n == 0) return s(x, y, k);
      double sum = 0, least = HUGE_VAL, most = -HUGE_VAL;
      for (const auto& t : taps) {
        if (t.stage != n) continue;
        const double v = stage(t.from, s, x + t.dx, y + t.dy, k);
        // Weights matter for sums only; the least and greatest values are taken unweighted.
        sum += t.weight * v, least = std::min(least, v), most = std::max(most, v);
      }
      return join == Stencils::Sum ? sum : join == Stencils::Minimum ? least : most;
    };
    // The last tap belongs to the last stage, which is the result. Binding the number leaves a
    // function with the parameters that `Want` expects. The stage function refers to this
    // iteration's taps, so it must not outlive the iteration.
    expectKernel("stencils", Stencils::withDevice(device(), join, taps), 1e-6,
                 std::bind_front(stage, taps.back().stage));
  }
  // Refused are a stage that reads itself, a stage 2 without a stage 1, and an offset whose
  // negative doesn't fit into 32 bits.
  for (const Stencils::Tap wrong : {Stencils::Tap{1, 1, 0, 0, 1}, {2, 0, 0, 0, 1}, {1, 0, 0, INT32_MIN, 1}})
    EXPECT_FALSE(Stencils::withDevice(device(), Stencils::Sum, {wrong}));
}

TEST(KernelBank, RadialMeansInterpolateBetweenPixels) {
  // One centre lies between pixels inside the picture, the other far outside it.
  for (const auto [cx, cy] : {std::pair{150.25, 40.0}, {-400.0, 900.0}}) {
    // Each part scales the distance from the centre: 0 reads the centre, 1 the pixel itself, and
    // larger ones lie beyond the pixel.
    const std::vector<double> parts{0, 0.3, 0.77, 1, 1.4, 3.1};
    expectKernel("radial", QKBImageRadialMean::withDevice(device(), cx, cy, parts), 2e-4,
                 [=](const Reader& s, int x, int y, int k) {
                   double sum = 0;
                   for (const double part : parts) {
                     // Pixel centres lie at halves, hence 0.5 is added before scaling and taken
                     // off afterwards. Part 1 gives px = x again; part 0 gives cx - 0.5, which is
                     // 149.75 for the first centre, so pixel 150 weighs 0.75 and pixel 149 the
                     // rest.
                     const double px = cx + (x + 0.5 - cx) * part - 0.5, py = cy + (y + 0.5 - cy) * part - 0.5;
                     // Rounds down rather than towards zero, since positions left of or above the
                     // picture are negative.
                     const int left = static_cast<int>(std::floor(px)), top = static_cast<int>(std::floor(py));
                     sum += std::lerp(std::lerp(s(left, top, k), s(left + 1, top, k), px - left),
                                      std::lerp(s(left, top + 1, k), s(left + 1, top + 1, k), px - left), py - top);
                   }
                   return sum / static_cast<double>(parts.size());
                 });
  }
  // A negative part would read on the far side of the centre and is refused.
  EXPECT_FALSE(QKBImageRadialMean::withDevice(device(), 0, 0, {-0.5}));
}

TEST(KernelBank, FiltersTexturesInPlace) {
  auto t = texture(QRNPixelFormatR32Float, 500, 300);
  std::vector<float> v(500 * 300);
  for (size_t i = 0; i < v.size(); i++) v[i] = static_cast<float>(i % 97);
  fill(t, v);
  auto commands = device()->newCommandQueue()->commandBuffer();
  // Source and destination are the same texture, so a kernel that read pixels it had already
  // overwritten would spread the maxima too far. The vector still holds the original values for
  // the comparison.
  QKBImageAreaMax::withDevice(device(), 3, 3)->encodeToCommandBuffer(commands, t, t);
  commands->commit();
  commands->waitUntilCompleted();
  const auto got = texels<float>(t, 1);
  // Leaves out the border, where the result would depend on the edge mode.
  for (int y = 1; y < 299; y++)
    for (int x = 1; x < 499; x++) {
      // 0 is a valid start because the values run from 0 to 96.
      float most = 0;
      for (int j = -1; j <= 1; j++)
        for (int i = -1; i <= 1; i++) most = std::max(most, v[(y + j) * 500 + x + i]);
      ASSERT_EQ(got[y * 500 + x], most) << x << ", " << y;
    }
}

// The texture is so large that it is blurred in bands.
TEST(KernelBank, BlursInBandsWithoutSeams) {
  constexpr uint32_t kSide = 3000;
  auto from = texture(QRNPixelFormatR32Float, kSide, kSide), to = texture(QRNPixelFormatR32Float, kSide, kSide);
  std::vector<float> ramp;
  // Each row holds its own number. A symmetric blur leaves such a ramp unchanged, so the expected
  // value is simply y, and a band that read wrong rows at its border would stand out.
  for (uint32_t y = 0; y < kSide; y++) ramp.insert(ramp.end(), kSide, static_cast<float>(y));
  fill(from, ramp);
  auto commands = device()->newCommandQueue()->commandBuffer();
  QKBImageGaussianBlur::withDevice(device(), 3)->encodeToCommandBuffer(commands, from, to);
  commands->commit();
  commands->waitUntilCompleted();
  const auto got = texels<float>(to, 1);
  // Keeps 20 rows away from the top and bottom, more than four sigma, which are 12 rows, because
  // the edge bends the ramp there. All columns are alike, so one is enough.
  for (uint32_t y = 20; y < kSide - 20; y++) ASSERT_NEAR(got[y * kSide + 777], y, 0.1);
}

TEST(KernelBank, Statistics) {
  const Reader source;
  // Both statistics write into the small texture, the mean at (0, 0) and the extremes in the
  // second row, so neither may touch the other's pixels.
  auto from = texture(QRNPixelFormatRGBA32Float, kWidth, kHeight), to = texture(QRNPixelFormatRGBA32Float, 4, 2),
       sums = texture(QRNPixelFormatRGBA32Float, kWidth, kHeight);
  fill(from, source.pixels);
  // The region covers x from 10 to 209 and y from 7 to 66, which is 12,000 pixels. The loops below
  // use the same bounds.
  const QRNRegion region{{10, 7, 0}, {200, 60, 1}};
  auto commands = device()->newCommandQueue()->commandBuffer();
  auto average = QKBImageStatisticsMean::withDevice(device());
  average->setClipRectSource(region);
  average->encodeToCommandBuffer(commands, from, to);
  auto extremes = QKBImageStatisticsMinAndMax::withDevice(device());
  extremes->setClipRectSource(region);
  // Here the clip rectangle says where the results go: the least value to (1, 1) and the greatest
  // to (2, 1). In rows of 4 pixels these are pixels 4 + 1 and 4 + 2.
  extremes->setClipRect({{1, 1, 0}, {2, 1, 1}});
  extremes->encodeToCommandBuffer(commands, from, to);
  QKBImageIntegral::withDevice(device())->encodeToCommandBuffer(commands, from, sums);
  QKBImageHistogramInfo info;
  info.numberOfHistogramEntries = 16, info.histogramForAlpha = true;
  auto histogram = QKBImageHistogram::withDevice(device(), info);
  histogram->setClipRectSource(region);
  // The histogram starts 8 bytes into the buffer, to check that the offset is honoured. Those are
  // two 32-bit numbers, which the comparison skips.
  auto counts = device()->newBufferWithLength(histogram->histogramSizeForSourceFormat(from->pixelFormat()) + 8);
  histogram->encodeToCommandBuffer(commands, from, counts, 8);
  commands->commit();
  commands->waitUntilCompleted();

  const auto got = texels<float>(to, 4), integral = texels<float>(sums, 4);
  const auto bins = values<uint32_t>(counts);
  for (int k = 0; k < 4; k++) {
    // 9 and -9 lie outside the picture's range, so the first pixel replaces both.
    double least = 9, most = -9, sum = 0;
    std::vector<uint32_t> want(16);
    for (int y = 7; y < 67; y++)
      for (int x = 10; x < 210; x++) {
        const double v = source(x, y, k);
        least = std::min(least, v), most = std::max(most, v), sum += v;
        // A value of 0.5 falls into bin 8; 1 would give 16 and is clamped to the last bin, 15. The
        // product is formed in float, as a double could put a value at a boundary into another
        // bin.
        want[std::clamp(static_cast<int>(static_cast<float>(v) * 16), 0, 15)]++;
      }
    EXPECT_NEAR(got[k], sum / 12000, 1e-5);
    EXPECT_EQ(got[(4 + 1) * 4 + k], static_cast<float>(least));
    EXPECT_EQ(got[(4 + 2) * 4 + k], static_cast<float>(most));
    EXPECT_EQ(std::vector<uint32_t>(bins.begin() + 2 + k * 16, bins.begin() + 2 + (k + 1) * 16), want);
    double total = 0;
    // The sum includes the pixel's own row and column, 51 * 281 pixels in all. The tolerance below
    // grows with the total, because the error of a float does.
    for (int y = 0; y <= 50; y++)
      for (int x = 0; x <= 280; x++) total += source(x, y, k);
    EXPECT_NEAR(integral[(50 * kWidth + 280) * 4 + k], total, total * 1e-6);
  }
}

TEST(KernelBank, ConvertsPremultipliedSRGBBytes) {
  std::vector<uint8_t> bytes;  // also colours greater than alpha
  for (const int alpha : {255, 254, 128, 3, 0})
    for (int i = 0; i < 255; i++)
      for (const int byte : {i, 255 - i, i * alpha / 255, alpha}) bytes.push_back(static_cast<uint8_t>(byte));
  const auto count = static_cast<uint32_t>(bytes.size() / 4);
  // Takes the functions for this processor's level, since those of level 4 can't run on a lower
  // one.
  const auto& f = quarnProcessorLevel() == 4 ? kQuarnBankFunctionsV4 : kQuarnBankFunctionsV3;
  std::vector<float> linear(bytes.size());
  std::vector<uint8_t> again(bytes.size());
  f.load({bytes.data(), count, 1, 1, QRNPixelFormatRGBA8Unorm, 0, 0}, 0, 0, count, {.curved = true}, linear.data());
  // A single row of pixels is written back with the colours clamped, so that no colour byte
  // exceeds its alpha.
  f.store({again.data(), count, 1, 1, QRNPixelFormatRGBA8Unorm, 0, 0}, 0, 0, count,
          {.clampsToAlpha = true, .curved = true}, linear.data());
  for (size_t i = 0; i < bytes.size(); i++) {
    // i | 3 is the index of the alpha in the same pixel, for example 7 for i = 5. With an alpha of
    // 0 there is nothing to divide by, and the result is 0 whatever the colour.
    const double alpha = bytes[i | 3], s = alpha > 0 ? bytes[i] / alpha : 0;
    // The curve applies to the colour without alpha: divide by alpha, convert, multiply again. For
    // the alpha itself s is 1, which the curve keeps, so it comes out as alpha / 255.
    const double want = (s < 0.04045 ? s / 12.92 : std::pow((s + 0.055) / 1.055, 2.4)) * alpha / 255;
    ASSERT_NEAR(linear[i], want, 2.5e-6 * std::max(want, 1.0)) << i;
    // The way there and back must be exact, except that a colour greater than alpha comes back as
    // alpha: 200 with an alpha of 128 gives 128.
    ASSERT_EQ(again[i], std::min(bytes[i], bytes[i | 3])) << i;
  }
}

TEST(KernelBank, ConvertsPremultipliedSRGBFloats) {
  std::vector<float> stored, linear, again;  // also colours greater than alpha, and negative ones
  for (const float alpha : {1.f, 0.7f, 0.01f})
    for (int i = -300; i < 1500; i++)
      for (const float v : {static_cast<float>(i) / 1000, 1 - static_cast<float>(i) / 1500, 1.f, 1.f})
        stored.push_back(v * alpha);
  // The copies only give the other vectors their size; load and store overwrite what is compared.
  linear = again = stored;
  const auto count = static_cast<uint32_t>(stored.size() / 4);
  const auto& f = quarnProcessorLevel() == 4 ? kQuarnBankFunctionsV4 : kQuarnBankFunctionsV3;
  // Describes the vector's own memory as a texture of one row, without a copy, so storing into it
  // changes the vector.
  const auto texture = [&](std::vector<float>& v) {
    return qrn_texture{reinterpret_cast<uint8_t*>(v.data()), count, 1, 1, QRNPixelFormatRGBA32Float, 0, 0};
  };
  f.load(texture(stored), 0, 0, count, {.curved = true}, linear.data());
  // Without clamping to alpha, so negative colours and those greater than alpha must survive the
  // round trip.
  f.store(texture(again), 0, 0, count, {.curved = true}, linear.data());
  for (size_t i = 0; i < stored.size(); i++) {
    const double alpha = stored[i | 3], s = std::abs(stored[i] / alpha);
    // The curve works on the magnitude, and the sign is put back afterwards; the power of a
    // negative number would be NaN.
    const double want = std::copysign(s < 0.04045 ? s / 12.92 : std::pow((s + 0.055) / 1.055, 2.4), stored[i]) * alpha;
    if (i % 4 == 3) continue;
    ASSERT_NEAR(linear[i], want, 3e-6 * alpha) << i;
    ASSERT_NEAR(again[i], stored[i], 4e-5 * alpha) << i;  // the curve is steep where it is dark
  }
}

TEST(KernelBank, AllCPULevelsGiveTheSameBits) {
  // The functions of level 4 would stop the process with an illegal instruction here.
  if (quarnProcessorLevel() < 4) GTEST_SKIP() << "this CPU has no wide vectors";
  // 45 pixels don't fill whole wide vectors, so the handling of a row's end is tested too. Rows
  // have room for kBankSpare further pixels, which are left out of the comparison.
  constexpr uint32_t kCount = 45, kRow = 4 * (kCount + kBankSpare);
  const std::vector<float> in = picture();
  // Runs the functions one after the other with the same input and strings all their results
  // together, so that two levels can be compared as a whole.
  const auto results = [&](const QuarnBankFunctions& f) {
    std::vector<float> all, out(kBankRowsAtOnce * kRow);
    // Appends the 4 * 45 floats of one output row. It has to follow each call at once, because the
    // next call writes into the same rows.
    const auto keep = [&](uint32_t row = 0) { all.insert(all.end(), &out[row * kRow], &out[row * kRow + 4 * kCount]); };
    std::vector<const float*> rows;
    for (int y = 0; y < kHeight; y++) rows.push_back(&in[4 * y * kWidth]);
    // A row of the picture serves as weights. They needn't mean anything, as long as both levels
    // get the same ones.
    const float* weights = rows[40];
    std::vector<float*> outs;
    for (uint32_t i = 0; i < kBankRowsAtOnce; i++) outs.push_back(&out[i * kRow]);
    for (const auto [taps, step] : {std::pair{1u, 1u}, {5, 1}, {19, 1}, {10, 2}, {18, 4}}) {
      f.weighDown(rows.data(), 4, taps, step, weights, kCount, outs.data()), keep(3);
      f.weighAcross(rows[1], taps, step, weights, kCount, outs[0]), keep();
    }
    f.weigh(rows.data(), 4, 7, 3, weights, 0.1f, kCount, outs[0]), keep();
    f.unsharp(rows[5], 0.7f, kCount, outs[0]), keep();
    const QKBLens lens{.largest = 40, .ownWeight = 1, .brightness = 1, .reaching = {10, -9}, .relative = {2, 0.5f}};
    const QKBScattering scattering{30, kWidth, kHeight, 1};
    const QKBRings rings{.count = 1,
                         .rimWeight = 1,
                         .width = kWidth,
                         .height = kHeight,
                         .obstruction = 0.7f,
                         .lampWeight = 4,
                         .lampGain = 2,
                         .leastWeight = 0.1f,
                         .personGain = 2};
    const QuarnBankPoint points[] = {{{9000, -20000}, 0.27f, 0.61f, 4e-5f, 1},
                                     {{-16000, 300}, -0.48f, -0.01f, 6e-5f, 2},
                                     {{0, 32000}, 0, -0.97f, 3e-5f, 1}};
    std::vector<int16_t> steps(in.size());
    EXPECT_TRUE(f.toSteps(in.data(), kWidth * kHeight, steps.data()));
    // Row 38, pixel 60 of the picture, far enough inside for reads around it. The position 60.5,
    // -38.5 passed below is the centre of that pixel with y counted upwards.
    constexpr size_t kPlace = 4 * (38 * kWidth + 60);
    // The row is filled with the same pixels again before each blur; otherwise a result could
    // depend on what the call before had left there.
    std::copy_n(&in[kPlace], kRow, outs[0]);
    f.blurByScattering(&steps[kPlace], kWidth, lens, scattering, 60.5f, -38.5f, kCount, outs[0]), keep();
    std::copy_n(&in[kPlace], kRow, outs[0]);
    f.blurFloatsByScattering(&in[kPlace], kWidth, lens, scattering, 60.5f, -38.5f, kCount, outs[0]), keep();
    std::copy_n(&in[kPlace], kRow, outs[0]);
    // kPlace / 2 is pixel 30 of row 19, half of both coordinates, and still falls on the first
    // component of a pixel.
    f.blurByRings(&steps[kPlace], &steps[kPlace / 2], kWidth, lens, rings, points, 60.5f, -38.5f, kCount, outs[0]);
    keep();
    for (const uint32_t format : {QRNPixelFormatBGRA8Unorm, QRNPixelFormatRGBA16Float, QRNPixelFormatRGBA8Unorm_sRGB}) {
      // 8 bytes per pixel are enough for the widest of the three formats, the one with half
      // floats. The array starts out unset, so the store must come before the load.
      alignas(8) uint8_t bytes[8 * kCount];
      const qrn_texture t{bytes, kCount, 1, 1, format, sizeof bytes, 0};
      f.store(t, 0, 0, kCount, {.clampsToAlpha = true}, rows[2]);
      f.load(t, 0, 0, kCount, {}, outs[0]), keep();
      f.store(t, 0, 0, kCount, {.clampsToAlpha = true, .curved = true}, rows[2]);
      f.load(t, 0, 0, kCount, {.curved = true}, outs[0]), keep();
    }
    std::vector<QuarnBankTaps<12>> taps(kCount);
    // Output pixel i starts at input pixel 2 * i with 12 weights of its own. The last one reads up
    // to pixel 99, within the 301 of the row.
    for (uint32_t i = 0; i < kCount; i++) taps[i].first = 2 * i, std::copy_n(weights + i, 12, taps[i].weights);
    f.resample(rows[6], taps.data(), kCount, outs[0]), keep();
    double sums[4] = {};
    f.sum(rows[3], kWidth, sums);
    // The sums become floats here and are compared with that precision.
    all.insert(all.end(), sums, sums + 4);
    return all;
  };
  // Floats are compared without tolerance. A NaN would fail as well, since it equals nothing.
  EXPECT_EQ(results(kQuarnBankFunctionsV3), results(kQuarnBankFunctionsV4));
}
