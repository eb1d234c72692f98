// Helpers that the decoder's stages share.
#pragma once
#include <cmath>

#include "filters/filter-kit.h"

// The camera's colour of white as a kernel's argument; gray where none is given.
inline Ref<VLVector> neutralOf(const Ref<VLVector>& given) {
  const auto channel = [&](size_t c) { return given ? within(given->valueAtIndex(c), 0.01, 1) : 1; };
  return vec(channel(0), channel(1), channel(2));
}

// The noise as a multiple of that at ISO 100, from a stage's input.
inline double noiseOf(const VLInput<BWNumber>& scale) { return within(scale->doubleValue(), 0.1, 100); }

// Noise is reduced in square roots of light, where it has about the same strength everywhere except around black, where
// the sensor's own noise remains. So an offset is added before the root is taken. This returns the root of the offset,
// which stands for black; below it the roots continue in a straight line. So noise stays small there, even in the
// channel that white balance amplifies most.
inline double rootOfBlack(double noise, const VLVector& neutral) {
  constexpr double kLeast = 1.0 / 256, kAtISO100 = 1.0 / 16000;
  return std::sqrt(std::max(kLeast, kAtISO100 * noise * noise / std::min({neutral.X(), neutral.Y(), neutral.Z()})));
}

// A pass within a stage. Its image is infinite, and its memory is free once the next pass has read it.
inline Ref<VLImage> pass(const VL::GeneralKernel& kernel, double reach, const Arguments& arguments) {
  return kernelImage(kernel, LXRectInfinite, grownBy(reach), arguments)->imageByInsertingIntermediate(false);
}

// Stages that need the whole image leave empty and infinite ones as they are.
inline bool hasEdges(const Ref<VLImage>& image) {
  return image && !LXRectIsEmpty(image->extent()) && !LXRectIsInfinite(image->extent());
}
