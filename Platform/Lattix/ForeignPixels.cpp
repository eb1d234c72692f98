/*
 * Turns ink or L*a*b* colours into RGB by way of 16-bit words. Image pixels are first rescaled
 * from the range of their space to the encoding of profiles, single colours from their real
 * values, and both then share one conversion. That needs a function in `colors_`, so test the
 * object before converting.
 */
#include "Lattix/ForeignPixels.h"

#include <algorithm>
#include <cmath>

bool LXForeignPixels::areIn(const Ref<LXColorSpace>& space) {
  const LXColorSpaceModel model = LXColorSpaceGetModel(space);
  return model == kLXColorSpaceModelCMYK || model == kLXColorSpaceModelLab;
}

// ICC profiles encode a* and b* from -128 to 127 as 0 to 255.
static constexpr float kLow = -128, kCodes = 255;

LXForeignPixels::LXForeignPixels(const Ref<LXColorSpace>& space, size_t pixels)
    : lab_(LXColorSpaceGetModel(space) == kLXColorSpaceModelLab) {
  const LXLabData* lab = LXColorSpaceGetLabData(space);
  colors_ = lab_ ? LXForeignColorsFromLab(lab ? lab->whitePoint : LXWhiteD50) : LXForeignColorsFromInks(space, pixels);
  if (!lab || !colors_.rgb) return;
  for (int c = 1; c < 3; c++) {
    const auto low = static_cast<float>(lab->range[2 * c - 2]), high = static_cast<float>(lab->range[2 * c - 1]);
    // With a* from -100 to 100 the scale is 200 / 255 and the offset 28 / 255, so 0.5 becomes 128
    // / 255, the code for a* = 0.
    scale_[c] = (high - low) / kCodes;
    offset_[c] = (low - kLow) / kCodes;
  }
}

void LXForeignPixels::convert(float* codes, size_t count) const {
  std::vector<uint16_t> words(count * 4);
  // Without the limits, values outside 0 to 1 would wrap in 16 bits. fmax also turns NaN into 0.
  for (size_t i = 0; i < words.size(); i++)
    words[i] = static_cast<uint16_t>(std::lround(std::fmin(std::fmax(codes[i], 0.0f), 1.0f) * 65535));
  colors_.convert(words.data(), count);
  // The fourth word has no meaning after the conversion; 1 makes the pixel opaque.
  for (size_t i = 0; i < words.size(); i++) codes[i] = i % 4 == 3 ? 1 : static_cast<float>(words[i]) / 65535;
}

void LXForeignPixels::makeRGB(float* pixels, size_t count) const {
  for (size_t i = 0; i < count * 4; i++) pixels[i] = pixels[i] * scale_[i % 4] + offset_[i % 4];
  convert(pixels, count);
}

LXTriple LXForeignPixels::rgbOf(const double* components) const {
  float codes[4]{};
  std::transform(components, components + (lab_ ? 3 : 4), codes, [](double v) { return static_cast<float>(v); });
  if (lab_) codes[0] /= 100, codes[1] = (codes[1] - kLow) / kCodes, codes[2] = (codes[2] - kLow) / kCodes;
  convert(codes, 1);
  return {codes[0], codes[1], codes[2]};
}
