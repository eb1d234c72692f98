// Tone mapping of HDR values. Only for this layer.
#pragma once
#include "Lattix/Color/ColorConversion.h"
#include "Lattix/Color/FilmLight.h"
#include "Lattix/Color/Matrix3.h"

inline constexpr double kLXHLGSystemGamma = 1.2;

// Multiplies each pixel by gain · Y^exponent, where Y is its luminance.
Ref<LXColorNxMTransform> lxLuminancePower(const LXTriple& weights, double exponent, double gain);
// Compresses values up to `peak` so that the brightest is `white`; input and output are in cd/m². The largest component
// determines the gain. With the luminance, saturated colours would still exceed white, and clipping them would change
// their hue: skies to cyan, and flames to yellow.
Ref<LXColorNxMTransform> lxPQToneMapping(double white, double peak);
// Compresses values up to `peak` (cd/m²) so that the brightest is `headroom` times white. Input and output are relative
// to white.
Ref<LXColorNxMTransform> lxLuminanceGain(double white, double headroom, double peak);

void lxEvaluateTransform(const LXColorNxMTransformFunction&, LXTriple& rgb);
