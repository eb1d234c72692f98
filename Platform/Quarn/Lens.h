// How a lens draws what is out of focus, from samples at random places of each pixel's disc.
#pragma once
#include <cstdint>

struct QKBLens {
  float largest;  // the radius in pixels where alpha is 1
  float sharp;    // pixels with a smaller one stay as they are
  float ownWeight;
  float brightness;  // how much more a sample counts that is bright
  // Slopes and offsets of what a sample weighs between 0 and 1: over its radius by its distance from the pixel, and
  // over how much larger its share of the largest radius is than the pixel's.
  float reaching[2], relative[2];
  uint32_t samples;
  // The places are the same for equal sizes.
  float patternWidth, patternHeight, patternScale;
};
