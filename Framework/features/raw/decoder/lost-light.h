#pragma once
#include "filters/filter-kit.h"

// Demosaicing and noise reduction average square roots of light, as noise and edges are best told apart there. But such
// averages are too dark: the more noise, the darker, and each colour by its own gain, which tints the shadows. So the
// light that is missing is measured in a small image, `lost`, which is averaged widely and added again.
inline constexpr double kLeastLosingNoise = 3;  // noise, as a multiple of that at ISO 100; with less, the loss is
                                                // invisible
inline constexpr double kLostLightSpacing = 4;  // between the places where it is measured, in pixels
inline double noiseOfFullLight(double noise) { return noise * noise / 30000; }  // the variance of the noise in white
// Hardly any light at this noise; added to light that is divided by.
inline double darkLight(double noise) { return noise * noise / 4000; }
Ref<VLImage> withLostLight(const Ref<VLImage>&, Ref<VLImage> lost, double noise);
