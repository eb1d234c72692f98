// What the decoder's stages share.
#pragma once
#include "filters/filter-kit.h"

// Noise is about the same everywhere in the square roots of light. This much is added before they are taken, so that
// noise below black is kept, and averages out.
inline constexpr double kPedestal = 1.0 / 256;

// The camera's colour of white as a kernel's argument; gray where none is given.
inline Ref<VLVector> neutralOf(const Ref<VLVector>& given) {
  const auto channel = [&](size_t c) { return given ? within(given->valueAtIndex(c), 0.01, 1) : 1; };
  return vec(channel(0), channel(1), channel(2));
}

// One of the passes within a stage. It has no edges, and its memory is free once the next has read it.
inline Ref<VLImage> pass(const VL::GeneralKernel& kernel, double reach, const Arguments& arguments) {
  return kernelImage(kernel, LXRectInfinite, grownBy(reach), arguments)->imageByInsertingIntermediate(false);
}

// Stages that look at the picture as a whole leave others alone.
inline bool hasEdges(const Ref<VLImage>& image) {
  return image && !LXRectIsEmpty(image->extent()) && !LXRectIsInfinite(image->extent());
}
