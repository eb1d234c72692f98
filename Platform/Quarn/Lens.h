// How a lens draws what is out of focus: each pixel gathers samples from a disc around it.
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
};

// Samples at random places, which are the same for equal sizes.
struct QKBScattering {
  uint32_t samples;
  float patternWidth, patternHeight, patternScale;
};

// Samples on rings, which show the rim of the disc, and what the barrel hides of it. With a guide, lamps count more and
// people less.
struct QKBRings {
  uint32_t count;
  float rimWeight, rimSharpness;
  float width, height;  // of the picture
  float obstruction;
  float lampWeight, lampGain;
  float leastWeight, personGain;
};
