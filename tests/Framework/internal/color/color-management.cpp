// The colour-management kernels against the formulas of their standards, in doubles.
#include <gtest/gtest.h>

#include <cmath>

#include "core/vec.h"
#include "software/pixel-sampler.h"

namespace vlkernel {
vec4 _pq_eotf(vec4, float), _pq_inv_eotf(vec4, float), _hlg_oetf(vec4, float), _hlg_inv_oetf(vec4, float);
vec4 _hlg_lumscale(vec4, vec4, vec2), _hlg_srmapping(vec4, vec4, vec2);
vec4 _pq_tonemapping(vec4, vec2, vec3, vec4, vec2, vec2, vec4);
vec4 _cmlut(vec4, const VL::PixelSampler*, vec2), _cm1x3lut(vec4, const VL::PixelSampler*, vec2);
vec4 _cmcubeopaque(vec4, const VL::PixelSampler*, vec4);
vec4 _cmtetrahedra(vec4, const VL::PixelSampler*, vec4);
vec4 _flexLumaScaling(vec4, vec2, vec4, float, const VL::PixelSampler*, vec2);
}  // namespace vlkernel

namespace {

namespace cpu = vlkernel;

// The tolerance grows with the expected value b, and the added 1e-6 keeps an expected 0 from
// demanding exact equality.
void expectNear(vec4 a, vec4 b, float relative = 2e-5f) {
  for (int i = 0; i < 4; i++) {
    const float x = (&a.x)[i], y = (&b.x)[i];
    EXPECT_NEAR(x, y, relative * std::fabs(y) + 1e-6f) << "component " << i;
  }
}

// The PQ curve of SMPTE ST 2084 from signal to light, where 1 is the peak of 10000 cd/m². Near
// signal 0 the max keeps pow from getting a negative base, which would give NaN.
double pqToLinear(double v) {
  const double y = std::pow(v, 1 / 78.84375);
  return std::pow(std::max(y - 0.8359375, 0.0) / (18.8515625 - 18.6875 * y), 1 / 0.1593017578125);
}
// The HLG curve for light from 0 to 1. Both branches give 0.5 at 1/12, since sqrt(3 / 12) = 0.5,
// so the 0.5 expected below tests the seam.
double hlgFromLinear(double v) {
  return v <= 1 / 12.0 ? std::sqrt(3 * v) : 0.17883277 * std::log(12 * v - 0.28466892) + 0.55991073;
}

TEST(ColorManagement, TransferFunctions) {
  EXPECT_EQ(cpu::_pq_eotf({0, 1, -1, 0.5}, 1), (vec4{0, 1, -1, 0.5}));
  EXPECT_EQ(cpu::_pq_eotf({1.2f, -1.2f, 9, 1}, 2), (vec4{2, -2, 2, 1}));  // as a damaged frame has it
  // Unlike PQ above, HLG goes on past 1: (exp((1.05 - 0.55991) / 0.17883) + 0.28467) / 12 ≈
  // 1.3149. The division by 12 is the scale argument.
  expectNear(cpu::_hlg_inv_oetf({1.05f, -1.05f, 1.09f, 1}, 1 / 12.0f), {1.3149f, -1.3149f, 1.6386f, 1}, 1e-3f);
  for (float v : {0.01f, 0.1f, 0.35f, 0.58f, 0.75f, 0.99f}) {
    const float linear = float(pqToLinear(v));
    expectNear(cpu::_pq_eotf({v, -v, 0, 1}, 2), {2 * linear, -2 * linear, 0, 1}, 2e-4f);
    expectNear(cpu::_pq_inv_eotf(cpu::_pq_eotf({v, -v, 0.5, 1}, 100), 0.01f), {v, -v, 0.5, 1});
    const float hlg = float(hlgFromLinear(v));
    expectNear(cpu::_hlg_oetf({v, -v, 1 / 12.0f, 1}, 1), {hlg, -hlg, 0.5, 1});
    expectNear(cpu::_hlg_inv_oetf({hlg, -hlg, 1, 1}, 1 / 12.0f), {v, -v, 1, 1}, 1e-4f);
  }
}

TEST(ColorManagement, Luminance) {
  // The luminance is 0.25 · 0.5 + 0.5 · 0.25 + 0.25 · 0.125 = 0.28125, and alpha stays out of the
  // scaling.
  expectNear(cpu::_hlg_lumscale({0.5, 0.25, 0.125, 1}, {0.25, 0.5, 0.25, 0}, {0.2f, 3}),
             vec4{0.5, 0.25, 0.125, 0} * float(3 * std::pow(0.28125, 0.2)) + vec4{0, 0, 0, 1});
  // Keeps the luminance, and raises each component to a power.
  const vec4 scene = cpu::_hlg_srmapping({0.5, 0.25, -0.1f, 1}, {0.25, 0.5, 0.25, 0}, {1.2f, 1});
  EXPECT_NEAR(0.25 * scene.x + 0.5 * scene.y + 0.25 * scene.z, 0.25 * 0.5 + 0.5 * 0.25 - 0.025, 1e-5);
  // The factor that restores the luminance is common to the components and cancels in a ratio,
  // which leaves (0.5 / 0.25)^1.2.
  EXPECT_NEAR(scene.x / scene.y, std::pow(2, 1.2), 1e-5);

  const vec2 m{0.1593017578125f, 78.84375f};
  const vec3 c{0.8359375f, 18.8515625f, 18.6875f};
  const vec4 levels{0.9f, 0, 0, 0}, weights{0.2627f, 0.678f, 0.0593f, 0};
  const auto mapped = [&](vec4 s) {
    return cpu::_pq_tonemapping(s, m, c, levels, {0, 0.8f}, {0.7f, 1 / 0.3f}, weights);
  };
  EXPECT_EQ(mapped({0, 0, 0, 1}), (vec4{0, 0, 0, 1}));
  expectNear(mapped({100, 50, 20, 1}), {100, 50, 20, 1}, 1e-4f);  // below the knee
  // The weights sum to 1, so this gray's luminance equals its component. Its PQ signal of 0.9 has
  // to land on 0.9 · 0.8 = 0.72.
  const double peak = 10000 * pqToLinear(0.9);
  expectNear(mapped(vec4{1, 1, 1, 0} * float(peak) + vec4{0, 0, 0, 1}),
             vec4{1, 1, 1, 0} * float(10000 * pqToLinear(0.72)) + vec4{0, 0, 0, 1}, 1e-3f);
}

TEST(ColorManagement, Tables) {
  float curve[4][4] = {{0, 1, 2, 1}, {0.1f, 1, 3, 1}, {0.5f, 1, 4, 1}, {1, 1, 6, 1}};
  const VL::PixelSampler lut(curve, 4, 1, sizeof curve, VL::kVLFormatRGBAf);
  // The 3 maps 0 to 1 onto entries 0 to 3. Red 0.5 falls between entries 1 and 2, (0.1 + 0.5) / 2
  // = 0.3, green 1/3 hits entry 1, and blue 7 is held at the last entry, 6.
  expectNear(cpu::_cmlut({0.5, 1 / 3.0f, 7, 0.5}, &lut, {3, 0.5}), {0.3f, 1, 6, 0.5});
  // Red alone selects the position here, so the two 9s have no effect and blue becomes (3 + 4) / 2
  // = 3.5.
  expectNear(cpu::_cm1x3lut({0.5, 9, 9, 1}, &lut, {3, 0.5}), {0.3f, 1, 3.5f, 1});
  expectNear(cpu::_flexLumaScaling({0.5, 0.5, 0.5, 1}, {}, {0, 0, 0, 1}, 2, &lut, {3, 0.5}), {0.3f, 0.3f, 0.3f, 1});
  expectNear(cpu::_flexLumaScaling({-0.9f, 0.5, 0, 1}, {}, {1, 1, 0, 0}, 2, &lut, {3, 0.5}), {0, 0.3f, 0, 1});

  float cube[4][2][4];  // 2 × 2 × 2 entries, each of which is its own colour
  for (int b = 0; b < 2; b++)
    for (int g = 0; g < 2; g++)
      for (int r = 0; r < 2; r++)
        for (int i = 0; i < 4; i++) cube[b * 2 + g][r][i] = float(i == 0 ? r : i == 1 ? g : i == 2 ? b : 1);
  const VL::PixelSampler table(cube, 2, 4, sizeof cube[0], VL::kVLFormatRGBAf);
  expectNear(cpu::_cmcubeopaque({0.25, 0.5, 0.75, 0.5}, &table, {1, 0, 1, 1}), {0.25, 0.5, 0.75, 0.5});
  expectNear(cpu::_cmcubeopaque({1, 2, -1, 1}, &table, {1, 0, 1, 1}), {0.9999f, 0.9999f, 0.0001f, 1});
  // Tetrahedral interpolation computes grays only from the black and the white corner.
  expectNear(cpu::_cmtetrahedra({0.25, 0.5, 0.75, 0.5}, &table, {1, 0, 1, 1}), {0.25, 0.5, 0.75, 0.5});
  expectNear(cpu::_cmtetrahedra({1, 2, -1, 1}, &table, {1, 0, 1, 1}), {1, 1, 0, 1});
  // Corner r + 2g + 4b runs over all but black (0) and white (7). With a red of 9 in those six, a
  // gray that read one of them would miss 0.3.
  for (int corner = 1; corner < 7; corner++) cube[corner / 2][corner % 2][0] = 9;
  expectNear(cpu::_cmtetrahedra({0.3f, 0.3f, 0.3f, 1}, &table, {1, 0, 1, 1}), {0.3f, 0.3f, 0.3f, 1});
}

}  // namespace
