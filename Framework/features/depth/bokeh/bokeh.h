// What the two ways of blurring a portrait have in common: scattered samples (version 1) and rings (2 and 3).
#pragma once
#include "depth/ramp.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"

// The largest radius, as a part of the picture's size.
inline float maxBlurOf(const Ref<BWDictionary>& tuning) {
  return static_cast<float>(within(SDOFRenderingValue("maxBlur", tuning), 0, 1));
}

// Over a sample's blur minus the pixel's: samples that are much sharper don't count.
inline Ramp relativeWeightOf(const Ref<BWDictionary>& tuning) {
  const double threshold = SDOFRenderingValue("relativeWeightThreshold", tuning) * reciprocal(maxBlurOf(tuning));
  return {-threshold, threshold};
}

// The photo, made opaque, with the blur map in its alpha, at the origin and as large as the narrower of the two.
Ref<VLImage> photoWithBlurMap(const Ref<VLImage>& photo, const Ref<VLImage>& blurMap, const Ref<BWDictionary>& tuning);

// The photo where it is in focus, and elsewhere the blur, which lies over it and was made at that width.
Ref<VLImage> blendedByRadius(const Ref<VLImage>& photo, const Ref<VLImage>& blur, double width,
                             const Ref<BWDictionary>& tuning);

// Version 1. The scale is that of the photo against the capture; a shape that isn't known gives discs.
Ref<VLImage> scatteredSampleBlur(const Ref<VLImage>& photo, const Ref<VLImage>& blurMap,
                                 const Ref<BWDictionary>& tuning, float scale, float grain, std::string_view shape);

// How many rings of samples a disc gets. Draft level 1 asks for few, 2 for those of the tuning whatever the scale.
int nRingsFromTuningParameters(const Ref<BWDictionary>& tuning, float scale, int draftLevel,
                               const Ref<BWNumber>& aperture);

// Whether the matte changes what the rings' samples of the image weigh.
bool ringsHeedMatte(const Ref<VLImage>& image, const Ref<VLImage>& matte, const Ref<BWDictionary>& tuning);
