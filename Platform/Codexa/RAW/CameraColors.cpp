/*
 * Converts between the colours a camera records and XYZ. An LXCameraColors holds two matrices from
 * XYZ to the camera's channels, each for a light given in mireds, a million divided by the
 * temperature in kelvins. matrixUnder mixes them for a white, and the conversions build on it:
 * from a white to the camera's neutral, back again, and from balanced channels to XYZ under D50.
 */
#include "Codexa/RAW/CameraColors.h"

#include <algorithm>
#include <cmath>

namespace {

bool hasInverse(const LXMatrix3& m) {
  LXMatrix3 inverse;
  return std::ranges::all_of(m, [](double v) { return std::isfinite(v); }) && LXMatrix3Invert(m, inverse);
}
bool isPositive(const LXTriple& t) {
  return std::ranges::all_of(t, [](double v) { return v > 0 && std::isfinite(v); });
}
LXMatrix3 diagonal(const LXTriple& d) { return {d[0], 0, 0, 0, d[1], 0, 0, 0, d[2]}; }

// McCamy's formula, which is close enough to weigh two matrices.
double miredsOf(LXChromaticity white) {
  // Keeping y at 0.2 or more keeps the divisor negative, so it can't reach 0. The clamp holds the
  // result between about 1600 and 19600 K. D65 gives n = 0.135 and so about 6505 K, or 154 mireds.
  const double n = std::clamp((white.x - 0.3320) / (0.1858 - std::max(white.y, 0.2)), -1.2, 1.2);
  return 1e6 / (((449 * n + 3525) * n + 6823.3) * n + 5520.33);
}

// `code` is a light source by Exif's numbers.
double miredsOfIlluminant(double code) {
  constexpr std::pair<int, double> kKelvins[] = {{2, 4150},  {3, 2850},  {10, 6500}, {11, 7500}, {12, 6400},
                                                 {13, 5050}, {14, 4150}, {15, 3525}, {16, 2925}, {17, 2850},
                                                 {19, 6500}, {21, 6500}, {22, 7500}, {23, 5000}, {24, 3200}};
  for (const auto& [light, kelvin] : kKelvins)
    if (code == light) return 1e6 / kelvin;
  // Codes that aren't listed count as daylight of 5500 K, as does the 0 that withDNGValues passes
  // for a missing tag.
  return 1e6 / 5500;
}

}  // namespace

std::vector<double> LXNumbersOf(const Ref<BWObject>& object) {
  std::vector<double> numbers;
  if (as<BWNumber>(object)) numbers.push_back(object->doubleValue());
  for (const auto& number : *as<BWArray>(object)) numbers.push_back(number->doubleValue());
  return numbers;
}

// Stands for a camera whose channels are linear sRGB. The matrix is inverted because the stored
// direction is from XYZ to the camera.
LXCameraColors::LXCameraColors() {
  LXMatrix3Invert(LXPrimariesToXYZ({{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}, kLXDaylight}), matrices_[0]);
  matrices_[1] = matrices_[0];
}

std::optional<LXCameraColors> LXCameraColors::withMatrix(const LXMatrix3& m) {
  if (!hasInverse(m)) return {};
  LXCameraColors colors;
  colors.matrices_ = {m, m};
  return colors;
}

std::optional<LXCameraColors> LXCameraColors::withDNGValues(const Lookup& values) {
  // A tag without exactly nine numbers yields `otherwise`. For a colour matrix that is all zeros,
  // which has no inverse and so counts as missing below.
  const auto matrix = [&](uint16_t tag, const char* name, LXMatrix3 otherwise) {
    if (const auto numbers = values(tag, name); numbers.size() == 9) std::ranges::copy(numbers, otherwise.begin());
    return otherwise;
  };
  const auto mireds = [&](uint16_t tag, const char* name) {
    const auto code = values(tag, name);
    return miredsOfIlluminant(code.empty() ? 0 : code[0]);
  };
  const auto gains = values(50727, "AnalogBalance");
  const bool isBalanced = gains.size() == 3 && isPositive({gains[0], gains[1], gains[2]});
  const auto balance = isBalanced ? diagonal({gains[0], gains[1], gains[2]}) : LXMatrix3Identity;
  // The order matters: the colour matrix acts on XYZ first, then the calibration of the single
  // camera, then the gains of its channels.
  const auto whole = [&](const LXMatrix3& calibration, const LXMatrix3& color) {
    return LXMatrix3Multiply(balance, LXMatrix3Multiply(calibration, color));
  };
  const auto first = whole(matrix(50723, "CameraCalibration1", LXMatrix3Identity), matrix(50721, "ColorMatrix1", {}));
  const auto second = whole(matrix(50724, "CameraCalibration2", LXMatrix3Identity), matrix(50722, "ColorMatrix2", {}));
  // If only one matrix is usable, it serves for every light. If neither is, withMatrix returns
  // nothing.
  if (!hasInverse(first) || !hasInverse(second)) return withMatrix(hasInverse(first) ? first : second);
  LXCameraColors colors;
  colors.matrices_ = {first, second};
  colors.mireds_ = {mireds(50778, "CalibrationIlluminant1"), mireds(50779, "CalibrationIlluminant2")};
  return colors;
}

// The array has the mireds of each light, followed by its matrix.
Ref<BWArray> LXCameraColors::array() const {
  auto array = make<BWArray>();
  for (const size_t light : {0, 1}) {
    array->push_back(mireds_[light]);
    for (const double v : matrices_[light]) array->push_back(v);
  }
  return array;
}

std::optional<LXCameraColors> LXCameraColors::withArray(const Ref<BWArray>& array) {
  const auto numbers = LXNumbersOf(array);
  // Ten numbers for each light, as array() writes them: the second light's mireds are at 10 and
  // its matrix starts at 11.
  if (numbers.size() != 20) return {};
  LXCameraColors colors;
  for (const size_t light : {0, 1}) {
    colors.mireds_[light] = numbers[10 * light];
    std::copy_n(&numbers[10 * light + 1], 9, colors.matrices_[light].begin());
  }
  return colors;
}

LXMatrix3 LXCameraColors::matrixUnder(LXChromaticity white) const {
  if (mireds_[0] == mireds_[1]) return matrices_[0];
  // The share of the second matrix, which also comes out right if the second light has fewer
  // mireds. With lights of 2850 K (350.9) and 6500 K (153.8), a white of 250 mireds gets 0.51.
  // Beyond either light the nearer matrix is used alone, and the test above prevents a division by
  // 0.
  const double share = std::clamp((miredsOf(white) - mireds_[0]) / (mireds_[1] - mireds_[0]), 0.0, 1.0);
  LXMatrix3 m;
  for (size_t i = 0; i < m.size(); i++) m[i] = std::lerp(matrices_[0][i], matrices_[1][i], share);
  return m;
}

// Returns what the camera records of a white surface, with the strongest channel at 1.
std::optional<LXTriple> LXCameraColors::neutralOf(LXChromaticity white) const {
  if (!(white.y > 0)) return {};
  auto neutral = LXMatrix3Apply(matrixUnder(white), LXChromaticityToXYZ(white));
  const double strongest = std::ranges::max(neutral);
  // At the ends of the scales of temperature and tint a channel can fall to 0 or below.
  for (double& channel : neutral) channel = std::max(channel / strongest, 0.01);
  // A negative `strongest` would have turned the signs around above, so it is tested as well. A
  // NaN passes through std::max in that order of arguments and is rejected here.
  return strongest > 0 && isPositive(neutral) ? std::optional(neutral) : std::nullopt;
}

// The matrix depends on the white that is sought, but so little that repeating this converges.
std::optional<LXChromaticity> LXCameraColors::whiteOf(const LXTriple& neutral) const {
  if (!isPositive(neutral)) return {};
  LXChromaticity white = kLXDaylight;
  for (int guess = 0; guess < 12; guess++) {
    LXMatrix3 toXYZ;
    if (!LXMatrix3Invert(matrixUnder(white), toXYZ)) return {};
    const auto [x, y, z] = LXMatrix3Apply(toXYZ, neutral);
    // z may be slightly negative, but y must be positive because the next round divides by it. The
    // scale of `neutral` doesn't matter, since only ratios remain.
    if (!isPositive({x, y, x + y + z})) return {};
    white = {x / (x + y + z), y / (x + y + z)};
  }
  return white;
}

std::optional<LXMatrix3> LXCameraColors::balancedToXYZ(LXChromaticity white) const {
  const auto neutral = neutralOf(white);
  LXMatrix3 toXYZ;
  if (!neutral || !LXMatrix3Invert(matrixUnder(white), toXYZ)) return {};
  // This starts from the neutral and not from `white`, because neutralOf may have raised a weak
  // channel to 0.01.
  const auto seen = LXMatrix3Apply(toXYZ, *neutral);
  // `seen` has its own luminance, which the adaptation scales to 1.
  auto m = LXMatrix3Multiply(LXAdaptationToD50(seen), LXMatrix3Multiply(toXYZ, diagonal(*neutral)));
  // For light with almost no blue the adaptation is limited. This corrects the rest, so that
  // white is white by candles, too.
  constexpr double kMostGain = 2;
  for (size_t i = 0; i < m.size(); i += 3) {
    const double white = LXWhiteD50[i / 3], sum = m[i] + m[i + 1] + m[i + 2];
    // A row's sum is what balanced white, with all channels at 1, gives in X, Y or Z. For a target
    // of 0.825, a sum of 0.55 gets a gain of 1.5, and a sum of 0.1 only 2. A sum of 0 or below
    // also gets 2.
    const double gain = white / std::max(sum, white / kMostGain);
    for (size_t k = i; k < i + 3; k++) m[k] *= gain;
  }
  return hasInverse(m) ? std::optional(m) : std::nullopt;
}
