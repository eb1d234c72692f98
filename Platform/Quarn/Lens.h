// Parameters of lens blurs, in which each pixel becomes a weighted average of samples from a disc around it.
#pragma once
#include <cstdint>

struct QKBLens {
  float largest;  // the radius in pixels where alpha is 1
  float sharp;    // pixels with a smaller radius aren't blurred
  float ownWeight;
  float brightness;  // how much more bright samples count
  // Slopes and offsets of two factors of a sample's weight, which are clamped to 0 … 1. `reaching` applies to the
  // sample's radius divided by its distance from the pixel; `relative` to the sample's radius minus the pixel's, in
  // parts of the largest radius.
  float reaching[2], relative[2];
};

// Samples at pseudo-random positions, which are the same for equal pattern sizes.
struct QKBScattering {
  uint32_t samples;
  float patternWidth, patternHeight, patternScale;
};

// Samples on rings. The rim of the disc can have another weight, and the lens barrel hides a part of the disc
// (mechanical vignetting). With a guide, lamps count more and people less.
struct QKBRings {
  uint32_t count;
  float rimWeight, rimSharpness;
  float width, height;  // size of the image
  float obstruction;
  float lampWeight, lampGain;
  float leastWeight, personGain;
};
