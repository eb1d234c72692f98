/*
 * Runs one blur pass along an axis with a kernel that fits the number of taps. For a current host,
 * reaches of 2, 4 and 6 hand over taps directly. Other cases go through Pairs, which folds two
 * taps into one read between pixels, so the caller must supply an image that is sampled linearly.
 */
#include "filters/blur/gaussian-pass.h"

#include <array>

#include "core/host.h"
#include "filters/blur/gaussian-blur.vlkl.h"

namespace {

// Pairs of taps, each read by one bilinear sample. Both sides share the middle tap.
struct Pairs {
  std::array<double, 5> offset{}, weight{};
  int reach = 1;
  explicit Pairs(const QKBGaussianSteps::Taps& t) {
    // The middle tap is halved because the mirrored read adds the other half: taps of 0.4 and 0.2
    // give a weight of 0.4 at offset 0.5.
    weight[0] = t[0] * 0.5 + t[1];
    offset[0] = t[1] / weight[0];
    for (int i = 1; i < 5; ++i) {
      const double a = t[2 * i], b = t[2 * i + 1];
      // Skipping a negligible pair also avoids dividing by zero, and its weight stays 0.
      if (a + b < 0.00001) continue;
      weight[i] = a + b;
      offset[i] = 2 * i + b / weight[i];
      reach = 2 * i + 1;
    }
  }
};

}  // namespace

Ref<VLImage> gaussianPass(const Ref<VLImage>& image, const QKBGaussianSteps& steps, Axis axis,
                          const Ref<BWDictionary>& options) {
  const auto& t = steps.taps;
  int reach = steps.reach;
  const auto pass = [&](const VL::GeneralKernel& kernel, const Arguments& arguments) {
    const auto [dx, dy] = asXY(axis, reach);
    const Region region = [=](int, const LXRect& r) {
      return LXRectIsEmpty(r) ? r : LXRectIntegral(LXRectInset(r, -dx, -dy));
    };
    return kernelImage(kernel, LXRectInset(image->extent(), -dx, -dy), region, arguments, options);
  };

  if (VL::host().current) {
    const Any step = asXY(axis, 1);
    const auto inner = vec(t[0], t[1], t[2], reach == 2 ? 0 : t[3]);
    if (reach == 2) return pass(VL::_gaussianBlur5, {image, step, inner});
    if (reach == 4) return pass(VL::_gaussianBlur9, {image, step, inner});
    if (reach == 6) return pass(VL::_gaussianBlur13, {image, step, inner, vec(t[4], t[5], t[6], 0)});
  }

  const Pairs p(t);
  // The lambda pass captures reach by reference, so this must precede the calls below, whose
  // extents and regions grow by the new value.
  reach = p.reach;
  const auto places = [&](double a, double b) { return axis == Axis::X ? vec(a, 0, b, 0) : vec(0, a, 0, b); };
  const auto o01 = places(p.offset[0], p.offset[1]), o23 = places(p.offset[2], p.offset[3]);
  const auto weights = vec(p.weight[0], p.weight[1], p.weight[2], p.weight[3]);
  switch (reach) {
    case 1: return pass(VL::_gaussianBlur3, {image, o01});
    case 3: return pass(VL::_gaussianBlur7, {image, o01, vec(p.weight[0], p.weight[1])});
    case 5: return pass(VL::_gaussianBlur11, {image, o01, o23, weights});
    case 7: return pass(VL::_gaussianBlur15, {image, o01, o23, weights});
    // Only a reach of 9 gets here; its fifth pair no longer fits the four-component vectors.
    default: return pass(VL::_gaussianBlur19, {image, o01, o23, asXY(axis, p.offset[4]), weights, vec(p.weight[4], 0)});
  }
}
