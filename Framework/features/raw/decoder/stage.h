// What the decoder's stages share.
#pragma once
#include <cmath>

#include "filters/filter-kit.h"

// The camera's colour of white as a kernel's argument; gray where none is given.
inline Ref<VLVector> neutralOf(const Ref<VLVector>& given) {
  const auto channel = [&](size_t c) { return given ? within(given->valueAtIndex(c), 0.01, 1) : 1; };
  return vec(channel(0), channel(1), channel(2));
}

// A multiple of the noise at ISO 100, as stages are told of it.
inline double noiseOf(const VLInput<BWNumber>& scale) { return within(scale->doubleValue(), 0.1, 100); }

// Noise is about the same everywhere in the square roots of light, but around black, where the sensor's own is left.
// Those that are taken for it begin with this one of black, and go on below it in a line. So it stays small there, most
// of all in the colour that is amplified most for white.
inline double rootOfBlack(double noise, const VLVector& neutral) {
  constexpr double kLeast = 1.0 / 256, kAtISO100 = 1.0 / 16000;
  return std::sqrt(std::max(kLeast, kAtISO100 * noise * noise / std::min({neutral.X(), neutral.Y(), neutral.Z()})));
}

// One of the passes within a stage. It has no edges, and its memory is free once the next has read it.
inline Ref<VLImage> pass(const VL::GeneralKernel& kernel, double reach, const Arguments& arguments) {
  return kernelImage(kernel, LXRectInfinite, grownBy(reach), arguments)->imageByInsertingIntermediate(false);
}

// Stages that look at the picture as a whole leave others alone.
inline bool hasEdges(const Ref<VLImage>& image) {
  return image && !LXRectIsEmpty(image->extent()) && !LXRectIsInfinite(image->extent());
}
