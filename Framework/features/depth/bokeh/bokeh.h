// Shared by the two blurs for portraits: scattered samples (version 1) and rings of samples (versions 2 and 3).
#pragma once
#include "depth/ramp.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"

// The largest blur radius, relative to the image's size.
inline float maxBlurOf(const Ref<BWDictionary>& tuning) {
  return static_cast<float>(within(SDOFRenderingValue("maxBlur", tuning), 0, 1));
}

// The ramp over the difference of a sample's blur and the pixel's. Samples that are much sharper than the pixel don't
// count.
inline Ramp relativeWeightOf(const Ref<BWDictionary>& tuning) {
  const double threshold = SDOFRenderingValue("relativeWeightThreshold", tuning) * reciprocal(maxBlurOf(tuning));
  return {-threshold, threshold};
}

// Returns the opaque photo with the blur map in its alpha. The image lies at the origin, and has the size of the photo
// or of the blur map, whichever is narrower.
Ref<VLImage> photoWithBlurMap(const Ref<VLImage>& photo, const Ref<VLImage>& blurMap, const Ref<BWDictionary>& tuning);

// Returns the photo where it is in focus, and the blurred image elsewhere. `width` is the width at which the image was
// blurred.
Ref<VLImage> blendedByRadius(const Ref<VLImage>& photo, const Ref<VLImage>& blur, double width,
                             const Ref<BWDictionary>& tuning);

// The blur of version 1. `scale` is the photo's size relative to the capture. Unknown shapes give discs.
Ref<VLImage> scatteredSampleBlur(const Ref<VLImage>& photo, const Ref<VLImage>& blurMap,
                                 const Ref<BWDictionary>& tuning, float scale, float grain, std::string_view shape);

// The number of rings of samples in a blur disc. Draft level 1 uses few. Level 2 uses the tuning's number at any scale.
int nRingsFromTuningParameters(const Ref<BWDictionary>& tuning, float scale, int draftLevel,
                               const Ref<BWNumber>& aperture);

// Whether the matte changes the weights of the samples.
bool ringsHeedMatte(const Ref<VLImage>& image, const Ref<VLImage>& matte, const Ref<BWDictionary>& tuning);
