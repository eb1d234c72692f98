// Blurs of a camera that moves, or zooms, while its shutter is open.
#include <cmath>

#include "core/geometry.h"
#include "core/host.h"
#include "filters/bank-processor.h"
#include "filters/blur/motion-blur.vlkl.h"
#include "filters/blur/reach.h"
#include "filters/blur/stencils.h"
#include "filters/processor-rows.h"

namespace {

// Calls `pass` with steps of 1, 2, 4… pixels, and a strength, until the variances add up to the square of the radius.
// Only the last has a strength below 1, so that the blur grows with the radius. It spreads a little less than its
// share.
void forEachPass(float radius, const std::function<void(float step, float strength)>& pass) {
  radius = std::min<float>(radius, kMostBlurReach);
  const float variance = radius * radius;
  float step = 1, reached = 0, next = 13.f / 12;
  while (variance > next) {
    pass(step, 1);
    step *= 2;
    reached = next;
    next += step * step;
  }
  pass(step, (variance - reached) / (next - reached));
}

// Five reads in a line, a step apart.
struct Smear {
  double dx, dy, beside;  // one step, and the weight one step from the middle
  double weight(int steps) const { return steps ? std::pow(beside, std::abs(steps)) : 1 - 2 * beside * (1 + beside); }
};

Stencils stencilsOf(const std::vector<Smear>& smears) {
  Stencils stencils(QKBImageStencils::Sum);
  for (auto s = smears.rbegin(); s != smears.rend(); ++s) {
    stencils.beginStage();
    for (int i = -2; i <= 2; ++i) stencils.read(i * s->dx, i * s->dy, s->weight(i));
  }
  return stencils;
}

class VLMotionBlur final : public VLFilter {
  VL_FILTER(VLMotionBlur, VLFilter, "8.3", "10.4", {Blur, StillImage, Video, BuiltIn},
            "Smears a picture along a direction, as a moving camera does.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 20, .min = 0, .sliderMin = 0, .sliderMax = 100,
           .identity = 0, .about = "The standard deviation of the blur in pixels, which may be up to a tenth less.");
  VL_INPUT(BWNumber, inputAngle, .about = "The direction of the motion.");

  bool isIdentity() override { return !(inputRadius->floatValue() >= 0.001); }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const float angle = std::isfinite(inputAngle->floatValue()) ? inputAngle->floatValue() : 0;
    constexpr float kMostRadius = 4729;  // with a larger radius, passes would read more at once than textures hold
    std::vector<Smear> smears;
    forEachPass(std::min(inputRadius->floatValue(), kMostRadius), [&](float step, float strength) {
      smears.push_back({step * std::cos(angle), step * std::sin(angle), 0.25 * strength});
    });

    Ref<VLImage> image = inputImage->imageBySamplingLinear();
    LXRect shown = image->extent();  // the extent without pixels that a pass barely touches
    for (const Smear& s : smears) {
      const double reachX = 2 * std::fabs(s.dx), reachY = 2 * std::fabs(s.dy);
      shown = LXRectInset(shown, -std::floor(reachX), -std::floor(reachY));
      const Region region = grownBy(std::ceil(reachX), std::ceil(reachY));
      image = kernelImage(VL::_motionBlur, region(0, image->extent()), region,
                          {image, vec(s.dx, s.dy, s.weight(0), s.weight(1))});
    }
    return withBankForm(image, [&] { return stencilsOf(smears).appliedTo(inputImage, image->extent()); })
        ->imageByCroppingToRect(shown);
  }
};

// Returns the area that a rectangle covers while it is scaled about the centre, from 1 to the factor.
LXRect swept(const LXRect& r, LXPoint center, double factor) {
  const LXRect end = VL::Rectangle(r).translate(-center.x, -center.y).scale(factor).translate(center.x, center.y);
  if (LXRectIsNull(end)) return end;
  const auto fits = [](double from, double length) { return from > -INT32_MAX && from + length < INT32_MAX; };
  return fits(end.x, end.width) && fits(end.y, end.height) ? LXRectUnion(r, end) : LXRectInfinite;
}

// Region of interest of reads from each pixel to `factor` times its distance from the centre, with interpolation.
LXRect readFor(const LXRect& r, LXPoint center, double factor) {
  return LXRectInset(swept(r, center, factor), -0.5, -0.5);
}
// Returns all pixels whose reads touch the rectangle, even if only by interpolation.
LXRect reachedFrom(const LXRect& r, LXPoint center, double factor) {
  return LXRectIntegral(swept(LXRectInset(r, -0.5, -0.5), center, 1 / factor));
}
// Returns the pixels whose reads do more than touch the rectangle.
LXRect shownOf(const LXRect& r, LXPoint center, double factor) {
  constexpr double kSnap = 0.001;
  return LXRectIntegral(LXRectInset(swept(r, center, 1 / factor), kSnap, kSnap));
}
Ref<VLImage> alongRays(const VL::GeneralKernel& kernel, const Ref<VLImage>& image, LXPoint center, double factor,
                       Arguments others) {
  others.insert(others.begin(), {image, vec(center.x, center.y)});
  return kernelImage(
      kernel, reachedFrom(image->extent(), center, factor),
      [=](int, const LXRect& r) { return readFor(r, center, factor); }, others);
}

// Returns where a zoom blur takes its hundred samples: from `k` times a pixel's distance from the centre to the pixel
// itself, closest together halfway.
std::vector<double> partsOfZoom(double k) {
  std::vector<double> parts;
  for (int n = 0; n < 100; ++n) {
    const double t = n / 99.0 - 0.5;
    parts.push_back(std::lerp(k, 1, (t + t * t * t) * 0.8 + 0.5));
  }
  return parts;
}

Ref<VLImage> tableOf(const std::vector<double>& numbers) {
  const std::vector<float> row(numbers.begin(), numbers.end());
  return tableImage("VLZoomBlur", BWData::withBytes(row.data(), row.size() * sizeof(float)), row.size(), 1, kVLFormatRf,
                    false);
}

// Does the same as the kernel _zoom, for an infinite pattern, whose region of interest would be far larger than the
// result. Instead it averages a hundred copies, each of which computes the pattern where it is read.
Ref<VLImage> zoomedAsCopies(const Ref<VLImage>& pattern, LXPoint center, double factor) {
  const auto meanOf = [](const Arguments& ten) { return kernelImage(VL::_meanOfTen, LXRectInfinite, ten); };
  Arguments means, copies;
  for (const double k : partsOfZoom(factor)) {
    const Region region = [=](int, const LXRect& r) {
      return VL::Rectangle(r).translate(-center.x, -center.y).scale(k).translate(center.x, center.y);
    };
    copies.emplace_back(kernelImage(VL::_zoomed, LXRectInfinite, region, pattern, {vec(center.x, center.y), k}));
    // Averages ten copies at a time into an intermediate: one program for all hundred would take long to compile. If
    // the library split that program itself, the part below a copy could need a huge intermediate.
    if (copies.size() == 10) means.emplace_back(meanOf(std::exchange(copies, {}))->_imageByRenderingToIntermediate());
  }
  return meanOf(means);
}

// Does the same as the kernel _zoom, in the kernel bank.
class VLZoomProcessor final : public NeighborhoodProcessor {
  VL_PROCESSOR(VLZoomProcessor)

  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    return readFor(r, centerOf(arguments), (*arguments)["factor"]->doubleValue());
  }

 private:
  static LXPoint centerOf(const Ref<BWDictionary>& arguments) {
    return as<VLVector>((*arguments)["center"])->LXPointValue();
  }
  Ref<QKBUnaryImageKernel> kernel(const Call& call) const override {
    const LXPoint center = centerOf(call.arguments);
    return QKBImageRadialMean::withDevice(call.device, center.x, topRowFirst() ? -center.y : center.y,
                                          partsOfZoom((*call.arguments)["factor"]->doubleValue()));
  }
};

class VLZoomBlur final : public VLFilter {
  VL_FILTER(
      VLZoomBlur, VLFilter, "8.3", "10.4", {Blur, StillImage, Video, BuiltIn},
      "Smears a picture along the rays from a point, as zooming does. Outwards that makes it many times as large; crop "
      "it.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputAmount, .type = Distance, .def = 20, .sliderMin = -200, .sliderMax = 200, .identity = 0,
           .about = "By how many steps of 2% the picture grows or, if it is negative, shrinks.");

  // Older applications expect that the amount can't be negative.
  Ref<BWDictionary> customAttributes() const override {
    if (VL::host().current) return nullptr;
    return BWDictionary::of(
        {{"inputAmount", BWDictionary::of({{kVLAttributeMin, 0.0}, {kVLAttributeSliderMin, 0.0}})}});
  }
  void setValueForUndefinedKey(Any value, std::string_view key) override {
    isAmount(key) ? setValue(std::move(value), "inputAmount")
                  : VLFilter::setValueForUndefinedKey(std::move(value), key);
  }
  Ref<BWObject> valueForUndefinedKey(std::string_view key) const override {
    return isAmount(key) ? inputAmount.object() : VLFilter::valueForUndefinedKey(key);
  }

  bool isIdentity() override {
    const float amount = inputAmount->floatValue();
    return !((VL::host().current ? std::fabs(amount) : amount) >= 0.001);
  }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const LXPoint center{static_cast<float>(inputCenter->X()), static_cast<float>(inputCenter->Y())};
    if (!VL::host().current) return inPasses(center);
    const double k = std::pow(0.98, within(inputAmount->floatValue(), -1000, 1000));
    constexpr double kFar = 2;
    if (k > kFar && LXRectIsInfinite(inputImage->_extentThatRepeats())) return zoomedAsCopies(inputImage, center, k);
    const auto source = inputImage->imageBySamplingLinear();
    const LXRect shown = shownOf(source->extent(), center, k);
    const auto image = alongRays(VL::_zoom, source, center, k, {tableOf(partsOfZoom(k))});
    if (!std::isfinite(center.x + center.y)) return image->imageByCroppingToRect(shown);
    return withBankForm(image,
                        [&] {
                          return VLZoomProcessor::shared().applyWithExtent(
                              image->extent(), {source}, {{"center", vec(center.x, center.y)}, {"factor", k}});
                        })
        ->imageByCroppingToRect(shown);
  }

 private:
  static bool isAmount(std::string_view key) { return key == kVLInputRadiusKey && !VL::host().desktop; }

  // Blurs in several passes, as older applications expect.
  Ref<VLImage> inPasses(LXPoint center) const {
    Ref<VLImage> image = inputImage->imageBySamplingLinear();
    LXRect shown = image->extent();
    forEachPass(inputAmount->floatValue(), [&](float step, float f) {
      const auto k = static_cast<float>(std::pow(0.995, step)), k2 = k * k, k4 = k2 * k2;
      shown = shownOf(shown, center, k4);
      image = alongRays(VL::_zoomBlur, image, center, k4,
                        {vec(k, k2, k2 * k, k4), vec(0.1 * f, 0.15 * f, 0.2 * f, 0.25 * f), 1 - 0.7 * f});
    });
    return image->imageByCroppingToRect(shown);
  }
};

}  // namespace
