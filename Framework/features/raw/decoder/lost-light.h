#pragma once
#include "filters/filter-kit.h"

// Demosaicing and noise reduction average square roots of light, as noise and edges are best told apart there. But such
// averages are too dark: the more noise, the darker, and each colour by its own gain, which tints the shadows. So the
// light that is missing is measured in a small image, `lost`, which is averaged widely and added again.

// With less noise than this multiple of that at ISO 100, the loss is invisible.
inline constexpr double kLeastLosingNoise = 3;
// Distance in pixels between the positions at which lost light is measured.
inline constexpr double kLostLightSpacing = 4;
inline double noiseOfFullLight(double noise) { return noise * noise / 30000; }  // the variance of the noise in white
// Light that this noise nearly hides. It is added to the dividends and divisors of ratios of light, so that black areas
// give finite results.
inline double darkLight(double noise) { return noise * noise / 4000; }
Ref<VLImage> withLostLight(const Ref<VLImage>&, Ref<VLImage> lost, double noise);
