/*
 * Opens ICC profiles from memory with lcms2 and turns its tone curves into this library's formulas
 * or samples. Every profile opened here belongs to one shared context, whose allocator refuses
 * large blocks. Callers try lxFormulaOf first and take lxSamplesOf when it gives nothing.
 */
#include "Lattix/Color/OpenProfile.h"

#include <cmath>
#include <cstdlib>

#include "Lattix/Color/ToneCurve.h"

static constexpr size_t kLargestProfile = 64 << 20;

// A few bytes of a hostile profile can ask for gigabytes. Valid ones never need this much in one block.
static constexpr size_t kLargestBlock = 32 << 20;
static void* allocate(cmsContext, cmsUInt32Number size) { return size > kLargestBlock ? nullptr : std::malloc(size); }
// A refused request leaves the old block valid, as a failed realloc does.
static void* reallocate(cmsContext, void* p, cmsUInt32Number size) {
  return size > kLargestBlock ? nullptr : std::realloc(p, size);
}
static void release(cmsContext, void* p) { std::free(p); }

cmsContext lxProfileContext() {
  static const cmsContext shared = [] {
    // The three null entries are optional. lcms2 builds those functions on the first ones, so the
    // limit applies to them too.
    cmsPluginMemHandler memory{{cmsPluginMagicNumber, 2000, cmsPluginMemHandlerSig, nullptr},
                               allocate,
                               release,
                               reallocate,
                               nullptr,
                               nullptr,
                               nullptr};
    return cmsCreateContext(&memory, nullptr);
  }();
  return shared;
}

LXOpenProfile lxOpenProfile(const BWData& data) {
  // An ICC header alone takes 128 bytes.
  if (data.length() < 128 || data.length() > kLargestProfile) return nullptr;
  return LXOpenProfile(
      cmsOpenProfileFromMemTHR(lxProfileContext(), data.bytes(), static_cast<cmsUInt32Number>(data.length())));
}

Ref<LXColorTRC> lxFormulaOf(const cmsToneCurve& curve) {
  const int type = cmsGetToneCurveParametricType(&curve);
  // Type 0 is a table and negative types are inverted formulas. Neither has a counterpart here.
  if (type < 1 || type > 5) return nullptr;
  static constexpr int counts[] = {1, 3, 4, 5, 7};
  const double* p = cmsGetToneCurveParams(&curve);
  if (type == 1) return lxPowerCurve(p[0]);
  float q[7] = {};
  for (int i = 0; i < counts[type - 1]; i++) {
    // The negated comparison also rejects NaN.
    if (!(std::fabs(p[i]) < 1000)) return nullptr;
    q[i] = static_cast<float>(p[i]);
  }
  return make<LXColorTRC>(LXColorTRCFunction{type - 1, q[0], q[1], q[2], q[3], q[4], q[5], q[6]});
}

std::vector<float> lxSamplesOf(const cmsToneCurve& curve) {
  std::vector<float> samples(kLXCurveSamples);
  for (size_t i = 0; i < kLXCurveSamples; i++)
    samples[i] = cmsEvalToneCurveFloat(&curve, static_cast<float>(i) / (kLXCurveSamples - 1));
  return samples;
}
