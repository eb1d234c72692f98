// Tone mapping: compresses images that are brighter than white to what a display can show. Headrooms are multiples of
// white.
#include <cmath>

#include "Velorin/VLToneMapHeadroom.h"
#include "filters/color/headroom.vlkl.h"
#include "filters/filter-kit.h"

namespace {

struct Uniforms {
  enum { Unchanged, Clamp, ToneMap } mode = Unchanged;
  float srcHR = 0, targHR = 0;
  float targRefWt = 0;  // the level that white is mapped to
  // The shoulder has the control points (1, targRefWt), (m, targHR) and (srcHR, targHR). At a level x its parameter is
  // t = (√(q·x + r) + offset) / q, and its value targRefWt + drop·t·(t − 2).
  float q = 0, r = 0, offset = 0, drop = 0;

  // Maps a level as the kernels do.
  float mapped(float x) const {
    if (mode == Clamp) return std::fmin(targHR, x);
    if (x <= 1) return x * targRefWt;
    const float t = (std::sqrt(std::max(q * x + r, 0.0f)) + offset) / q;
    return std::min(x < srcHR ? drop * t * (t - 2) + targRefWt : targHR, x);
  }
};

// Computes the curve for a source and a target headroom; 0 stands for an unknown one.
Uniforms calcUniforms(float source, float target) {
  if (target == 0 || std::isinf(target) || std::isinf(source)) return {};
  if (source == 0) return {Uniforms::Clamp, target, target};
  if (target >= source) return {Uniforms::Clamp, source, source};
  // White is darkened to make room above it: to a half at most, and less where the target has room of its own.
  const float withoutRoom = 1 - 0.5f * std::min((source - 1) / 3.9261084f, 1.0f);
  const float white = std::min((target - 1) * 0.29999402f + withoutRoom, 1.0f);
  const float m = target / white;
  // If the middle control point is halfway, q is 0, and the formula for t divides by it. So the end point is moved
  // slightly.
  const float least = 0.001f * target / 3, q = 1 + source - 2 * m;
  const float end = std::fabs(q) <= least ? source + least - q : source;
  return {Uniforms::ToneMap, source, target, white, 1 + end - 2 * m, m * m - end, 1 - m, white - target};
}

float normalized(float headroom) { return headroom > 0 ? std::max(headroom, 1.0f) : 0; }

class VLToneMapHeadroom final : public VLFilter {
  VL_FILTER(VLToneMapHeadroom, VLFilter, "18", "15.0",
            {ColorAdjustment, Video, Interlaced, HighDynamicRange, NonSquarePixels, StillImage, BuiltIn},
            "Compresses the light of an image of high dynamic range into a smaller headroom. What is no brighter than "
            "white gets darker with it, by up to a stop.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputSourceHeadroom, .type = Scalar, .min = 1, .max = 32, .sliderMin = 1, .sliderMax = 8,
           .about =
               "How many times brighter than white the image gets; without it, what the image says of itself. Where "
               "that says nothing either, as in OpenEXR files, what is too bright is cut, not compressed.");
  VL_INPUT(BWNumber, inputTargetHeadroom, .type = Scalar, .def = 1, .min = 1, .max = 32, .sliderMin = 1, .sliderMax = 8,
           .about = "How many times brighter than white the result may get.");

  // The headroom of a changed HDR image may be unknown. Then it is the peak that tone mapping assumes.
  float srcHeadroom() const {
    if (inputSourceHeadroom) return normalized(inputSourceHeadroom->floatValue());
    const float known = inputImage->contentHeadroom(), light = inputImage->_light();
    return normalized(known > 0 || light <= 1 ? known : light);
  }
  float targetHeadroom() const { return normalized(inputTargetHeadroom->floatValue()); }

  Ref<BWNumber> outputValue(const Ref<BWNumber>& level) const {
    const Uniforms u = calcUniforms(srcHeadroom(), targetHeadroom());
    return u.mode == Uniforms::Unchanged ? level : as<BWNumber>(Any(u.mapped(level->floatValue())));
  }

  Ref<VLImage> output() override {
    const Uniforms u = calcUniforms(srcHeadroom(), targetHeadroom());
    if (!inputImage || u.mode == Uniforms::Unchanged) return inputImage;
    // A colour space may have a tone curve of its own, which is better.
    if (const auto own = inputImage->colorSpace(); LXColorSpaceContainsFlexGTCInfo(own))
      return inputImage->imageByColorMatchingWorkingSpaceToColorSpace(own)->_imageByToneMappingColorSpaceToWorkingSpace(
          own, targetHeadroom());
    const auto wide = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearITUR_2020);
    return inColorSpace(inputImage, wide, [&](const Ref<VLImage>& image) {
      const auto straight = image->imageByUnpremultiplyingAlpha();
      const Ref<BWDictionary> options{{kVLImageContentHeadroom, u.targHR}};
      const auto mapped =
          u.mode == Uniforms::Clamp
              ? kernelImage(VL::_headroomClamp, straight->extent(), {straight, u.targHR}, options)
              : kernelImage(VL::_headroomToneMap, straight->extent(),
                            {straight, u.srcHR, u.targHR, u.targRefWt, vec(u.q, u.r, u.offset, u.drop)}, options);
      return mapped->imageByPremultiplyingAlpha();
    });
  }
};

}  // namespace

Ref<BWNumber> VLToneMapHeadroomOutputValue(const Ref<VLFilter>& filter, const Ref<BWNumber>& level) {
  const auto* toneMap = bwCast<VLToneMapHeadroom>(filter.get());
  return toneMap ? toneMap->outputValue(level) : nullptr;
}

float VLToneMapHeadroomTargetHeadroom(const Ref<VLFilter>& filter) {
  const auto* toneMap = bwCast<VLToneMapHeadroom>(filter.get());
  return toneMap ? toneMap->targetHeadroom() : 0;
}
