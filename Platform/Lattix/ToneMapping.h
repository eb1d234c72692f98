// Steps on light with high dynamic range. For this layer only.
#pragma once
#include "Lattix/ColorConversion.h"
#include "Lattix/FilmLight.h"
#include "Lattix/Matrix3.h"

inline constexpr double kLXHLGSystemGamma = 1.2;

// Scales each pixel by gain · Y^exponent, Y being its luminance.
Ref<LXColorNxMTransform> lxLuminancePower(const LXTriple& weights, double exponent, double gain);
// Compresses light of up to `peak` cd/m² so that `white` is the brightest. Takes and gives cd/m². The largest component
// says how much: by their luminance, vivid colours would stay brighter than white, and turn into others where that is
// cut, skies into cyan and flames into yellow.
Ref<LXColorNxMTransform> lxPQToneMapping(double white, double peak);
// The same for a brightest value above white. Takes and gives multiples of white.
Ref<LXColorNxMTransform> lxLuminanceGain(double white, double headroom, double peak);

void lxEvaluateTransform(const LXColorNxMTransformFunction&, LXTriple& rgb);
